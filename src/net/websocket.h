#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// One end of a WebSocket connection. Reading and writing may run beside each other in one task.
class WebSocket {
 public:
    struct Message {
        std::string data;
        bool binary = false;
    };

    virtual ~WebSocket() = default;

    // The next message, or nothing when the other end has closed. Stopping it ends the connection.
    virtual Task<std::optional<Message>> read() = 0;
    // Returns when the socket has taken it. Throws PeerGone when the connection has ended.
    virtual Task<void> write(std::string_view data, bool binary = false) = 0;
    // Says goodbye and waits a moment for the other end to do so too.
    virtual Task<void> close(std::uint16_t code = 1000) = 0;
    // The code with which the other end closed; 1006 when the connection broke, 1009 when a message
    // was over the limit.
    virtual std::uint16_t close_code() const = 0;
};

class Exchange;

// Takes the WebSocket upgrade that the request asks for, which is then the request's answer. A
// request that asks for none gets a 400, and the caller null.
Task<std::unique_ptr<WebSocket>> accept_websocket(Exchange& exchange, std::size_t message_limit);

// Connects to a ws or wss address. Throws a Failure with the reason.
Task<std::unique_ptr<WebSocket>> connect_websocket(std::string url, Headers headers,
                                                   std::size_t message_limit);

}  // namespace korvel::http
