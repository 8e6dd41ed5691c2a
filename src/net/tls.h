#pragma once
// For src/net only.

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>

#include "net/task.h"

namespace korvel {

using TlsStream = boost::asio::ssl::stream<boost::asio::ip::tcp::socket>;

// Agrees with the host on encryption. Fails when that doesn't prove who it is.
Task<TlsStream> secure(boost::asio::ip::tcp::socket socket, std::string host);

}  // namespace korvel
