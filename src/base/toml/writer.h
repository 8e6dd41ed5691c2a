#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/toml/document.h"

namespace korvel::toml {

// Writes a TOML document. Parts that weren't edited keep their exact text.
class Writer {
 public:
    explicit Writer(std::string_view line_end) : line_end_(line_end) {}

    void write(const Item& root);
    void start_line();

    std::string take() { return std::move(out_); }

 private:
    using Where = Item::Comment::Where;
    using Path = std::vector<std::string_view>;

    // A part of the file: a header, a key with its value, or comment lines. Pieces are sorted by
    // `order`, then by `rank`.
    struct Piece {
        int order = 0;
        const Item* item = nullptr;
        const std::string* comment = nullptr;
        Path path;
        std::size_t rank = 0;
    };

    static void collect_sections(const Item& item, Path& path, std::vector<Piece>& sections);
    static void collect_lines(const Item& table, Path& path, std::vector<Piece>& lines);
    static std::vector<Piece> lines_of(const Item& table);
    static void sort(std::vector<Piece>& pieces);
    static std::string spelled(const Item& item, const Path& path);
    static bool has_lines(const Item& table);

    void start_paragraph();
    void write_header(const Item& table, const Path& path);
    void write_lines(const Item& table);
    void write_key(const Item& item, const Path& path, std::string_view before_new);
    void write_value(const Item& value);
    void write_container(const Item& container);
    void write_inline(const Item& table);

    std::string out_;
    std::string_view line_end_;
    bool new_root_keys_ = false;
};

}  // namespace korvel::toml
