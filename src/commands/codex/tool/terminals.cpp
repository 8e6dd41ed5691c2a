/*
 * Lists the installed terminals and opens Codex in one of them. An id selects an entry of
 * `terminals`; write_script() then stores a shell script for this one start in the cache folder,
 * and run_in() starts the terminal with it, watches it briefly and lets it go. Visual Studio Code
 * isn't in that table: open_codex_cli() hands it to vscode_bridge, which needs no script. The
 * command for Codex travels as finished shell text, so whoever builds it must quote its parts with
 * shell_word().
 */
#include "commands/codex/tool/terminals.h"

#include <fcntl.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/process.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/loopback.h"
#include "commands/codex/tool/program.h"
#include "commands/codex/tool/vscode_bridge.h"
#include "shell/opener.h"

namespace desktop_lib::commands::codex_cli {

using std::filesystem::path;
using namespace std::chrono_literals;

using process::shell_word;

namespace {

// `program` is both the file to look for and the id that list_terminal_apps() reports and the open
// and resume functions look up. Changing it changes the id.
struct Terminal {
    const char* program;
    const char* name;
    const char* run_option;  // Comes before the program to run. May be empty.
};
// Debian's name for the default terminal. Usually that is one of the other terminals, so this name
// is the last choice.
constexpr auto any_terminal = "x-terminal-emulator";
// The order matters: resume_codex() falls back to the first installed entry, and
// list_terminal_apps() can judge `any_terminal` only after it has seen all the others.
constexpr Terminal terminals[] = {
    {"gnome-terminal", "GNOME Terminal", "--"},
    {"kgx", "GNOME Console", "--"},
    {"ptyxis", "Ptyxis", "--"},
    {"konsole", "Konsole", "-e"},
    {"xfce4-terminal", "Xfce Terminal", "-x"},
    {"kitty", "kitty", ""},
    {"alacritty", "Alacritty", "-e"},
    {"xterm", "XTerm", "-e"},
    {any_terminal, "终端", "-e"},
};

path codex_program() {
    // Without a known tool, the bare name is left for the script's shell to find in its PATH.
    const auto tool = dev_tools::codex_cli_path();
    return tool ? codex::startable(*tool) : path("codex");
}

// Returns the script that the terminal runs. After Codex, it starts the user's shell, so that
// Codex's last messages stay visible.
std::string script_text(const path& script, const path& directory, const std::string& codex) {
    const auto* codex_home = std::getenv("CODEX_HOME");
    // The script deletes itself first, because its last line replaces the shell and nothing after
    // it would run. CODEX_HOME is written into the script, since a terminal whose window belongs
    // to another process may not pass on our environment. If the folder can't be entered, the
    // script ends before Codex starts. `codex` is inserted as it is, because it may hold several
    // words. The doubled braces give single ones in the output.
    return fmt::format(
        "#!/bin/sh\nrm -f -- {}\n{}{}cd -- {} || exit 1\n{}\nexec \"${{SHELL:-/bin/sh}}\"\n",
        shell_word(script),
        codex_home ? fmt::format("export CODEX_HOME={}\n", shell_word(codex_home)) : "",
        codex::loopback_script, shell_word(directory), codex);
}

path write_script(App& app, const path& directory, const std::string& codex) {
    const auto folder = app.folders().cache / "terminal";
    try {
        files::make_private_folder(folder);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("无法定位应用缓存目录: {}", failure.message()));
    }
    const auto script = folder / fmt::format("codex-{}.sh", crypto::new_uuid());
    const auto text = script_text(script, directory, codex);

