#pragma once

#include <filesystem>

#include "p2p/keys.h"

// The key pair by which phones know this computer. The phones are paired with it, so it is created
// once and never replaced: if the key file exists but can't be used, that is a failure.
namespace korvel_p2p::identity {

struct Identity {
    static Identity load_or_create(const std::filesystem::path& path);

    std::filesystem::path path;
    SecretKey key;
};

PublicKey parse_endpoint_id(std::string_view text);

}  // namespace korvel_p2p::identity
