/*
 * Converts Ed25519 keys between bytes and text, and derives public keys from secrets with
 * libsodium. `PublicKey::parse` picks a decoder by the length of the text and then checks the
 * bytes, while `text` writes hexadecimal, so both forms of an id end up equal.
 */
#include "p2p/keys.h"

#include <sodium.h>

#include "base/crypto.h"
#include "base/failure.h"
#include "base/text.h"

namespace korvel_p2p {

using namespace korvel;

namespace {

const unsigned char* bytes_of(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string from_base32(std::string_view text) {
    std::string bytes;
    std::uint32_t bits = 0;
    int count = 0;
    for (const char c : text::lower_ascii(text)) {
        const auto value = std::string_view("abcdefghijklmnopqrstuvwxyz234567").find(c);
        if (value == std::string_view::npos) throw Failure("no base 32");
        bits = bits << 5 | static_cast<std::uint32_t>(value);
        count += 5;
        // Each character adds 5 bits. After two characters `count` is 10, so the upper 8 bits go
        // out as a byte and 2 stay.
        if (count >= 8) bytes += static_cast<char>(bits >> (count -= 8));
    }
    // A key of 256 bits takes 52 characters, which carry 260. The 4 bits left over must be zero,
    // or several texts would mean the same key.
    if (bits & ((1u << count) - 1)) throw Failure("stray bits at the end");
    return bytes;
}

}  // namespace

std::string from_hex(std::string_view text) {
    if (text.size() % 2 != 0) throw Failure("odd number of digits");
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        int value = 0;
        for (const char digit : text.substr(i, 2)) {
            const auto number = std::string_view("0123456789abcdef").find(digit);
            if (number == std::string_view::npos) {
                throw Failure(fmt::format("no digit at position {}", i));
            }
            value = value * 16 + static_cast<int>(number);
        }
        bytes += static_cast<char>(value);
    }
    return bytes;
}

std::string PublicKey::text() const {
    return crypto::hex(bytes);
}

PublicKey PublicKey::parse(std::string_view text) {
    PublicKey key{text.size() == 64 ? from_hex(text) : from_base32(text)};
    // Check the length first, because libsodium reads 32 bytes from the pointer without knowing
    // the size.
    if (key.bytes.size() != crypto_core_ed25519_BYTES) throw Failure("wrong length");
    if (!crypto_core_ed25519_is_valid_point(bytes_of(key.bytes))) throw Failure("no public key");
    return key;
}

SecretKey SecretKey::random() {
    return SecretKey(crypto::random_bytes(crypto_sign_SEEDBYTES));
}

PublicKey SecretKey::public_key() const {
    std::array<unsigned char, crypto_sign_PUBLICKEYBYTES> key;
    std::array<unsigned char, crypto_sign_SECRETKEYBYTES> secret;
    crypto_sign_seed_keypair(key.data(), secret.data(), bytes_of(bytes_));
    // Libsodium writes out the secret key as well, which isn't needed here. Wipe it, so that it
    // doesn't stay on the stack.
    sodium_memzero(secret.data(), secret.size());
    return {std::string(key.begin(), key.end())};
}

}  // namespace korvel_p2p
