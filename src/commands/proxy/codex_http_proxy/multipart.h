#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "net/http.h"

// The forms in which pictures to be edited arrive (multipart/form-data).
namespace desktop_lib::commands::codex_http_proxy::multipart {

using namespace korvel;

struct Part {
    std::string name;
    std::optional<std::string> filename;
    std::optional<std::string> content_type;
    std::string_view data;  // Inside the form's body.
};

struct Form {
    http::Body body;
    std::string boundary;
    std::vector<Part> parts;

    // Null when there is none.
    const Part* find(std::string_view name) const;
    // The form as a body with the same boundary, in which the part "model" holds this name.
    std::string with_model(std::string_view model) const;
};

bool is_multipart(const http::Headers& headers);

// Fails with a sentence for the user.
Form parse(const http::Headers& headers, http::Body body);

}  // namespace desktop_lib::commands::codex_http_proxy::multipart
