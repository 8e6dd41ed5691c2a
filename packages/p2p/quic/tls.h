#pragma once

#include <gnutls/gnutls.h>

#include <memory>

#include "p2p/keys.h"

namespace korvel_p2p::quic {

// What one side of a connection needs to prove its identity: a certificate for its key, signed with
// the same key. The certificate's other content doesn't matter.
class Credentials {
 public:
    explicit Credentials(const SecretKey& key);
    // Takes ownership of the caller's certificates.
    explicit Credentials(gnutls_certificate_credentials_t ready);

    gnutls_certificate_credentials_t get() const { return credentials_.get(); }

 private:
    struct Free {
        void operator()(gnutls_certificate_credentials_t credentials) const {
            gnutls_certificate_free_credentials(credentials);
        }
    };
    std::shared_ptr<std::remove_pointer_t<gnutls_certificate_credentials_t>> credentials_;
};

// One side of a TLS 1.3 handshake inside QUIC. The handshake fails if the other side doesn't speak
// `protocol`, or can't prove that it holds a key. TlsPeer::take_key gets that key and may refuse
// it.
class TlsSession {
 public:
    enum class Side { server, client };

    // `connection` points to the ngtcp2_crypto_conn_ref, whose user data is the TlsPeer.
    TlsSession(Side side, const Credentials& credentials, const std::string& protocol,
               void* connection);
    TlsSession(const TlsSession&) = delete;
    ~TlsSession() { gnutls_deinit(session_); }

    gnutls_session_t get() const { return session_; }
    bool speaks_protocol() const;

 private:
    const Credentials credentials_;
    gnutls_session_t session_ = nullptr;
};

class TlsPeer {
 public:
    virtual bool take_key(const PublicKey& key) = 0;

 protected:
    ~TlsPeer() = default;
};

}  // namespace korvel_p2p::quic
