#pragma once

#include <functional>
#include <string_view>

#include "base/descriptor.h"
#include "base/failure.h"
#include "shell/gobject.h"

namespace korvel::shell {

// The desktop's other programs and the system's services, by D-Bus.

struct BusMethod {
    const char* service;
    const char* object;
    const char* interface;
    const char* name;
};

// On the window's thread: calls a service of the user's desktop without waiting for it. `done` gets
// the answer there, null when the call failed. Takes the arguments over.
void call_session_bus(const BusMethod& method, GVariant* arguments,
                      std::function<void(GVariant* answer)> done);

// The same, asking only whether a service runs or can be started.
void find_session_service(const char* service, std::function<void(bool)> done);

// On the window's thread: `handler` gets every signal of the interface from now on, as long as the
// program runs.
void watch_session_bus(const char* interface,
                       std::function<void(std::string_view signal, GVariant* values)> handler);

// ---- Waiting for the answer

enum class Bus { session, system };

struct BusAnswer {
    GValues values;
    Descriptor descriptor;  // When the service hands one over.
};

// Nothing on this bus has the service's name, and nothing can be started for it.
class NoSuchService : public Failure {
    using Failure::Failure;
};

// On any thread that may wait, a second at most. The answer has the given type, as in "(u)". Fails
// with the bus's own reason. Takes the arguments over.
BusAnswer ask_bus(Bus bus, const BusMethod& method, GVariant* arguments, const char* answer_type);

}  // namespace korvel::shell
