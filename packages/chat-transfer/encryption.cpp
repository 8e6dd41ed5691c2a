/*
 * Writes and reads files in the age format that are protected by a password. A random file key
 * encrypts the content by way of a key derived from it and a nonce; the header contains the file
 * key, encrypted with a key that scrypt makes from the password. EncryptedWriter reserves space
 * for the header, writes the content in chunks while another thread calculates the header, and
 * puts it in place in finish(), without which the file can't be opened. EncryptedReader parses and
 * unlocks the header first, then decrypts a chunk whenever its caller needs more bytes. Both use
 * ChunkCipher, whose counter requires the chunks to come in order.
 */
#include "chat-transfer/encryption.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <unistd.h>

#include <ranges>

#include "base/crypto.h"
#include "base/files.h"
#include "chat-transfer/scrypt.h"

namespace korvel_chat_transfer {

using korvel::Failure;
namespace crypto = korvel::crypto;
namespace files = korvel::files;

namespace {

constexpr std::string_view first_line = "age-encryption.org/v1\n";
constexpr std::string_view stanza_start = "-> scrypt ";
constexpr std::string_view end_mark = "---";
constexpr std::size_t salt_size = 16, nonce_size = 16, file_key_size = 16;
// The highest cost that we accept for deriving a file's key from the password, as a power of two.
// It means 16 seconds of work. The age tool has the same limit.
constexpr int most_cost = 22;

// A string that isn't const selects this overload, for buffers that OpenSSL fills. They must have
// their final size before the call, since OpenSSL doesn't enlarge them.
unsigned char* bytes_of(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}
const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// Throws if a call of OpenSSL has failed. The calls here fail only if there is no memory left.
void check(int result) {
    // Not for EVP_DecryptFinal_ex, whose failure means that the data doesn't fit its tag.
    if (result != 1) throw std::bad_alloc();
}

// ---- Keys

std::string hmac(std::string_view key, std::string_view text) {
    std::string result(32, '\0');
    if (!HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), bytes_of(text), text.size(),
              bytes_of(result), nullptr)) {
        throw std::bad_alloc();
    }
    return result;
}

// Derives one key of 32 bytes: HKDF with SHA-256.
std::string derive(std::string_view secret, std::string_view salt, std::string_view purpose) {
    // The inner call extracts a key from the secret, and the outer one expands it for the given
    // purpose. The byte 1 is the number of the first output block. One block has 32 bytes, so
    // longer keys would need further blocks.
    return hmac(hmac(salt, secret), std::string(purpose) + '\1');
}

std::string key_of_password(std::string_view password, std::string_view salt, int log2_cost) {
    return scrypt(password, "age-encryption.org/v1/scrypt" + std::string(salt), log2_cost);
}

// ---- Header

std::string without_padding(std::string base64) {
    // 16 bytes become 24 characters and lose two of them here, which leaves 22; 32 bytes become 44
    // and leave 43.
    base64.resize(base64.find_last_not_of('=') + 1);
    return base64;
}

std::optional<std::string> from_unpadded(std::string_view base64) {
    // The age format has no padding, so text that contains it is invalid.
    if (base64.contains('=')) return {};
    // Restores the padding that the decoder expects: 22 characters get two signs and 43 get one.
    // The outer remainder turns 4 into 0 for lengths that need none.
    return crypto::from_base64(std::string(base64).append((4 - base64.size() % 4) % 4, '='));
}

