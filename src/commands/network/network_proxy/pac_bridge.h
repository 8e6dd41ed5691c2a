#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "base/times.h"
#include "commands/network/network_proxy/pac_script.h"
#include "net/http_server.h"

namespace desktop_lib::commands::network_proxy {

// A proxy on this machine that passes each request on as a proxy script says. Where the script is
// missing or fails, the request fails. Callable from any thread.
class PacBridge {
 public:
    // `script_url` is asked for each request.
    explicit PacBridge(std::function<std::string()> script_url);

    // "http://korvel:PASSWORD@127.0.0.1:PORT": other users of this machine reach the port too.
    std::string address() const;

 private:
    struct Loaded {
        std::string url;
        std::shared_ptr<PacScript> script;  // Null: what lies there is none.
        times::Steady good_until;
    };

    Task<void> serve(http::Exchange& exchange);
    Task<bool> serve_by_script(http::Exchange& exchange);
    Task<std::vector<http::ProxyChoice>> proxies_for(std::string url);
    Task<std::shared_ptr<PacScript>> current_script();
    // Those that said nothing lately go last.
    void sort(std::vector<http::ProxyChoice>& proxies);

    const std::function<std::string()> script_url_;
    const std::string user_;  // With the password.
    TaskMutex mutex_;
    Loaded loaded_;                                         // Guarded by the mutex.
    Guarded<std::map<std::string, times::Steady>> silent_;  // Since when, by the proxy's address.
    http::Server server_;
};

}  // namespace desktop_lib::commands::network_proxy
