// korvel-contract [FILE]: prints the page's typed list of commands, or writes it where it has
// changed.
#include <cstdio>

#include "application/features.h"
#include "base/files.h"

int main(int count, char** arguments) {
    const auto contract = desktop_lib::all_commands().contract();
    if (count < 2) {
        fmt::print("{}", contract);
    } else if (korvel::files::read_if_exists(arguments[1]) != contract) {
        korvel::files::write_atomic(arguments[1], contract);
    }
}
