/*
 * Turns a connected socket into a TLS stream whose handshake has succeeded, with the certificate
 * checked against the trusted authorities and the host's name.
 */
#include "net/tls.h"

#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/host_name_verification.hpp>

#include "base/failure.h"
#include "net/asio_wait.h"
#include "net/authorities.h"
#include "net/runtime.h"

namespace korvel {

namespace asio = boost::asio;
using boost::asio::ip::tcp;

Task<TlsStream> secure(tcp::socket socket, std::string host) {
    static asio::ssl::context context = [] {
        asio::ssl::context context(asio::ssl::context::tls_client);
        context.set_verify_mode(asio::ssl::verify_peer);
        return context;
    }();
    const auto authorities = co_await blocking(trusted_authorities);
    TlsStream stream(std::move(socket), context);
    // The stream takes its own reference to the store, so it may outlive `authorities`.
    SSL_set1_verify_cert_store(stream.native_handle(), authorities.get());
    stream.set_verify_callback(asio::ssl::host_name_verification(host));
    boost::system::error_code no_number;
    asio::ip::make_address(host, no_number);
    // Server name indication is meant for names only, so a host that parses as a numeric address
    // sends none.
    if (no_number) SSL_set_tlsext_host_name(stream.native_handle(), host.c_str());
    const auto error = co_await asio_wait([&](auto done) {
        stream.async_handshake(asio::ssl::stream_base::client, std::move(done));
    });
    if (error) throw Failure(error.message());
    co_return stream;
}

}  // namespace korvel
