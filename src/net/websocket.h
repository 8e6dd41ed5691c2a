#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// One end of a WebSocket connection. A read and a write may run concurrently on the same worker
// thread.
class WebSocket {
 public:
    struct Message {
        std::string data;
        bool binary = false;
    };

    virtual ~WebSocket() = default;

    // Returns the next message, or nothing at the end. Cancelling the read ends the connection.
    virtual Task<std::optional<Message>> read() = 0;
    // Returns when the socket has taken the data. Throws PeerGone if the connection has ended.
    virtual Task<void> write(std::string_view data, bool binary = false) = 0;
    // Sends a close message and waits a moment for the other end's.
    virtual Task<void> close(std::uint16_t code = 1000) = 0;
    // Returns the code with which the other end closed the connection. 1006 means that the
    // connection broke, 1009 that a message was larger than this end accepts.
    virtual std::uint16_t close_code() const = 0;
};

class Exchange;

// Accepts the WebSocket upgrade that the request asks for. If the request asks for none, answers it
// with 400 and returns null.
Task<std::unique_ptr<WebSocket>> accept_websocket(Exchange& exchange, std::size_t message_limit);

// Connects to a ws or wss address. Throws a Failure with the reason.
Task<std::unique_ptr<WebSocket>> connect_websocket(std::string url, Headers headers,
                                                   std::size_t message_limit);

}  // namespace korvel::http
