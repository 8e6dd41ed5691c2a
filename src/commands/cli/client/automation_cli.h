#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json/json.h"

// The program as the command line's client of the running application:
//
//     korvel codex exec "…"          becomes Codex, as the application would run it
//     korvel desktop status          asks the application, and prints its answer as JSON
namespace desktop_lib::automation_cli {

using Words = std::vector<std::string>;

// Gives the exit status. Fails with a sentence for the user. On success "codex" doesn't return.
int run(const std::filesystem::path& endpoint_file, const Words& arguments);

// What the words behind "desktop" ask of the application.
struct ManagementRequest {
    std::string method;
    json::Value params;

    bool operator==(const ManagementRequest&) const = default;
};
ManagementRequest management_request(Words words);

}  // namespace desktop_lib::automation_cli
