#pragma once

#include <string_view>

namespace korvel {

// Returns the media type that the first bytes of a file indicate, such as "image/png", or an empty
// text.
std::string_view mime_of_content(std::string_view head);

}  // namespace korvel
