#include <cstdio>

#include "lib/commands.h"

int main() {
    fmt::print("{}", desktop_lib::all_commands().contract());
}
