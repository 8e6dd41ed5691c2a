#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "net/http.h"

// Forms (multipart/form-data), in which Codex sends pictures for editing.
namespace desktop_lib::commands::codex_http_proxy::multipart {

using namespace korvel;

struct Part {
    std::string name;
    std::optional<std::string> filename;
    std::optional<std::string> content_type;
    std::string_view data;  // Points into the form's body.
};

struct Form {
    http::Body body;
    std::string boundary;
    std::vector<Part> parts;

    // Returns null if there is no such part.
    const Part* find(std::string_view name) const;
    // Returns the body of a form with the same boundary, in which the part "model" has this
    // content.
    std::string with_model(std::string_view model) const;
};

bool is_multipart(const http::Headers& headers);

// Throws a Failure with a sentence for the user if the form is invalid.
Form parse(const http::Headers& headers, http::Body body);

}  // namespace desktop_lib::commands::codex_http_proxy::multipart
