/*
 * Indexes a JSON text in one pass, then answers lookups and writes changed copies from that index.
 * The reader appends a node for each key and value in the order of the text, and the `next` of a
 * node lets later code jump over everything nested in it. Places walk these nodes and decode a
 * string or value only on request. The writer walks them too, sorting members and copying scalars
 * whose text already has the written form. Places and changes refer to nodes by address, so the
 * nodes must not move once reading is done.
 */
#include "base/json/outline.h"

namespace korvel::json {

// ---- Reading

// Reads the text once, from start to end. Each `read_…` function moves `at_` behind what it has
// read, or returns false if that isn't valid.
class OutlineReader {
 public:
    explicit OutlineReader(Outline& outline)
        : outline_(outline),
          start_(outline.text_.data()),
          at_(start_),
          end_(start_ + outline.text_.size()) {}

    bool read_all() {
        // Nodes store offsets and sizes in 32 bits.
        if (outline_.text_.size() > std::numeric_limits<std::uint32_t>::max()) return false;
        // Only a first guess, one node per 256 bytes. The vector grows if the values are shorter.
        outline_.nodes_.reserve(outline_.text_.size() / 256 + 16);
        if (!read_value(0)) return false;
        skip_blanks();
        return at_ == end_;
    }

 private:
    using Kind = Outline::Kind;