// The cost must have two digits, because header_size counts three characters for it and the space
// before it. A cost of 9 would make the header a byte shorter than its reserved space, and the
// reader would look for the nonce in the wrong place.
std::string header_of(std::string_view password, int log2_cost, std::string_view file_key) {
    const auto salt = crypto::random_bytes(salt_size);
    std::string wrapped_key;
    // A new cipher starts at chunk 0, so its nonce is all zeros. That is fine for a key that
    // encrypts only this one text, and a new salt gives a new key for each file.
    ChunkCipher(key_of_password(password, salt, log2_cost)).encrypt(file_key, false, wrapped_key);
    const auto text = fmt::format("{}{}{} {}\n{}\n{}", first_line, stanza_start,
                                  without_padding(crypto::to_base64(salt)), log2_cost,
                                  without_padding(crypto::to_base64(wrapped_key)), end_mark);
    // The protected text ends with the three dashes, without the space that follows. parse_header
    // has to cut it at the same place.
    const auto mac = hmac(derive(file_key, "", "header"), text);
    return fmt::format("{} {}\n", text, without_padding(crypto::to_base64(mac)));
}

// The size of the header at the start of each file that we write. It is always the same, so the
// content can be written before the header is ready.
const std::size_t header_size =
    first_line.size() + stanza_start.size() + 22 + 3 + 1 + 43 + 1 + end_mark.size() + 1 + 43 + 1;

struct Stanza {
    // These point into the text given to parse_header, which must outlive them. The same is true
    // of the text in Header.
    std::vector<std::string_view> words;
    std::string body;
};

struct Header {
    std::vector<Stanza> stanzas;
    std::string_view text;  // the part that `mac` protects
    std::string mac;
    std::size_t size = 0;
};

// Returns nothing if the file isn't in the age format.
std::optional<Header> parse_header(std::string_view file) {
    constexpr std::size_t full_line = 64;
    if (!file.starts_with(first_line)) return {};
    Header header;
    std::size_t place = first_line.size();
    // Returns the next line without its line break and moves on to the one after it. A line
    // without a line break counts as missing, so a header that was cut off is refused.
    const auto next_line = [&]() -> std::optional<std::string_view> {
        const auto end = file.find('\n', place);
        if (end == std::string_view::npos) return {};
        const auto line = file.substr(place, end - place);
        place = end + 1;
        return line;
    };

    for (;;) {
        const auto start = place;
        const auto line = next_line();
        if (!line) return {};
        if (line->starts_with("--- ")) {
            const auto mac = from_unpadded(line->substr(4));
            if (!mac || mac->size() != 32 || header.stanzas.empty()) return {};
            // Ends after the dashes, exactly where header_of ends the text for its own
            // calculation.
            header.text = file.substr(0, start + end_mark.size());
            header.mac = *mac;
            header.size = place;
            return header;
        }

        if (!line->starts_with("-> ")) return {};
        Stanza stanza;
        for (const auto word : std::views::split(line->substr(3), ' ')) {
            stanza.words.emplace_back(word.begin(), word.end());
            // Two spaces in a row or a space at the end produce an empty word.
            if (word.empty()) return {};
        }
        for (auto body = next_line();; body = next_line()) {
            const auto bytes = body ? from_unpadded(*body) : std::nullopt;
            if (!bytes || body->size() > full_line) return {};
            stanza.body += *bytes;
            // The first line with fewer than 64 characters ends the body. A body that fills its
            // last line therefore needs an empty line after it. Our encrypted file key has 32
            // bytes, so a single line of 43 characters is enough.
            if (body->size() < full_line) break;
        }
        header.stanzas.push_back(std::move(stanza));
    }
}

// Returns the key that decrypts the file's content, or nothing if the password is wrong or the
// header is invalid.
std::optional<std::string> unlock(const Header& header, std::string_view password,
                                  std::string_view nonce) {
    // There is a first stanza, because parse_header refuses headers without one.
    const auto& [words, body] = header.stanzas.front();
    if (header.stanzas.size() != 1 || words.size() != 3 || words[0] != "scrypt") return {};
    const auto salt = from_unpadded(words[1]);
    int log2_cost = 0;
    const auto* const end = words[2].data() + words[2].size();
    const auto number = std::from_chars(words[2].data(), end, log2_cost);
    // The whole word has to be a number, so "12x" is refused. The cost is checked before scrypt
    // runs, because each step doubles the work and the file itself names the cost.
    if (!salt || salt->size() != salt_size || number.ec != std::errc() || number.ptr != end ||
        log2_cost < 1 || log2_cost > most_cost ||
        body.size() != file_key_size + ChunkCipher::tag_size) {
        return {};
    }

    std::string file_key;
    try {
        ChunkCipher(key_of_password(password, *salt, log2_cost)).decrypt(body, false, file_key);
    } catch (const Failure&) {
        // The tag doesn't fit, which usually means a wrong password. A damaged header can look the
        // same, so the caller's message mentions both.
        return {};
    }
    // Only now can the header be verified, because the key for this comes from the file key inside
    // it.
    const auto mac = hmac(derive(file_key, "", "header"), header.text);
    if (!crypto::same_secret(mac, header.mac)) return {};
    return derive(file_key, nonce, "payload");
}

}  // namespace

