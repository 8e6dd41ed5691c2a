#include "commands/zelvo/remote/origin_proxy.h"

#include "base/crypto.h"
#include "base/failure.h"
#include "base/text.h"

namespace desktop_lib::commands::remote {

namespace {

using Parts = std::vector<std::string_view>;

// The origins of our own pages.
constexpr std::array<std::string_view, 3> own_origins = {"app://localhost", "http://app.localhost",
                                                         "https://app.localhost"};

bool is_allowed_proxy_origin(const Parts& lines) {
    // Only the first Origin header counts, so that a second one can't override it.
    for (const auto line : lines) {
        const auto colon = line.find(':');
        if (colon == line.npos || text::lower_ascii(line.substr(0, colon)) != "origin") continue;
        return std::ranges::count(own_origins, text::trim(line.substr(colon + 1))) > 0;
    }
    return false;
}

bool is_authorized_proxy_request(std::string_view request_line, const std::string& token) {
    const auto words = text::split(request_line, " ");
    if (words.size() < 2) return false;
    const auto start = words[1].find_first_not_of('/');
    return start != words[1].npos && crypto::same_secret(words[1].substr(start), token);
}

// "GET /token HTTP/1.1" becomes "GET / HTTP/1.1".
std::string rewrite_request_target_to_root(std::string_view request_line) {
    auto words = text::split(request_line, " ");
    if (words.size() > 2) words[1] = "/";
    return fmt::format("{}", fmt::join(words, " "));
}

bool is_origin_header(std::string_view line) {
    return text::lower_ascii(line.substr(0, 7)) == "origin:";
}

}  // namespace

std::optional<std::string> admitted_head(const std::string& head, const std::string& token) {
    const auto readable = text::to_valid_utf8(head);
    auto lines = text::split(readable, "\r\n");
    if (!is_allowed_proxy_origin(lines) || !is_authorized_proxy_request(lines[0], token)) return {};

    const auto request_line = rewrite_request_target_to_root(lines[0]);
    lines[0] = request_line;
    std::erase_if(lines, is_origin_header);
    return fmt::format("{}", fmt::join(lines, "\r\n"));
}

}  // namespace desktop_lib::commands::remote
