#include "commands/proxy/codex_http_proxy/paths.h"

namespace desktop_lib::commands::codex_http_proxy {

bool path_ends_with(std::string_view path, std::initializer_list<std::string_view> endings) {
    path = without_trailing_slashes(path);
    return std::ranges::any_of(endings, [&](auto ending) { return path.ends_with(ending); });
}

bool is_responses_path(std::string_view path) {
    return path_ends_with(path, {"/responses"});
}

bool is_search_path(std::string_view path) {
    return path_ends_with(path, {"/alpha/search"});
}

bool is_tool_path(std::string_view path) {
    return path_ends_with(path, {"/images/generations", "/images/edits"}) || is_search_path(path);
}

bool is_codex_model_path(std::string_view path) {
    return path_ends_with(path, {"/responses", "/responses/compact"}) || is_tool_path(path);
}

std::string_view strip_v1_if_base_carries_it(std::string_view base, std::string_view path) {
    if (base.ends_with("/v1") && path.starts_with("/v1")) path.remove_prefix(3);
    return path;
}

std::string_view gateway_origin(std::string_view base) {
    base = without_trailing_slashes(base);
    if (base.ends_with("/v1")) base.remove_suffix(3);
    return base;
}

std::string_view without_trailing_slashes(std::string_view text) {
    while (text.ends_with('/')) text.remove_suffix(1);
    return text;
}

}  // namespace desktop_lib::commands::codex_http_proxy
