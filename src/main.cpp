#include <cstdio>
#include <string_view>

#include "lib/application.h"

// Picks what this start of the program is for. Only the window knows about a running one: the other
// two work beside it.
int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]) == "--desktop-cli") {
        if (count < 3) {
            std::fputs("缺少本机访问凭据路径\n", stderr);
            return 1;
        }
        std::fputs("此版本还没有命令行客户端\n", stderr);
        return 1;
    }
    for (int i = 0; i < count; ++i) {
        if (std::string_view(arguments[i]) == "--hub-mcp") {
            std::fputs("此版本还没有队友工具服务\n", stderr);
            return 0;
        }
    }
    return desktop_lib::run({arguments, arguments + count});
}
