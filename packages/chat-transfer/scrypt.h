#pragma once

#include <string>
#include <string_view>

namespace korvel_chat_transfer {

// The key of 32 bytes that scrypt (RFC 7914) makes of a password, with r = 8 and p = 1. Takes
// 2^log2_cost KiB of memory: guessing passwords is meant to be expensive.
//
// OpenSSL and libsodium know it too, but keep that memory in small pages, which doubles the time.
std::string scrypt(std::string_view password, std::string_view salt, int log2_cost);

}  // namespace korvel_chat_transfer
