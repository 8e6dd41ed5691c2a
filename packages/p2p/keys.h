#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvel_p2p {

// Reads lower-case hexadecimal digits. Throws a Failure if the text contains anything else.
std::string from_hex(std::string_view text);

// The Ed25519 public key (32 bytes) that identifies a phone or a computer. When a device connects,
// it proves that it has the matching secret key.
struct PublicKey {
    std::string bytes;

    // Returns the peer's endpoint id: the key as 64 lower-case hexadecimal characters.
    std::string text() const;
    // Reads an endpoint id. It may also be written in base 32, in letters of either case. Throws a
    // Failure with the reason if the text isn't a valid key.
    static PublicKey parse(std::string_view text);

    bool operator==(const PublicKey&) const = default;
};

// The secret of an Ed25519 key pair.
class SecretKey {
 public:
    static SecretKey random();
    // `bytes` are the 32 bytes of the secret.
    explicit SecretKey(std::string bytes) : bytes_(std::move(bytes)) {}

    const std::string& bytes() const { return bytes_; }
    PublicKey public_key() const;

 private:
    std::string bytes_;
};

}  // namespace korvel_p2p
