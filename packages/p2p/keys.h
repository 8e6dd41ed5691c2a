#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvel_p2p {

// Lower-case digits only; a Failure says what else stands there.
std::string from_hex(std::string_view text);

// The 32 bytes by which a peer is known: it proves that it holds the secret behind them.
struct PublicKey {
    std::string bytes;

    // 64 lower-case hexadecimal characters: the peer's endpoint id.
    std::string text() const;
    // Also takes base 32, in letters of either case. Bytes that are no key of anybody are refused;
    // the Failure says why.
    static PublicKey parse(std::string_view text);

    bool operator==(const PublicKey&) const = default;
};

// The secret of an Ed25519 key pair.
class SecretKey {
 public:
    static SecretKey random();
    // 32 bytes.
    explicit SecretKey(std::string bytes) : bytes_(std::move(bytes)) {}

    const std::string& bytes() const { return bytes_; }
    PublicKey public_key() const;

 private:
    std::string bytes_;
};

}  // namespace korvel_p2p
