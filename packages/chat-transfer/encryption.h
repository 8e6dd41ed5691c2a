#pragma once

#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/files.h"

// Files that are encrypted with a password, in the age format (age-encryption.org/v1): the `age`
// tool can open our files, and we can open its files. The content is written and read in pieces.
namespace korvel_chat_transfer {

// Encrypts or decrypts the chunks of a file, one after the other.
class ChunkCipher {
 public:
    static constexpr std::size_t chunk_size = 64 * 1024, tag_size = 16;

    explicit ChunkCipher(std::string key) : key_(std::move(key)) {}
    // Marks the last chunk, so that nobody can shorten the file unnoticed.
    void encrypt(std::string_view chunk, bool is_last, std::string& encrypted);
    // Throws a Failure if the chunk was changed, moved within the file, or encrypted with another
    // key.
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
    // The usual cost of deriving a key from the password, as a power of two. With this cost, each
    // guess at a password takes a second. The age tool uses the same cost.
    static constexpr int usual_cost = 18;

    // `password` must live as long as this object. `log2_cost` must have two digits, because it is
    // written into the file's header, which has a fixed size.
    EncryptedWriter(const std::filesystem::path& path, std::string_view password,
                    int log2_cost = usual_cost);

    void write(std::string_view bytes);
    void finish();

 private:
    void write_chunk(bool is_last);

    korvel::Descriptor file_;
    std::optional<ChunkCipher> cipher_;
    std::string chunk_, encrypted_;
    // Creates the file's header in the background, because deriving a key from the password takes a
    // second. The content is encrypted with another key, so it can be written meanwhile, behind a
    // gap for the header.
    std::future<std::string> header_;
};

// Reads an encrypted file. Throws a Failure if the content was changed or cut.
class EncryptedReader {
 public:
    EncryptedReader(const std::filesystem::path& path, std::string_view password);

    // Returns fewer bytes than `bytes` can hold only at the end of the content.
    std::size_t read(std::span<char> bytes);

 private:
    bool read_chunk();

    korvel::files::Reader file_;
    std::uint64_t place_ = 0;  // where the next chunk begins in the file
    bool ended_ = false;
    std::optional<ChunkCipher> cipher_;
    std::string chunk_;
    std::string_view unread_;  // the rest of `chunk_`
};

}  // namespace korvel_chat_transfer
