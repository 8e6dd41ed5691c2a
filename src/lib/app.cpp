/*
 * Derives the program's data, cache and log folders from the user's home folder, without creating
 * them.
 */
#include "lib/app.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "deployment.h"

namespace desktop_lib {

Folders application_folders() {
    std::filesystem::path home;
    // An empty HOME counts as unset, and the user's entry in the password database decides. If
    // that gives nothing either, `home` stays empty and the function throws.
    if (const char* set = std::getenv("HOME"); set && *set) {
        home = set;
    } else if (const auto* user = getpwuid(getuid())) {
        home = user->pw_dir;
    }
    if (home.empty()) throw Failure("无法定位用户主目录");

    const auto library = home / "Library";
    return {
        .home = home,
        .data = library / "Application Support" / deployment::identifier,
        .cache = library / "Caches" / deployment::identifier,
        .logs = library / "Logs" / deployment::identifier,
    };
}

}  // namespace desktop_lib
