#include "commands/codex/rollout/conversation.h"

#include "base/files.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;

namespace {

// ---- The files of a thread

struct Part {
    path file;
    // Records with this number or a higher one are ignored, because the thread's next file replaces
    // them.
    std::uint64_t end = std::numeric_limits<std::uint64_t>::max();
};

struct Rollout {
    path file;
    RolloutName name;
};
std::vector<Rollout> rollouts_in(const std::vector<path>& folders) {
    std::vector<Rollout> rollouts;
    for (const auto& folder : folders) {
        for (auto& entry : files::entries_or_none(folder)) {
            if (auto name = name_of_rollout(entry.filename().native())) {
                rollouts.push_back({std::move(entry), std::move(*name)});
            }
        }
    }
    return rollouts;
}

constexpr std::array root_folders = {"sessions", "archived_sessions"};

// Returns the folder and its subfolders for years, months and days.
std::vector<path> folders_below(const path& root) {
    std::vector folders{root};
    // The loop also visits the folders that it adds.
    for (std::size_t i = 0; i < folders.size(); ++i) {
        for (auto& entry : files::entries_or_none(folders[i])) {
            const auto first = static_cast<unsigned char>(entry.filename().native()[0]);
            if (std::isdigit(first) && files::is_folder(entry)) folders.push_back(std::move(entry));
        }
    }
    return folders;
}

// Returns the rollout file that has this id in its name. Searches the folder of `rollout`, the
// folders of other days and the archive.
std::optional<path> find_part(const path& rollout, const std::string& part_id) {
    std::vector<path> folders{rollout.parent_path()};
    for (auto folder = folders[0]; folder != folder.parent_path(); folder = folder.parent_path()) {
        if (std::ranges::find(root_folders, folder.filename()) == root_folders.end()) continue;
        for (const auto* name : root_folders) folders.push_back(folder.parent_path() / name);
        break;
    }
    for (const auto& folder : folders) {
        for (auto& [file, name] : rollouts_in(folders_below(folder))) {
            if (name.part_id == part_id) return unpacked_name(std::move(file));
        }
    }
    return {};
}

// Finds all files that contain records of the thread, from the oldest file to `rollout`. Returns
// false if one is missing.
bool find_parts(const path& rollout, std::deque<Part>& parts) {
    parts = {{rollout}};
    for (;;) {
        const auto base = thread_facts(parts.front().file)["history_base"];
        if (base.is_null()) return true;

        const auto end = base["end_ordinal_exclusive"].unsigned_integer();
        // Despite its name, "thread_id" contains the id of a single file of a thread.
        const auto file = find_part(rollout, base["thread_id"].text());
        const bool is_known = file && std::ranges::find(parts, *file, &Part::file) != parts.end();
        if (!file || !end || is_known) return false;
        parts.push_front({*file, std::min(*end, parts.front().end)});
    }
}

// Calls `take` with each record whose number is less than `part.end`, and with that number.
Extent read_part(const Part& part, LongRecords long_records,
                 const std::function<void(const json::Outline&, std::uint64_t)>& take) {
    std::uint64_t number = 0;
    const auto take_text = [&](std::string_view text) {
        if (const auto record = json::Outline::of(text)) {
            // In older threads, records have no "ordinal", so use the number of the line.
            const auto ordinal = record->value({"ordinal"}).value_or(nullptr);
            number = ordinal.unsigned_integer().value_or(number);
            if (number < part.end) take(*record, number);
        }
        return ++number < part.end;
    };
    return read_records(part.file, take_text, long_records);
}

// ---- Turns that the user has rolled back

// Finds the records of turns that the user has rolled back in older threads. Older versions of
// Codex left them in the file, and only added a record that says how many turns the user went back.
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
    // Whether the latest turn has ended, or else how it began: with a record about its task or, in
    // the oldest threads, with a message.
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

std::vector<path> session_folders(const path& codex_home) {
    std::vector<path> folders;
    for (const auto* root : root_folders) {
        std::ranges::move(folders_below(codex_home / root), std::back_inserter(folders));
    }
    return folders;
}

std::set<std::string> stored_threads(const path& codex_home) {
    std::set<std::string> threads;
    for (const auto& rollout : rollouts_in(session_folders(codex_home))) {
        threads.insert(rollout.name.thread_id);
    }
    return threads;
}

std::set<std::string> forked_threads(const path& codex_home) {
    const auto rollouts = rollouts_in(session_folders(codex_home));
    std::map<std::string, std::string> threads_of_parts;
    for (const auto& [file, name] : rollouts) threads_of_parts[name.part_id] = name.thread_id;

    std::set<std::string> forked;
    for (const auto& [file, name] : rollouts) {
        const auto facts = thread_facts(file);
        if (const auto* parent = facts["forked_from_id"].string()) forked.insert(*parent);
        // Also add the thread that contains the fork's earlier records. That may not be the parent:
        // if the parent is a fork itself, its own parent can contain them.
        const auto owner = threads_of_parts.find(facts["history_base"]["thread_id"].text());
        if (owner != threads_of_parts.end() && owner->second != name.thread_id) {
            forked.insert(owner->second);
        }
    }
    return forked;
}

std::vector<path> files_of(const path& rollout) {
    std::deque<Part> parts;
    find_parts(rollout, parts);
    std::vector<path> files;
    for (auto& part : parts) files.push_back(std::move(part.file));
    return files;
}

Extent read_conversation(const path& rollout, const std::function<void(const json::Outline&)>& take,
                         LongRecords long_records) {
    std::deque<Part> parts;
    auto extent = find_parts(rollout, parts) ? Extent::whole : Extent::incomplete;
    Turns turns;
    // Find the turns that the user has rolled back. Only older threads still contain such turns. In
    // newer threads, whose mode is "paginated", Codex begins a new file without them.
    if (thread_facts(rollout)["history_mode"] != "paginated") {
        read_part(parts.back(), LongRecords::shorten, std::bind_front(&Turns::add, &turns));
    }
    for (const auto& part : parts) {
        const auto take_present = [&](const json::Outline& record, std::uint64_t number) {
            if (turns.still_holds(number)) take(record);
        };
        extent = std::max(extent, read_part(part, long_records, take_present));
    }
    return extent;
}

}  // namespace desktop_lib::codex_rollout
