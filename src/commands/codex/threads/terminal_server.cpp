#include "commands/codex/threads/terminal_server.h"

#include "base/files.h"
#include "base/json/json.h"
#include "base/process.h"
#include "base/processes.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_migrate {

namespace {

// As Codex has noted it. It may have ended since.
std::optional<pid_t> server_process(const Path& codex_home) {
    const auto text = files::read_if_exists(codex_home / "app-server-daemon/daemon.pid");
    const auto note = text ? json::try_parse(*text) : std::nullopt;
    const auto id = note ? (*note)["pid"].unsigned_integer() : std::nullopt;
    return id ? std::optional(static_cast<pid_t>(*id)) : std::nullopt;
}

}  // namespace

std::vector<std::string> threads_in_terminal_server(const Path& codex_home) {
    std::vector<std::string> threads;
    try {
        const auto process = server_process(codex_home);
        if (!process) return {};
        for (const auto& file : processes::open_files_of(*process)) {
            if (file.extension() != ".lock") continue;
            if (file.parent_path().filename() == "thread-writer-locks") {
                threads.push_back(file.stem());
            }
        }
    } catch (const Failure&) {
        // Without the note it is like any other Codex.
    }
    return threads;
}

void without_terminal_server(const Path& codex_home, const std::function<void()>& work) {
    const auto process = server_process(codex_home);
    if (!process) return work();

    // Its services' keys may stand in the environment of the terminal that has started it.
    process::Command command{codex_home / "packages/app-server-daemon/current/bin/codex"};
    for (auto& [name, value] : processes::environment_of(*process))
        command.environment[name] = value;
    command.arguments = {"app-server", "daemon", "stop"};
    if (!process::run(command, codex::time_to_answer).exit.succeeded()) {
        throw Failure("the terminal's server doesn't stop");
    }
    work();
    command.arguments.back() = "start";
    process::start_detached(command);
}

}  // namespace desktop_lib::commands::codex_migrate
