#pragma once

#include <initializer_list>
#include <string_view>

// What the paths of Codex's requests mean, and how they are joined to an upstream's address.
namespace desktop_lib::commands::codex_http_proxy {

// Slashes at the end of a request's path don't count.
bool path_ends_with(std::string_view path, std::initializer_list<std::string_view> endings);
bool is_responses_path(std::string_view path);
bool is_search_path(std::string_view path);
// Pictures and web search.
bool is_tool_path(std::string_view path);
// Those whose requests name a model of Codex's.
bool is_codex_model_path(std::string_view path);

// The path to append to a base address, so that "/v1" stands in the whole only once.
std::string_view strip_v1_if_base_carries_it(std::string_view base, std::string_view path);

// The base address without "/v1": below it lie the gateway's own endpoints.
std::string_view gateway_origin(std::string_view base);

std::string_view without_trailing_slashes(std::string_view text);

}  // namespace desktop_lib::commands::codex_http_proxy
