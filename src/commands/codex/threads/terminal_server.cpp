#include "commands/codex/threads/terminal_server.h"

#include <signal.h>

#include "base/files.h"
#include "base/json/json.h"
#include "base/process.h"
#include "base/processes.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

std::vector<std::string> open_threads(pid_t server) {
    std::vector<std::string> threads;
    for (const auto& file : processes::open_files_of(server)) {
        if (file.parent_path().filename() == "thread-writer-locks") threads.push_back(file.stem());
    }
    return threads;
}

// They have sessions of their own, unlike the tool servers that run all the time.
bool runs_commands(pid_t server) {
    const auto is_command = [&](pid_t process) {
        return processes::parent_of(process) == server && getsid(process) != getsid(server);
    };
    return std::ranges::any_of(processes::all(), is_command);
}

}  // namespace

std::optional<TerminalServer> terminal_server(const Path& codex_home) {
    try {
        // Codex writes this when the server starts. The process may have ended since.
        const auto note = codex_home / "app-server-daemon/daemon.pid";
        const auto info = files::info(note);
        const auto id =
            info ? json::parse(files::read(note))["pid"].unsigned_integer() : std::nullopt;
        if (!id) return {};
        const auto process = static_cast<pid_t>(*id);
        return TerminalServer{process, info->modified_ns / 1'000'000, open_threads(process),
                              runs_commands(process)};
    } catch (const Failure&) {
        // Without the note it is like any other Codex.
        return {};
    }
}

void restart(const Path& codex_home, const TerminalServer& server) {
    // Its services' keys may stand in the environment of the terminal that has started it.
    process::Command command{codex_home / "packages/app-server-daemon/current/bin/codex",
                             {"app-server", "daemon", "restart"}};
    for (auto& [name, value] : processes::environment_of(server.process)) {
        command.environment[name] = value;
    }
    process::start_detached(command);
    // Codex would wait for a minute for turns that wait in vain, unless it is told twice. After a
    // second it has noted them, and begins them anew.
    std::this_thread::sleep_for(1s);
    kill(server.process, SIGTERM);
}

}  // namespace desktop_lib::commands::codex_migrate
