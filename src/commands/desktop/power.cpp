#include "commands/desktop/power.h"

#include <gio/gio.h>
#include <sys/statvfs.h>

#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "deployment.h"
#include "shell/dbus.h"

namespace desktop_lib::commands::power {

using shell::Bus;

namespace {

constexpr auto reason = "Korvel 正在为手机和工具保持连接";

// Returns false in most virtual machines, which can't sleep, and in containers, whose programs
// can't send the system to sleep.
bool system_can_sleep() {
    constexpr auto states = "/sys/power/state";
    struct statvfs place;
    if (::statvfs(states, &place) != 0 || (place.f_flag & ST_RDONLY)) return false;
    return !text::trim(files::read(states)).empty();
}

// Asks a service of the desktop to keep the system or the display awake until this object is
// destroyed. The request also ends if our connection to D-Bus is closed, for example by a crash.
// Does nothing if the desktop has no such service.
class DesktopRequest {
 public:
    DesktopRequest(const shell::BusMethod& inhibit, GVariant* arguments, const char* release)
        : release_(inhibit) {
        release_.name = release;
        try {
            const auto reply = call_bus_and_wait(Bus::session, inhibit, arguments, "(u)");
            g_variant_get(reply.values.get(), "(u)", &cookie_.emplace());
        } catch (const shell::NoSuchService&) {
        }
    }
    DesktopRequest(const DesktopRequest&) = delete;
    ~DesktopRequest() {
        if (!cookie_) return;
        try {
            call_bus_and_wait(Bus::session, release_, g_variant_new("(u)", *cookie_), "()");
        } catch (const Failure& failure) {
            log_line("[power] {} isn't released: {}", release_.service, failure.message());
        }
    }

 private:
    shell::BusMethod release_;
    std::optional<std::uint32_t> cookie_;
};

// Keeps the system awake until this object is destroyed. For that, logind gives us a descriptor,
// and lets the system sleep again when the descriptor is closed. So a crash also ends the request.
class SystemAwake {
 public:
    SystemAwake() {
        try {
            held_ = call_bus_and_wait(Bus::system,
                                      {"org.freedesktop.login1", "/org/freedesktop/login1",
                                       "org.freedesktop.login1.Manager", "Inhibit"},
                                      g_variant_new("(ssss)", "idle:sleep",
                                                    deployment::product_name, reason, "block"),
                                      "(h)")
                        .descriptor;
        } catch (const Failure&) {
            if (system_can_sleep()) throw;
        }
        // Before version 257, logind ignores our request when the user's own desktop sends the
        // system to sleep. GNOME, MATE and Cinnamon ask their session manager first, so send a
        // request to that, too.
        constexpr auto manager = "org.gnome.SessionManager";
        constexpr unsigned no_window = 0, suspending = 4;
        try {
            desktop_.emplace(
                shell::BusMethod{manager, "/org/gnome/SessionManager", manager, "Inhibit"},
                g_variant_new("(susu)", deployment::product_name, no_window, reason, suspending),
                "Uninhibit");
        } catch (const Failure& failure) {
            log_line("[power] the desktop may suspend the system: {}", failure.message());
        }
    }

 private:
    Descriptor held_;
    std::optional<DesktopRequest> desktop_;
};

std::unique_ptr<DesktopRequest> keep_display_awake() {
    constexpr auto screen_saver = "org.freedesktop.ScreenSaver";
    return std::make_unique<DesktopRequest>(
        shell::BusMethod{screen_saver, "/org/freedesktop/ScreenSaver", screen_saver, "Inhibit"},
        g_variant_new("(ss)", deployment::product_name, reason), "UnInhibit");
}

struct Held {
    std::unique_ptr<SystemAwake> system;
    std::unique_ptr<DesktopRequest> display;
};
Guarded<Held>& held() {
    static Guarded<Held> held;
    return held;
}

// Keeps the system or the display awake, or lets them sleep again. Waits up to three seconds for
// the desktop's services. Throws a Failure that the user can read; then nothing has changed.
void keep_awake(bool system, bool display) {
    held().with([&](Held& held) {
        Held taken;
        try {
            if (system && !held.system) taken.system = std::make_unique<SystemAwake>();
            if (display && !held.display) taken.display = keep_display_awake();
        } catch (const Failure& failure) {
            log_line("[power] the system may sleep: {}", failure.message());
            throw Failure(
                "当前系统无法阻止自动睡眠：请求没有被接受，请在系统的电源设置中关闭自动睡眠");
        }
        if (!system || taken.system) held.system = std::move(taken.system);
        if (!display || taken.display) held.display = std::move(taken.display);
    });
}

}  // namespace

void on_exit(App&) {
    keep_awake(false, false);
}

void add_commands(Commands& commands) {
    commands.in_order("set_prevent_sleep", keep_awake, "system", "display");
}

}  // namespace desktop_lib::commands::power
