#include "net/silence.h"

#include <doctest/doctest.h>

#include <boost/asio/buffer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <thread>

#include "support/patience.h"

using namespace korvel;
using namespace std::chrono_literals;
using boost::asio::ip::tcp;

TEST_CASE("a busy server that reads nothing is not silent") {
    boost::asio::io_context io;
    tcp::acceptor server(io, {boost::asio::ip::address_v4::loopback(), 0});
    tcp::socket client(io);
    client.connect(server.local_endpoint());
    silence::enable_keep_alive(client.native_handle());
    const auto is_silent = [&] {
        std::this_thread::sleep_for(20ms);
        return silence::length(client.native_handle()) > 0ms;
    };
    REQUIRE(eventually(is_silent));

    client.non_blocking(true);
    const std::string block(64 << 10, 'x');
    boost::system::error_code full;
    while (!full) client.write_some(boost::asio::buffer(block), full);
    // Now the server's buffer is full, so the server must no longer count as silent. A single check
    // may still find silence, because the client's latest packet hasn't been acknowledged yet. So
    // wait for five checks in a row that find none.
    int calm = 0;
    CHECK(eventually([&] {
        calm = is_silent() ? 0 : calm + 1;
        return calm == 5;
    }));
}
