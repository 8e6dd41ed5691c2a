/*
 * Wraps OpenSSL, libsodium, zstd and getrandom behind functions that take and return byte strings.
 * SHA-256 runs through one context, filled by `add` and closed by `finish`, so a file read in
 * blocks gives the same digest as the same bytes in memory. UUIDs and tokens are built from
 * `random_bytes`, and both base64 alphabets share `encode` and `decode`. Text that can't be parsed
 * yields an empty optional, whereas failed digest, random, file and compression calls throw.
 */
#include "base/crypto.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <sodium.h>
#include <sys/random.h>
#include <zstd.h>

#include "base/descriptor.h"
#include "base/failure.h"

namespace korvel::crypto {

namespace {

// libsodium works on unsigned bytes. The pointer is borrowed from the view and has no terminating
// zero, so callers pass the size separately.
const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// OpenSSL's digests fail only if there is no memory left.
void check(int result) {
    // These calls return 1 for success, so both 0 and negative results count as failures.
    if (result != 1) throw std::bad_alloc();
}

// `variant` chooses the alphabet and the padding. Four bytes become 8 characters with padding and
// 6 without, so 9 or 7 bytes are allocated.
std::string encode(std::string_view bytes, int variant) {
    // The length includes a terminating zero byte, which is removed below.
    std::string text(sodium_base64_encoded_len(bytes.size(), variant), '\0');
    sodium_bin2base64(text.data(), text.size(), bytes_of(bytes), bytes.size(), variant);
    text.pop_back();
    return text;
}

// Returns nothing if the text breaks the rules of `variant`, including those for padding.
std::optional<std::string> decode(std::string_view text, int variant) {
    // Refuse bytes beyond ASCII, because libsodium accepts some of them as digits.
    if (std::ranges::any_of(text, [](char c) { return (c & 0x80) != 0; })) return {};
    // Four characters carry three bytes, and the extra 3 covers a rest that the division drops.
    // Six characters get 6 / 4 * 3 + 3 = 6 bytes of room, though they carry only 4.
    std::string bytes(text.size() / 4 * 3 + 3, '\0');
    std::size_t size = 0;
    // The first nullptr names no characters to skip, so white space is an error. The second one
    // makes libsodium fail unless it has used the whole text.
    const auto result =
        sodium_base642bin(reinterpret_cast<unsigned char*>(bytes.data()), bytes.size(), text.data(),
                          text.size(), nullptr, &size, nullptr, variant);
    if (result != 0) return {};
    bytes.resize(size);
    return bytes;
}

// Expects 32 digits. Inserting from the back keeps the smaller positions valid: going forwards,
// each hyphen would shift the places after it. The hyphens end up at 8, 13, 18 and 23.
std::string with_hyphens(std::string digits) {
    for (const auto position : {20, 16, 12, 8}) digits.insert(position, 1, '-');
    return digits;
}

}  // namespace

std::string hex(std::string_view bytes) {
    constexpr std::string_view digits = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    // The byte must be unsigned, because a negative char would give an index outside `digits`.
    // 0xAB becomes "ab": 0xAB >> 4 is 10, and 0xAB & 15 is 11.
    for (const unsigned char byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

// ---- Digests

void Sha256::Deleter::operator()(void* context) const {
    // The header holds the context as void*, which unique_ptr can't delete by itself and which
    // spares its users the OpenSSL headers.
    EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context));
}

Sha256::Sha256() : context_(EVP_MD_CTX_new()) {
    check(EVP_DigestInit_ex(static_cast<EVP_MD_CTX*>(context_.get()), EVP_sha256(), nullptr));
}

void Sha256::add(std::string_view bytes) {
    // Where one piece ends and the next begins doesn't affect the digest.
    check(EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(context_.get()), bytes.data(), bytes.size()));
}

std::string Sha256::finish() {
    std::string digest(32, '\0');
    // The digest has a fixed size of 32 bytes, so its length isn't asked for.
    check(EVP_DigestFinal_ex(static_cast<EVP_MD_CTX*>(context_.get()),
                             reinterpret_cast<unsigned char*>(digest.data()), nullptr));
    return digest;
}

std::string sha256_hex(std::string_view bytes) {
    Sha256 digest;
    digest.add(bytes);
    return hex(digest.finish());
}

std::string sha256_hex_of_file(const std::filesystem::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) throw SystemFailure(errno);
    Sha256 digest;
    std::string block(128 * 1024, '\0');
    for (;;) {
        const auto count = read(file.number(), block.data(), block.size());
        // A count of 0 marks the end of the file, and an empty file gets the digest of empty
        // input. A folder can be opened, but reading it fails and throws.
        if (count == 0) return hex(digest.finish());
        // After an interruption by a signal, the loop reads again from the same position.
        if (count < 0 && errno != EINTR) throw SystemFailure(errno);
        if (count > 0) digest.add(std::string_view(block).substr(0, count));
    }
}

