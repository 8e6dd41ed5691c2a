#include "net/gatekeeper.h"

#include <sys/socket.h>

#include <boost/asio/write.hpp>

#include "base/failure.h"
#include "net/asio_wait.h"
#include "net/carry.h"
#include "net/listen.h"
#include "net/runtime.h"

namespace korvel {

using namespace std::chrono_literals;
namespace asio = boost::asio;
using boost::asio::ip::tcp;

namespace {

constexpr std::size_t piece_size = 2048, longest_head = 32 << 10;
constexpr int most_attempts = 30;

// The head of a connection's first request, with its empty line, and what was received after it.
// `read_beginning` returns nothing if the client sends no complete head.
struct Beginning {
    std::string head, rest;
};
Task<std::optional<Beginning>> read_beginning(tcp::socket& client) {
    constexpr std::string_view empty_line = "\r\n\r\n";
    std::string received;
    while (received.size() <= longest_head) {
        const auto known = received.size();
        received.resize(known + piece_size);
        const auto [error, size] = co_await asio_wait<std::size_t>([&](auto done) {
            client.async_read_some(asio::buffer(&received[known], piece_size), std::move(done));
        });
        if (error) co_return std::nullopt;
        received.resize(known + size);
        if (const auto end = received.find(empty_line); end != received.npos) {
            const auto size_of_head = end + empty_line.size();
            co_return Beginning{received.substr(0, size_of_head), received.substr(size_of_head)};
        }
    }
    co_return std::nullopt;
}

// Returns false if the other end has gone.
Task<bool> write_all(tcp::socket& socket, std::string_view bytes) {
    const auto [error, size] = co_await asio_wait<std::size_t>([&](auto done) {
        asio::async_write(socket, asio::buffer(bytes.data(), bytes.size()), std::move(done));
    });
    co_return !error;
}

}  // namespace

struct Gatekeeper::Impl {
    Impl(const std::string& thread_name, Rules rules)
        : rules(std::move(rules)),
          listener(listening_socket("127.0.0.1", 0)),
          port(port_of(listener)),
          runtime(thread_name, 1),
          running(runtime.start(serve_clients())) {}

    Task<void> serve_clients();
    Task<void> serve(tcp::socket client);
    Task<std::optional<tcp::socket>> connect();

    const Rules rules;
    const int listener;
    const std::uint16_t port;
    Runtime runtime;
    Running running;
};

Task<void> Gatekeeper::Impl::serve_clients() {
    auto& context = co_await this_task();
    TaskGroup tasks(context);
    tasks.start(accept_connections(listener, [&](int socket) {
        tasks.start(serve(tcp::socket(context.worker.io(), tcp::v4(), socket)));
    }));
    co_await tasks.finished();
}

Task<void> Gatekeeper::Impl::serve(tcp::socket client) {
    const auto beginning = co_await read_beginning(client);
    if (!beginning) co_return;
    std::optional<std::string> head;
    if (co_await may_be_served(client.native_handle())) head = rules.admit(beginning->head);
    if (!head) {
        co_await write_all(
            client, "HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
        co_return;
    }
    auto server = co_await connect();
    if (!server || !co_await write_all(*server, *head + beginning->rest)) co_return;
    co_await carry_both_ways(client, *server);
}

Task<std::optional<tcp::socket>> Gatekeeper::Impl::connect() {
    auto& io = (co_await this_task()).worker.io();
    for (int attempt = 0; attempt < most_attempts; ++attempt) {
        if (const auto server_port = co_await blocking(rules.server_port)) {
            tcp::socket server(io, tcp::v4(),
                               ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
            const tcp::endpoint place(asio::ip::address_v4::loopback(), *server_port);
            const auto error = co_await asio_wait(
                [&](auto done) { server.async_connect(place, std::move(done)); });
            // Check again, because another program may have taken the port since the first check.
            if (!error && !co_await is_connected_to_other_user(server.native_handle()) &&
                co_await blocking(rules.server_port) == server_port) {
                co_return server;
            }
        }
        co_await sleep_for(100ms);
    }
    co_return std::nullopt;
}

Gatekeeper::Gatekeeper(const std::string& thread_name, Rules rules)
    : impl_(std::make_unique<Impl>(thread_name, std::move(rules))) {}

Gatekeeper::~Gatekeeper() = default;

std::uint16_t Gatekeeper::port() const {
    return impl_->port;
}

}  // namespace korvel
