#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "net/http_client.h"

namespace desktop_lib::commands::network_proxy {

// A proxy auto-configuration script, which names the proxies for an address. The script is
// untrusted code: it may compute for at most a second for each address, and can do nothing but look
// up names. Callable from any thread. Blocks.
class PacScript {
 public:
    // Throws a Failure if the source isn't a valid script.
    explicit PacScript(const std::string& source);
    ~PacScript();

    // Returns the proxies in the order in which to try them. Throws a Failure if the script names
    // none.
    std::vector<http::ProxyChoice> proxies_for(const std::string& url, const std::string& host);

 private:
    struct Engine;
    struct Loan;

    const std::string source_;
    // Simultaneous calls use separate JavaScript engines. Otherwise, all calls would have to wait
    // when the script spends many seconds on looking up a name.
    std::mutex mutex_;
    std::condition_variable returned_;
    std::vector<std::unique_ptr<Engine>> idle_;
    std::size_t engines_ = 0;
};

}  // namespace desktop_lib::commands::network_proxy
