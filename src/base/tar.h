#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

// Tar archives that hold nothing but files. Their content passes in pieces.
namespace korvel::tar {

class Writer {
 public:
    using Output = std::function<void(std::string_view)>;
    explicit Writer(Output output) : output_(std::move(output)) {}

    // Exactly so many bytes must follow.
    void begin(std::string_view path, std::uint64_t size);
    void write(std::string_view bytes);
    void finish();

 private:
    void end();

    Output output_;
    std::uint64_t size_ = 0, left_ = 0;  // of the current file
};

struct Member {
    std::string path;
    std::uint64_t size;
    bool is_file;
};

class Reader {
 public:
    // Fills the block; less only at the end.
    using Input = std::function<std::size_t(std::span<char>)>;
    explicit Reader(Input input) : input_(std::move(input)) {}

    // Goes on to the next member, with the path that records in front of it give. Nothing at the
    // end.
    std::optional<Member> next();
    // Of the member's content. Less at its end, and where the archive ends before it.
    std::size_t read(std::span<char> block);

 private:
    void skip();
    std::string read_record(std::uint64_t size);

    Input input_;
    std::uint64_t left_ = 0, padding_ = 0;  // of the current member
};

}  // namespace korvel::tar
