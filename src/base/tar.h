#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

// Writes tar archives that contain only files, and reads any. Contents are passed in pieces.
namespace korvel::tar {

class Writer {
 public:
    using Output = std::function<void(std::string_view)>;
    explicit Writer(Output output) : output_(std::move(output)) {}

    // Starts a file. Exactly `size` bytes must be written before the next one begins.
    void begin(std::string_view path, std::uint64_t size);
    void write(std::string_view bytes);
    void finish();

 private:
    void end();

    Output output_;
    std::uint64_t size_ = 0, left_ = 0;  // Of the current file.
};

struct Member {
    std::string path;
    std::uint64_t size;
    bool is_file;
};

class Reader {
 public:
    // Fills the block with the archive's next bytes and returns their number, which is smaller than
    // the block only at the end of the archive.
    using Input = std::function<std::size_t(std::span<char>)>;
    explicit Reader(Input input) : input_(std::move(input)) {}

    // Returns the next member, or nothing at the end of the archive. Skips what is left of the
    // current one.
    std::optional<Member> next();
    // Reads the current member's content into the block and returns the number of bytes. It is
    // smaller than the block at the end of the content, or if the archive is cut off.
    std::size_t read(std::span<char> block);

 private:
    void skip();
    std::string read_record(std::uint64_t size);

    Input input_;
    std::uint64_t left_ = 0, padding_ = 0;  // Of the current member.
};

}  // namespace korvel::tar
