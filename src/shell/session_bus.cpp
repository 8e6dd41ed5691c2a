#include "shell/session_bus.h"

#include <gio/gio.h>

namespace korvel::shell {

namespace {

constexpr int patience_ms = 3000;

struct Request {
    BusMethod method;
    GVariant* arguments;
    std::function<void(GVariant*)> done;

    ~Request() { g_variant_unref(arguments); }
};

void finish(GObject* connection, GAsyncResult* result, gpointer data) {
    const std::unique_ptr<Request> request(static_cast<Request*>(data));
    auto* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr);
    request->done(answer);
    if (answer) g_variant_unref(answer);
}

// The connection is the process's own one, which GLib keeps.
GDBusConnection* connection_of(GAsyncResult* result) {
    auto* connection = g_bus_get_finish(result, nullptr);
    // The program goes on when the bus ends.
    if (connection) g_dbus_connection_set_exit_on_close(connection, false);
    return connection;
}

void send(GObject*, GAsyncResult* result, gpointer data) {
    std::unique_ptr<Request> request(static_cast<Request*>(data));
    auto* connection = connection_of(result);
    if (!connection) return request->done(nullptr);

    const auto& method = request->method;
    g_dbus_connection_call(connection, method.service, method.object, method.interface, method.name,
                           request->arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, patience_ms,
                           nullptr, finish, request.release());
    g_object_unref(connection);
}

using SignalHandler = std::function<void(std::string_view signal, GVariant* values)>;

struct Watch {
    std::string interface;
    SignalHandler handler;
};

void pass_on(GDBusConnection*, const char*, const char*, const char*, const char* signal,
             GVariant* values, gpointer data) {
    static_cast<Watch*>(data)->handler(signal, values);
}

void subscribe(GObject*, GAsyncResult* result, gpointer data) {
    auto* watch = static_cast<Watch*>(data);
    auto* connection = connection_of(result);
    if (!connection) return delete watch;
    // The connection is kept: without it the subscription would end.
    g_dbus_connection_signal_subscribe(connection, nullptr, watch->interface.c_str(), nullptr,
                                       nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE, pass_on, watch,
                                       [](gpointer data) { delete static_cast<Watch*>(data); });
}

}  // namespace

void call_session_bus(const BusMethod& method, GVariant* arguments,
                      std::function<void(GVariant*)> done) {
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, send,
              new Request{method, g_variant_ref_sink(arguments), std::move(done)});
}

void find_session_service(const char* service, std::function<void(bool)> done) {
    // Any call starts a service that doesn't run yet.
    const BusMethod ping = {service, "/", "org.freedesktop.DBus.Peer", "Ping"};
    call_session_bus(ping, g_variant_new("()"), std::move(done));
}

void watch_session_bus(const char* interface, SignalHandler handler) {
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, subscribe, new Watch{interface, std::move(handler)});
}

}  // namespace korvel::shell
