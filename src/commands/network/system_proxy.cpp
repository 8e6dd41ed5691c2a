#include "commands/network/system_proxy.h"

#include <gio/gio.h>

#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/paths.h"
#include "commands/network/network_proxy/system_settings.h"

namespace desktop_lib::commands::system_proxy {

using namespace std::chrono_literals;
using files::Path;

namespace {

// What the desktop is told about a script.
struct Setting {
    std::string mode, url;
    bool operator==(const Setting&) const = default;
};

class DesktopSettings {
 public:
    // The schema has to be there: asking for a missing one ends the process.
    DesktopSettings() : settings_(g_settings_new("org.gnome.system.proxy"), g_object_unref) {}

    Setting read() const { return {text("mode"), text("autoconfig-url")}; }
    // False when the desktop doesn't let us, or somebody else was quicker.
    bool write(const Setting& setting) const {
        // The address first: no moment names a script that isn't meant.
        const bool written =
            g_settings_set_string(settings_.get(), "autoconfig-url", setting.url.c_str()) &&
            g_settings_set_string(settings_.get(), "mode", setting.mode.c_str());
        g_settings_sync();
        return written && read() == setting;
    }

 private:
    std::string text(const char* key) const {
        const std::unique_ptr<char, decltype(&g_free)> value(
            g_settings_get_string(settings_.get(), key), g_free);
        return value.get();
    }
    std::unique_ptr<GSettings, decltype(&g_object_unref)> settings_;
};

// The user's own setting while ours holds.
struct Journal {
    std::string pac_url;
    bool foreign_enabled = false;
    std::string foreign_mode, foreign_url;

    static constexpr auto fields = std::tuple{
        json::required("pac_url", &Journal::pac_url),
        json::defaulted("foreign_enabled", &Journal::foreign_enabled),
        json::defaulted("foreign_mode", &Journal::foreign_mode),
        json::defaulted("foreign_url", &Journal::foreign_url),
    };
};

Path folder() {
    return paths::home_folder().value_or("/") / ".korvel";
}
Path journal_path() {
    return folder() / "system-proxy-v2.json";
}

std::optional<files::Lock> take_lock() {
    files::make_private_folder(folder());
    return files::Lock::take(folder() / "system-proxy-v2.lock", 0ms, files::Links::refuse);
}

// Keeps the journal when the setting can't be given back.
Problem restore(const Path& journal) {
    const auto text = files::read_if_exists(journal, 64 << 10);
    if (!text) return std::nullopt;
    const auto before = json::read<Journal>(*text);
    if (network_proxy::system_settings().known) {
        const DesktopSettings desktop;
        const Setting ours{"auto", before.pac_url};
        const Setting theirs{before.foreign_mode.empty() ? "none" : before.foreign_mode,
                             before.foreign_url};
        if (desktop.read() == ours && !desktop.write(theirs)) return "restore_failed";
    }
    files::remove_file(journal);
    return std::nullopt;
}

Guarded<std::optional<files::Lock>>& held() {
    static Guarded<std::optional<files::Lock>> held;
    return held;
}

Problem change(const std::string& pac_url) {
    if (auto problem = restore(journal_path())) return problem;
    const DesktopSettings desktop;
    const auto before = desktop.read();
    if (before.mode == "manual" || (before.mode == "auto" && !before.url.empty()))
        return "foreign_proxy";
    try {
        files::write_atomic(journal_path(), json::to_text(Journal{pac_url, before.mode != "none",
                                                                  before.mode, before.url}));
    } catch (const Failure&) {
        return "record_failed";
    }
    if (desktop.write({"auto", pac_url})) return std::nullopt;
    restore(journal_path());
    return "no_permission";
}

}  // namespace

Problem lease(const std::string& pac_url) {
    if (!network_proxy::system_settings().known) return "unsupported";
    return held().with([&](std::optional<files::Lock>& held) -> Problem {
        try {
            auto lock = held ? std::nullopt : take_lock();
            if (!lock) return "busy";
            if (auto problem = change(pac_url)) return problem;
            held = std::move(lock);
            return std::nullopt;
        } catch (const Failure&) {
            return "record_failed";
        }
    });
}

Problem release() {
    return held().with([](std::optional<files::Lock>& held) -> Problem {
        if (!held) return std::nullopt;
        try {
            if (auto problem = restore(journal_path())) return problem;
        } catch (const Failure&) {
            return "restore_failed";
        }
        held.reset();
        return std::nullopt;
    });
}

void undo_leftover() {
    const auto older = folder() / "system-proxy.json";
    if (!files::is_file(journal_path()) && !files::is_file(older)) return;
    Problem problem;
    try {
        const auto lock = take_lock();
        problem = lock ? restore(journal_path()) : "busy";
        if (lock && !problem) problem = restore(older);
    } catch (const Failure&) {
        problem = "record_failed";
    }
    if (problem) log_line("[system-proxy] startup recovery: {}", *problem);
}

void on_start(App&) {
    std::thread(undo_leftover).detach();
}

}  // namespace desktop_lib::commands::system_proxy
