#pragma once

#include <string>
#include <string_view>

#include "shell/embedded_files.h"

namespace korvel::shell {

struct PageFile {
    std::string content;
    std::string type;    // "text/html"
    std::string policy;  // The Content-Security-Policy, of documents only.
};

// What a page gets for the path of a request, "/assets/logo.svg". A path that names no file gives
// the entry document, which finds its way by itself.
PageFile page_file(const EmbeddedFiles& files, std::string_view path, std::string_view policy);

}  // namespace korvel::shell
