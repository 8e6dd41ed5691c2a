#include "net/carry.h"

#include <boost/asio/write.hpp>

#include "net/asio_wait.h"
#include "net/http.h"
#include "net/runtime.h"

namespace korvel {

namespace asio = boost::asio;
using boost::asio::ip::tcp;
using http::PeerGone;

namespace {

// Copies data until `from` has no more. Then closes the sending direction of `to`, which can still
// receive.
template <class From, class To>
Task<void> copy(From& from, To& to) {
    std::vector<char> buffer(64 << 10);
    while (true) {
        const auto [error, size] = co_await asio_wait<std::size_t>(
            [&](auto done) { from.async_read_some(asio::buffer(buffer), std::move(done)); });
        if (error == asio::error::eof) break;
        if (error) throw PeerGone(error.message());
        const auto [failed, written] = co_await asio_wait<std::size_t>([&](auto done) {
            asio::async_write(to, asio::buffer(buffer.data(), size), std::move(done));
        });
        if (failed) throw PeerGone(failed.message());
    }
    boost::system::error_code ignored;
    to.lowest_layer().shutdown(tcp::socket::shutdown_send, ignored);
}

template <class Other>
Task<void> carry(tcp::socket& a, Other& b) {
    std::vector<Task<void>> ways;
    ways.push_back(copy(a, b));
    ways.push_back(copy(b, a));
    try {
        co_await all_of(std::move(ways));
    } catch (const PeerGone&) {
        // One side has gone, so there is nothing left to copy.
    }
}

}  // namespace

Task<void> carry_both_ways(tcp::socket& a, tcp::socket& b) {
    return carry(a, b);
}

Task<void> carry_both_ways(tcp::socket& a, TlsStream& b) {
    return carry(a, b);
}

}  // namespace korvel
