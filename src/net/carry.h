#pragma once
// For src/net only.

#include <boost/asio/ip/tcp.hpp>

#include "net/task.h"
#include "net/tls.h"

namespace korvel {

// Copies bytes in both directions, until both sides have finished sending or one connection breaks.
// When one side has finished, the other side sees the end of the data, but may go on sending.
Task<void> carry_both_ways(boost::asio::ip::tcp::socket& a, boost::asio::ip::tcp::socket& b);
Task<void> carry_both_ways(boost::asio::ip::tcp::socket& a, TlsStream& b);

}  // namespace korvel
