#pragma once

#include <filesystem>

#include "p2p/keys.h"

// The key pair by which phones know this computer. They are paired with it, so it is made once and
// never replaced: a key file that is there but can't be used is a failure.
namespace korvel_p2p::identity {

struct Identity {
    static Identity load_or_create(const std::filesystem::path& path);

    std::filesystem::path path;
    SecretKey key;
};

PublicKey parse_endpoint_id(std::string_view text);

}  // namespace korvel_p2p::identity
