#pragma once

#include <string>

namespace desktop_lib::commands::network_proxy {

// A proxy on this machine that passes each request on as the system's proxy script says. Started
// with its first use, it lasts until the process ends. Gives its address, "http://127.0.0.1:PORT".
std::string pac_bridge_address();

}  // namespace desktop_lib::commands::network_proxy
