#include "commands/network_proxy/pac_bridge.h"

#include "base/failure.h"

namespace desktop_lib::commands::network_proxy {

std::string pac_bridge_address() {
    throw Failure("the system's proxy script can't be used yet");
}

}  // namespace desktop_lib::commands::network_proxy
