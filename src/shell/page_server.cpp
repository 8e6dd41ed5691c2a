#include "shell/page_server.h"

namespace korvel::shell {

namespace {

int digit(char letter) {
    if (letter >= '0' && letter <= '9') return letter - '0';
    if (letter >= 'a' && letter <= 'f') return letter - 'a' + 10;
    if (letter >= 'A' && letter <= 'F') return letter - 'A' + 10;
    return -1;
}

// "%2D" becomes "-"; what is no escape stays.
std::string without_escapes(std::string_view path) {
    std::string decoded;
    for (std::size_t i = 0; i < path.size(); ++i) {
        if (path[i] == '%' && i + 2 < path.size() && digit(path[i + 1]) >= 0 &&
            digit(path[i + 2]) >= 0) {
            decoded += static_cast<char>(digit(path[i + 1]) * 16 + digit(path[i + 2]));
            i += 2;
        } else {
            decoded += path[i];
        }
    }
    return decoded;
}

std::string file_for(const EmbeddedFiles& files, std::string_view path) {
    if (path.ends_with('/')) path.remove_suffix(1);
    auto name = without_escapes(path);
    if (!name.starts_with('/')) name.insert(0, "/");

    for (const auto& candidate : {name, name + ".html", name + "/index.html"}) {
        if (files.contains(candidate)) return candidate;
    }
    return "/index.html";
}

std::string_view type_of(std::string_view path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".html", "text/html"},    {".js", "text/javascript"}, {".css", "text/css"},
        {".svg", "image/svg+xml"}, {".png", "image/png"},      {".webp", "image/webp"},
        {".woff2", "font/woff2"},  {".txt", "text/plain"},     {".json", "application/json"},
    };
    for (const auto& [ending, type] : types) {
        if (path.ends_with(ending)) return type;
    }
    return "application/octet-stream";
}

std::string with_scripts(std::string_view policy, const std::vector<std::string_view>& hashes) {
    const auto directive = policy.find("script-src");
    if (directive == std::string_view::npos) return std::string(policy);

    std::string result(policy);
    const auto end = std::min(policy.find(';', directive), policy.size());
    return result.insert(end, fmt::format(" {}", fmt::join(hashes, " ")));
}

}  // namespace

PageFile page_file(const EmbeddedFiles& files, std::string_view path, std::string_view policy) {
    const auto name = file_for(files, path);
    return {
        .content = files.read(name).value_or(""),
        .type = std::string(type_of(name)),
        .policy = name.ends_with(".html") ? with_scripts(policy, files.script_hashes()) : "",
    };
}

}  // namespace korvel::shell
