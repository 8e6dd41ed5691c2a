#include "commands/cli/automation/launcher.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/program.h"
#include "base/text.h"
#include "commands/cli/automation/control.h"
#include "deployment.h"

namespace desktop_lib::commands::automation {

namespace {

constexpr auto marker = "korvel-desktop-cli-v1";

// Returns whether the file is Korvel's program, or a copy of it. Like the launcher, the program
// contains the marker, but the program isn't text.
bool is_korvel(const Path& path) {
    try {
        const auto content = files::read(path);
        return content.contains(marker) && !text::is_valid_utf8(content);
    } catch (const Failure&) {
        return false;  // If there is such a file, `write_launcher` reports that it can't be read.
    }
}

// Throws a Failure if Korvel's program or a copy of it is at the launcher's path, or a link there
// leads to one. Also throws if this process was started from that path: the launcher would contain
// the path, and so start itself again and again.
void check_program_is_elsewhere(const Path& launcher) {
    std::error_code unreadable;
    const auto path = std::filesystem::weakly_canonical(launcher, unreadable);
    if (path != program_path() && !is_korvel(path)) return;
    throw Failure(
        fmt::format("~/.local/bin/{} 是 Korvel 程序本身，或是指向它的链接。"
                    "请将它移到其他文件夹，重新打开 Korvel 后再试。",
                    launcher_name()));
}

void write_launcher(const std::string& text) {
    using std::filesystem::perms;
    const auto file = launcher();
    file.write(text);
    with_general_error([&] {
        std::error_code error;
        std::filesystem::permissions(file.path(), static_cast<perms>(0755), error);
        if (error) throw SystemFailure(error.value());
    });
}

}  // namespace

std::string launcher_name() {
    const bool development = std::string_view(deployment::identifier).ends_with(".dev");
    return development ? "korvel-dev" : "korvel";
}

OwnedFile launcher() {
    return {user_home() / ".local/bin" / launcher_name(),
            {.marker_lines = {fmt::format("# {}", marker), fmt::format("rem {}", marker)},
             .is_link = "CLI 安装位置是已有链接，已保留原文件。",
             .is_foreign = "目标位置不是本应用安装的 CLI，已保留原文件。"}};
}

std::string launcher_text(const Path& endpoint_file) {
    with_general_error([] {
        if (program_path().empty()) throw Failure("the program's own file is unknown");
    });
    return fmt::format("#!/bin/sh\n# {}\nexec {} --desktop-cli {} \"$@\"\n", marker,
                       process::shell_word(paths::text_of(program_path())),
                       process::shell_word(paths::text_of(endpoint_file)));
}

bool is_launcher_installed() {
    const auto file = launcher();
    try {
        const auto text = file.read();
        return text && file.owns(*text);
    } catch (const Failure&) {
        return false;
    }
}

void install_launcher(const Path& endpoint_file) {
    check_program_is_elsewhere(launcher().path());
    write_launcher(launcher_text(endpoint_file));
}

void refresh_launcher(const Path& endpoint_file) {
    try {
        const auto file = launcher();
        const auto needed = launcher_text(endpoint_file);
        const auto text = file.read();
        if (text && file.owns(*text) && *text != needed) write_launcher(needed);
    } catch (const Failure& failure) {
        log_line("[desktop-cli] launcher refresh failed: {}", failure.message());
    }
}

}  // namespace desktop_lib::commands::automation
