#include "commands/desktop/power.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>

#include "base/descriptor.h"
#include "base/guarded.h"
#include "base/log.h"
#include "deployment.h"

namespace desktop_lib::commands::power {

namespace {

constexpr int patience_ms = 1000;  // For each of the two services.
constexpr auto reason = "Korvel 正在为手机和工具保持连接";

struct Answer {
    std::shared_ptr<GVariant> values;
    Descriptor descriptor;  // When the service hands one over.
};

std::string take_text(GError* error) {
    const std::string text = error->message;
    g_error_free(error);
    return text;
}

std::shared_ptr<GDBusConnection> connect(GBusType bus) {
    GError* error = nullptr;
    auto* connection = g_bus_get_sync(bus, nullptr, &error);
    if (!connection) throw Failure(take_text(error));
    g_dbus_connection_set_exit_on_close(connection, false);
    return {connection, g_object_unref};
}

Answer call(GBusType bus, const char* service, const char* object, const char* interface,
            const char* method, GVariant* arguments, const char* answer_type) {
    const std::shared_ptr<GVariant> sent(g_variant_ref_sink(arguments), g_variant_unref);
    const auto connection = connect(bus);
    GError* error = nullptr;
    GUnixFDList* descriptors = nullptr;
    auto* values = g_dbus_connection_call_with_unix_fd_list_sync(
        connection.get(), service, object, interface, method, arguments,
        G_VARIANT_TYPE(answer_type), G_DBUS_CALL_FLAGS_NONE, patience_ms, nullptr, &descriptors,
        nullptr, &error);
    if (!values) throw Failure(take_text(error));

    Answer answer{{values, g_variant_unref}, {}};
    if (descriptors) {
        answer.descriptor = Descriptor(g_unix_fd_list_get(descriptors, 0, nullptr));
        g_object_unref(descriptors);
    }
    return answer;
}

// The system stays awake as long as somebody holds the descriptor: also a crash lets it sleep.
class SystemAwake {
 public:
    SystemAwake()
        : held_(
              call(G_BUS_TYPE_SYSTEM, "org.freedesktop.login1", "/org/freedesktop/login1",
                   "org.freedesktop.login1.Manager", "Inhibit",
                   g_variant_new("(ssss)", "idle:sleep", deployment::product_name, reason, "block"),
                   "(h)")
                  .descriptor) {}

 private:
    Descriptor held_;
};

// The display stays on until we say otherwise or our connection to the bus ends.
class DisplayAwake {
 public:
    DisplayAwake() {
        const auto answer =
            screen_saver("Inhibit", g_variant_new("(ss)", deployment::product_name, reason), "(u)");
        g_variant_get(answer.values.get(), "(u)", &cookie_);
    }
    DisplayAwake(const DisplayAwake&) = delete;
    ~DisplayAwake() {
        try {
            screen_saver("UnInhibit", g_variant_new("(u)", cookie_), "()");
        } catch (const Failure& failure) {
            log_line("[power] the display stays awake: {}", failure.message());
        }
    }

 private:
    static Answer screen_saver(const char* method, GVariant* arguments, const char* answer_type) {
        constexpr auto service = "org.freedesktop.ScreenSaver";
        return call(G_BUS_TYPE_SESSION, service, "/org/freedesktop/ScreenSaver", service, method,
                    arguments, answer_type);
    }

    std::uint32_t cookie_ = 0;
};

struct Held {
    std::unique_ptr<SystemAwake> system;
    std::unique_ptr<DisplayAwake> display;
};
Guarded<Held>& held() {
    static Guarded<Held> held;
    return held;
}

}  // namespace

void keep_awake(bool system, bool display) {
    held().with([&](Held& held) {
        Held taken;
        try {
            if (system && !held.system) taken.system = std::make_unique<SystemAwake>();
            if (display && !held.display) taken.display = std::make_unique<DisplayAwake>();
        } catch (const Failure& failure) {
            throw Failure(fmt::format("当前系统无法阻止自动睡眠：{}", failure.message()));
        }
        if (!system || taken.system) held.system = std::move(taken.system);
        if (!display || taken.display) held.display = std::move(taken.display);
    });
}

void on_exit(App&) {
    keep_awake(false, false);
}

void add_commands(Commands& commands) {
    commands.on_main_thread("set_prevent_sleep", keep_awake, "system", "display");
}

}  // namespace desktop_lib::commands::power
