#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json/json.h"

// The command `korvel`, which is a client of the running application:
//
//     korvel codex exec "…"          runs Codex with the application's settings
//     korvel desktop status          prints the application's answer as JSON
namespace desktop_lib::automation_cli {

using Words = std::vector<std::string>;

// Runs a command and returns its exit status. Throws a Failure that the user can read. After
// "korvel codex", Codex replaces this process, so this function doesn't return.
int run(const std::filesystem::path& endpoint_file, const Words& arguments);

// The request that the command `korvel desktop …` sends to the running application. It is answered
// in src/commands/cli/automation/methods.cpp.
struct ManagementRequest {
    std::string method;
    json::Value params;

    bool operator==(const ManagementRequest&) const = default;
};
ManagementRequest management_request(Words words);

}  // namespace desktop_lib::automation_cli
