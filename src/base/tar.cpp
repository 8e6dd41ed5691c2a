/*
 * Writes and reads tar archives as a single stream, without ever moving backwards. The Writer
 * takes begin() for each file, then exactly the promised bytes through write(), and finish() once
 * at the end; begin() and finish() both close the previous file through end(). The Reader's next()
 * skips what is left of the current member, takes in the records that describe the following one
 * and returns it, after which read() hands out its content. In both classes left_ counts the
 * content bytes still to come, and contents are padded to whole blocks.
 */
#include "base/tar.h"

#include <array>
#include <map>
#include <optional>

#include "base/failure.h"

namespace korvel::tar {

namespace {

constexpr std::size_t block_size = 512;
// Archives store long paths and other details of a file in separate records before it. Larger
// records than this are refused.
constexpr std::uint64_t largest_record = 1024 * 1024;

// The position of a field in a file's header.
struct Field {
    std::size_t start, size;
};
constexpr Field name{0, 100}, mode{100, 8}, size_field{124, 12}, modified{136, 12},
    checksum{148, 8}, type{156, 1}, magic{257, 8}, prefix{345, 155};

// The outer remainder turns a full block of padding into none: 1000 bytes need 24 more, but 1024
// need 0 rather than 512.
std::uint64_t padding_of(std::uint64_t size) {
    return (block_size - size % block_size) % block_size;
}

// Returns the sum of the header's bytes. The checksum field itself counts as blanks.
std::uint64_t sum_of(std::string_view header) {
    std::uint64_t sum = 0;
    for (std::size_t i = 0; i < header.size(); ++i) {
        const bool is_sum = i >= checksum.start && i < checksum.start + checksum.size;
        // Without the cast, bytes above 127 would count as negative where char is signed, and
        // paths outside ASCII would get a different sum.
        sum += is_sum ? ' ' : static_cast<unsigned char>(header[i]);
    }
    return sum;
}

// Builds a block of zeros and fills in the fields. Text that is longer than its field is cut, so
// the header keeps its 512 bytes; begin() stores a longer path in a record of its own beforehand.
std::string header_of(std::string_view path, std::uint64_t size, std::string_view kind) {
    std::string header(block_size, '\0');
    const auto put = [&](Field field, std::string_view text) {
        header.replace(field.start, std::min(field.size, text.size()), text.substr(0, field.size));
    };
    put(name, path);
    put(mode, "0000600");
    // Octal digits with leading zeros: 1000 becomes "00000001750", and the field's twelfth byte
    // stays zero.
    put(size_field, fmt::format("{:011o}", size));
    put(modified, "00000000000");
    put(type, kind);
    put(magic, "ustar  ");
    // Must come after all other fields, because the sum covers them. Six digits suffice, as 512
    // bytes add up to 130560 at most. A zero byte and a blank follow the digits.
    put(checksum, fmt::format("{:06o}", sum_of(header)));
    header[checksum.start + 7] = ' ';
    return header;
}

// Returns the text of a field, which ends at the first zero byte.
std::string text_of(std::string_view header, Field field) {
    // A field that is filled to its last byte has no zero; the text then ends with the field, as
    // with a path of exactly 100 bytes.
    const auto text = header.substr(field.start, field.size);
    return std::string(text.substr(0, text.find('\0')));
}

// Reads a number that is written in octal digits, or in binary form after a first byte of 0x80.
std::optional<std::uint64_t> number_of(std::string_view header, Field field) {
    std::uint64_t number = 0;
    if (static_cast<unsigned char>(header[field.start]) == 0x80) {
        for (const unsigned char byte : header.substr(field.start + 1, field.size - 1)) {
            // The next shift would push a set bit out of the 64, so the number is refused instead
            // of being cut.
            if (number >> 56) return {};
            number = number << 8 | byte;
        }
        return number;
    }
    const auto text = text_of(header, field);
    const auto first = std::min(text.find_first_not_of(' '), text.size());
    const auto* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data() + first, end, number, 8);
    // A field that is empty or all blanks counts as 0, although from_chars reports an error for
    // it. Digits that don't fit 64 bits are refused here.
    if (first < text.size() && read.ec != std::errc()) return {};
    // Only blanks may follow the digits.
    return std::string_view(read.ptr, end).find_first_not_of(' ') == std::string_view::npos
               ? std::optional(number)
               : std::nullopt;
}

// Reads a record that consists of entries such as "LENGTH KEY=VALUE\n".
std::map<std::string, std::string> read_facts(std::string_view record) {
    std::map<std::string, std::string> facts;
    while (!record.empty()) {
        // The length counts the whole entry, including its own digits, the blank and the line
        // break. In "12 path=a/b\n", start is 3 and the fact is the 8 bytes "path=a/b".
        std::size_t length = 0;
        const auto read = std::from_chars(record.data(), record.data() + record.size(), length);
        const auto start = static_cast<std::size_t>(read.ptr - record.data()) + 1;
        // The comparisons of length come first, because they keep both indexes below inside the
        // record.
        if (read.ec != std::errc() || length > record.size() || length <= start ||
            record[start - 1] != ' ' || record[length - 1] != '\n') {
            throw Failure("the archive holds a damaged record");
        }
        const auto fact = record.substr(start, length - start - 1);
        const auto equals = fact.find('=');
        if (equals == std::string_view::npos) throw Failure("the archive holds a damaged record");
        // If a key occurs twice, the later value wins. Only the first "=" separates, so values may
        // contain more of them.
        facts[std::string(fact.substr(0, equals))] = fact.substr(equals + 1);
        record.remove_prefix(length);
    }
    return facts;
}

}  // namespace

