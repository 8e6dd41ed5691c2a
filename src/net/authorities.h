#pragma once

#include <openssl/types.h>

#include <memory>

namespace korvel {

// The certificate authorities that we trust.
using Authorities = std::shared_ptr<X509_STORE>;

// Returns the system's authorities, and those that SSL_CERT_FILE, SSL_CERT_DIR and
// CODEX_CA_CERTIFICATE name. If the user adds an authority, the next call includes it. Blocks.
Authorities trusted_authorities();

}  // namespace korvel
