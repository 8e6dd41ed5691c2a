#pragma once
// For src/net only.

#include <boost/asio/ip/tcp.hpp>

#include "net/task.h"
#include "net/tls.h"

namespace korvel {

// Gives each side what the other one sends, until both have ended or one is gone. The end of one
// direction is passed on; the other goes on.
Task<void> carry_both_ways(boost::asio::ip::tcp::socket& a, boost::asio::ip::tcp::socket& b);
Task<void> carry_both_ways(boost::asio::ip::tcp::socket& a, TlsStream& b);

}  // namespace korvel
