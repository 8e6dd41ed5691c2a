#include "commands/codex/rollout/rollout_file.h"

#include <zstd.h>

#include <fstream>

#include "base/crypto.h"
#include "base/files.h"
#include "base/json/outline.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;

std::optional<RolloutName> name_of_rollout(std::string_view name) {
    constexpr std::string_view start = "rollout-", end = ".jsonl", compressed = ".zst";
    constexpr std::size_t id_size = 36;
    if (name.ends_with(compressed)) name.remove_suffix(compressed.size());
    if (!name.starts_with(start) || !name.ends_with(end)) return {};
    name.remove_prefix(start.size());
    name.remove_suffix(end.size());

    // Removes an id and the sign before it from the end of `name`, and returns the id.
    const auto take_id = [&](char sign) -> std::optional<std::string> {
        if (name.size() <= id_size || name[name.size() - id_size - 1] != sign) return {};
        const auto id = name.substr(name.size() - id_size);
        if (!crypto::parse_uuid(id)) return {};
        name.remove_suffix(id_size + 1);
        return std::string(id);
    };
    const auto part_id = take_id('_');
    const auto thread_id = take_id('-');
    if (!thread_id) return {};
    return RolloutName{*thread_id, part_id.value_or(*thread_id)};
}

path stored_rollout(const path& rollout) {
    if (files::is_file(rollout)) return rollout;
    auto compressed = rollout;
    compressed += ".zst";
    return files::is_file(compressed) ? compressed : rollout;
}

path unpacked_name(path rollout) {
    if (rollout.extension() == ".zst") rollout.replace_extension();
    return rollout;
}

namespace {

// Decompresses a file while it is read.
class ZstdBuffer : public std::streambuf {
 public:
    explicit ZstdBuffer(const path& file) : file_(file, std::ios::binary) {}

 private:
    int_type underflow() override {
        for (;;) {
            if (input_.pos == input_.size) {
                file_.read(packed_.data(), std::ssize(packed_));
                input_ = {packed_.data(), static_cast<std::size_t>(file_.gcount()), 0};
            }
            const bool at_end = input_.size == 0;
            ZSTD_outBuffer output{unpacked_.data(), unpacked_.size(), 0};
            const auto rest = ZSTD_decompressStream(context_.get(), &output, &input_);
            // The std::istream that reads from this buffer catches the exception and becomes bad().
            if (ZSTD_isError(rest)) throw Failure(ZSTD_getErrorName(rest));
            if (!at_end || output.pos > 0) is_whole_ = rest == 0;
            if (output.pos > 0) {
                setg(unpacked_.data(), unpacked_.data(), unpacked_.data() + output.pos);
                return traits_type::to_int_type(unpacked_[0]);
            }
            if (at_end && !is_whole_) throw Failure("the end is missing");
            if (at_end) return traits_type::eof();
        }
    }

    std::ifstream file_;
    std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context_{ZSTD_createDCtx(), ZSTD_freeDCtx};
    std::vector<char> packed_ = std::vector<char>(ZSTD_DStreamInSize());
    std::vector<char> unpacked_ = std::vector<char>(ZSTD_DStreamOutSize());
    ZSTD_inBuffer input_{};
    bool is_whole_ = false;
};

constexpr std::size_t longest_line = 4 << 20;

// Shortens a record of more than 4 MiB by leaving out long strings, such as the content of a
// picture or of a deleted file. Messages stay, unless one of them is too long itself.
class ShortenedRecord {
 public:
    void add(std::string_view part) {
        for (const char c : part) add(c);
    }

    // If the record is too long even without its long strings, this is only its end, which isn't
    // valid JSON.
    const std::string& text() const { return text_; }
    Extent extent() const { return extent_; }

 private:
    static constexpr std::size_t longest_data = 4096;

    void add(char c) {
        const bool is_quote = c == '"' && !is_escaped_;
        is_escaped_ = c == '\\' && !is_escaped_;
        if (is_inside_ && is_left_out_ && !is_quote) return;
        text_ += c;
        if (is_quote) {
            is_inside_ = !is_inside_;
            is_left_out_ = false;
            is_read_ = text_.ends_with(R"("text":")") || text_.ends_with(R"("message":")");
            start_ = text_.size();
        }
        const bool is_too_long = text_.size() > longest_line;
        if (is_inside_ && (is_too_long || (!is_read_ && text_.size() - start_ > longest_data))) {
            leave_out();
        } else if (is_too_long) {
            text_.clear();
            extent_ = Extent::incomplete;
        }
    }

