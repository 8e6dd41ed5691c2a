#include "net/http_client.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include "base/times.h"
#include "net/authorities.h"
#include "net/curl_loop.h"
#include "net/known_servers.h"
#include "net/retry.h"

namespace korvel::http {

// ---- Errors

namespace {
std::string joined(const std::vector<std::string>& causes) {
    return fmt::format("{}", fmt::join(causes, ": "));
}
}  // namespace

RequestError::RequestError(std::vector<std::string> causes)
    : Failure(joined(causes)), causes(std::move(causes)) {}

// ---- The request

namespace {

struct FreeText {
    void operator()(char* text) const { curl_free(text); }
};
struct FreeUrl {
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
};
struct FreeLines {
    void operator()(curl_slist* lines) const { curl_slist_free_all(lines); }
};

RequestError not_begun(std::string cause) {
    RequestError error({std::move(cause)});
    error.not_begun = true;
    return error;
}

// An address as libcurl reads it, so that our checks see the same host that libcurl connects to.
struct Target {
    std::string scheme, host, port;
    std::string path;  // With the query, byte for byte.

    std::string origin() const {
        return fmt::format("{}://{}{}{}", scheme, host, port.empty() ? "" : ":", port);
    }
    bool is_loopback() const {
        in_addr address;
        if (inet_pton(AF_INET, host.c_str(), &address) == 1) {
            return ntohl(address.s_addr) >> 24 == 127;
        }
        return same_name(host, "localhost") || host == "[::1]";
    }
};

Target parse_target(const std::string& url) {
    const auto host_at = url.find("://") + 3;
    const auto path_at = url.find_first_of("/?#", host_at);
    const std::unique_ptr<CURLU, FreeUrl> parsed(curl_url());
    const auto part = [&](CURLUPart which) {
        char* text = nullptr;
        curl_url_get(parsed.get(), which, &text, 0);
        const std::unique_ptr<char, FreeText> owned(text);
        return std::string(text ? text : "");
    };
    // Refuse backslashes in the host. `Url` and browsers read them as slashes, so they see another
    // host than the one that libcurl connects to.
    if (url.substr(0, path_at).contains('\\') ||
        curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), CURLU_PATH_AS_IS) != CURLUE_OK) {
        throw not_begun("not a valid address");
    }
    Target target{.scheme = part(CURLUPART_SCHEME),
                  .host = part(CURLUPART_HOST),
                  .port = part(CURLUPART_PORT)};
    if (path_at != std::string::npos) target.path = url.substr(path_at, url.find('#') - path_at);
    if (!target.path.starts_with('/')) target.path.insert(0, "/");
    return target;
}

// Keeps the last address, since many requests in a row go to the same one.
Target target_of(const std::string& url) {
    thread_local std::pair<std::string, Target> last;
    if (url != last.first) last = {url, parse_target(url)};
    return last.second;
}

bool is_token(std::string_view text) {
    constexpr std::string_view others = "!#$%&'*+-.^_`|~";
    return !text.empty() && std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               others.contains(c);
    });
}

Request checked(Request request) {
    if (!is_token(request.method)) throw not_begun("not a valid method");
    return request;
}

struct ConnectionSetup {
    std::string proxy;  // Empty: no proxy.
    Authorities authorities;
};

Task<ConnectionSetup> setup_for(const ClientOptions& options, const std::string& url) {
    const auto target = target_of(url);
    const bool is_loopback = target.is_loopback();
    if (is_loopback && target.scheme == "http") co_return ConnectionSetup();
    const bool may_take_proxy = options.proxy_for && !is_loopback;
    try {
        co_return co_await blocking([&] {
            return ConnectionSetup{may_take_proxy ? options.proxy_for(url).url : "",
                                   trusted_authorities()};
        });
    } catch (const Failure& failure) {
        throw not_begun(failure.message());
    }
}

using Lines = std::unique_ptr<curl_slist, FreeLines>;