// ---- Writing

void Writer::begin(std::string_view path, std::uint64_t size) {
    // Pads the previous file, or throws if it is incomplete. Before the first file, this adds
    // nothing.
    end();
    if (path.size() > name.size) {
        output_(header_of("././@LongLink", path.size() + 1, "L"));
        output_(path);
        // The path's closing zero byte and the padding. A path of 120 bytes gives a record of 121
        // and 391 bytes of padding, so 392 zeros are written.
        output_(std::string(1 + padding_of(path.size() + 1), '\0'));
    }
    output_(header_of(path, size, std::string_view("\0", 1)));
    size_ = left_ = size;
}

void Writer::write(std::string_view bytes) {
    // Checked before anything is passed on, so the content never exceeds the size that its header
    // already states.
    if (bytes.size() > left_) throw Failure("a file has grown while it was packed");
    left_ -= bytes.size();
    output_(bytes);
}

void Writer::end() {
    if (left_ > 0) throw Failure("a file has shrunk while it was packed");
    output_(std::string(padding_of(size_), '\0'));
    // Keeps a second call, such as that of finish(), from adding the same padding again.
    size_ = 0;
}

void Writer::finish() {
    end();
    output_(std::string(2 * block_size, '\0'));
}

// ---- Reading

std::optional<Member> Reader::next() {
    // These outlive a round of the loop, because a record describes the member that follows it.
    std::optional<std::string> path;
    std::optional<std::uint64_t> size;
    for (;;) {
        skip();
        std::string header(block_size, '\0');
        const auto count = input_(header);
        // The archive may end with a block of zeros or simply stop between two members.
        if (count == 0 || header.find_first_not_of('\0') == std::string::npos) return {};
        const auto own_size = number_of(header, size_field);
        // A checksum field that can't be read is an empty optional, which differs from every sum
        // and so is refused too.
        if (count < block_size || !own_size || number_of(header, checksum) != sum_of(header)) {
            throw Failure("the archive holds a damaged header");
        }

        const auto kind = header[type.start];
        // Must be set before a record is read, because read() returns no more than left_ bytes.
        left_ = *own_size;
        padding_ = padding_of(left_);
        if (kind == 'L') {
            path = read_record(left_);
            path->resize(std::min(path->find('\0'), path->size()));
        } else if (kind == 'K') {
            // The content isn't used, but reading it here refuses a record that is oversized or
            // cut.
            read_record(left_);
        } else if (kind == 'x') {
            auto facts = read_facts(read_record(left_));
            if (const auto fact = facts.find("path"); fact != facts.end()) path = fact->second;
            if (const auto fact = facts.find("size"); fact != facts.end()) {
                const auto* const end = fact->second.data() + fact->second.size();
                const auto read = std::from_chars(fact->second.data(), end, size.emplace());
                // The number must fill the whole value. An empty value stops at its end too, and
                // only the error code reveals it.
                if (read.ptr != end || read.ec != std::errc()) {
                    throw Failure("the archive holds a damaged record");
                }
            }
        } else {
            // A size from a record replaces the header's own, and the padding has to follow it, or
            // the next header would be sought in the wrong place.
            if (size) padding_ = padding_of(left_ = *size);
            if (!path) {
                path = text_of(header, name);
                const bool is_posix =
                    header.compare(magic.start, 6, std::string("ustar\0", 6)) == 0;
                // Only headers with "ustar" and a zero byte keep the front part of a path here.
                // "ustar" with blanks, as header_of() writes it, marks another layout.
                const auto folder = is_posix ? text_of(header, prefix) : "";
                if (!folder.empty()) path = folder + "/" + *path;
            }
            return Member{std::move(*path), left_, kind == '0' || kind == '\0'};
        }
    }
}

std::size_t Reader::read(std::span<char> block) {
    // Stops at the end of the content, so that callers never see padding or the next header.
    const auto count = input_(block.first(std::min<std::uint64_t>(block.size(), left_)));
    left_ -= count;
    return count;
}

std::string Reader::read_record(std::uint64_t size) {
    // The size comes from the archive, so it is checked before memory is reserved for it.
    if (size > largest_record) throw Failure("the archive holds an oversized record");
    std::string record(size, '\0');
    if (read(record) != size) throw Failure("the archive was cut");
    return record;
}

// Moves to the start of the next header.
void Reader::skip() {
    std::array<char, 64 * 1024> block;
    // Counts the padding as content, so that read() consumes both. With 300 of 1000 bytes read,
    // 700 + 24 remain. The loop also ends when the input has no more bytes.
    left_ += std::exchange(padding_, 0);
    while (left_ > 0 && read(block) > 0) {
    }
}

}  // namespace korvel::tar
