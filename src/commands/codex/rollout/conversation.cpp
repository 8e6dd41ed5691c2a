#include "commands/codex/rollout/conversation.h"

#include <zstd.h>

#include <fstream>

#include "base/crypto.h"
#include "base/failure.h"
#include "base/files.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;

std::optional<RolloutName> name_of_rollout(std::string_view name) {
    constexpr std::string_view start = "rollout-", end = ".jsonl", compressed = ".zst";
    constexpr std::size_t id_size = 36;
    if (name.ends_with(compressed)) name.remove_suffix(compressed.size());
    if (!name.starts_with(start) || !name.ends_with(end)) return {};
    name.remove_prefix(start.size());
    name.remove_suffix(end.size());

    // The id at the end, with the sign before it.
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

namespace {

// ---- One file

// Unpacks while it is read.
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
            // The stream that reads from here turns it into its bad state.
            if (ZSTD_isError(rest)) throw Failure(ZSTD_getErrorName(rest));
            if (output.pos > 0) {
                setg(unpacked_.data(), unpacked_.data(), unpacked_.data() + output.pos);
                return traits_type::to_int_type(unpacked_[0]);
            }
            if (at_end) return traits_type::eof();
        }
    }

    std::ifstream file_;
    std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context_{ZSTD_createDCtx(), ZSTD_freeDCtx};
    std::vector<char> packed_ = std::vector<char>(ZSTD_DStreamInSize());
    std::vector<char> unpacked_ = std::vector<char>(ZSTD_DStreamOutSize());
    ZSTD_inBuffer input_{};
};

// The lines of a rollout file, whether compressed or not.
class Lines {
 public:
    explicit Lines(const path& rollout) {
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

    struct Line {
        std::string_view text;
        bool is_whole = true;  // of one that is too long there is only the beginning
    };
    // Nothing at the end.
    std::optional<Line> next() {
        if (!stream_) return {};
        stream_.getline(line_.get(), longest + 1);
        const auto size = static_cast<std::size_t>(stream_.gcount());
        if (stream_.bad()) return {};
        if (stream_.eof() || !stream_.fail()) {
            // The count includes the line feed, which only the last line may lack.
            return Line{{line_.get(), stream_.eof() ? size : size - 1}};
        }
        stream_.clear();
        stream_.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
        return Line{{line_.get(), size}, false};
    }

    // Whether the file could be read until now.
    bool are_readable() const { return buffer_ && !stream_.bad(); }

 private:
    static constexpr std::size_t longest = 4 << 20;

    std::unique_ptr<std::streambuf> buffer_;
    std::istream stream_{nullptr};
    std::unique_ptr<char[]> line_ = std::make_unique_for_overwrite<char[]>(longest + 1);
};

// What can be read of a record whose line is too long, by its beginning. Nothing when something of
// the conversation is lost.
std::optional<std::string> readable_part(std::string_view start) {
    // Only events tell what was said and done. What the model got, such as pictures, stands beside
    // them.
    const auto head = start.substr(0, start.find(R"("payload":)"));
    if (head.contains(R"("type":")") && !head.contains(R"("type":"event_msg")")) return "";

    // A picture that Codex has drawn also lies in a file, which is found without it.
    const auto before_picture = start.substr(0, start.find(R"("result":")"));
    if (!before_picture.contains(R"("kind":"image_gen.generation")")) return {};
    return std::string(before_picture) + R"("result":""}}})";
}

// ---- The files of a conversation

struct Part {
    path file;
    // The number of the first record that doesn't count any more.
    std::uint64_t end = std::numeric_limits<std::uint64_t>::max();
};

// The file that holds this part. It lies with the others of the day on which it was begun, or with
// what was archived.
std::optional<path> find_part(const path& rollout, const std::string& part_id) {
    std::vector<path> folders{rollout.parent_path()};
    for (auto folder = folders[0]; folder != folder.parent_path(); folder = folder.parent_path()) {
        if (folder.filename() != "sessions" && folder.filename() != "archived_sessions") continue;
        folders.push_back(folder.parent_path() / "sessions");
        folders.push_back(folder.parent_path() / "archived_sessions");
        break;
    }
    // Grows while it is walked through.
    for (std::size_t i = 0; i < folders.size(); ++i) {
        for (const auto& entry : files::entries_or_none(folders[i])) {
            const auto file_name = entry.filename().native();
            const auto name = name_of_rollout(file_name);
            if (name && name->part_id == part_id) return entry;
            // Folders of years, months and days.
            const bool is_time = std::isdigit(static_cast<unsigned char>(file_name[0])) != 0;
            if (i > 0 && is_time && files::is_folder(entry)) folders.push_back(entry);
        }
    }
    return {};
}

// Oldest first. False when one of them is missing.
bool find_parts(const path& rollout, std::deque<Part>& parts) {
    parts = {{rollout}};
    for (;;) {
        const auto base = session_facts(parts.front().file)["history_base"];
        if (base.is_null()) return true;

        const auto end = base["end_ordinal_exclusive"].unsigned_integer();
        // In spite of its name it holds the id of a part.
        const auto file = find_part(rollout, base["thread_id"].text());
        const bool is_known = file && std::ranges::find(parts, *file, &Part::file) != parts.end();
        if (!file || !end || is_known) return false;
        parts.push_front({*file, std::min(*end, parts.front().end)});
    }
}

}  // namespace

json::Value session_facts(const path& rollout) {
    Lines lines(rollout);
    const auto record = json::Outline::of(lines.next().value_or(Lines::Line()).text);
    if (!record || record->string({"type"}) != "session_meta") return nullptr;
    return record->value({"payload"}).value_or(nullptr);
}

bool read_conversation(const path& rollout, const std::function<void(const json::Outline&)>& take) {
    std::deque<Part> parts;
    bool is_complete = find_parts(rollout, parts);
    for (const auto& [file, end] : parts) {
        Lines lines(file);
        // Codex numbers the records of a conversation that it may have to cut.
        std::uint64_t number = 0;
        while (number < end) {
            const auto line = lines.next();
            if (!line) break;
            std::string part;
            if (!line->is_whole) {
                const auto readable = readable_part(line->text);
                is_complete = is_complete && readable;
                part = readable.value_or("");
            }
            if (const auto record = json::Outline::of(line->is_whole ? line->text : part)) {
                const auto ordinal = record->value({"ordinal"}).value_or(nullptr);
                number = ordinal.unsigned_integer().value_or(number);
                if (number < end) take(*record);
            }
            ++number;
        }
        is_complete = is_complete && lines.are_readable();
    }
    return is_complete;
}

}  // namespace desktop_lib::codex_rollout