Lines header_lines(const Headers& headers, const std::string& user_agent) {
    Lines lines;
    const auto add = [&](const std::string& line) {
        lines.reset(curl_slist_append(lines.release(), line.c_str()));
    };
    for (const auto& [name, value] : headers) {
        if (!is_token(name) || value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos) {
            throw not_begun(fmt::format("not a valid header: {}", name));
        }
        if (same_name(name, "content-length") || same_name(name, "transfer-encoding")) continue;
        // libcurl leaves out a header given as "name:" and sends "name;" with an empty value.
        const bool blank = value.find_first_not_of(" \t") == value.npos;
        add(blank ? name + ";" : name + ": " + value);
    }
    if (!user_agent.empty() && !headers.find("user-agent")) add("user-agent: " + user_agent);
    for (const auto* own : {"accept", "expect", "content-type", "proxy-connection"}) {
        if (!headers.find(own)) add(std::string(own) + ":");
    }
    return lines;
}

}  // namespace

// ---- One exchange

namespace {

class Transfer final : public Stream, CurlTransfer {
 public:
    Transfer(Worker& worker, const ClientOptions& options, Request request, ConnectionSetup setup)
        : request_(checked(std::move(request))),
          target_(target_of(request_.url)),
          lines_(header_lines(request_.headers, options.user_agent)),
          setup_(std::move(setup)),
          loop_(CurlLoop::of(worker)),
          handle_(loop_.take_handle()) {
        set_options(options);
        set_body();
        loop_.start(handle_, *this);
    }
    ~Transfer() { loop_.give_back(handle_, *this); }

    Task<void> head_arrived() {
        while (!head_complete_) {
            if (failure_) std::rethrow_exception(failure_);
            co_await Progress(*this);
        }
    }

    Task<std::optional<std::string_view>> read() override {
        while (arrived_.empty()) {
            if (failure_) std::rethrow_exception(failure_);
            if (ended_) co_return std::nullopt;
            co_await Progress(*this);
        }
        given_.clear();
        std::swap(given_, arrived_);
        if (std::exchange(paused_, false)) curl_easy_pause(handle_, CURLPAUSE_CONT);
        co_return given_;
    }
    bool ended() const override { return ended_ && !failure_ && arrived_.empty(); }

    // Returns the request for another attempt. Call it only if nothing of the request was sent.
    Request take_back() { return std::move(request_); }

 private:
    // Waits until more of the response has arrived or the transfer has ended.
    class Progress : public Wait {
     public:
        explicit Progress(Transfer& transfer) : transfer_(transfer) {}
        void await_resume() const { check_stopped(); }
        void notify() { resume(); }
        void cancel() override {
            if (transfer_.reader_ != this) return;
            transfer_.reader_ = nullptr;
            context_->worker.post([this] { resume(); });
        }

     private:
        bool begin() override {
            transfer_.reader_ = this;
            return true;
        }

        Transfer& transfer_;
    };

    void set_options(const ClientOptions& options);
    void set_body();

    // libcurl calls `take_head_line` and `take_piece` with parts of the response. Both return how
    // many bytes they have taken.
    std::size_t take_head_line(std::string_view line);
    std::size_t take_piece(std::string_view piece);
    void forget_sent_body();
    bool may_be_sent();
    bool may_be_sent_again() const { return request_.method == "GET" || request_.method == "HEAD"; }
    bool has_response_head() const override { return head_complete_; }
    void waits_for(int what) override;

    void ended(CURLcode code) override;
    RequestError error_of(CURLcode code) const;

    void wake() {
        if (!std::exchange(woken_, true)) loop_.wake(*this);
    }
    void go_on() override {
        woken_ = false;
        // If libcurl waits only until it can send, it has already received the whole response. Then
        // the rest of the request needn't be sent.
        if (head_complete_ && !paused_ && waits_for_ == CURL_POLL_OUT) ended_ = true;
        if (reader_) std::exchange(reader_, nullptr)->notify();
    }

    // If more data than this is unread, the transfer pauses, so that the server has to wait.
    static constexpr std::size_t most_unread = 256 << 10;

    Request request_;
    Target target_;
    Lines lines_;
    ConnectionSetup setup_;
    CurlLoop& loop_;
    CURL* handle_;

    int attempts_ = 0;
    times::Steady connected_at_;
    int waits_for_ = 0;

    bool head_complete_ = false;
    std::string arrived_, given_;
    bool paused_ = false;
    bool ended_ = false;
    std::exception_ptr failure_;
    std::array<char, CURL_ERROR_SIZE> error_text_{};

