#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "net/http_client.h"

namespace desktop_lib::commands::network_proxy {

// A proxy auto-configuration script: foreign code that names the proxies for an address. It gets at
// most a second for each answer and reaches nothing but name look-ups. Callable from any thread,
// and blocks.
class PacScript {
 public:
    // Throws a Failure when it is of no use.
    explicit PacScript(const std::string& source);
    ~PacScript();

    // In the order in which they are to be tried. Throws a Failure when the script gives none.
    std::vector<http::ProxyChoice> proxies_for(const std::string& url, const std::string& host);

 private:
    struct Engine;
    struct Loan;

    const std::string source_;
    // A script may look up a name for many seconds; others get an engine of their own meanwhile.
    std::mutex mutex_;
    std::condition_variable returned_;
    std::vector<std::unique_ptr<Engine>> idle_;
    std::size_t engines_ = 0;
};

}  // namespace desktop_lib::commands::network_proxy
