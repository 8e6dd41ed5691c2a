#pragma once

#include <string>
#include <string_view>

#include "shell/embedded_files.h"

namespace korvel::shell {

struct PageFile {
    std::string content;
    std::string type;    // "text/html"
    std::string policy;  // The Content-Security-Policy. Empty for all but HTML files.
};

// Returns the file for the path of a page's request, such as "/assets/logo.svg". A path that names
// no file gets index.html.
PageFile page_file(const EmbeddedFiles& files, std::string_view path, std::string_view policy);

}  // namespace korvel::shell
