#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace korvel {

// Protects a server on this machine that would serve anybody. Clients connect to the gatekeeper,
// which reads the head of their first request. It then connects them to the server, or refuses them
// with an empty 403 response. It has a thread of its own.
class Gatekeeper {
 public:
    struct Rules {
        // Gets the head of the first request, including the empty line at its end. Returns the head
        // that the server gets instead, or nothing to refuse the connection.
        std::function<std::optional<std::string>(const std::string& head)> admit;
        // Returns the server's port, or nothing while the server doesn't listen. The client's
        // connection then waits up to three seconds for the server. The function may block.
        std::function<std::optional<std::uint16_t>()> server_port;
    };

    // Throws a SystemFailure if no port is available, a std::system_error if no thread is.
    Gatekeeper(const std::string& thread_name, Rules rules);
    // Cuts all connections.
    ~Gatekeeper();

    std::uint16_t port() const;

 private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace korvel
