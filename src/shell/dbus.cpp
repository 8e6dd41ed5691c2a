#include "shell/dbus.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>

#include "base/blocking.h"
#include "base/failure.h"

namespace korvel::shell {

namespace {

constexpr int patience_ms = 3000, waiting_patience_ms = 1000;

// The connection to the bus, made with its first use. What asks for it is served in order.
class SessionBus {
 public:
    // Null when there is no bus.
    using User = std::function<void(GDBusConnection*)>;

    void use(User user) {
        if (connection_ && !g_dbus_connection_is_closed(connection_)) return user(connection_);
        waiting_.push_back(std::move(user));
        if (waiting_.size() == 1) g_bus_get(G_BUS_TYPE_SESSION, nullptr, connected, this);
    }

 private:
    static void connected(GObject*, GAsyncResult* result, gpointer data) {
        auto& bus = *static_cast<SessionBus*>(data);
        if (bus.connection_) g_object_unref(bus.connection_);
        bus.connection_ = g_bus_get_finish(result, nullptr);
        // The program goes on when the bus ends.
        if (bus.connection_) g_dbus_connection_set_exit_on_close(bus.connection_, false);
        for (const auto& user : std::exchange(bus.waiting_, {})) user(bus.connection_);
    }

    GDBusConnection* connection_ = nullptr;
    std::vector<User> waiting_;
};
SessionBus& session_bus() {
    static SessionBus bus;
    return bus;
}

using Done = std::function<void(GVariant* answer)>;

void finish(GObject* connection, GAsyncResult* result, gpointer data) {
    const std::unique_ptr<Done> done(static_cast<Done*>(data));
    auto* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr);
    (*done)(answer);
    if (answer) g_variant_unref(answer);
}

using SignalHandler = std::function<void(std::string_view signal, GVariant* values)>;

void pass_on(GDBusConnection*, const char*, const char*, const char*, const char* signal,
             GVariant* values, gpointer data) {
    (*static_cast<SignalHandler*>(data))(signal, values);
}

std::string take_text(GError* error) {
    const std::string text = error->message;
    g_error_free(error);
    return text;
}

std::shared_ptr<GDBusConnection> connect_now(Bus bus) {
    GError* error = nullptr;
    auto* connection = g_bus_get_sync(bus == Bus::system ? G_BUS_TYPE_SYSTEM : G_BUS_TYPE_SESSION,
                                      nullptr, &error);
    if (!connection) throw Failure(take_text(error));
    g_dbus_connection_set_exit_on_close(connection, false);
    return {connection, g_object_unref};
}

}  // namespace

void call_session_bus(const BusMethod& method, GVariant* arguments, Done done) {
    const std::shared_ptr<GVariant> sent(g_variant_ref_sink(arguments), g_variant_unref);
    session_bus().use([=, done = std::move(done)](GDBusConnection* connection) {
        if (!connection) return done(nullptr);
        g_dbus_connection_call(connection, method.service, method.object, method.interface,
                               method.name, sent.get(), nullptr, G_DBUS_CALL_FLAGS_NONE,
                               patience_ms, nullptr, finish, new Done(done));
    });
}

void find_session_service(const char* service, std::function<void(bool)> done) {
    // Any call starts a service that doesn't run yet.
    const BusMethod ping = {service, "/", "org.freedesktop.DBus.Peer", "Ping"};
    call_session_bus(ping, g_variant_new("()"), std::move(done));
}

void watch_session_bus(const char* interface, SignalHandler handler) {
    session_bus().use([=, handler = std::move(handler)](GDBusConnection* connection) {
        if (!connection) return;
        g_dbus_connection_signal_subscribe(
            connection, nullptr, interface, nullptr, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
            pass_on, new SignalHandler(handler),
            [](gpointer data) { delete static_cast<SignalHandler*>(data); });
    });
}

BusAnswer ask_bus(Bus bus, const BusMethod& method, GVariant* arguments, const char* answer_type) {
    const std::shared_ptr<GVariant> sent(g_variant_ref_sink(arguments), g_variant_unref);
    check_may_block("a bus");
    const auto connection = connect_now(bus);
    GError* error = nullptr;
    GUnixFDList* descriptors = nullptr;
    auto* values = g_dbus_connection_call_with_unix_fd_list_sync(
        connection.get(), method.service, method.object, method.interface, method.name, arguments,
        G_VARIANT_TYPE(answer_type), G_DBUS_CALL_FLAGS_NONE, waiting_patience_ms, nullptr,
        &descriptors, nullptr, &error);
    if (!values) {
        const bool missing = g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN);
        const auto reason = take_text(error);
        if (missing) throw NoSuchService(reason);
        throw Failure(reason);
    }

    BusAnswer answer{{values, g_variant_unref}, {}};
    if (descriptors) {
        answer.descriptor = Descriptor(g_unix_fd_list_get(descriptors, 0, nullptr));
        g_object_unref(descriptors);
    }
    return answer;
}

}  // namespace korvel::shell
