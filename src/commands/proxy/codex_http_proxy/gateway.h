#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/times.h"
#include "net/task.h"

// What the proxy learns about the gateway behind its default upstream while it runs.
namespace desktop_lib::commands::codex_http_proxy {

using namespace korvel;

struct ProxyShared;

// What the gateway can do. One that can't be asked can do nothing of this.
struct GatewayCaps {
    std::string probed_base;  // It holds for this base address alone.
    times::Steady probed_at;
    bool probe_ok = false;
    bool zstd = false;  // Takes compressed requests.
    // Gives places for pictures and files, which then need not travel inside of requests.
    bool image_presign = false;
    bool file_presign = false;
};

// Asks the gateway unless the last answer is still good.
Task<void> probe_gateway(ProxyShared& proxy);

// Does so again and again.
Task<void> caps_probe_loop(ProxyShared& proxy);

}  // namespace desktop_lib::commands::codex_http_proxy
