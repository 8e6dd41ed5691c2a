#include "shell/session_bus.h"

#include <gio/gio.h>

namespace korvel::shell {

namespace {

constexpr int patience_ms = 3000;

struct Request {
    BusMethod method;
    GVariant* arguments;
    std::function<void(bool)> done;

    ~Request() { g_variant_unref(arguments); }
};

void finish(GObject* connection, GAsyncResult* result, gpointer data) {
    const std::unique_ptr<Request> request(static_cast<Request*>(data));
    auto* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr);
    if (answer) g_variant_unref(answer);
    request->done(answer != nullptr);
}

void send(GObject*, GAsyncResult* result, gpointer data) {
    std::unique_ptr<Request> request(static_cast<Request*>(data));
    auto* connection = g_bus_get_finish(result, nullptr);
    if (!connection) return request->done(false);

    const auto& method = request->method;
    g_dbus_connection_call(connection, method.service, method.object, method.interface, method.name,
                           request->arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, patience_ms,
                           nullptr, finish, request.release());
    g_object_unref(connection);
}

}  // namespace

void call_session_bus(const BusMethod& method, GVariant* arguments,
                      std::function<void(bool)> done) {
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, send,
              new Request{method, g_variant_ref_sink(arguments), std::move(done)});
}

}  // namespace korvel::shell
