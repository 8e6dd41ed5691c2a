#pragma once

#include <functional>
#include <optional>

#include "base/failure.h"
#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// Why a request got no whole answer. The two flags are independent: a connection that was not made
// in time sets both. `message` is the whole reason, `causes` its parts from the outermost inwards.
class RequestError : public Failure {
 public:
    RequestError(std::vector<std::string> causes, bool timed_out, bool connecting);

    std::vector<std::string> causes;
    bool timed_out;
    bool connecting;  // No connection was made: name, TCP, proxy or TLS.
    // Set apart for those who tell the user why: the name was not found, TLS failed.
    bool unknown_host = false;
    bool tls_failed = false;
    bool refused = false;
};

struct Request {
    std::string method = "GET";
    std::string url;
    Headers headers;  // Leave exactly as listed; nothing is added but Host and the body's framing.
    Body body;
    // In place of `body`: gives the next piece, an empty one at the end. Sent chunked.
    std::function<std::string()> body_pieces;

    std::chrono::milliseconds connect_limit{15'000};
    std::optional<std::chrono::milliseconds>
        limit;  // For the whole exchange, answer's body included.
};

struct Answer {
    int status = 0;
    std::string reason;
    Headers headers;
    std::string body;

    bool ok() const { return status >= 200 && status < 300; }
};

// An answer whose body is still arriving. Reading slowly holds the server back. Destroying it ends
// the request at once.
class Stream {
 public:
    virtual ~Stream() = default;

    int status = 0;
    std::string reason;
    Headers headers;

    // The next piece, or nothing at the end. Throws RequestError when the answer was cut.
    virtual Task<std::optional<std::string>> read() = 0;
};

// Which proxy a request takes.
struct ProxyChoice {
    std::string url;  // Empty: none. "http://…", "socks5h://…"
};

struct ClientOptions {
    // Asked for each request with its URL; loopback addresses go direct without asking. Throws a
    // Failure when the request may not leave.
    std::function<ProxyChoice(const std::string& url)> proxy_for;
    std::string user_agent;  // Empty: none is sent.
    std::chrono::milliseconds connect_limit{15'000};
    std::optional<std::chrono::milliseconds> limit;
    std::string ca_file;  // For tests with a certificate of their own.
};

// Makes requests and keeps connections for the next ones. HTTP/1.1, no redirects, nothing added to
// or undone from bodies. Callable from any thread; tasks on any worker.
class Client {
 public:
    explicit Client(ClientOptions options = {});
    ~Client();

    // Waits for the head of the answer.
    Task<std::unique_ptr<Stream>> open(Request request);

    // The whole answer. A body above `size_limit` is a RequestError that says so.
    Task<Answer> fetch(Request request, std::size_t size_limit = 64 << 20);

    // The same for callers that block. Not on a worker thread.
    Answer fetch_now(Request request, std::size_t size_limit = 64 << 20);

 private:
    struct Impl;
    std::shared_ptr<Impl> impl_;
};

}  // namespace korvel::http
