#include "commands/cli/automation/automation.h"

#include "base/files.h"
#include "base/paths.h"
#include "commands/cli/automation/launcher.h"
#include "commands/cli/automation/requests.h"
#include "commands/cli/automation/server.h"
#include "commands/cli/automation/skill.h"

namespace desktop_lib::commands::automation {

namespace {

// Returns the path of a file that exists while the user allows the command `korvel` to control the
// application.
Path flag_file(App& app) {
    return app.folders().data / "cli-enabled";
}

void enable(App& app) {
    install_launcher(endpoint_file(app));
    with_general_error([&] {
        files::make_folders(app.folders().data);
        files::write_atomic(flag_file(app), "enabled");
    });
    try {
        start_server(app);
    } catch (const Failure&) {
        std::error_code ignored;
        std::filesystem::remove(flag_file(app), ignored);
        throw;
    }
}

// What an AI application has to know before it can write a new skill that uses the command
// `korvel`. The page puts this into a prompt, which the user can copy.
struct SkillMaterial {
    std::string cli_path, content, skill_path;

    static constexpr auto fields = std::tuple{
        json::required("cliPath", &SkillMaterial::cli_path),
        json::required("content", &SkillMaterial::content),
        json::required("skillPath", &SkillMaterial::skill_path),
    };
};

SkillMaterial skill_material() {
    return {paths::text_of(launcher().path()), skill_text(launcher_name()),
            paths::text_of(skill().path())};
}

}  // namespace

DesktopCliStatus set_enabled(App& app, bool enabled) {
    if (enabled) {
        enable(app);
    } else {
        with_general_error([&] { files::remove_file(flag_file(app)); });
        shutdown(app);
    }
    return desktop_cli_status(app);
}

void add_commands(Commands& commands) {
    commands.in_background("desktop_cli_status", desktop_cli_status);
    commands.in_background("set_desktop_cli_enabled", set_enabled, "enabled");
    commands.in_background("install_desktop_cli", [](App& app) {
        install_launcher(endpoint_file(app));
        return desktop_cli_status(app);
    });
    commands.in_background("uninstall_desktop_cli", [](App& app) {
        launcher().remove();
        return desktop_cli_status(app);
    });
    commands.in_background("install_desktop_cli_skill", [](App& app) {
        install_skill();
        return desktop_cli_status(app);
    });
    commands.in_background("uninstall_desktop_cli_skill", [](App& app) {
        uninstall_skill();
        return desktop_cli_status(app);
    });
    commands.in_background("desktop_cli_skill_material", skill_material);
}

void on_start(App& app) {
    refresh_launcher(endpoint_file(app));
    std::error_code unreadable;
    if (!std::filesystem::exists(flag_file(app), unreadable)) return shutdown(app);
    try {
        start_server(app);
    } catch (const Failure& failure) {
        log_line("[desktop-cli] initialization failed: {}", failure.message());
    }
}

void on_exit(App& app) {
    shutdown(app);
}

}  // namespace desktop_lib::commands::automation
