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

// One request and its answer, as a handler sees them. Used by one task.
//
// Nothing of the body is read, and no "100 Continue" sent, before the handler asks for it. A
// handler that answers first gives the client time to see the answer before the connection closes.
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
    // The next piece of the body, or nothing at its end. Throws ClientGone when the client broke
    // off.
    virtual Task<std::optional<std::string>> read_piece() = 0;

    // The whole answer at once.
    virtual Task<void> answer(int status, Headers headers = {}, std::string body = {}) = 0;

    // The answer in pieces, each sent at once; `write` returns when the socket has taken it.
    // Without a length it is sent chunked.
    virtual Task<void> begin_answer(int status, Headers headers,
                                    std::optional<std::uint64_t> length = std::nullopt) = 0;
    virtual Task<void> write(std::string_view piece) = 0;
    // A last piece leaves together with the end.
    virtual Task<void> finish(std::string_view last_piece = {}) = 0;

    // Cuts the connection so that the client sees an incomplete answer.
    virtual void cut() = 0;
};

// Thrown by an exchange whose client has gone. Handlers let it pass.
class ClientGone : public PeerGone {
 public:
    ClientGone() : PeerGone("the client has gone") {}
};

// Answers one request. Stopped when the client goes, wherever it waits: what must happen in any
// case belongs into destructors. A handler that ends without an answer, or with an exception, cuts
// the connection; an answer that was only begun is cut too.
using Handler = std::function<Task<void>(Exchange&)>;

struct ServerOptions {
    std::string thread_name;
    std::string address = "127.0.0.1";
    std::uint16_t port = 0;  // 0: chosen by the system.
    unsigned workers = 2;
    // Where strangers can connect: when a worker has so many connections, those without a request
    // make room for the next.
    std::size_t most_connections = std::numeric_limits<std::size_t>::max();
};

// An HTTP/1.1 server with threads of its own. Callable from any thread but its own workers.
class Server {
 public:
    // Throws a Failure with the system's reason when the port can't be had.
    Server(const ServerOptions& options, Handler handler);
    // Cuts what still runs.
    ~Server();

    std::uint16_t port() const;

    // Accepts nothing new and waits, at most so long, until running requests have ended; cuts the
    // rest. True when nothing had to be cut.
    bool stop(std::chrono::milliseconds limit);

 private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

// Chooses a handler by method and path; "*" stands for any method. A path may hold parameters,
// which are given as they were sent: "/v1/transfers/{id}" takes one segment, "/v1/{*rest}" all that
// follow. Where several match, the first added counts. HEAD goes to GET's handler; an unknown path
// gets an empty 404, a known one with another method an empty 405.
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
