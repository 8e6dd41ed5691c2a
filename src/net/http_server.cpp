/*
 * Runs the HTTP server on a runtime's workers and chooses routes by path and method. One task
 * accepts sockets and `take` deals them out in turn; from then on a connection belongs to its
 * worker, which alone touches that worker's group and tasks. Closing goes in order: accepting ends
 * first, then the workers are told to close, and a timer cuts what still runs at the limit. The
 * Router is independent of this and works on any Exchange.
 */
#include "net/http_server.h"

#include <unistd.h>

#include <latch>

#include "net/held_ports.h"
#include "net/http_connection.h"
#include "net/listen.h"

namespace korvel::http {

using namespace std::chrono_literals;

std::string_view Exchange::path() const {
    const std::string_view target = this->target();
    return target.substr(0, target.find('?'));
}

// Only the first question mark separates: "/a?x=1?y" gives "x=1?y".
std::string_view Exchange::query() const {
    const std::string_view target = this->target();
    const auto mark = target.find('?');
    return mark == target.npos ? std::string_view() : target.substr(mark + 1);
}

// ---- The server

namespace {

// Ends the idle connections. Returns how many are left because they work on a request.
std::size_t end_idle_ones(const ConnectionGroup& group, bool makes_room) {
    // Walks a copy, so that ending a connection may change `group.open` during the loop.
    const auto open = group.open;
    return std::ranges::count_if(
        open, [&](Connection* connection) { return !connection->end_if_idle(makes_room); });
}

}  // namespace

struct Server::Impl {
    // One worker with its connections.
    struct ServerWorker {
        explicit ServerWorker(const Handler& handler) : connections{handler} {}

        ConnectionGroup connections;
        // `run_worker` sets both pointers. `tasks` points to a local of that coroutine, so it is
        // valid only while the coroutine runs.
        Worker* thread = nullptr;
        TaskGroup* tasks = nullptr;
        Signal closing;
        Running running;
    };

    Impl(const ServerOptions& options, Handler handler);
    Task<void> run_worker(ServerWorker& worker, std::latch& ready);
    void take(int socket);
    Task<void> cut_requests_after(std::chrono::milliseconds limit);
    bool stop(std::chrono::milliseconds limit);

    const Handler handler;
    const std::size_t most_connections;
    const int listener;
    const std::uint16_t port;
    Runtime runtime;
    std::vector<std::unique_ptr<ServerWorker>> workers;
    std::size_t next_worker = 0;
    Running accepting;
};

Server::Impl::Impl(const ServerOptions& options, Handler handler)
    : handler(std::move(handler)),
      most_connections(options.most_connections),
      listener(listening_socket(options.address, options.port)),
      port(port_of(listener)),
      runtime(options.thread_name, options.workers) {
    hold_port_of(options.address, listener);
    const auto count = std::max(options.workers, 1u);
    std::latch ready(count);
    for (unsigned i = 0; i < count; ++i) {
        // `this->` matters: the parameter `handler` has been moved from, and the workers keep a
        // reference. Each ServerWorker has its own allocation, so its address holds when the
        // vector grows while earlier tasks use it.
        auto& worker = *workers.emplace_back(std::make_unique<ServerWorker>(this->handler));
        worker.running = runtime.start(run_worker(worker, ready));
    }
    // `take` needs the pointers that `run_worker` sets, so accepting must not start earlier.
    ready.wait();
    accepting = runtime.start(accept_connections(listener, [this](int socket) { take(socket); }));
}

// Owns the tasks of a worker's connections. Returns when the server closes and all have ended.
Task<void> Server::Impl::run_worker(ServerWorker& worker, std::latch& ready) {
    auto& context = co_await this_task();
    TaskGroup tasks(context);
    worker.tasks = &tasks;
    worker.thread = &context.worker;
    // The latch is a local of the constructor, which may return now, so don't use it after this.
    ready.count_down();

    co_await worker.closing.wait();
    worker.connections.closing = true;
    end_idle_ones(worker.connections, false);
    co_await tasks.finished();
}

void Server::Impl::take(int socket) {
    auto& worker = *workers[next_worker++ % workers.size()];
    worker.thread->post([this, &worker, socket] {
        const bool full = worker.connections.open.size() >= most_connections;
        // The limit is per worker. With a limit of 100 and 100 open, 30 of them idle, 70 are left
        // and the new socket is served. If all 100 are busy, it is closed without a response.
        if (full && end_idle_ones(worker.connections, true) >= most_connections) {
            ::close(socket);
            return;
        }
        worker.tasks->start(
            serve(std::make_shared<Connection>(*worker.thread, socket, worker.connections)));
    });
}

Task<void> Server::Impl::cut_requests_after(std::chrono::milliseconds limit) {
    co_await sleep_for(limit);
    for (auto& worker : workers) worker->running.stop();
}

bool Server::Impl::stop(std::chrono::milliseconds limit) {
    // Accepting has to end first, so that no more sockets are posted to workers that are closing.
    accepting.stop();
    accepting.wait();
    for (auto& worker : workers) worker->closing.give();
    const auto cutting = runtime.start(cut_requests_after(limit));
    int cut = 0;
    for (auto& worker : workers) {
        worker->running.wait();
        // Read only after the worker's task has ended, since the count belongs to that worker.
        // Resetting it keeps a second `stop`, such as the destructor's, from counting the same
        // requests again.
        cut += std::exchange(worker->connections.cut, 0);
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

// Removes the text before the next slash from `path` and returns it.
std::string_view take_segment(std::string_view& path) {
    // The slash itself stays in `path`: "7/log" gives "7" and leaves "/log".
    const auto segment = path.substr(0, path.find('/'));
    path.remove_prefix(segment.size());
    return segment;
}

// Consumes pattern and path side by side. For "/v1/{id}/log" and "/v1/7/log", "/v1/" is removed
// from both, "{id}" takes "7", and "/log" matches as a literal. Values are passed on by position;
// the names in braces aren't used. An empty value is no match, and "{*" takes the slashes too, so
// it has to come last.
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
    // Tells 405 from 404: set once a path matches, even if the method doesn't.
    bool known = false;
    for (const auto& entry : entries_) {
        const auto parameters = match(entry.path, exchange.path());
        if (!parameters) continue;
        known = true;
        if (entry.method != "*" && entry.method != asked) continue;
        // Awaiting here keeps `parameters` alive in this frame until the route has ended, as the
        // route only gets a reference.
        co_return co_await entry.route(exchange, *parameters);
    }
    co_await exchange.respond(known ? 405 : 404);
}

}  // namespace korvel::http