    Progress* reader_ = nullptr;
    bool woken_ = false;
};

void Transfer::set_options(const ClientOptions& options) {
    const auto set = [this](CURLoption option, auto value) {
        curl_easy_setopt(handle_, option, value);
    };
    set(CURLOPT_URL, request_.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    // Don't use HTTP/2, with which a server notices only after seconds that a request was
    // cancelled.
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_HTTPHEADER, lines_.get());
    set(CURLOPT_PATH_AS_IS, 1L);
    // Set the path separately, because libcurl would percent-encode some bytes. Not for plain HTTP
    // through a proxy, which needs the whole address.
    if (setup_.proxy.empty() || target_.scheme == "https") {
        set(CURLOPT_REQUEST_TARGET, target_.path.c_str());
    }

    // Unless both are set, libcurl uses the proxy variables of the environment.
    set(CURLOPT_PROXY, setup_.proxy.c_str());
    set(CURLOPT_NOPROXY, "");
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    // Use our own certificate store: libcurl would load one for each worker, and reload it only
    // after a day.
    set(CURLOPT_CAINFO, static_cast<const char*>(nullptr));
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
    set(CURLOPT_SSL_CTX_DATA, setup_.authorities.get());
    set(
        CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* context, void* authorities) {
            SSL_CTX_set1_verify_cert_store(static_cast<SSL_CTX*>(context),
                                           static_cast<X509_STORE*>(authorities));
            return CURLE_OK;
        });

    set(CURLOPT_CONNECTTIMEOUT_MS,
        static_cast<long>(request_.connect_timeout.value_or(options.connect_timeout).count()));
    if (const auto timeout = request_.timeout ? request_.timeout : options.timeout) {
        set(CURLOPT_TIMEOUT_MS, static_cast<long>(timeout->count()));
    }
    set(CURLOPT_NOSIGNAL, 1L);
    // Without this, cancelling during a name lookup blocks the thread until the lookup ends.
    set(CURLOPT_QUICK_EXIT, 1L);
    set(CURLOPT_BUFFERSIZE, 32L << 10);
    set(CURLOPT_ERRORBUFFER, error_text_.data());

    set(CURLOPT_HEADERDATA, this);
    set(
        CURLOPT_HEADERFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
            return static_cast<Transfer*>(self)->take_head_line({data, size});
        });
    set(CURLOPT_WRITEDATA, this);
    set(
        CURLOPT_WRITEFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
            return static_cast<Transfer*>(self)->take_piece({data, size});
        });
}

void Transfer::set_body() {
    const auto set = [this](CURLoption option, auto value) {
        curl_easy_setopt(handle_, option, value);
    };
    const auto& method = request_.method;
    const std::string_view body = request_.body ? *request_.body : std::string_view();
    const bool announces_body = method == "POST" || method == "PUT" || method == "PATCH";

    if (method == "HEAD") {
        // Tell libcurl that the response has no body. Otherwise, libcurl would wait for one.
        set(CURLOPT_NOBODY, 1L);
    } else if (!body.empty() || announces_body) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        set(CURLOPT_POSTFIELDS, body.empty() ? "" : body.data());
    }
    set(CURLOPT_CUSTOMREQUEST, method.c_str());
    set(CURLOPT_PREREQDATA, this);
    set(
        CURLOPT_PREREQFUNCTION, +[](void* self, char*, char*, int, int) {
            return static_cast<Transfer*>(self)->may_be_sent() ? CURL_PREREQFUNC_OK
                                                               : CURL_PREREQFUNC_ABORT;
        });
}

// Returns whether libcurl may send the request now. libcurl sends it again if a kept connection
// closes without a response. The server may have received the request nevertheless, so only GET and
// HEAD may be sent again.
bool Transfer::may_be_sent() {
    if (request_.may_send && !request_.may_send()) return false;
    connected_at_ = times::steady_now();
    return ++attempts_ == 1 || may_be_sent_again();
}

