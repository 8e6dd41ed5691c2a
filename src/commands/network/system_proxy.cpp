#include "commands/network/system_proxy.h"

#include <gio/gio.h>

#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/paths.h"
#include "commands/network/network_proxy/system_settings.h"
#include "shell/gobject.h"

namespace desktop_lib::commands::system_proxy {

using namespace std::chrono_literals;
using files::Path;

namespace {

// The desktop's proxy mode, and the address of its proxy script.
struct Setting {
    std::string mode, url;
    bool operator==(const Setting&) const = default;
};

class DesktopSettings {
 public:
    // Create this only if the schema is installed: otherwise, `g_settings_new` ends the process.
    DesktopSettings() : settings_(g_settings_new("org.gnome.system.proxy")) {
        g_settings_delay(settings_.get());
    }

    Setting read() const { return {text("mode"), text("autoconfig-url")}; }
    // Returns false if the setting is locked, or another program has changed it at the same time.
    bool write(const Setting& setting) const {
        const bool written =
            g_settings_set_string(settings_.get(), "autoconfig-url", setting.url.c_str()) &&
            g_settings_set_string(settings_.get(), "mode", setting.mode.c_str());
        // Apply both values together, so that a crash can't leave one without the other.
        g_settings_apply(settings_.get());
        g_settings_sync();
        return written && read() == setting;
    }

 private:
    std::string text(const char* key) const {
        return shell::GText(g_settings_get_string(settings_.get(), key)).get();
    }
    shell::Reference<GSettings> settings_;
};

// The user's own proxy setting (the members with "foreign"), saved in a file while the desktop uses
// our proxy script at `pac_url`.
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

// Restores the user's own proxy setting from the journal file, except for what the user has changed
// since. If this fails, the file stays for another attempt.
Problem restore(const Path& journal) {
    const auto text = files::read_if_exists(journal, 64 << 10);
    if (!text) return std::nullopt;
    const auto info = network_proxy::system_proxy_info();
    if (!info.probed) return "unsupported";
    Journal before;
    try {
        before = json::read<Journal>(*text);
    } catch (const Failure&) {
        // The journal is damaged, so the user's setting is lost. Remove at least our own script,
        // which the user can't have chosen.
        if (info.ours) before.pac_url = *info.pac_url;
    }
    const DesktopSettings desktop;
    auto setting = desktop.read();
    if (!before.pac_url.empty() && setting.url == before.pac_url) {
        const bool known = before.foreign_mode == "auto" || before.foreign_mode == "manual";
        if (setting.mode == "auto") setting.mode = known ? before.foreign_mode : "none";
        setting.url = before.foreign_url;
        if (!desktop.write(setting)) return "restore_failed";
    }
    files::remove_file(journal);
    return std::nullopt;
}

struct Lease {
    std::optional<files::Lock> lock;  // Held until the lease ends.
    bool refused = false;             // Set at the program's exit: no new lease may begin.
};
Guarded<Lease>& current_lease() {
    static Guarded<Lease> lease;
    return lease;
}

Problem change(const std::string& pac_url) {
    if (auto problem = restore(journal_path())) return problem;
    const auto info = network_proxy::system_proxy_info();
    if (!info.probed) return "unsupported";
    if (info.fixed || (info.pac && !info.ours)) return "foreign_proxy";
    const DesktopSettings desktop;
    // If our script is set although there was no journal, an earlier run has left it behind. Then
    // assume that the user wants no proxy.
    const auto before = info.ours ? Setting{"none", ""} : desktop.read();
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

Problem end(Lease& lease) {
    if (!lease.lock) return std::nullopt;
    try {
        if (auto problem = restore(journal_path())) return problem;
    } catch (const Failure&) {
        return "restore_failed";
    }
    lease.lock.reset();
    return std::nullopt;
}

}  // namespace

Problem lease(const std::string& pac_url) {
    return current_lease().with([&](Lease& lease) -> Problem {
        if (lease.lock || lease.refused) return "busy";
        try {
            auto lock = take_lock();
            if (!lock) return "busy";
            if (auto problem = change(pac_url)) return problem;
            lease.lock = std::move(lock);
            return std::nullopt;
        } catch (const Failure&) {
            return "record_failed";
        }
    });
}

Problem release() {
    return current_lease().with(end);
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

// If the user's own proxy setting can't be restored now, its journal file stays, and the next start
// of Korvel tries again.
void on_exit(App&) {
    current_lease().with([](Lease& lease) {
        lease.refused = true;
        end(lease);
    });
}

}  // namespace desktop_lib::commands::system_proxy