    void leave_out() {
        text_.resize(start_);
        is_left_out_ = true;
        // A string named "result" is a picture that Codex has drawn. Codex also saves it as a file,
        // so nothing is lost.
        if (text_.ends_with(R"("result":")")) return;
        extent_ = std::max(extent_, is_read_ ? Extent::incomplete : Extent::shortened);
    }

    std::string text_;
    bool is_escaped_ = false;
    // The next four members describe the JSON string that is being read.
    bool is_inside_ = false, is_left_out_ = false, is_read_ = false;
    std::size_t start_ = 0;
    Extent extent_ = Extent::whole;
};

// Reads the records of a rollout file, whether it is compressed or not.
class Records {
 public:
    Records(const path& rollout, LongRecords long_records) : long_records_(long_records) {
        const auto file = stored_rollout(rollout);
        if (!files::is_file(file)) return;
        if (file.extension() == ".zst") {
            buffer_ = std::make_unique<ZstdBuffer>(file);
        } else {
            auto plain = std::make_unique<std::filebuf>();
            if (!plain->open(file, std::ios::in | std::ios::binary)) return;
            buffer_ = std::move(plain);
        }
        stream_.rdbuf(buffer_.get());
    }

    // Returns the text of the next record, or nothing at the end.
    std::optional<std::string_view> next() {
        if (!stream_) return {};
        auto text = read_line();
        if (stream_.bad()) return {};
        if (!is_cut_) return text;
        if (long_records_ == LongRecords::keep) {
            whole_ = text;
            while (is_cut_) whole_ += read_line();
            return whole_;
        }

        // Skip long records that aren't events, because events contain all messages and actions.
        const auto head = text.substr(0, text.find(R"("payload":)"));
        if (head.contains(R"("type":")") && !head.contains(R"("type":"event_msg")")) {
            stream_.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
            return "";
        }
        shortened_ = {};
        shortened_.add(text);
        while (is_cut_) shortened_.add(read_line());
        extent_ = std::max(extent_, shortened_.extent());
        return shortened_.text();
    }

    // How much of the file could be read so far.
    Extent extent() const { return buffer_ && !stream_.bad() ? extent_ : Extent::incomplete; }

 private:
    // Reads a line, or as much of it as fits into the buffer. The next call returns the rest.
    std::string_view read_line() {
        stream_.getline(line_.get(), longest_line + 1);
        const auto size = static_cast<std::size_t>(stream_.gcount());
        is_cut_ = stream_.fail() && !stream_.eof() && !stream_.bad();
        if (is_cut_) stream_.clear();
        // The count includes the line feed, which only the last line may lack.
        return {line_.get(), is_cut_ || stream_.eof() ? size : size - 1};
    }

    LongRecords long_records_;
    std::unique_ptr<std::streambuf> buffer_;
    std::istream stream_{nullptr};
    std::unique_ptr<char[]> line_ = std::make_unique_for_overwrite<char[]>(longest_line + 1);
    bool is_cut_ = false;
    std::string whole_;
    ShortenedRecord shortened_;
    Extent extent_ = Extent::whole;
};

}  // namespace

bool unpack(const path& rollout) {
    const auto packed = stored_rollout(rollout);
    if (packed == rollout) return true;
    ZstdBuffer buffer(packed);
    std::istream content(&buffer);
    files::Replacement unpacked(rollout, files::Replacement::temporary_name_for(rollout));
    std::string block(256 << 10, 0);
    while (content.read(block.data(), std::ssize(block)) || content.gcount() > 0) {
        unpacked.write(std::string_view(block).substr(0, content.gcount()));
    }
    if (content.bad()) return false;
    std::filesystem::last_write_time(unpacked.temporary_path(),
                                     std::filesystem::last_write_time(packed));
    // Don't replace an existing file: Codex may have decompressed it meanwhile.
    unpacked.commit_over({});
    files::remove_file(packed);
    return true;
}

Extent read_records(const path& rollout, const std::function<bool(std::string_view)>& take,
                    LongRecords long_records) {
    Records records(rollout, long_records);
    for (auto text = records.next(); text && take(*text);) text = records.next();
    return records.extent();
}

json::Value thread_facts(const path& rollout) {
    json::Value facts;
    read_records(rollout, [&](std::string_view text) {
        const auto record = json::Outline::of(text);
        if (record && record->string({"type"}) == "session_meta") {
            facts = record->value({"payload"}).value_or(nullptr);
        }
        return false;
    });
    return facts;
}

}  // namespace desktop_lib::codex_rollout