std::size_t Transfer::take_head_line(std::string_view line) {
    const auto taken = line.size();
    // Ignore the header lines that may follow the body.
    if (head_complete_) return taken;
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);

    if (line.starts_with("HTTP/")) {
        // "HTTP/1.1 200 OK". Start anew, since an interim response may have come before.
        headers = {};
        const auto code = line.substr(std::min(line.find(' '), line.size()));
        const auto digits = code.substr(std::min(code.find_first_not_of(' '), code.size()));
        status = 0;
        const auto end = std::from_chars(digits.data(), digits.data() + digits.size(), status).ptr;
        reason = line.substr(end - line.data());
        if (reason.starts_with(' ')) reason.erase(0, 1);
    } else if (line.empty()) {
        if (status < 200) return taken;
        head_complete_ = true;
        if (target_.scheme == "https") known_servers::add(target_.origin());
        forget_sent_body();
        wake();
    } else if (const auto colon = line.find(':'); colon != line.npos) {
        auto value = line.substr(colon + 1);
        while (value.starts_with(' ') || value.starts_with('\t')) value.remove_prefix(1);
        while (value.ends_with(' ') || value.ends_with('\t')) value.remove_suffix(1);
        headers.add(std::string(line.substr(0, colon)), std::string(value));
    }
    return taken;
}

// Frees the request's body once it has been sent, because the response may take minutes.
void Transfer::forget_sent_body() {
    if (!request_.body) return;
    curl_off_t sent = 0;
    curl_easy_getinfo(handle_, CURLINFO_SIZE_UPLOAD_T, &sent);
    if (!std::cmp_equal(sent, request_.body->size())) return;
    upload_time =
        std::chrono::floor<std::chrono::milliseconds>(times::steady_now() - connected_at_);
    request_.body = nullptr;
}

std::size_t Transfer::take_piece(std::string_view piece) {
    if (arrived_.size() > most_unread) {
        paused_ = true;
        return CURL_WRITEFUNC_PAUSE;
    }
    arrived_ += piece;
    wake();
    return piece.size();
}

void Transfer::waits_for(int what) {
    waits_for_ = what;
    if (what == CURL_POLL_IN && !may_be_sent_again()) forget_sent_body();
    if (what == CURL_POLL_OUT && head_complete_) wake();
}

void Transfer::ended(CURLcode code) {
    if (ended_) return;
    ended_ = true;
    // libcurl reports success even if the connection closes in the middle of the response's head.
    if (code == CURLE_OK && !head_complete_) code = CURLE_RECV_ERROR;
    if (code != CURLE_OK && !failure_) failure_ = std::make_exception_ptr(error_of(code));
}

RequestError Transfer::error_of(CURLcode code) const {
    long system_error = 0;
    curl_easy_getinfo(handle_, CURLINFO_OS_ERRNO, &system_error);

    const bool unknown_host =
        code == CURLE_COULDNT_RESOLVE_HOST || code == CURLE_COULDNT_RESOLVE_PROXY;
    const bool refused = code == CURLE_COULDNT_CONNECT;
    const bool tls_failed =
        code == CURLE_SSL_CONNECT_ERROR || code == CURLE_PEER_FAILED_VERIFICATION;
    // True only if there never was a connection. If a kept connection closes without a response,
    // the server may have received the request, even if libcurl then fails to connect again.
    const bool connecting = attempts_ == 0;

    const auto what = connecting       ? "no connection to {}"
                      : head_complete_ ? "the answer from {} broke off"
                                       : "no answer from {}";
    std::string detail = code == CURLE_ABORTED_BY_CALLBACK
                             ? "the kept connection was closed"
                             : (error_text_[0] ? error_text_.data() : curl_easy_strerror(code));
    // libcurl's message contains the proxy's address, including the password.
    if (detail.starts_with("Unsupported proxy")) detail = "Unsupported proxy address";
    std::vector<std::string> causes{fmt::format(fmt::runtime(what), target_.origin()), detail};
    if (refused && system_error) causes.push_back(std::strerror(system_error));

    RequestError error(std::move(causes));
    error.timed_out = code == CURLE_OPERATION_TIMEDOUT;
    error.connecting = connecting;
    // Trying again is usually useless if the proxy refuses or the certificate isn't trusted. But if
    // the server has answered before, a public network may be answering in its place, until the
    // user has logged in to the network. Such networks don't use expired certificates, so an
    // expired one is the server's own, and trying again is useless.
    long proxy_status = 0, verified = X509_V_OK;
    curl_easy_getinfo(handle_, CURLINFO_HTTP_CONNECTCODE, &proxy_status);
    curl_easy_getinfo(handle_, CURLINFO_SSL_VERIFYRESULT, &verified);
    const bool refused_by_rule = code == CURLE_PEER_FAILED_VERIFICATION || proxy_status / 100 == 4;
    error.unreachable = connecting && verified != X509_V_ERR_CERT_HAS_EXPIRED &&
                        (!refused_by_rule || known_servers::contain(target_.origin()));
    error.unknown_host = unknown_host;
    error.tls_failed = tls_failed;
    error.refused = refused;
    return error;
}

