/*
 * Calls methods and receives signals on the session bus through one shared connection. Callers
 * hand a function to `use`, which runs it at once or keeps it until the connection attempt has
 * ended. Calls then report through `finish`, and signals through `pass_on`, both run by the main
 * loop. The shared state has no lock, so it relies on being used from one thread.
 */
#include "shell/session_bus.h"

#include <gio/gio.h>

namespace korvel::shell {

namespace {

constexpr int patience_ms = 3000;

// The connection to the bus, made with its first use. What asks for it is served in order.
class SessionBus {
 public:
    // Null when there is no bus.
    using User = std::function<void(GDBusConnection*)>;

    void use(User user) {
        // With an open connection the user runs before `use` returns, otherwise later from
        // `connected`.
        if (connection_ && !g_dbus_connection_is_closed(connection_)) return user(connection_);
        waiting_.push_back(std::move(user));
        // The first one waiting starts the attempt, and later ones join it.
        if (waiting_.size() == 1) g_bus_get(G_BUS_TYPE_SESSION, nullptr, connected, this);
    }

 private:
    static void connected(GObject*, GAsyncResult* result, gpointer data) {
        auto& bus = *static_cast<SessionBus*>(data);
        // `g_bus_get_finish` returns a reference of its own, so the one to an earlier, closed
        // connection has to be dropped.
        if (bus.connection_) g_object_unref(bus.connection_);
        bus.connection_ = g_bus_get_finish(result, nullptr);
        // The program goes on when the bus ends.
        if (bus.connection_) g_dbus_connection_set_exit_on_close(bus.connection_, false);
        // The list is emptied before the users run. One that calls `use` again after a failure
        // thus starts a new attempt instead of changing the list in the middle of this loop.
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
    // Takes over the copy that `call_session_bus` made with `new`, and frees it on return.
    const std::unique_ptr<Done> done(static_cast<Done*>(data));
    auto* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr);
    (*done)(answer);
    // The answer is null after an error or a timeout. Otherwise it is valid during `done` only,
    // unless `done` takes a reference.
    if (answer) g_variant_unref(answer);
}

using SignalHandler = std::function<void(std::string_view signal, GVariant* values)>;

void pass_on(GDBusConnection*, const char*, const char*, const char*, const char* signal,
             GVariant* values, gpointer data) {
    (*static_cast<SignalHandler*>(data))(signal, values);
}

}  // namespace

void call_session_bus(const BusMethod& method, GVariant* arguments, Done done) {
    // New variants have a floating reference. Sinking it keeps the arguments alive while the call
    // waits for the connection, and frees them if there is none.
    const std::shared_ptr<GVariant> sent(g_variant_ref_sink(arguments), g_variant_unref);
    // The capture copies the struct but not its strings, which must stay valid until the
    // connection is there.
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
        // Filters by interface alone, so signals from any sender and object arrive. The handler's
        // copy belongs to the subscription, which deletes it when it ends.
        g_dbus_connection_signal_subscribe(
            connection, nullptr, interface, nullptr, nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
            pass_on, new SignalHandler(handler),
            [](gpointer data) { delete static_cast<SignalHandler*>(data); });
    });
}

}  // namespace korvel::shell
