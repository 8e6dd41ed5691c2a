#pragma once

#include <functional>

typedef struct _GVariant GVariant;

namespace korvel::shell {

struct BusMethod {
    const char* service;
    const char* object;
    const char* interface;
    const char* name;
};

// On the main thread: calls a service of the user's desktop without waiting for it. `done` learns
// on the main thread whether it worked. Takes the arguments over.
void call_session_bus(const BusMethod& method, GVariant* arguments, std::function<void(bool)> done);

}  // namespace korvel::shell
