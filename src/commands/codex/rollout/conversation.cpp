#include "commands/codex/rollout/conversation.h"

#include "base/files.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;

namespace {

// ---- Its files

struct Part {
    path file;
    // The number of the first record that doesn't count any more.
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

// With those of years, months and days in it.
std::vector<path> folders_below(const path& root) {
    std::vector folders{root};
    // Grows while it is walked through.
    for (std::size_t i = 0; i < folders.size(); ++i) {
        for (auto& entry : files::entries_or_none(folders[i])) {
            const auto first = static_cast<unsigned char>(entry.filename().native()[0]);
            if (std::isdigit(first) && files::is_folder(entry)) folders.push_back(std::move(entry));
        }
    }
    return folders;
}

// The file that holds this part. It lies with the others of the day on which it was begun, or with
// what was archived.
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
Extent read_part(const Part& part, LongRecords long_records,
                 const std::function<void(const json::Outline&, std::uint64_t)>& take) {
    std::uint64_t number = 0;
    const auto take_text = [&](std::string_view text) {
        if (const auto record = json::Outline::of(text)) {
            // Codex numbers the records of a conversation that it may have to cut.
            const auto ordinal = record->value({"ordinal"}).value_or(nullptr);
            number = ordinal.unsigned_integer().value_or(number);
            if (number < part.end) take(*record, number);
        }
        return ++number < part.end;
    };
    return read_records(part.file, take_text, long_records);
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
    // Today's conversations go on in another file instead.
    if (session_facts(rollout)["history_mode"] != "paginated") {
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
