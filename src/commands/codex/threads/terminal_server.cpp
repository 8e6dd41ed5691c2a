#include "commands/codex/threads/terminal_server.h"

#include <signal.h>

#include "base/files.h"
#include "base/json/json.h"
#include "base/process.h"
#include "base/processes.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

std::set<std::string> open_threads(pid_t server) {
    std::set<std::string> threads;
    for (const auto& file : processes::open_files_of(server)) {
        if (file.parent_path().filename() == codex::thread_locks) threads.insert(file.stem());
    }
    return threads;
}

// Returns whether the server is running commands that a model has started. Each command has a
// process session of its own. Other child processes, such as MCP servers, which run all the time,
// have the same session as the server.
bool runs_commands(pid_t server) {
    const auto is_command = [&](pid_t process) {
        return processes::parent_of(process) == server && getsid(process) != getsid(server);
    };
    return std::ranges::any_of(processes::all(), is_command);
}

}  // namespace

std::optional<TerminalServer> terminal_server(const Path& codex_home) {
    try {
        // Codex writes this file when the server starts. The server may have ended since, and
        // another process may have its id.
        const auto note = codex_home / "app-server-daemon/daemon.pid";
        const auto info = files::info(note);
        const auto id =
            info ? json::parse(files::read(note))["pid"].unsigned_integer() : std::nullopt;
        if (!id) return {};
        const auto process = static_cast<pid_t>(*id);
        if (std::ranges::count(processes::command_line_of(process), "app-server") == 0) return {};
        return TerminalServer{process, info->modified_ns / 1'000'000, open_threads(process),
                              runs_commands(process)};
    } catch (const Failure&) {
        // If the file can't be read, ignore the server.
        return {};
    }
}

namespace {

// Starts a command with the environment variables of the server, because they may contain API keys
// that Codex needs.
void start_as_its_terminal(const TerminalServer& server, process::Command command) {
    for (auto& [name, value] : processes::environment_of(server.process)) {
        command.environment[name] = value;
    }
    process::start_detached(command);
}

Path codex_of_server(const Path& codex_home) {
    return codex_home / "packages/app-server-daemon/current/bin/codex";
}

}  // namespace

void restart(const Path& codex_home, const TerminalServer& server) {
    start_as_its_terminal(server,
                          {codex_of_server(codex_home), {"app-server", "daemon", "restart"}});
    // After "restart", the server waits a minute for running turns. Turns that use Korvel's service
    // can only fail once it is off, so this signal ends the server sooner. Send it after a second,
    // when the server has stored the turns and can start them again later.
    std::this_thread::sleep_for(1s);
    kill(server.process, SIGTERM);
}

void restart_later(const Path& codex_home, const TerminalServer& server) {
    constexpr auto script = R"(
        while kill -0 "$1" && ps -o sid= --ppid "$1" | grep -qvw "$2"; do sleep 2; done
        kill -0 "$1" && exec "$3" app-server daemon restart)";
    start_as_its_terminal(server,
                          {"/bin/sh",
                           {"-c", script, "sh", std::to_string(server.process),
                            std::to_string(getsid(server.process)), codex_of_server(codex_home)}});
}

}  // namespace desktop_lib::commands::codex_migrate
