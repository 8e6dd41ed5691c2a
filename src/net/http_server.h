#pragma once

#include <functional>
#include <optional>

#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// What became of a request's body.
struct ReceivedBody {
    enum class End { complete, too_large, client_gone };
    End end;
    Body data;  // Set when complete.
};

// One request and its response, as a handler sees them. Used by one task.
//
// The body is read, and "100 Continue" sent, only when the handler asks for it. If the handler
// responds first, the client gets time to read the response before the connection closes.
class Exchange {
 public:
    virtual ~Exchange() = default;

    virtual const std::string& method() const = 0;
    // Path and query, byte for byte as the client sent them.
    virtual const std::string& target() const = 0;
    std::string_view path() const;
    std::string_view query() const;  // Without the question mark.
    virtual const Headers& headers() const = 0;

    virtual Task<ReceivedBody> read_body(std::size_t limit) = 0;
    // Returns the next piece of the body, or nothing at its end. Throws ClientGone if the client
    // disconnects before that.
    virtual Task<std::optional<std::string>> read_piece() = 0;

    // Sends a whole response.
    virtual Task<void> respond(int status, Headers headers = {}, std::string body = {}) = 0;

    // Starts a response that is sent in pieces. `write` sends a piece at once and returns when the
    // socket has taken it. Without a length, the response is sent chunked.
    virtual Task<void> begin_response(int status, Headers headers,
                                      std::optional<std::uint64_t> length = std::nullopt) = 0;
    virtual Task<void> write(std::string_view piece) = 0;
    // Ends the response. A last piece is sent together with the end.
    virtual Task<void> finish(std::string_view last_piece = {}) = 0;

    // Cuts the connection, so that the client sees an incomplete response.
    virtual void cut() = 0;
};

// Thrown when the client has gone. Handlers don't need to catch it.
class ClientGone : public PeerGone {
 public:
    ClientGone() : PeerGone("the client has gone") {}
};

// Answers one request. If the client disconnects, the handler is stopped wherever it waits, so
// cleanup belongs in destructors. If a handler throws or ends without a complete response, the
// connection is cut.
using Handler = std::function<Task<void>(Exchange&)>;

struct ServerOptions {
    std::string thread_name;
    std::string address = "127.0.0.1";
    std::uint16_t port = 0;  // 0: chosen by the system.
    unsigned workers = 2;
    // For servers that other machines can reach. When a worker has this many connections, it closes
    // those without a request to make room for new ones.
    std::size_t most_connections = std::numeric_limits<std::size_t>::max();
};

// An HTTP/1.1 server with threads of its own. Callable from any thread but its own workers.
class Server {
 public:
    // Throws a Failure with the system's reason if the port isn't available.
    Server(const ServerOptions& options, Handler handler);
    // Cuts requests that are still running.
    ~Server();

    std::uint16_t port() const;

    // Stops accepting connections and waits until the running requests have ended, at most for
    // `limit`. Then cuts the rest. Returns true if nothing had to be cut.
    bool stop(std::chrono::milliseconds limit);

 private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

// Chooses a handler by method and path; "*" stands for any method. A path may contain parameters,
// which are passed on without decoding: "/v1/transfers/{id}" takes one segment, "/v1/{*rest}" all
// that follow. If several routes match, the first one added is used. HEAD goes to GET's handler; an
// unknown path gets an empty 404, a known one with another method an empty 405.
class Router {
 public:
    using Parameters = std::vector<std::string>;
    using Route = std::function<Task<void>(Exchange&, const Parameters&)>;

    void add(std::string method, std::string path, Route route);
    Task<void> operator()(Exchange& exchange) const;

 private:
    struct Entry {
        std::string method, path;
        Route route;
    };
    std::vector<Entry> entries_;
};

}  // namespace korvel::http