    void skip_blanks() {
        while (at_ < end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
    }
    bool take(char wanted) {
        skip_blanks();
        if (at_ == end_ || *at_ != wanted) return false;
        ++at_;
        return true;
    }
    std::size_t left() const { return end_ - at_; }

    bool read_value(std::size_t level) {
        skip_blanks();
        if (at_ == end_) return false;
        // An index, not a reference, because reading nested values appends nodes and may move them
        // all. The node is added before its children so that it precedes them, and is completed
        // afterwards.
        const auto index = outline_.nodes_.size();
        const auto* start = at_;
        outline_.nodes_.push_back(
            {.start = static_cast<std::uint32_t>(start - start_), .as_written = true});
        bool valid = false;
        auto kind = Kind::other;
        bool as_written = true;
        switch (*at_) {
            case '{':
                kind = Kind::object;
                // The level is checked before descending, which bounds the recursion. The root has
                // level 0, so 128 nested brackets pass and the 129th, at level 128, fails.
                valid = level < most_levels && read_items('}', level, true);
                break;
            case '[':
                kind = Kind::array;
                valid = level < most_levels && read_items(']', level, false);
                break;
            case '"':
                kind = Kind::string;
                valid = read_string(as_written);
                break;
            case 't':
                valid = read_word("true");
                break;
            case 'f':
                valid = read_word("false");
                break;
            case 'n':
                valid = read_word("null");
                break;
            default:
                valid = read_number(as_written);
        }
        auto& node = outline_.nodes_[index];
        node.size = at_ - start;
        // In `[1,2]` the array is node 0 with `next` 3, and the 1 is node 1 with `next` 2.
        node.next = outline_.nodes_.size();
        node.kind = kind;
        node.as_written = as_written;
        return valid;
    }

    bool read_items(char close, std::size_t level, bool with_keys) {
        ++at_;
        if (take(close)) return true;
        do {
            skip_blanks();
            // The key is read as an ordinary value, which gives it a node directly before that of
            // its value. The check for a quote comes first, so that nothing but a string can be a
            // key.
            if (with_keys && (at_ == end_ || *at_ != '"' || !read_value(level) || !take(':'))) {
                return false;
            }
            // After a comma a value must follow, so `[1,]` fails here.
            if (!read_value(level + 1)) return false;
        } while (take(','));
        return take(close);
    }

    // Doesn't look at what follows the word. In `nullx` the caller fails on the `x`, where it
    // expects a comma, a bracket or the end.
    bool read_word(std::string_view word) {
        if (!std::string_view(at_, left()).starts_with(word)) return false;
        at_ += word.size();
        return true;
    }

    bool read_string(bool& as_written) {
        for (++at_;;) {
            skip_plain();
            if (at_ == end_) return false;
            const auto byte = static_cast<unsigned char>(*at_);
            if (byte == '"') {
                ++at_;
                return true;
            }
            // Control characters also end up in `read_long_characters`, which refuses them because
            // they can't start a long character.
            if (byte == '\\' ? !read_escape(as_written) : !read_long_characters()) return false;
        }
    }

    // Skips everything up to the next quote, backslash, control character or character of several
    // bytes. Looks at eight bytes at a time, because large texts consist mostly of long strings.
    void skip_plain() {
        constexpr std::uint64_t ones = 0x0101010101010101, highs = 0x8080808080808080;
        // Sets the high bit of each byte that is zero. A borrow may also mark bytes above a real
        // match, but never below the first one, and only the lowest mark is used.
        const auto zero_bytes = [](std::uint64_t word) { return (word - ones) & ~word; };
        while (left() >= 8) {
            std::uint64_t word;
            std::memcpy(&word, at_, 8);
            const auto special = (zero_bytes(word ^ ones * '"') | zero_bytes(word ^ ones * '\\') |
                                  ((word - ones * ' ') & ~word) | word) &
                                 highs;
            if (special) {
                // In little-endian order the first byte in memory is the lowest. If it is the
                // third byte that matches, the lowest mark is bit 23, and 23 / 8 moves on by 2.
                at_ += std::countr_zero(special) / 8;
                return;
            }
            at_ += 8;
        }
        while (at_ < end_ && *at_ >= ' ' && *at_ != '"' && *at_ != '\\') ++at_;
    }

    bool read_escape(bool& as_written) {
        if (left() < 2) return false;
        const char escaped = at_[1];
        at_ += 2;
        if (escaped == 'u') return read_unicode_escape(as_written);
        // `write` leaves a slash unescaped, so this string has to be written anew.
        if (escaped == '/') as_written = false;
        return std::string_view("\"\\/bfnrt").contains(escaped);
    }

    bool read_unicode_escape(bool& as_written) {
        // Reads exactly four hex digits. It moves on by four even if they are invalid, so callers
        // first make sure that four bytes are left.
        const auto read_unit = [this](unsigned& unit) {
            const auto read =
                std::from_chars(at_, at_ + std::min<std::size_t>(4, left()), unit, 16);
            const bool valid = read.ptr - at_ == 4;
            at_ += 4;
            return valid;
        };
        unsigned unit = 0;
        const auto* digits = at_;
        if (left() < 4 || !read_unit(unit)) return false;
        if (unit < ' ' && !std::string_view("\b\f\n\r\t").contains(static_cast<char>(unit)) &&
            (digits[3] < 'A' || digits[3] > 'F')) {
            return true;
        }
        as_written = false;
        if (unit < 0xd800 || unit > 0xdfff) return true;
        // This is half of a character (a surrogate). It is valid only if the other half follows.
        if (unit > 0xdbff || left() < 6 || at_[0] != '\\' || at_[1] != 'u') return false;
        at_ += 2;
        return read_unit(unit) && unit >= 0xdc00 && unit <= 0xdfff;
    }

    bool read_long_characters() {
        do {
            if (!read_long_character()) return false;
        } while (at_ < end_ && static_cast<unsigned char>(*at_) > 0x7f);
        return true;
    }
    bool read_long_character() {
        const auto byte = [this](std::size_t i) { return static_cast<unsigned char>(at_[i]); };
        const auto first = byte(0);
        // Bytes below 0xc2 can't start a long character: they are ASCII, continuation bytes, or
        // starts of overlong forms.
        const std::size_t size = first < 0xc2 ? 0 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
        if (size == 0 || first > 0xf4 || left() < size) return false;
        // The limits for the second byte exclude overlong forms, surrogates, and numbers above
        // U+10FFFF.
        const unsigned low = first == 0xe0 ? 0xa0 : first == 0xf0 ? 0x90 : 0x80;
        // For example, 0xed 0xa0 would begin a surrogate, and 0xa0 is above the limit of 0x9f.
        const unsigned high = first == 0xed ? 0x9f : first == 0xf4 ? 0x8f : 0xbf;
        if (byte(1) < low || byte(1) > high) return false;
        for (std::size_t i = 2; i < size; ++i) {
            if (byte(i) >> 6 != 2) return false;
        }
        at_ += size;
        return true;
    }

    bool read_number(bool& as_written) {
        const auto* start = at_;
        const auto read_digits = [this] {
            const auto* first = at_;
            while (at_ < end_ && *at_ >= '0' && *at_ <= '9') ++at_;
            return at_ - first;
        };
        if (*at_ == '-') ++at_;
        const auto* digits = at_;
        const auto count = read_digits();
        // Also refuses any character that starts no value, because `read_value` sends those here.
        // A leading zero is valid only alone, so `01` fails.
        if (count == 0 || (count > 1 && *digits == '0')) return false;
        if (at_ == end_ || (*at_ != '.' && *at_ != 'e' && *at_ != 'E')) {
            // An integer with up to 18 digits already looks as `write` would write it. A longer one
            // may become a floating-point number, and -0 always does.
            as_written = count <= 18 && (digits == start || *digits != '0');
            // Integers of up to 18 digits always fit 64 bits, so the slower check by `parse` is
            // needed only for the rest.
            return as_written || is_number(start);
        }
        // One number has many spellings with a fraction or exponent, so the writer always parses
        // these and writes them anew.
        as_written = false;
        if (*at_ == '.') {
            ++at_;
            if (read_digits() == 0) return false;
        }
        if (at_ < end_ && (*at_ == 'e' || *at_ == 'E')) {
            ++at_;
            if (at_ < end_ && (*at_ == '+' || *at_ == '-')) ++at_;
            if (read_digits() == 0) return false;
        }
        return is_number(start);
    }
    // Returns whether `parse` accepts the number, which may be too large.
    bool is_number(const char* start) const { return try_parse({start, at_}).has_value(); }

    Outline& outline_;
    const char* start_;
    const char* at_;
    const char* end_;
};

std::optional<Outline> Outline::of(std::string_view text) {
    Outline outline(text);
    if (!OutlineReader(outline).read_all()) return std::nullopt;
    return outline;
}

// The node must be a string. Without a backslash its content is simply what stands between the
// quotes, and only escapes need the parser.
std::string Outline::string_of(const Node& node) const {
    const auto text = text_of(node);
    if (!text.contains('\\')) return std::string(text.substr(1, text.size() - 2));
    return *parse(text).string();
}

bool Outline::is_string(const Node& node, std::string_view string) const {
    const auto text = text_of(node);
    if (text.contains('\\')) return string_of(node) == string;
    return text.substr(1, text.size() - 2) == string;
}

Outline::Place Outline::find(std::initializer_list<std::string_view> keys) const {
    auto place = root();
    // A missing key gives a place without a node, and looking up further keys in that gives the
    // same again.
    for (const auto key : keys) place = place[key];
    return place;
}

std::optional<std::string> Outline::string(std::initializer_list<std::string_view> keys) const {
    return find(keys).string();
}

std::optional<Value> Outline::value(std::initializer_list<std::string_view> keys) const {
    return find(keys).value();
}

// ---- Places

Outline::Place Outline::Place::operator[](std::string_view key) const {
    const Node* found = nullptr;
    if (node_ && node_->kind == Kind::object) {
        const auto& nodes = outline_->nodes_;
        // `i` is always at a key, and the `next` of its value is the following key. In
        // `{"a":[1],"b":2}` the keys are nodes 1 and 4, and the `next` of the array at node 2 is
        // 4.
        for (auto i = node_ - nodes.data() + 1; i < node_->next; i = nodes[i + 1].next) {
            // The search goes on after a match, so that the last of repeated keys wins.
            if (outline_->is_string(nodes[i], key)) found = &nodes[i + 1];
        }
    }
    return {*outline_, found};
}

std::map<std::string, Outline::Place> Outline::Place::members() const {
    std::map<std::string, Place> members;
    if (!node_ || node_->kind != Kind::object) return members;
    const auto& nodes = outline_->nodes_;
    for (auto i = node_ - nodes.data() + 1; i < node_->next; i = nodes[i + 1].next) {
        members.insert_or_assign(outline_->string_of(nodes[i]), Place(*outline_, &nodes[i + 1]));
    }
    return members;
}

std::vector<Outline::Place> Outline::Place::items() const {
    std::vector<Place> items;
    if (!is_array()) return items;
    const auto& nodes = outline_->nodes_;
    // Items have no key nodes, so the `next` of each item leads directly to the following one.
    for (auto i = node_ - nodes.data() + 1; i < node_->next; i = nodes[i].next) {
        items.push_back({*outline_, &nodes[i]});
    }
    return items;
}

std::optional<std::string> Outline::Place::string() const {
    if (!node_ || node_->kind != Kind::string) return std::nullopt;
    return outline_->string_of(*node_);
}

std::optional<std::string_view> Outline::Place::string_in(std::string& room) const {
    if (!node_ || node_->kind != Kind::string) return std::nullopt;
    const auto text = outline_->text_of(*node_);
    if (!text.contains('\\')) return text.substr(1, text.size() - 2);
    // This view points into `room`, so it is valid only until `room` is changed or destroyed.
    // Without escapes the view points into the text.
    return room = outline_->string_of(*node_);
}

std::optional<Value> Outline::Place::value() const {
    if (!node_) return std::nullopt;
    return parse(text());
}

std::string_view Outline::Place::text() const {
    return node_ ? outline_->text_of(*node_) : "";
}

// ---- Writing

class OutlineWriter {
 public:
    OutlineWriter(const Outline& outline, std::string& out) : outline_(outline), out_(out) {}

