#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/times.h"
#include "net/task.h"

// The gateway is the server of Korvel's service that passes requests on to the models. The proxy
// asks it regularly what it can do.
namespace desktop_lib::commands::codex_http_proxy {

using namespace korvel;

struct ProxyShared;

// What the gateway can do. Everything is false if it doesn't answer.
struct GatewayCaps {
    std::string probed_base;  // The address of the gateway that these values describe.
    times::Steady probed_at;
    bool probe_ok = false;
    bool zstd = false;  // It accepts compressed requests.
    // Whether the gateway can store pictures and files, so that requests needn't contain them
    // (assets.h).
    bool image_presign = false;
    bool file_presign = false;
};

// Asks the gateway what it can do, unless the last answer is still valid.
Task<void> probe_gateway(ProxyShared& proxy);

// Calls `probe_gateway` every 30 seconds.
Task<void> caps_probe_loop(ProxyShared& proxy);

}  // namespace desktop_lib::commands::codex_http_proxy
