#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Digests, random values and encodings. A std::string may hold any bytes. Hexadecimal digits are
// lower case.
namespace korvel::crypto {

std::string hex(std::string_view bytes);

// ---- Digests

// SHA-256 of content that arrives in pieces.
class Sha256 {
 public:
    Sha256();
    void add(std::string_view bytes);
    // Returns the 32 bytes of the digest. Nothing can be added afterwards.
    std::string finish();

 private:
    struct Deleter {
        void operator()(void* context) const;
    };
    std::unique_ptr<void, Deleter> context_;
};

std::string sha256_hex(std::string_view bytes);
// Reads the file in pieces. Throws a SystemFailure.
std::string sha256_hex_of_file(const std::filesystem::path& path);
// Only for services that identify content by its MD5 digest. It is not secure.
std::string md5_hex(std::string_view bytes);
// Returns the 64-bit FNV-1a hash as 16 digits. It is good enough to tell texts apart, but not
// secure.
std::string fnv1a_hex(std::string_view bytes);

// ---- Random values and secrets

std::string random_bytes(std::size_t count);
// Compares two secrets. Always takes the same time: otherwise, the time would tell where they
// differ.
bool same_secret(std::string_view a, std::string_view b);

// Returns a random UUID (version 4): "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c".
std::string new_uuid();
// Like `new_uuid`, but without hyphens.
std::string new_plain_uuid();
// Returns two random UUIDs without hyphens, as a secret between programs.
std::string new_token();
// Reads a UUID, and returns it in lower case with hyphens. Returns nothing if `text` isn't a UUID.
// `text` may also be in upper case, lack the hyphens, have braces around it, or begin with
// "urn:uuid:".
std::optional<std::string> parse_uuid(std::string_view text);

// Returns whether `signature` is a valid Ed25519 signature of the text for this key.
bool is_signed(std::string_view text, std::string_view signature, std::string_view public_key);

// ---- Encodings

std::string to_base64(std::string_view bytes);
// Accepts only what `to_base64` writes: full padding, no white space, no stray bits.
std::optional<std::string> from_base64(std::string_view text);
// Base64 for addresses and tokens: "-" and "_" instead of "+" and "/", and no padding.
std::string to_base64url(std::string_view bytes);
std::optional<std::string> from_base64url(std::string_view text);

std::string compress_zstd(std::string_view bytes, int level = 3);

}  // namespace korvel::crypto