    // O_EXCL makes the call fail rather than reuse an existing file. Mode 0700 lets only the owner
    // read, write and run the script; the terminal needs the right to run it, because it gets the
    // path as a program.
    const Descriptor file(open(script.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0700));
    if (!file) throw Failure(fmt::format("创建启动脚本失败: {}", SystemFailure(errno).message()));
    // A partial write counts as a failure too, because half a script must not run.
    if (write(file.number(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
        throw Failure(fmt::format("写入启动脚本失败: {}", SystemFailure(errno).message()));
    }
    // `file` ends here, before run_in() starts the terminal. Linux refuses to run a file that is
    // still open for writing.
    return script;
}

void run_in(App& app, const Terminal& terminal, const path& directory, const std::string& codex) {
    const auto script = write_script(app, directory, codex);
    process::Command command{terminal.program};
    command.environment = app.on_window_thread(shell::launch_environment);
    // An empty option must be left out, because it would reach the terminal as an empty argument.
    // So kitty gets only the script, while xterm gets "-e" and the script.
    if (*terminal.run_option) command.arguments.push_back(terminal.run_option);
    command.arguments.push_back(script);
    try {
        process::Child window(command, process::Stdio::null, process::Stdio::null,
                              process::Stdio::null);
        // Wait a moment for an error. Some terminals end at once, because another process shows
        // their window; others run until the window is closed.
        for (int i = 0; i < 10 && !window.has_ended(); ++i) std::this_thread::sleep_for(100ms);
        // The loop above waits at most 10 × 100 ms, about a second. Only a terminal that ends with
        // an error in that time counts as failed; one that still runs, or has ended well, counts
        // as opened.
        if (window.has_ended() && !window.wait().succeeded()) {
            // The script deletes itself only if it runs, so remove it here and in the handler
            // below.
            files::remove_file(script);
            throw Failure("未能打开终端");
        }
        process::detach(std::move(window));
    } catch (const SystemFailure& failure) {
        files::remove_file(script);
        throw Failure(fmt::format("调用 open 失败: {}", failure.message()));
    }
}

}  // namespace

std::vector<TerminalApp> list_terminal_apps() {
    std::vector<TerminalApp> found;
    for (const auto& terminal : terminals) {
        // Compare as string_view, because two `const char*` would be compared by address. If only
        // xterm and x-terminal-emulator are installed, the list has just xterm.
        if (std::string_view(terminal.program) == any_terminal && !found.empty()) continue;
        if (process::find_program(terminal.program)) {
            found.push_back({terminal.program, terminal.name});
        }
    }
    if (vscode_bridge::editor_is_installed()) {
        found.push_back(
            {std::string(vscode_bridge::editor_id), "Visual Studio Code", TerminalKind::vscode});
    }
    return found;
}

void open_codex_cli(App& app, const std::string& id, const std::string& directory) {
    // A relative path would depend on the current folder of this process, so it is refused before
    // the folder is looked up.
    if (!path(directory).is_absolute() || !files::is_folder(directory)) {
        throw Failure("directory_unavailable");
    }
    if (id == vscode_bridge::editor_id) {
        if (!vscode_bridge::editor_is_installed()) throw Failure("vscode_missing");
        return vscode_bridge::open_codex(app, codex_program(), directory);
    }
    // The projection compares `id` with each entry's `program`. An id outside the table is refused
    // even if a program of that name exists, and a listed terminal may have been removed since the
    // list was made.
    const auto terminal = std::ranges::find(terminals, id, &Terminal::program);
    if (terminal == std::end(terminals) || !process::find_program(id)) {
        throw Failure("terminal_missing");
    }
    run_in(app, *terminal, directory, shell_word(codex_program()));
}

void resume_codex(App& app, const std::string& wanted, const std::string& thread_id,
                  const std::string& directory) {
    const auto is_installed = [](const Terminal& terminal) {
        return process::find_program(terminal.program).has_value();
    };
    // An unknown or uninstalled choice isn't an error here. "vscode", for example, has no entry in
    // the table, so the first installed terminal takes its place.
    auto terminal = std::ranges::find(terminals, wanted, &Terminal::program);
    if (terminal == std::end(terminals) || !is_installed(*terminal)) {
        terminal = std::ranges::find_if(terminals, is_installed);
    }
    if (terminal == std::end(terminals)) throw Failure("terminal_missing");
    run_in(app, *terminal, directory,
           fmt::format("{} resume {}", shell_word(codex_program()), shell_word(thread_id)));
}

}  // namespace desktop_lib::commands::codex_cli
