#pragma once

#include <memory>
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
    std::unique_ptr<Engine> engine_;
};

}  // namespace desktop_lib::commands::network_proxy
