#pragma once

#include <filesystem>

#include "p2p/keys.h"

// The key pair that identifies this computer to phones. With a new key, paired phones wouldn't
// recognize this computer any more. So if the key file exists but can't be used, `load_or_create`
// throws a Failure instead of replacing it.
namespace korvel_p2p::identity {

struct Identity {
    static Identity load_or_create(const std::filesystem::path& path);

    std::filesystem::path path;
    SecretKey key;
};

PublicKey parse_endpoint_id(std::string_view text);

}  // namespace korvel_p2p::identity
