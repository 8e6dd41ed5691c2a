#pragma once

#include <functional>
#include <string_view>

#include "base/descriptor.h"
#include "base/failure.h"
#include "shell/gobject.h"

namespace korvel::shell {

// Calls other programs of the desktop and services of the system over D-Bus.

struct BusMethod {
    const char* service;
    const char* object;
    const char* interface;
    const char* name;
};

// Calls a service of the user's desktop without waiting for it. `done` gets the reply, or null if
// the call failed. Use this on the window's thread, where `done` is called as well. Takes ownership
// of `arguments`.
void call_session_bus(const BusMethod& method, GVariant* arguments,
                      std::function<void(GVariant* reply)> done);

// Finds out whether a service is running or can be started, without waiting. `done` gets the result
// on the window's thread.
void find_session_service(const char* service, std::function<void(bool)> done);

// Calls `handler` for every signal of the interface, until the program ends. Call it on the
// window's thread.
void watch_session_bus(const char* interface,
                       std::function<void(std::string_view signal, GVariant* values)> handler);

// ---- Calls that wait for the reply

enum class Bus { session, system };

struct BusReply {
    GValues values;
    Descriptor descriptor;  // Empty unless the service has sent one.
};

// Thrown if the service isn't running on this bus and can't be started.
class NoSuchService : public Failure {
    using Failure::Failure;
};

// Calls a service and waits for its reply, at most a second. Call it only on threads that may
// wait. The reply must have the given D-Bus type, such as "(u)". Throws a Failure with the bus's
// own reason. Takes ownership of `arguments`.
BusReply call_bus_and_wait(Bus bus, const BusMethod& method, GVariant* arguments,
                           const char* reply_type);

}  // namespace korvel::shell
