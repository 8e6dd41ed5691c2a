#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace korvel {

// Stands before a server on this machine that would serve anybody. It reads how a connection begins
// and carries its bytes from then on, or refuses it with an empty answer 403. It has a thread of
// its own.
class Gatekeeper {
 public:
    struct Rules {
        // Takes the head of the first request, up to its empty line, and gives what the server gets
        // in its place; nothing refuses the connection.
        std::function<std::optional<std::string>(const std::string& head)> admit;
        // Where the server listens. Nothing while it doesn't; a connection waits three seconds for
        // it. May block.
        std::function<std::optional<std::uint16_t>()> server_port;
    };

    // Throws a Failure with the system's reason when there is no port or thread to be had.
    Gatekeeper(const std::string& thread_name, Rules rules);
    // Cuts all connections.
    ~Gatekeeper();

    std::uint16_t port() const;

 private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace korvel
