#pragma once

#include <openssl/types.h>

#include <memory>

namespace korvel {

// Who may vouch for servers.
using Authorities = std::shared_ptr<X509_STORE>;

// As Codex has it: those of the system, or in their place the ones that SSL_CERT_FILE and
// SSL_CERT_DIR name, and besides them the ones of CODEX_CA_CERTIFICATE. What the user adds counts
// at once. Blocks.
Authorities trusted_authorities();

}  // namespace korvel
