#include "p2p/quic/tls.h"

#include <gnutls/x509.h>
#include <ngtcp2/ngtcp2_crypto.h>
#include <ngtcp2/ngtcp2_crypto_gnutls.h>

#include "base/failure.h"

namespace korvel_p2p::quic {

namespace {

constexpr auto ciphers =
    "NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-128-GCM:+AES-256-GCM:+CHACHA20-POLY1305:"
    "%DISABLE_TLS13_COMPAT_MODE";

void check(int result) {
    if (result < 0) throw korvel::Failure(gnutls_strerror(result));
}

// Returns the parsed list of ciphers. Parses it only once, because that takes longer than
// everything else that we do for a client's first packet.
gnutls_priority_t priorities() {
    static const auto priorities = [] {
        gnutls_priority_t read = nullptr;
        check(gnutls_priority_init(&read, ciphers, nullptr));
        return read;
    }();
    return priorities;
}

gnutls_datum_t datum(const std::string& bytes) {
    return {reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data())),
            static_cast<unsigned>(bytes.size())};
}

std::optional<PublicKey> key_in(const gnutls_datum_t& certificate_bytes) {
    gnutls_x509_crt_t certificate = nullptr;
    if (gnutls_x509_crt_init(&certificate) < 0) return std::nullopt;
    const std::unique_ptr<std::remove_pointer_t<gnutls_x509_crt_t>, void (*)(gnutls_x509_crt_t)>
        owner(certificate, gnutls_x509_crt_deinit);

    gnutls_ecc_curve_t curve;
    gnutls_datum_t key{};
    if (gnutls_x509_crt_import(certificate, &certificate_bytes, GNUTLS_X509_FMT_DER) < 0 ||
        gnutls_x509_crt_get_pk_ecc_raw(certificate, &curve, &key, nullptr) < 0) {
        return std::nullopt;
    }
    PublicKey found{std::string(reinterpret_cast<char*>(key.data), key.size)};
    gnutls_free(key.data);
    if (curve != GNUTLS_ECC_CURVE_ED25519 || found.bytes.size() != 32) return std::nullopt;
    return found;
}

// Accepts the peer's certificate if TlsPeer accepts the key in it. TLS itself checks that the peer
// has the matching secret.
int verify(gnutls_session_t session) {
    unsigned count = 0;
    const auto* certificates = gnutls_certificate_get_peers(session, &count);
    const auto* connection = static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session));
    const auto key = certificates && count > 0 ? key_in(certificates[0]) : std::nullopt;
    const bool taken = key && static_cast<TlsPeer*>(connection->user_data)->take_key(*key);
    return taken ? 0 : GNUTLS_E_CERTIFICATE_ERROR;
}

// Refuses a client that has sent no QUIC transport parameters. GnuTLS would go on without them, and
// ngtcp2 then ends the process with a failed assertion.
int require_transport_parameters(gnutls_session_t session, unsigned, unsigned, unsigned,
                                 const gnutls_datum_t*) {
    auto* connection = static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session));
    // ngtcp2 sets the version when it reads these parameters, so 0 means that there were none.
    const auto version = ngtcp2_conn_get_negotiated_version(connection->get_conn(connection));
    return version == 0 ? GNUTLS_E_MISSING_EXTENSION : 0;
}

}  // namespace

Credentials::Credentials(gnutls_certificate_credentials_t ready) : credentials_(ready, Free()) {
    gnutls_certificate_set_verify_function(ready, verify);
}

Credentials::Credentials(const SecretKey& secret)
    : Credentials([] {
          gnutls_certificate_credentials_t empty = nullptr;
          check(gnutls_certificate_allocate_credentials(&empty));
          return empty;
      }()) {
    gnutls_x509_privkey_t key = nullptr;
    gnutls_x509_crt_t certificate = nullptr;
    check(gnutls_x509_privkey_init(&key));
    const std::unique_ptr<std::remove_pointer_t<gnutls_x509_privkey_t>,
                          void (*)(gnutls_x509_privkey_t)>
        key_owner(key, gnutls_x509_privkey_deinit);
    check(gnutls_x509_crt_init(&certificate));
    const std::unique_ptr<std::remove_pointer_t<gnutls_x509_crt_t>, void (*)(gnutls_x509_crt_t)>
        certificate_owner(certificate, gnutls_x509_crt_deinit);

    // In the PKCS #8 format, these bytes come before the secret of an Ed25519 key.
    using namespace std::string_literals;
    const auto file =
        "\x30\x2e\x02\x01\x00\x30\x05\x06\x03\x2b\x65\x70\x04\x22\x04\x20"s + secret.bytes();
    const auto bytes = datum(file);
    check(gnutls_x509_privkey_import_pkcs8(key, &bytes, GNUTLS_X509_FMT_DER, nullptr,
                                           GNUTLS_PKCS_PLAIN));

    // A certificate must have dates and a serial number, although no peer checks them.
    check(gnutls_x509_crt_set_version(certificate, 3));
    check(gnutls_x509_crt_set_serial(certificate, "\x01", 1));
    check(gnutls_x509_crt_set_activation_time(certificate, 0));
    check(gnutls_x509_crt_set_expiration_time(certificate, GNUTLS_X509_NO_WELL_DEFINED_EXPIRATION));
    check(gnutls_x509_crt_set_key(certificate, key));
    check(gnutls_x509_crt_sign2(certificate, certificate, key, GNUTLS_DIG_SHA512, 0));
    check(gnutls_certificate_set_x509_key(get(), &certificate, 1, key));
}

TlsSession::TlsSession(Side side, const Credentials& credentials, const std::string& protocol,
                       void* connection)
    : credentials_(credentials) {
    const bool server = side == Side::server;
    const auto flags = server ? GNUTLS_SERVER | GNUTLS_NO_AUTO_SEND_TICKET : GNUTLS_CLIENT;
    check(gnutls_init(&session_, flags | GNUTLS_NO_END_OF_EARLY_DATA));
    try {
        check(gnutls_priority_set(session_, priorities()));
        check(gnutls_credentials_set(session_, GNUTLS_CRD_CERTIFICATE, credentials.get()));
        if (server) {
            gnutls_certificate_server_set_request(session_, GNUTLS_CERT_REQUIRE);
            gnutls_handshake_set_hook_function(session_, GNUTLS_HANDSHAKE_CLIENT_HELLO,
                                               GNUTLS_HOOK_POST, require_transport_parameters);
        }
        const auto name = datum(protocol);
        check(gnutls_alpn_set_protocols(session_, &name, 1, GNUTLS_ALPN_MANDATORY));
        gnutls_session_set_ptr(session_, connection);
        const auto configure = server ? ngtcp2_crypto_gnutls_configure_server_session
                                      : ngtcp2_crypto_gnutls_configure_client_session;
        if (configure(session_) != 0) throw korvel::Failure("TLS can't be set up");
    } catch (...) {
        gnutls_deinit(session_);
        throw;
    }
}

bool TlsSession::speaks_protocol() const {
    gnutls_datum_t chosen{};
    return gnutls_alpn_get_selected_protocol(session_, &chosen) == 0;
}

}  // namespace korvel_p2p::quic
