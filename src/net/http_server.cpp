#include "net/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <latch>

#include "base/failure.h"
#include "net/asio_wait.h"
#include "net/http_connection.h"

namespace korvel::http {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

std::string_view Exchange::path() const {
    const std::string_view target = this->target();
    return target.substr(0, target.find('?'));
}

std::string_view Exchange::query() const {
    const std::string_view target = this->target();
    const auto mark = target.find('?');
    return mark == target.npos ? std::string_view() : target.substr(mark + 1);
}

// ---- The server

namespace {

[[noreturn]] void fail_with_reason() {
    throw Failure(std::error_code(errno, std::system_category()).message());
}

// All sockets here are closed in child processes: a child would keep the port or the connection.
int listening_socket(const std::string& address, std::uint16_t port) {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) fail_with_reason();
    const auto set = [&](int level, int option) {
        const int on = 1;
        ::setsockopt(socket, level, option, &on, sizeof on);
    };
    // Without it the port can't be had again for a minute after a stop.
    set(SOL_SOCKET, SO_REUSEADDR);
    // Accepted sockets inherit these.
    set(IPPROTO_TCP, TCP_NODELAY);
    set(SOL_SOCKET, SO_KEEPALIVE);

    sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port)};
    if (::inet_pton(AF_INET, address.c_str(), &place.sin_addr) != 1)
        errno = EINVAL;
    else if (::bind(socket, reinterpret_cast<sockaddr*>(&place), sizeof place) == 0 &&
             ::listen(socket, 1024) == 0)
        return socket;
    const auto reason = errno;
    ::close(socket);
    errno = reason;
    fail_with_reason();
}

std::uint16_t port_of(int socket) {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&place), &size);
    return ntohs(place.sin_port);
}

}  // namespace

struct Server::Impl {
    // One worker with its connections.
    struct Desk {
        explicit Desk(const Handler& handler) : group{handler} {}

        ConnectionGroup group;
        Worker* worker = nullptr;
        Together* tasks = nullptr;
        Signal closing;
        Running running;
    };

    Impl(const ServerOptions& options, Handler handler);
    Task<void> attend(Desk& desk, std::latch& ready);
    Task<void> accept();
    bool stop(std::chrono::milliseconds limit);

    const Handler handler;
    const int listener;
    const std::uint16_t port;
    Runtime runtime;
    std::vector<std::unique_ptr<Desk>> desks;
    Running accepting;
};

Server::Impl::Impl(const ServerOptions& options, Handler handler)
    : handler(std::move(handler)),
      listener(listening_socket(options.address, options.port)),
      port(port_of(listener)),
      runtime(options.thread_name, options.workers) {
    const auto count = std::max(options.workers, 1u);
    std::latch ready(count);
    for (unsigned i = 0; i < count; ++i) {
        auto& desk = *desks.emplace_back(std::make_unique<Desk>(this->handler));
        desk.running = runtime.start(attend(desk, ready));
    }
    ready.wait();
    accepting = runtime.start(accept());
}

// Holds the tasks of a worker's connections until the last has ended.
Task<void> Server::Impl::attend(Desk& desk, std::latch& ready) {
    auto& context = co_await this_task();
    Together tasks(context);
    desk.tasks = &tasks;
    desk.worker = &context.worker;
    ready.count_down();

    co_await desk.closing.wait();
    desk.group.closing = true;
    const auto open = desk.group.open;
    for (auto* connection : open) connection->end_if_idle();
    co_await tasks.finished();
}

Task<void> Server::Impl::accept() {
    tcp::acceptor owner((co_await this_task()).worker.io(), tcp::v4(), listener);
    for (std::size_t next = 0;;) {
        const int socket = ::accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (socket >= 0) {
            auto& desk = *desks[next++ % desks.size()];
            desk.worker->post([&desk, socket] {
                desk.tasks->start(
                    serve(std::make_shared<Connection>(*desk.worker, socket, desk.group)));
            });
        } else if (errno == EAGAIN) {
            co_await asio_wait(
                [&](auto done) { owner.async_wait(tcp::acceptor::wait_read, std::move(done)); });
        } else if (errno != ECONNABORTED && errno != EINTR) {
            // No descriptor or no memory is left: others may give some back.
            co_await sleep_for(20ms);
        }
    }
}

bool Server::Impl::stop(std::chrono::milliseconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    accepting.stop();
    accepting.wait();
    for (auto& desk : desks) desk->closing.give();
    for (auto& desk : desks) {
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        desk->running.wait(std::max(left, 0ms));
    }
    int cut = 0;
    for (auto& desk : desks) desk->running.stop();
    for (auto& desk : desks) {
        desk->running.wait();
        cut += std::exchange(desk->group.cut, 0);
    }
    return cut == 0;
}

Server::Server(const ServerOptions& options, Handler handler)
    : impl_(std::make_unique<Impl>(options, std::move(handler))) {}

Server::~Server() {
    stop(0ms);
}

std::uint16_t Server::port() const {
    return impl_->port;
}

bool Server::stop(std::chrono::milliseconds limit) {
    return impl_->stop(limit);
}

// ---- Routes

namespace {

// Takes the text up to the next slash off the path.
std::string_view take_segment(std::string_view& path) {
    const auto segment = path.substr(0, path.find('/'));
    path.remove_prefix(segment.size());
    return segment;
}

std::optional<Router::Parameters> match(std::string_view pattern, std::string_view path) {
    Router::Parameters parameters;
    while (!pattern.empty()) {
        if (pattern.front() != '{') {
            const auto literal = pattern.substr(0, pattern.find('{'));
            if (!path.starts_with(literal)) return std::nullopt;
            pattern.remove_prefix(literal.size());
            path.remove_prefix(literal.size());
            continue;
        }
        const auto takes_rest = take_segment(pattern).starts_with("{*");
        const auto value = takes_rest ? std::exchange(path, {}) : take_segment(path);
        if (value.empty()) return std::nullopt;
        parameters.emplace_back(value);
    }
    if (!path.empty()) return std::nullopt;
    return parameters;
}

}  // namespace

void Router::add(std::string method, std::string path, Route route) {
    entries_.push_back({std::move(method), std::move(path), std::move(route)});
}

Task<void> Router::operator()(Exchange& exchange) const {
    const std::string asked = exchange.method() == "HEAD" ? "GET" : exchange.method();
    bool known = false;
    for (const auto& entry : entries_) {
        const auto parameters = match(entry.path, exchange.path());
        if (!parameters) continue;
        known = true;
        if (entry.method != "*" && entry.method != asked) continue;
        co_return co_await entry.route(exchange, *parameters);
    }
    co_await exchange.answer(known ? 405 : 404);
}

}  // namespace korvel::http
