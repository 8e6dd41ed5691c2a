#include "commands/desktop/install_location.h"

namespace desktop_lib::commands::install_location {

namespace {

enum class InstallProblem { translocated, dmg, readonly };
constexpr auto json_names(InstallProblem) {
    return std::array{json::named("translocated", InstallProblem::translocated),
                      json::named("dmg", InstallProblem::dmg),
                      json::named("readonly", InstallProblem::readonly)};
}

// Whether the program can replace itself in its folder. The page asks for this on every system, but
// only a macOS application can be in a wrong folder, so here the answer is always yes.
struct InstallLocation {
    bool ok = true;
    std::optional<InstallProblem> reason;
    std::optional<std::string> bundle_path;

    static constexpr auto fields = std::tuple{
        json::required("ok", &InstallLocation::ok),
        json::optional("reason", &InstallLocation::reason),
        json::optional("bundlePath", &InstallLocation::bundle_path),
    };
};

void relocate_to_applications() {
    throw Failure("当前不是从应用程序包运行,无需移动。请手动把 Korvel 拖入「应用程序」。");
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("check_install_location", [] { return InstallLocation(); });
    commands.in_background("relocate_to_applications", relocate_to_applications);
}

}  // namespace desktop_lib::commands::install_location
