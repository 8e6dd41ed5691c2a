#pragma once
// For src/net only.

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>

#include "net/task.h"

namespace korvel {

using TlsStream = boost::asio::ssl::stream<boost::asio::ip::tcp::socket>;

// Starts TLS as a client. Throws a Failure if the host's certificate doesn't prove its identity.
Task<TlsStream> secure(boost::asio::ip::tcp::socket socket, std::string host);

}  // namespace korvel