    // Keyed by the address of the node. A change for a place without a value is stored under null,
    // which matches no node. The views point to strings that the caller has to keep alive.
    std::unordered_map<const Outline::Node*, std::string_view> changes;

    void write(const Outline::Node& node) {
        using enum Outline::Kind;
        // Comes first, so a change replaces the whole value, and changes to anything nested in it
        // have no effect. The new text is copied as it is, without sorting or compacting it.
        if (const auto* change = change_of(node)) {
            out_ += *change;
        } else if (node.kind == object) {
            write_object(node);
        } else if (node.kind == array) {
            write_array(node);
        } else if (node.as_written) {
            out_ += outline_.text_of(node);
        } else {
            out_ += json::write(parse(outline_.text_of(node)));
        }
    }

 private:
    struct Member {
        std::string_view key;
        const Outline::Node* name;
        auto operator<=>(const Member&) const = default;  // By key, then by place in the text.
    };

    const std::string_view* change_of(const Outline::Node& node) const {
        const auto change = changes.empty() ? changes.end() : changes.find(&node);
        return change == changes.end() ? nullptr : &change->second;
    }

    void write_array(const Outline::Node& array) {
        out_ += '[';
        bool any = false;
        for (auto i = index_of(array) + 1; i < array.next; i = outline_.nodes_[i].next) {
            const auto* change = change_of(outline_.nodes_[i]);
            // A removed item is skipped before the comma is written, so `[1,2,3]` without the 2
            // becomes `[1,3]`.
            if (change && change->empty()) continue;
            if (std::exchange(any, true)) out_ += ',';
            write(outline_.nodes_[i]);
        }
        out_ += ']';
    }

