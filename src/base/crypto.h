#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Digests, random values, codes. Bytes travel in strings; "hex" is lower case.
namespace korvel::crypto {

std::string hex(std::string_view bytes);

// ---- Digests

// SHA-256 of content that arrives in pieces.
class Sha256 {
 public:
    Sha256();
    void add(std::string_view bytes);
    // The 32 bytes of the digest. Nothing can be added afterwards.
    std::string finish();

 private:
    struct Deleter {
        void operator()(void* context) const;
    };
    std::unique_ptr<void, Deleter> context_;
};

std::string sha256_hex(std::string_view bytes);
// Reads the file piece by piece; fails with the system's reason.
std::string sha256_hex_of_file(const std::filesystem::path& path);
// For services that name things by it; it protects nothing.
std::string md5_hex(std::string_view bytes);
// The 64-bit FNV-1a hash as 16 digits: tells texts apart and protects nothing either.
std::string fnv1a_hex(std::string_view bytes);

// ---- Random values and secrets

std::string random_bytes(std::size_t count);
// Takes the same time wherever the texts differ.
bool same_secret(std::string_view a, std::string_view b);

// A random UUID (version 4): "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c".
std::string new_uuid();
// The same without its hyphens.
std::string new_plain_uuid();
// Two of these, as a secret between programs.
std::string new_token();
// Any UUID in that form. Also takes it without hyphens, in braces and with "urn:uuid:" in front.
std::optional<std::string> parse_uuid(std::string_view text);

// Whether the text was signed with the Ed25519 key's secret half.
bool is_signed(std::string_view text, std::string_view signature, std::string_view public_key);

// ---- Codes

std::string to_base64(std::string_view bytes);
// With full padding, without white space or stray bits; nothing else passes.
std::optional<std::string> from_base64(std::string_view text);
// The alphabet for addresses and tokens, without padding.
std::string to_base64url(std::string_view bytes);
std::optional<std::string> from_base64url(std::string_view text);

std::string compress_zstd(std::string_view bytes, int level = 3);

}  // namespace korvel::crypto
