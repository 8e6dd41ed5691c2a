#pragma once

#include <string>
#include <string_view>

namespace korvel_chat_transfer {

// Returns the key of 32 bytes that scrypt (RFC 7914) derives from a password, with r = 8 and p = 1.
// Needs 2^log2_cost KiB of memory, so that guessing passwords is expensive.
//
// OpenSSL and libsodium have this function too, but they keep the memory in small pages, which
// doubles the time.
std::string scrypt(std::string_view password, std::string_view salt, int log2_cost);

}  // namespace korvel_chat_transfer