    void write_object(const Outline::Node& object) {
        // In `members_`, the members before `first` belong to the objects that contain this one.
        const auto first = members_.size();
        for (auto i = index_of(object) + 1; i < object.next; i = outline_.nodes_[i + 1].next) {
            members_.push_back({key_of(outline_.nodes_[i]), &outline_.nodes_[i]});
        }
        std::sort(members_.begin() + first, members_.end());
        out_ += '{';
        bool any = false;
        // Fixed before writing, because nested objects add their members behind `end` and remove
        // them again. That may move the vector, so members are accessed by index.
        const auto end = members_.size();
        for (auto i = first; i < end; ++i) {
            // Sorting has put equal keys side by side in the order of the text, so only the last
            // of them is written.
            if (i + 1 < end && members_[i].key == members_[i + 1].key) continue;
            if (std::exchange(any, true)) out_ += ',';
            const auto* name = members_[i].name;
            write(*name);
            out_ += ':';
            // The value's node directly follows that of its key.
            write(name[1]);
        }
        out_ += '}';
        members_.resize(first);
    }

    std::string_view key_of(const Outline::Node& name) {
        const auto text = outline_.text_of(name);
        if (!text.contains('\\')) return text.substr(1, text.size() - 2);
        return decoded_keys_.emplace_back(outline_.string_of(name));
    }

    std::uint32_t index_of(const Outline::Node& node) const {
        // Works only for a reference into `nodes_`, not for a copy of a node.
        return &node - outline_.nodes_.data();
    }

    const Outline& outline_;
    std::string& out_;
    std::vector<Member> members_;
    // A deque, because adding to its end doesn't move the strings that views in `members_` point
    // to. In a vector, short strings would move with their characters.
    std::deque<std::string> decoded_keys_;
};

std::string Outline::write_sorted(const std::vector<Change>& changes) const {
    std::string out;
    out.reserve(text_.size());
    OutlineWriter writer(*this, out);
    // If two changes have the same place, the later one wins.
    for (const auto& [place, text] : changes) writer.changes[place.node_] = text;
    // The root always exists, because `of` returns an outline only after reading a value.
    writer.write(nodes_.front());
    return out;
}

}  // namespace korvel::json
