#include "deployment.h"

#include <cstdlib>

#include "base/failure.h"
#include "base/url.h"

// Nobody has the private key that belongs to this default key. To publish releases, build with a
// key of your own.
#ifndef KORVEL_UPDATE_KEY
#define KORVEL_UPDATE_KEY                                                                          \
    "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXk6IDg0Qzk5NTA4MDVEQTk5Q0MKUldUTW1kb0ZDSlhK" \
    "aEp2MXRZV3hqYkNpVExHOGRZU25wK1p2aGpZQmJUTm9JQW9IUDJxdE9YZ08K"
#endif

namespace desktop_lib::deployment {

const char* const version = "0.41.50";

namespace {

constexpr std::string_view test_key =
    "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXk6IDc5NkM2RTZGNzQ3MzY1NzQKUldSMFpYTjBiMjVz"
    "ZVd2YXIwdlNDNWRpK213aGR1bWhmQ3JNWGlaTnJoS1BOcC84Y2RscUFMaTYK";

std::string environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// Returns whether the address is "http://127.0.0.1:PORT" or "http://localhost:PORT", with nothing
// after the port.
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
    return environment("KORVEL_ROUTE_STATE_DEV") == "1";
}

const std::string& stand_in() {
    // Read once, so later changes to the variable have no effect. If read_stand_in() throws,
    // nothing is stored and the next call tries again.
    static const std::string address = read_stand_in();
    return address;
}

std::string outside(const std::string& address) {
    if (stand_in().empty()) return address;
    const auto host = address.find("://") + 3;
    const auto path = address.find_first_of("/?", host);
    return path == std::string::npos ? stand_in() : stand_in() + address.substr(path);
}

std::string_view update_key() {
    return stand_in().empty() ? KORVEL_UPDATE_KEY : test_key;
}

bool is_private(const Url& url) {
    const bool is_here = url.host == "localhost" || url.host == "127.0.0.1";
    return url.scheme == "https" || (url.scheme == "http" && is_here && development());
}

}  // namespace desktop_lib::deployment
