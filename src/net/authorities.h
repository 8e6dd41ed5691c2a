#pragma once

#include <openssl/types.h>

#include <memory>

namespace korvel {

// Who may vouch for servers.
using Authorities = std::shared_ptr<X509_STORE>;

// Those of the system, and besides them the ones that SSL_CERT_FILE, SSL_CERT_DIR and
// CODEX_CA_CERTIFICATE name. What the user adds counts at once. Blocks.
Authorities trusted_authorities();

}  // namespace korvel