// Returns null, and puts the request back into `request`, if the server can't be reached and the
// caller wants to try again.
Task<std::unique_ptr<Stream>> try_to_open(const ClientOptions& options, Request& request) {
    auto& worker = (co_await this_task()).worker;
    auto setup = co_await setup_for(options, request.url);
    auto transfer =
        std::make_unique<Transfer>(worker, options, std::move(request), std::move(setup));
    try {
        co_await transfer->head_arrived();
    } catch (const RequestError& error) {
        request = transfer->take_back();
        if (!error.unreachable || !request.keep_trying || !request.keep_trying(error)) throw;
        co_return nullptr;
    }
    co_return transfer;
}

Task<std::unique_ptr<Stream>> open_with_retries(const ClientOptions& options, Request request) {
    for (RetryPause pause;; co_await pause.next()) {
        if (auto stream = co_await try_to_open(options, request)) co_return stream;
    }
}

// Changes the request for a redirect as browsers do: only 307 and 308 keep the method and the body.
void prepare_redirect(Request& request, int status, std::string url) {
    request.url = std::move(url);
    if (status >= 307 || request.method == "GET" || request.method == "HEAD") return;
    request.method = "GET";
    request.body = nullptr;
    request.headers.remove("content-type");
}

Task<std::unique_ptr<Stream>> open_stream(std::shared_ptr<const ClientOptions> options,
                                          Request request) {
    if (!request.follow) co_return co_await open_with_retries(*options, std::move(request));

    const auto timeout = request.timeout ? request.timeout : options->timeout;
    const auto start = times::steady_now();
    for (int redirects = 0;; ++redirects) {
        auto response = co_await open_with_retries(*options, request);
        const auto* location = redirect(response->status, response->headers);
        if (!location || redirects == request.most_redirects) co_return response;
        const auto from = Url::parse(request.url).value_or(Url());
        auto next = request.follow(from, from.join(*location).value_or(Url()));
        if (!next) co_return response;

        prepare_redirect(request, response->status, std::move(*next));
        if (!timeout) continue;
        const auto taken =
            std::chrono::floor<std::chrono::milliseconds>(times::steady_now() - start);
        request.timeout = std::max(*timeout - taken, std::chrono::milliseconds(1));
    }
}

Task<Response> fetch_whole(std::shared_ptr<const ClientOptions> options, Request request,
                           std::size_t size_limit) {
    const bool body_follows = request.method != "HEAD";
    const auto stream = co_await open_stream(std::move(options), std::move(request));
    std::string body;
    if (body_follows) {
        body = co_await read_whole(*stream, size_limit);
    } else {
        co_await stream->read();
    }
    co_return Response{.status = stream->status,
                       .reason = std::move(stream->reason),
                       .headers = std::move(stream->headers),
                       .body = std::move(body)};
}

}  // namespace

Task<std::string> read_whole(Stream& stream, std::size_t size_limit) {
    const auto check_size = [size_limit](std::size_t size) {
        if (size <= size_limit) return;
        RequestError error({fmt::format("the answer is longer than {} bytes", size_limit)});
        error.too_large = true;
        throw error;
    };
    std::size_t announced = 0;
    const auto length = stream.headers.get("content-length");
    std::from_chars(length.data(), length.data() + length.size(), announced);
    check_size(announced);

    std::string body;
    body.reserve(announced);
    while (const auto piece = co_await stream.read()) {
        check_size(body.size() + piece->size());
        body += *piece;
    }
    co_return body;
}

Client::Client(ClientOptions options)
    : options_(std::make_shared<const ClientOptions>(std::move(options))) {}

Task<std::unique_ptr<Stream>> Client::open(Request request) const {
    return open_stream(options_, std::move(request));
}

Task<Response> Client::fetch(Request request, std::size_t size_limit) const {
    return fetch_whole(options_, std::move(request), size_limit);
}

Response Client::fetch_now(Request request, std::size_t size_limit) const {
    return Runtime::shared().run(fetch(std::move(request), size_limit));
}

}  // namespace korvel::http
