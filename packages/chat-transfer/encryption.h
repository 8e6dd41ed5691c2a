#pragma once

#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/files.h"

// Files that a password protects, in the age format (age-encryption.org/v1): the `age` tool opens
// what we write, and we open what it writes. Both ways the content passes in pieces.
namespace korvel_chat_transfer {

// Encrypts or decrypts the chunks that a file consists of, one after the other.
class ChunkCipher {
 public:
    static constexpr std::size_t chunk_size = 64 * 1024, tag_size = 16;

    explicit ChunkCipher(std::string key) : key_(std::move(key)) {}
    // The last chunk is marked, so that nobody can shorten the file.
    void encrypt(std::string_view chunk, bool is_last, std::string& encrypted);
    // Fails when the chunk was not made with this key for this place.
    void decrypt(std::string_view encrypted, bool is_last, std::string& chunk);

 private:
    struct Deleter {
        void operator()(void* context) const;
    };
    void* begin(bool is_last, bool encrypts);

    std::string key_;
    std::uint64_t count_ = 0;
    std::unique_ptr<void, Deleter> context_;
};

// Writes an encrypted file, which is complete only after `finish`.
class EncryptedWriter {
 public:
    // What the age tool takes as well: guessing a password costs a second each.
    static constexpr int usual_cost = 18;

    // The password must live as long as this object. The cost has two digits.
    EncryptedWriter(const std::filesystem::path& path, std::string_view password,
                    int log2_cost = usual_cost);

    void write(std::string_view bytes);
    void finish();

 private:
    void write_chunk(bool is_last);

    korvel::Descriptor file_;
    std::optional<ChunkCipher> cipher_;
    std::string chunk_, encrypted_;
    // The password's key takes a second. The content's key doesn't depend on it, so the content is
    // encrypted meanwhile and leaves room for the header.
    std::future<std::string> header_;
};

// Reads an encrypted file. Fails when its content was changed or cut.
class EncryptedReader {
 public:
    EncryptedReader(const std::filesystem::path& path, std::string_view password);

    // Fewer bytes than asked for at the end of the content only.
    std::size_t read(std::span<char> bytes);

 private:
    bool read_chunk();

    korvel::files::Reader file_;
    std::uint64_t place_ = 0;  // of the next chunk in the file
    bool ended_ = false;
    std::optional<ChunkCipher> cipher_;
    std::string chunk_;
    std::string_view unread_;  // of the chunk
};

}  // namespace korvel_chat_transfer