// ---- Chunks

void ChunkCipher::Deleter::operator()(void* context) const {
    EVP_CIPHER_CTX_free(static_cast<EVP_CIPHER_CTX*>(context));
}

void* ChunkCipher::begin(bool is_last, bool encrypts) {
    std::array<unsigned char, 12> nonce{};
    // The counter occupies the bytes before the last one, with its lowest byte at index 10. Chunk
    // 258 gives nonce[9] = 1 and nonce[10] = 2. The final byte marks the last chunk, so a chunk
    // that was moved, or a file that ends early, doesn't decrypt.
    for (int i = 0; i < 8; ++i) nonce[10 - i] = static_cast<unsigned char>(count_ >> (8 * i));
    nonce[11] = is_last;
    ++count_;

    auto* context = static_cast<EVP_CIPHER_CTX*>(context_.get());
    // The key is set only once. Later calls just set the nonce, which also starts a new message.
    if (!context) {
        context_.reset(context = EVP_CIPHER_CTX_new());
        check(EVP_CipherInit_ex(context, EVP_chacha20_poly1305(), nullptr, bytes_of(key_), nullptr,
                                encrypts));
    }
    check(EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, nonce.data(), encrypts));
    return context;
}

void ChunkCipher::encrypt(std::string_view chunk, bool is_last, std::string& encrypted) {
    auto* const context = static_cast<EVP_CIPHER_CTX*>(begin(is_last, true));
    // Replaces what the string contained, so the chunk mustn't be a view of it. The encrypted text
    // is as long as the chunk, and the tag follows directly. An empty chunk gives just a tag.
    encrypted.resize(chunk.size() + tag_size);
    int size = 0;
    check(EVP_EncryptUpdate(context, bytes_of(encrypted), &size, bytes_of(chunk),
                            static_cast<int>(chunk.size())));
    auto* const tag = bytes_of(encrypted) + chunk.size();
    check(EVP_EncryptFinal_ex(context, tag, &size));
    check(EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tag_size, tag));
}

void ChunkCipher::decrypt(std::string_view encrypted, bool is_last, std::string& chunk) {
    if (encrypted.size() < tag_size) throw Failure("the encrypted content was cut");
    auto* const context = static_cast<EVP_CIPHER_CTX*>(begin(is_last, false));
    std::string tag(encrypted.substr(encrypted.size() - tag_size));
    encrypted.remove_suffix(tag_size);
    chunk.resize(encrypted.size());
    int size = 0;
    check(EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, tag_size, tag.data()));
    check(EVP_DecryptUpdate(context, bytes_of(chunk), &size, bytes_of(encrypted),
                            static_cast<int>(encrypted.size())));
    // The chunk has already been filled at this point, but its content counts only if the tag
    // fits. After an exception the caller mustn't use it.
    if (EVP_DecryptFinal_ex(context, bytes_of(tag), &size) != 1) {
        throw Failure("the encrypted content was changed or cut");
    }
}

// ---- Writing

