/*
 * Decides whether an update package is accepted. It decodes the key and signature files line by
 * line, then verifies two signatures with the same public key: one over the package, and one over
 * the first signature plus the trusted comment. The version in the comment counts only after both
 * hold, because until then anyone could have written it. Every failed step throws, so a normal
 * return is the only sign of success.
 */
#include "commands/desktop/self_update/signature.h"

#include <sodium.h>

#include "base/crypto.h"
#include "base/failure.h"
#include "base/text.h"

namespace desktop_lib::commands::self_update {

namespace {

constexpr std::size_t algorithm_size = 2, key_id_size = 8;
constexpr auto damaged = "签名已损坏";

const unsigned char* raw(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

// Decodes the line with this number, which must have `size` bytes.
std::string decoded(const std::vector<std::string_view>& lines, std::size_t number,
                    std::size_t size) {
    // A missing line counts as damaged, like one that isn't base64, so an empty or truncated file
    // ends in a Failure.
    const auto bytes = number < lines.size() ? crypto::from_base64(lines[number]) : std::nullopt;
    if (!bytes || bytes->size() != size) throw Failure(damaged);
    return *bytes;
}

std::string blake2b(std::string_view content) {
    std::string digest(64, '\0');
    // No key is passed. minisign signs this 64-byte digest in its hashed form, and a different
    // length would give a different digest altogether.
    crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(), raw(content),
                       content.size(), nullptr, 0);
    return digest;
}

// Compares whole words: for version 0.42.0, "version:0.42.0 of today" matches, but
// "version:0.42.01" doesn't.
bool names_version(std::string_view comment, const std::string& version) {
    constexpr std::string_view between = " \t";
    for (std::size_t start = 0; start < comment.size();) {
        // Behind the last word there is no separator, so the end becomes the comment's size and
        // the loop stops after this word.
        const auto end = std::min(comment.find_first_of(between, start), comment.size());
        if (comment.substr(start, end - start) == "version:" + version) return true;
        start = end + 1;
    }
    return false;
}

}  // namespace

void check_signature(std::string_view content, const std::string& version,
                     std::string_view signature_text, std::string_view key_text) {
    // Begin with line 1 of both minisign files, the key and the signature. Line 0 is a comment that
    // isn't signed.
    const auto key = decoded(text::lines(key_text), 1,
                             algorithm_size + key_id_size + crypto_sign_PUBLICKEYBYTES);
    const auto public_key = std::string_view(key).substr(algorithm_size + key_id_size);
    const auto lines = text::lines(signature_text);
    const auto head = decoded(lines, 1, algorithm_size + key_id_size + crypto_sign_BYTES);
    const auto comment_signature = decoded(lines, 3, crypto_sign_BYTES);
    constexpr std::string_view comment_start = "trusted comment: ";
    if (!lines[2].starts_with(comment_start)) throw Failure(damaged);
    const auto comment = lines[2].substr(comment_start.size());

    const auto signature = head.substr(algorithm_size + key_id_size);
    const auto same_key =
        head.compare(algorithm_size, key_id_size, key, algorithm_size, key_id_size) == 0;
    // "ED" means that the BLAKE2b digest of the content is signed, "Ed" the content itself.
    const bool hashed = head.starts_with("ED");
    if (!hashed && !head.starts_with("Ed")) throw Failure(damaged);
    const auto digest = hashed ? blake2b(content) : "";
    // The second signature ties the comment to this package's signature, so a comment can't be
    // edited or taken from another release.
    if (!same_key || !crypto::is_signed(hashed ? digest : content, signature, public_key) ||
        !crypto::is_signed(signature + std::string(comment), comment_signature, public_key)) {
        throw Failure("更新包不是 Korvel 发布的，或在途中被改动");
    }
    if (!names_version(comment, version)) throw Failure("更新包属于另一个版本");
}

}  // namespace desktop_lib::commands::self_update
