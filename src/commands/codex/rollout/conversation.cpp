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

// A record whose line is too long. Its long strings are left out, such as the content of a picture
// or of a deleted file, but no text that somebody reads.
class ShortenedRecord {
 public:
    void add(std::string_view part) {
        for (const char c : part) add(c);
    }

    // No JSON when the record is still too long.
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
        // A picture that Codex has drawn also lies in a file.
        if (text_.ends_with(R"("result":")")) return;
        extent_ = std::max(extent_, is_read_ ? Extent::incomplete : Extent::shortened);
    }

    std::string text_;
    bool is_escaped_ = false;
    // Of the string that isn't closed yet.
    bool is_inside_ = false, is_left_out_ = false, is_read_ = false;
    std::size_t start_ = 0;
    Extent extent_ = Extent::whole;
};

// The records of a rollout file, whether compressed or not.
class Records {
 public:
    explicit Records(const path& rollout) {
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

    // The text of the next one, nothing at the end.
    std::optional<std::string_view> next() {
        if (!stream_) return {};
        auto text = read_line();
        if (stream_.bad()) return {};
        if (!is_cut_) return text;

        // Only events tell what was said and done. What the model got, such as pictures, stands
        // beside them.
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

    // How much of the file could be read until now.
    Extent extent() const { return buffer_ && !stream_.bad() ? extent_ : Extent::incomplete; }

 private:
    // As much of the line as there is room for.
    std::string_view read_line() {
        stream_.getline(line_.get(), longest_line + 1);
        const auto size = static_cast<std::size_t>(stream_.gcount());
        is_cut_ = stream_.fail() && !stream_.eof() && !stream_.bad();
        if (is_cut_) stream_.clear();
        // The count includes the line feed, which only the last line may lack.
        return {line_.get(), is_cut_ || stream_.eof() ? size : size - 1};
    }

    std::unique_ptr<std::streambuf> buffer_;
    std::istream stream_{nullptr};
    std::unique_ptr<char[]> line_ = std::make_unique_for_overwrite<char[]>(longest_line + 1);
    bool is_cut_ = false;
    ShortenedRecord shortened_;
    Extent extent_ = Extent::whole;
};

// ---- The files of a conversation

struct Part {
    path file;
    // The number of the first record that doesn't count any more.
    std::uint64_t end = std::numeric_limits<std::uint64_t>::max();
};

struct Rollout {
    path file;
    RolloutName name;
};
// Those in the folder and in its folders of years, months and days.
std::vector<Rollout> rollouts_below(const path& folder) {
    std::vector<Rollout> rollouts;
    std::vector folders{folder};
    // Grows while it is walked through.
    for (std::size_t i = 0; i < folders.size(); ++i) {
        for (auto& entry : files::entries_or_none(folders[i])) {
            const auto file_name = entry.filename().native();
            if (auto name = name_of_rollout(file_name)) {
                rollouts.push_back({std::move(entry), std::move(*name)});
            } else if (std::isdigit(static_cast<unsigned char>(file_name[0])) &&
                       files::is_folder(entry)) {
                folders.push_back(std::move(entry));
            }
        }
    }
    return rollouts;
}

constexpr std::array session_folders = {"sessions", "archived_sessions"};

std::vector<Rollout> rollouts_of(const path& codex_home) {
    std::vector<Rollout> rollouts;
    for (const auto* folder : session_folders) {
        std::ranges::move(rollouts_below(codex_home / folder), std::back_inserter(rollouts));
    }
    return rollouts;
}

// The file that holds this part. It lies with the others of the day on which it was begun, or with
// what was archived.
std::optional<path> find_part(const path& rollout, const std::string& part_id) {
    std::vector<path> folders{rollout.parent_path()};
    for (auto folder = folders[0]; folder != folder.parent_path(); folder = folder.parent_path()) {
        if (std::ranges::find(session_folders, folder.filename()) == session_folders.end()) {
            continue;
        }
        for (const auto* name : session_folders) folders.push_back(folder.parent_path() / name);
        break;
    }
    for (const auto& folder : folders) {
        for (auto& [file, name] : rollouts_below(folder)) {
            if (name.part_id == part_id) return std::move(file);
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

// Gives each record with its number.
Extent read_part(const Part& part,
                 const std::function<void(const json::Outline&, std::uint64_t)>& take) {
    Records records(part.file);
    // Codex numbers the records of a conversation that it may have to cut.
    for (std::uint64_t number = 0; number < part.end; ++number) {
        const auto text = records.next();
        if (!text) break;
        const auto record = json::Outline::of(*text);
        if (!record) continue;
        const auto ordinal = record->value({"ordinal"}).value_or(nullptr);
        number = ordinal.unsigned_integer().value_or(number);
        if (number < part.end) take(*record, number);
    }
    return records.extent();
}

// ---- What was taken back

// Older versions of Codex leave it where it stands, and note how many turns the user went back.
class Turns {
 public:
    void add(const json::Outline& record, std::uint64_t number) {
        if (record.string({"type"}) != "event_msg") return;
        const auto type = record.string({"payload", "type"});
        if (type == "task_started") {
            begin(number, Turn::task);
        } else if (type == "task_complete" || type == "turn_aborted") {
            last_ = Turn::ended;
        } else if ((type == "user_message" && last_ != Turn::task) ||
                   (type == "agent_message" && last_ == Turn::ended)) {
            begin(number, Turn::messages);
        } else if (type == "thread_rolled_back") {
            const auto count = record.value({"payload", "num_turns"}).value_or(nullptr);
            take_back(count.unsigned_integer().value_or(0), number);
        }
    }

    bool still_holds(std::uint64_t number) const {
        return std::ranges::none_of(taken_back_, [&](const auto& range) {
            return range.first <= number && number < range.second;
        });
    }

 private:
    // The oldest conversations tell nothing of tasks: there each message of the user begins a turn.
    enum class Turn { ended, task, messages };

    void begin(std::uint64_t number, Turn turn) {
        starts_.push_back(number);
        last_ = turn;
    }
    void take_back(std::uint64_t count, std::uint64_t number) {
        const auto left = starts_.size() - std::min<std::uint64_t>(count, starts_.size());
        if (left < starts_.size()) taken_back_.emplace_back(starts_[left], number);
        starts_.resize(left);
        last_ = Turn::ended;
    }

    std::vector<std::uint64_t> starts_;
    std::vector<std::pair<std::uint64_t, std::uint64_t>> taken_back_;
    Turn last_ = Turn::ended;
};

}  // namespace

void unpack(const path& rollout) {
    const auto packed = stored_rollout(rollout);
    if (packed == rollout) return;
    ZstdBuffer buffer(packed);
    std::istream content(&buffer);
    files::Replacement unpacked(rollout, files::Replacement::own_name(rollout));
    std::string block(256 << 10, 0);
    while (content.read(block.data(), std::ssize(block)) || content.gcount() > 0) {
        unpacked.write(std::string_view(block).substr(0, content.gcount()));
    }
    if (content.bad()) throw Failure("the compressed file is damaged");
    std::filesystem::last_write_time(unpacked.temporary_path(),
                                     std::filesystem::last_write_time(packed));
    // Codex may just have done the same.
    unpacked.take_place_of({});
    files::remove_file(packed);
}

json::Value session_facts(const path& rollout) {
    Records records(rollout);
    const auto record = json::Outline::of(records.next().value_or(""));
    if (!record || record->string({"type"}) != "session_meta") return nullptr;
    return record->value({"payload"}).value_or(nullptr);
}

std::set<std::string> stored_threads(const path& codex_home) {
    std::set<std::string> threads;
    for (const auto& rollout : rollouts_of(codex_home)) threads.insert(rollout.name.thread_id);
    return threads;
}

std::set<std::string> forked_threads(const path& codex_home) {
    const auto rollouts = rollouts_of(codex_home);
    std::map<std::string, std::string> threads_of_parts;
    for (const auto& [file, name] : rollouts) threads_of_parts[name.part_id] = name.thread_id;

    std::set<std::string> forked;
    for (const auto& [file, name] : rollouts) {
        const auto facts = session_facts(file);
        if (const auto* parent = facts["forked_from_id"].string()) forked.insert(*parent);
        // The past of a fork's fork may lie in another thread than that.
        const auto owner = threads_of_parts.find(facts["history_base"]["thread_id"].text());
        if (owner != threads_of_parts.end() && owner->second != name.thread_id) {
            forked.insert(owner->second);
        }
    }
    return forked;
}

Extent read_conversation(const path& rollout,
                         const std::function<void(const json::Outline&)>& take) {
    std::deque<Part> parts;
    auto extent = find_parts(rollout, parts) ? Extent::whole : Extent::incomplete;
    Turns turns;
    // Today's conversations go on in another file instead.
    if (session_facts(rollout)["history_mode"] != "paginated") {
        read_part(parts.back(), std::bind_front(&Turns::add, &turns));
    }
    for (const auto& part : parts) {
        extent = std::max(extent, read_part(part, [&](const auto& record, std::uint64_t number) {
                              if (turns.still_holds(number)) take(record);
                          }));
    }
    return extent;
}

}  // namespace desktop_lib::codex_rollout