EncryptedWriter::EncryptedWriter(const std::filesystem::path& path, std::string_view password,
                                 int log2_cost)
    : file_(files::create_private(path, files::Existing::replace)) {
    const auto file_key = crypto::random_bytes(file_key_size);
    const auto nonce = crypto::random_bytes(nonce_size);
    cipher_.emplace(derive(file_key, nonce, "payload"));
    // The thread gets a copy of the file key but only a view of the password, whose characters
    // must therefore stay in place until the header is ready.
    header_ = std::async(std::launch::async, header_of, password, log2_cost, file_key);
    files::write_all(file_, std::string(header_size, '\0') + nonce);
}

void EncryptedWriter::write(std::string_view bytes) {
    while (!bytes.empty()) {
        // Keep a full chunk until more bytes follow, because the last chunk is written differently.
        if (chunk_.size() == ChunkCipher::chunk_size) write_chunk(false);
        // If the chunk has 65,000 bytes and 1,000 more arrive, 536 fill it up. The next round
        // writes it and keeps the other 464.
        const auto part = bytes.substr(0, ChunkCipher::chunk_size - chunk_.size());
        chunk_ += part;
        bytes.remove_prefix(part.size());
    }
}

void EncryptedWriter::write_chunk(bool is_last) {
    cipher_->encrypt(chunk_, is_last, encrypted_);
    files::write_all(file_, encrypted_);
    chunk_.clear();
}

void EncryptedWriter::finish() {
    // The last chunk is empty only if there was no content at all, since write() always keeps the
    // latest bytes back.
    write_chunk(true);
    // Waits for the thread and passes on its exception, if there was one. The result can be taken
    // only once, so finish() mustn't be called twice.
    const auto header = header_.get();
    if (lseek(file_.number(), 0, SEEK_SET) != 0) throw korvel::SystemFailure(errno);
    files::write_all(file_, header);
}

// ---- Reading

EncryptedReader::EncryptedReader(const std::filesystem::path& path, std::string_view password)
    : file_(path) {
    // Limits what is read while looking for the header. A header that doesn't end within these
    // bytes is treated as invalid.
    constexpr std::size_t most_header_bytes = 64 * 1024;
    const auto start = file_.read(0, most_header_bytes);
    const auto header = parse_header(start);
    if (!header) throw Failure("invalid encrypted chat transfer");
    const auto nonce = file_.read(header->size, nonce_size);
    if (nonce.size() < nonce_size) throw Failure("invalid encrypted chat transfer");
    auto key = unlock(*header, password, nonce);
    if (!key) throw Failure("chat transfer password is incorrect or the file is damaged");
    cipher_.emplace(std::move(*key));
    place_ = header->size + nonce_size;
}

std::size_t EncryptedReader::read(std::span<char> bytes) {
    std::size_t used = 0;
    // Continues across chunks, so the result is smaller than the buffer only at the end of the
    // content.
    while (used < bytes.size() && (!unread_.empty() || read_chunk())) {
        const auto count = std::min(unread_.size(), bytes.size() - used);
        std::ranges::copy(unread_.substr(0, count), bytes.begin() + used);
        unread_.remove_prefix(count);
        used += count;
    }
    return used;
}

bool EncryptedReader::read_chunk() {
    if (ended_) return false;
    constexpr auto size = ChunkCipher::chunk_size + ChunkCipher::tag_size;
    // Read one more byte, to see whether another chunk follows.
    auto encrypted = file_.read(place_, size + 1);
    // With 65,552 bytes left this is the last chunk; with 65,553 another one follows. If the file
    // was cut between two chunks, the chunk before the cut is taken for the last one, and its tag
    // doesn't fit.
    ended_ = encrypted.size() <= size;
    if (!ended_) encrypted.pop_back();
    // Doesn't count the additional byte, which belongs to the next chunk.
    place_ += size;
    cipher_->decrypt(encrypted, ended_, chunk_);
    // Set only after the tag was checked. It points into chunk_, so the next chunk may be read
    // only when nothing is left here, as read() makes sure.
    unread_ = chunk_;
    return true;
}

}  // namespace korvel_chat_transfer