std::string md5_hex(std::string_view bytes) {
    std::string digest(16, '\0');
    // MD5 fills exactly 16 bytes, which become 32 digits.
    check(EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()),
                     nullptr, EVP_md5(), nullptr));
    return hex(digest);
}

std::string fnv1a_hex(std::string_view bytes) {
    std::uint64_t hash = 0xCBF29CE484222325;
    // The product has to wrap at 64 bits, which unsigned arithmetic guarantees. A signed byte from
    // 0x80 on would also flip the upper bits of the hash.
    for (const unsigned char byte : bytes) hash = (hash ^ byte) * 0x100000001B3;
    // Leading zeros are kept, so that the result has 16 digits for small hashes too.
    return fmt::format("{:016x}", hash);
}

// ---- Random values and secrets

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    for (std::size_t done = 0; done < count;) {
        // getrandom may return fewer bytes than requested, so the loop asks for the rest until
        // `count` bytes are there.
        const auto added = getrandom(bytes.data() + done, count - done, 0);
        if (added < 0 && errno != EINTR) throw SystemFailure(errno);
        if (added > 0) done += added;
    }
    return bytes;
}

bool same_secret(std::string_view a, std::string_view b) {
    // The sizes must be compared first, because sodium_memcmp reads a.size() bytes from both.
    return a.size() == b.size() && sodium_memcmp(a.data(), b.data(), a.size()) == 0;
}

std::string new_uuid() {
    auto bytes = random_bytes(16);
    // Keeps the lower half of the byte and sets the upper half to 4, so 0xAB becomes 0x4B. Byte 8
    // below keeps six bits, and its first digit becomes 8, 9, a or b.
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);  // Version 4.
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);  // The usual variant.
    return with_hyphens(hex(bytes));
}

std::string new_plain_uuid() {
    auto uuid = new_uuid();
    std::erase(uuid, '-');
    return uuid;
}

std::string new_token() {
    // Gives 64 digits, which hold 2 * 122 random bits, because six bits of a UUID are fixed.
    return new_plain_uuid() + new_plain_uuid();
}

std::optional<std::string> parse_uuid(std::string_view text) {
    constexpr std::string_view urn = "urn:uuid:";
    constexpr std::size_t simple = 32, hyphenated = 36;

    // The sizes must match exactly, so a prefix or braces are removed only around the form with
    // hyphens. 32 digits in braces keep them, and fail below at "{".
    if (text.size() == urn.size() + hyphenated && text.starts_with(urn)) {
        text.remove_prefix(urn.size());
    } else if (text.size() == hyphenated + 2 && text.starts_with('{') && text.ends_with('}')) {
        text = text.substr(1, hyphenated);
    }

    std::string digits;
    for (std::size_t position = 0; position < text.size(); ++position) {
        const auto character = text[position];
        // Only a text of 36 characters has places for hyphens. In 32 plain digits, a hyphen is
        // refused anywhere.
        const bool hyphen_place = text.size() == hyphenated && (position == 8 || position == 13 ||
                                                                position == 18 || position == 23);
        // Refuses both a missing hyphen and one in the wrong place.
        if (hyphen_place != (character == '-')) return {};
        if (hyphen_place) continue;
        if (!std::isxdigit(static_cast<unsigned char>(character))) return {};
        digits += static_cast<char>(std::tolower(static_cast<unsigned char>(character)));
    }
    // Catches wrong lengths, such as an empty text or 31 digits.
    if (digits.size() != simple) return {};
    return with_hyphens(std::move(digits));
}

bool is_signed(std::string_view text, std::string_view signature, std::string_view public_key) {
    // libsodium gets the signature and the key without their sizes and reads 64 and 32 bytes. So
    // the sizes must be checked before the call.
    return signature.size() == crypto_sign_BYTES &&
           public_key.size() == crypto_sign_PUBLICKEYBYTES &&
           crypto_sign_verify_detached(bytes_of(signature), bytes_of(text), text.size(),
                                       bytes_of(public_key)) == 0;
}

// ---- Encodings

std::string to_base64(std::string_view bytes) {
    return encode(bytes, sodium_base64_VARIANT_ORIGINAL);
}
std::optional<std::string> from_base64(std::string_view text) {
    return decode(text, sodium_base64_VARIANT_ORIGINAL);
}
std::string to_base64url(std::string_view bytes) {
    return encode(bytes, sodium_base64_VARIANT_URLSAFE_NO_PADDING);
}
std::optional<std::string> from_base64url(std::string_view text) {
    return decode(text, sodium_base64_VARIANT_URLSAFE_NO_PADDING);
}

std::string compress_zstd(std::string_view bytes, int level) {
    // This is the most that zstd can need for this input, so the result can't run out of room.
    std::string result(ZSTD_compressBound(bytes.size()), '\0');
    const auto size =
        ZSTD_compress(result.data(), result.size(), bytes.data(), bytes.size(), level);
    // zstd returns errors through the same number as the size, so this check must come before
    // `resize`.
    if (ZSTD_isError(size)) throw Failure(ZSTD_getErrorName(size));
    result.resize(size);
    return result;
}

}  // namespace korvel::crypto
