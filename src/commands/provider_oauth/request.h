#pragma once

#include "commands/provider_oauth/accounts.h"
#include "net/http.h"

namespace desktop_lib::commands::provider_oauth {

// The headers of a request to ChatGPT's backend: those given, and the account's. Fails when the
// account can't be used.
http::Headers upstream_headers(const Account& account, http::Headers headers, bool streaming);

}  // namespace desktop_lib::commands::provider_oauth
