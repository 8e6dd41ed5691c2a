/*
 * Answers a page's request from the files embedded in the program. The path is first turned into
 * the name of an embedded file, and content, type and policy then follow from that name, not from
 * the path. HTML files also get the policy, extended by the hashes of the embedded scripts.
 */
#include "shell/page_server.h"

#include "base/url.h"

namespace korvel::shell {

namespace {

std::string file_for(const EmbeddedFiles& files, std::string_view path) {
    // This comes before the decoding and the search: "/" becomes empty and ends at the fallback,
    // and "/a/" can find "/a.html".
    if (path.ends_with('/')) path.remove_suffix(1);
    auto name = percent_decoded(path);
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
    // Without a later semicolon, `find` returns npos and the policy's size takes its place. In
    // "script-src 'self'; object-src 'none'" the hashes go in at 17, just before the semicolon.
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
