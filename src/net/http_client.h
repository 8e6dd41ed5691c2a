#pragma once

#include <functional>
#include <optional>

#include "base/failure.h"
#include "base/url.h"
#include "net/http.h"
#include "net/runtime.h"

namespace korvel::http {

// Why a request got no complete response. `timed_out` and `connecting` are independent: a
// connection that was not made in time sets both.
class RequestError : public Failure {
 public:
    explicit RequestError(std::vector<std::string> causes);

    // From the general to the specific cause. The message joins them with ": ".
    std::vector<std::string> causes;
    bool timed_out = false;
    bool connecting = false;  // No connection was made: name, TCP, proxy or TLS.
    // The server couldn't be reached, so the same request may succeed later. A refusal by the proxy
    // and an untrusted certificate count only if the server has answered before: otherwise, the
    // settings are probably wrong, and waiting doesn't help.
    bool unreachable = false;

    // Details for callers that tell the user the reason.
    bool unknown_host = false;  // The name was not found.
    bool tls_failed = false;
    bool refused = false;    // Refused, reset or unreachable while connecting.
    bool too_large = false;  // The response's body exceeds the size limit.
    bool not_begun = false;  // Invalid address, method, headers or proxy settings.
};

struct Request {
    std::string method = "GET";
    std::string url;
    // Sent exactly as listed. Only Host, the client's user agent and the body's framing are added.
    Headers headers;
    Body body;
    // Called once the connection is up, before anything is sent. If it returns false, the request
    // is not sent. Runs on a worker thread, so it must not block.
    std::function<bool()> may_send;

    // Called each time the server can't be reached and nothing of the request has been sent. If it
    // returns true, the client tries again, for as long as it takes.
    std::function<bool(const RequestError&)> keep_trying;

    // If set, these replace the client's timeouts. `timeout` covers the whole exchange, including
    // the response's body.
    std::optional<std::chrono::milliseconds> connect_timeout, timeout;

    // Called for each redirect; without this function none is followed. Returns the address to
    // request next. If it returns nothing, or after `most_redirects`, the redirect itself is the
    // response. `to` is empty if the redirect contains no valid address.
    std::function<std::optional<std::string>(const Url& from, const Url& to)> follow;
    int most_redirects = 5;
};

struct Response {
    int status = 0;
    std::string reason;
    Headers headers;
    std::string body;

    bool ok() const { return status >= 200 && status < 300; }
};

// A response whose body is still arriving. Reading it slowly holds the server back. Destroying the
// stream ends the request at once. Used only on the thread of the task that opened it.
class Stream {
 public:
    virtual ~Stream() = default;

    int status = 0;
    std::string reason;
    Headers headers;
    // How long sending the request's body took. Nothing if the response came before that was done.
    std::optional<std::chrono::milliseconds> upload_time;

    // Returns what has arrived since the last call, or nothing at the end. The text is valid until
    // the next call. Throws a RequestError if the response breaks off.
    virtual Task<std::optional<std::string_view>> read() = 0;
    // Returns true if it is certain that the whole response has been read. Otherwise, only `read`
    // can tell.
    virtual bool ended() const { return false; }
};

// Reads the rest of the body. Throws a `too_large` RequestError if it is longer than `size_limit`,
// before reading anything if the response announces its length.
Task<std::string> read_whole(Stream& stream, std::size_t size_limit);

struct ProxyChoice {
    std::string url;  // Such as "http://…" or "socks5h://…". Empty: no proxy.
};

struct ClientOptions {
    // Called with the URL of each request, on a thread where it may block. Not called for loopback
    // addresses, which never use a proxy. If it throws a Failure, the request is not sent. Without
    // this function no proxy is used, whatever the environment says.
    std::function<ProxyChoice(const std::string& url)> proxy_for;
    std::string user_agent;  // Empty: the header is not sent.
    std::chrono::milliseconds connect_timeout{15'000};
    std::optional<std::chrono::milliseconds> timeout;
};

// Sends requests over HTTP/1.1. Bodies are neither compressed nor decompressed. Connections are
// kept for the next request. Callable from any thread, and from tasks on any worker. Requests may
// outlive the client that started them.
class Client {
 public:
    explicit Client(ClientOptions options = {});

    // Returns when the head of the response has arrived.
    Task<std::unique_ptr<Stream>> open(Request request) const;

    // Returns the whole response. Throws a `too_large` RequestError for a body above `size_limit`.
    Task<Response> fetch(Request request, std::size_t size_limit = 64 << 20) const;

    // Like `fetch`, but blocks the calling thread. Not for worker threads.
    Response fetch_now(Request request, std::size_t size_limit = 64 << 20) const;

 private:
    std::shared_ptr<const ClientOptions> options_;
};

}  // namespace korvel::http
