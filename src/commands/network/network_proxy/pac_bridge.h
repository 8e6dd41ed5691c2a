#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "base/times.h"
#include "commands/network/network_proxy/pac_script.h"
#include "net/http_server.h"

namespace desktop_lib::commands::network_proxy {

// A proxy on this computer that forwards each request to the proxies that a proxy script names. If
// the script is missing or fails, the request fails. Callable from any thread.
class PacBridge {
 public:
    // `script_url` is called for each request, since the system's settings may change.
    explicit PacBridge(std::function<std::string()> script_url);

    // Returns "http://korvel:PASSWORD@127.0.0.1:PORT". The password keeps out other users of this
    // computer, who can reach the port, too.
    std::string address() const;

 private:
    struct Loaded {
        std::string url;
        std::shared_ptr<PacScript> script;  // Null if the file at `url` isn't a script.
        times::Steady good_until;
    };

    Task<void> serve(http::Exchange& exchange);
    Task<bool> serve_by_script(http::Exchange& exchange);
    Task<std::vector<http::ProxyChoice>> proxies_for(std::string url);
    Task<std::shared_ptr<PacScript>> current_script();
    // Moves proxies that haven't responded recently to the end.
    void sort(std::vector<http::ProxyChoice>& proxies);

    const std::function<std::string()> script_url_;
    const std::string user_;  // "korvel:PASSWORD"
    TaskMutex mutex_;
    Loaded loaded_;  // Guarded by `mutex_`.
    // The time of each proxy's last timeout.
    Guarded<std::map<std::string, times::Steady>> unresponsive_;
    http::Server server_;
};

}  // namespace desktop_lib::commands::network_proxy
