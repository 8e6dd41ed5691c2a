#include "deployment.h"

#include <cstdlib>

#include "base/failure.h"

namespace desktop_lib::deployment {

namespace {

std::string environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// "http://127.0.0.1:PORT" or the same with localhost, and nothing after the port.
bool is_loopback_origin(const std::string& address) {
    for (const std::string_view start : {"http://127.0.0.1:", "http://localhost:"}) {
        if (!address.starts_with(start)) continue;
        const auto port = std::string_view(address).substr(start.size());
        return !port.empty() && port.find_first_not_of("0123456789") == port.npos;
    }
    return false;
}

std::string read_stand_in() {
    auto address = development() ? environment("KORVEL_DEV_SERVICE") : "";
    if (address.empty() || is_loopback_origin(address)) return address;
    throw Failure("KORVEL_DEV_SERVICE must be http://127.0.0.1:PORT");
}

}  // namespace

bool development() {
    static const bool on = environment("KORVEL_ROUTE_STATE_DEV") == "1";
    return on;
}

const std::string& stand_in() {
    static const std::string address = read_stand_in();
    return address;
}

std::string outside(const std::string& address) {
    if (stand_in().empty()) return address;
    const auto host = address.find("://") + 3;
    const auto path = address.find_first_of("/?", host);
    return path == std::string::npos ? stand_in() : stand_in() + address.substr(path);
}

}  // namespace desktop_lib::deployment
