#pragma once

#include <initializer_list>
#include <string_view>

// What the paths of Codex's requests mean, and how they are joined to an upstream's address.
namespace desktop_lib::commands::codex_http_proxy {

// Returns whether the path has one of these endings. Ignores slashes at the end of the path.
bool path_ends_with(std::string_view path, std::initializer_list<std::string_view> endings);
bool is_responses_path(std::string_view path);
bool is_search_path(std::string_view path);
// Returns whether this is a request for a picture or a web search.
bool is_tool_path(std::string_view path);
// Returns whether requests with this path name a model.
bool is_codex_model_path(std::string_view path);

// Returns the path without "/v1" if the base address ends with that already.
std::string_view strip_v1_if_base_carries_it(std::string_view base, std::string_view path);

// Returns the base address without "/v1", for requests to other functions of Korvel's server, such
// as "/api/gateway-caps".
std::string_view gateway_origin(std::string_view base);

std::string_view without_trailing_slashes(std::string_view text);

}  // namespace desktop_lib::commands::codex_http_proxy
