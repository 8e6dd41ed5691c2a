#pragma once

#include <functional>
#include <optional>

#include "base/failure.h"
#include "base/url.h"
#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// Why a request got no whole answer. `timed_out` and `connecting` are independent: a connection
// that was not made in time sets both.
class RequestError : public Failure {
 public:
    explicit RequestError(std::vector<std::string> causes);

    // From the outermost inwards; the message is all of them, joined with ": ".
    std::vector<std::string> causes;
    bool timed_out = false;
    bool connecting = false;  // No connection was made: name, TCP, proxy or TLS.
    // Nobody was there who could have said no, or only somebody on the way to a server that has
    // answered before: the same request may get through later.
    bool unreachable = false;

    // Set apart for those who tell the user why.
    bool unknown_host = false;  // The name was not found.
    bool tls_failed = false;
    bool refused = false;    // Refused, reset or unreachable while connecting.
    bool too_large = false;  // The answer's body exceeds what `fetch` was to take.
    bool not_begun = false;  // The address, a header or the choice of a proxy was of no use.
};

struct Request {
    std::string method = "GET";
    std::string url;
    // Leave exactly as listed; only Host and the body's framing are added.
    Headers headers;
    Body body;
    // Asked when the connection stands and nothing was sent yet; without a yes nothing is. Called
    // on the worker, so it must not block.
    std::function<bool()> may_leave;

    // Asked whenever the server can't be reached, when nothing of the request has left yet: true
    // lets it try again, for as long as it takes.
    std::function<bool(const RequestError&)> keep_trying;

    // Unless given, the client's limits hold. `limit` is for the whole exchange, answer's body
    // included.
    std::optional<std::chrono::milliseconds> connect_limit, limit;

    // Asked when an answer sends us on: gives the address to ask instead. Without one, or after so
    // many, that answer is the last. `to` is empty when it is no address.
    std::function<std::optional<std::string>(const Url& from, const Url& to)> follow;
    int most_redirects = 5;
};

struct Answer {
    int status = 0;
    std::string reason;
    Headers headers;
    std::string body;

    bool ok() const { return status >= 200 && status < 300; }
};

// An answer whose body is still arriving. Reading slowly holds the server back. Destroying it ends
// the request at once. It stays on the worker of the task that opened it.
class Stream {
 public:
    virtual ~Stream() = default;

    int status = 0;
    std::string reason;
    Headers headers;
    // How long the request's body took to leave. Nothing when the answer didn't wait for all of it.
    std::optional<std::chrono::milliseconds> upload_time;

    // What has arrived since the last call, or nothing at the end. The text lasts until the next
    // call. Throws RequestError when the answer was cut.
    virtual Task<std::optional<std::string_view>> read() = 0;
    // The whole answer has been read; where that is not known yet, `read` tells.
    virtual bool ended() const { return false; }
};

// What is still to come. Longer than `size_limit` is a RequestError that says so, before anything
// is read when the length was announced.
Task<std::string> read_whole(Stream& stream, std::size_t size_limit);

// Which proxy a request takes.
struct ProxyChoice {
    std::string url;  // Empty: none. "http://…", "socks5h://…"
};

struct ClientOptions {
    // Asked for each request with its URL, where it may wait; loopback addresses go direct without
    // asking. A Failure keeps the request from leaving. Absent: no proxy, whatever the environment
    // says.
    std::function<ProxyChoice(const std::string& url)> proxy_for;
    std::string user_agent;  // Empty: none is sent.
    std::chrono::milliseconds connect_limit{15'000};
    std::optional<std::chrono::milliseconds> limit;
};

// Makes requests. HTTP/1.1, nothing added to or undone from bodies; connections are
// kept for the next request. Callable from any thread; tasks on any worker. Running requests
// outlive it.
class Client {
 public:
    explicit Client(ClientOptions options = {});

    // Waits for the head of the answer.
    Task<std::unique_ptr<Stream>> open(Request request) const;

    // The whole answer. A body above `size_limit` is a RequestError that says so.
    Task<Answer> fetch(Request request, std::size_t size_limit = 64 << 20) const;

    // The same for callers that block. Not on a worker thread.
    Answer fetch_now(Request request, std::size_t size_limit = 64 << 20) const;

 private:
    std::shared_ptr<const ClientOptions> options_;
};

}  // namespace korvel::http
