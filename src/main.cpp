#include <unistd.h>

#include <string_view>

#include "application/application.h"
#include "commands/cli/client/automation_cli.h"
#include "commands/hub/mcp/server.h"

namespace {

// Ends the process without running destructors, because background tasks may still use what those
// would destroy.
[[noreturn]] void leave(int status) {
    std::fflush(nullptr);
    _exit(status);
}

[[noreturn]] void run_desktop_cli(int count, char** arguments) {
    try {
        if (count < 3) throw desktop_lib::Failure("缺少本机访问凭据路径");
        leave(desktop_lib::automation_cli::run(arguments[2], {arguments + 3, arguments + count}));
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        leave(1);
    }
}

[[noreturn]] void run_hub_mcp() {
    try {
        desktop_lib::hub_mcp::run_stdio();
    } catch (const std::exception&) {
        // The client has gone, so nobody would read an error message.
    }
    leave(0);
}

// Returns whether the user wanted to run the script "korvel", which has these two commands. The
// shell runs this program instead if the program is in the script's place.
bool is_meant_for_script(int count, char** arguments) {
    const std::string_view command = count > 1 ? arguments[1] : "";
    return command == "codex" || command == "desktop";
}

}  // namespace

// Chooses the run mode from the arguments. Only the mode with a window checks whether Korvel is
// already running; the other two work beside a running instance.
int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]) == "--desktop-cli") {
        run_desktop_cli(count, arguments);
    }
    for (int i = 0; i < count; ++i) {
        if (std::string_view(arguments[i]) == "--hub-mcp") run_hub_mcp();
    }
    if (is_meant_for_script(count, arguments)) {
        fmt::print(
            stderr,
            "这里的 korvel 是 Korvel 程序本身，或是指向它的链接，不能执行此命令。"
            "请将它移到其他文件夹，重新打开 Korvel，并在「Quenda」中开启「启用 Quenda」。\n");
        return 1;
    }
    return desktop_lib::run({arguments, arguments + count});
}
