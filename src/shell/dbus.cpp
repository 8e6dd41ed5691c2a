/*
 * Calls D-Bus methods in two ways. The asynchronous calls and the signal subscriptions share one
 * session bus connection, opened on demand, and GLib's main loop later passes their results to
 * callbacks. The blocking call waits for its connection and its reply on the calling thread, and
 * throws on failure. Both ways take over a floating `arguments` value, so callers can pass a newly
 * made one without freeing it.
 */
#include "shell/dbus.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>

#include "base/blocking.h"
#include "base/failure.h"

namespace korvel::shell {

namespace {

constexpr int patience_ms = 3000, waiting_patience_ms = 1000;

// The connection to the session bus, which is opened at the first call of `use`. Until it is open,
// `use` keeps its callers in a list.
class SessionBus {
 public:
    // Called with the connection, or with null if there is no session bus.
    using User = std::function<void(GDBusConnection*)>;

    // Runs `user` at once if the connection is open, otherwise later. Only the caller that finds
    // the list empty starts the opening, and the others share its result. A closed connection is
    // replaced by a new request.
    void use(User user) {
        if (connection_ && !g_dbus_connection_is_closed(connection_.get())) {
            return user(connection_.get());
        }
        waiting_.push_back(std::move(user));
        if (waiting_.size() == 1) g_bus_get(G_BUS_TYPE_SESSION, nullptr, connected, this);
    }

 private:
    static void connected(GObject*, GAsyncResult* result, gpointer data) {
        auto& bus = *static_cast<SessionBus*>(data);
        bus.connection_.reset(g_bus_get_finish(result, nullptr));
        auto* connection = bus.connection_.get();
        // Turn off GLib's default, which ends the program when the bus closes the connection.
        if (connection) g_dbus_connection_set_exit_on_close(connection, false);
        // `exchange` empties the list first, so that a user may call `use` again while the loop
        // runs, and so that the next call after a failure tries once more.
        for (const auto& user : std::exchange(bus.waiting_, {})) user(connection);
    }

    Reference<GDBusConnection> connection_;
    std::vector<User> waiting_;
};
SessionBus& session_bus() {
    // Never destroyed, so a callback that runs during the program's exit still finds it.
    static auto& bus = *new SessionBus;
    return bus;
}

using Done = std::function<void(GVariant* reply)>;

void finish(GObject* connection, GAsyncResult* result, gpointer data) {
    // Takes over the copy that `call_session_bus` made with `new`. After an error or a timeout the
    // reply is null.
    const std::unique_ptr<Done> done(static_cast<Done*>(data));
    const GValues reply(
        g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr));
    (*done)(reply.get());
}

using SignalHandler = std::function<void(std::string_view signal, GVariant* values)>;

void pass_on(GDBusConnection*, const char*, const char*, const char*, const char* signal,
             GVariant* values, gpointer data) {
    (*static_cast<SignalHandler*>(data))(signal, values);
}

Reference<GDBusConnection> connect_now(Bus bus) {
    GError* error = nullptr;
    Reference<GDBusConnection> connection(g_bus_get_sync(
        bus == Bus::system ? G_BUS_TYPE_SYSTEM : G_BUS_TYPE_SESSION, nullptr, &error));
    if (!connection) throw Failure(GErrorOwner(error)->message);
    g_dbus_connection_set_exit_on_close(connection.get(), false);
    return connection;
}

}  // namespace

void call_session_bus(const BusMethod& method, GVariant* arguments, Done done) {
    // Sinking the floating reference keeps the arguments alive until the connection is open. The
    // pointer is shared because a `std::function` must be copyable.
    const std::shared_ptr<GVariant> sent = GValues(g_variant_ref_sink(arguments));
    session_bus().use([=, done = std::move(done)](GDBusConnection* connection) {
        if (!connection) return done(nullptr);
        g_dbus_connection_call(connection, method.service, method.object, method.interface,
                               method.name, sent.get(), nullptr, G_DBUS_CALL_FLAGS_NONE,
                               patience_ms, nullptr, finish, new Done(done));
    });
}

void find_session_service(const char* service, std::function<void(bool)> done) {
    // D-Bus starts the service for this call if it isn't running yet.
    const BusMethod ping = {service, "/", "org.freedesktop.DBus.Peer", "Ping"};
    // The reply pointer converts to the `bool` that `done` takes, so a reply means true, and an
    // error or a missing bus means false.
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

BusReply call_bus_and_wait(Bus bus, const BusMethod& method, GVariant* arguments,
                           const char* reply_type) {
    // Holds the arguments from the start, so that they are freed also when a step below throws.
    const GValues sent(g_variant_ref_sink(arguments));
    check_may_block("a bus");
    const auto connection = connect_now(bus);
    GError* error = nullptr;
    GUnixFDList* list = nullptr;
    GValues values(g_dbus_connection_call_with_unix_fd_list_sync(
        connection.get(), method.service, method.object, method.interface, method.name, arguments,
        G_VARIANT_TYPE(reply_type), G_DBUS_CALL_FLAGS_NONE, waiting_patience_ms, nullptr, &list,
        nullptr, &error));
    if (!values) {
        const GErrorOwner reason(error);
        if (g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN)) {
            throw NoSuchService(reason->message);
        }
        throw Failure(reason->message);
    }
    const Reference<GUnixFDList> descriptors(list);
    // `g_unix_fd_list_get` returns a duplicate, which goes to the `Descriptor`, while the list
    // closes its own when it is freed. Without a list, the number is -1.
    return {std::move(values), Descriptor(list ? g_unix_fd_list_get(list, 0, nullptr) : -1)};
}

}  // namespace korvel::shell
