#include "commands/pet/codex_rollout.h"

#include "base/files.h"
#include "base/guarded.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/pet/desktop_pet/desktop_pet.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;
using namespace std::chrono_literals;

// ---- Rollout files that Codex is writing

namespace {

constexpr std::size_t most_day_folders = 2, most_files = 64;
constexpr std::int64_t active_for_ms = 15 * 60 * 1000;

struct RolloutFile {
    path file;
    std::string thread_id;
    std::int64_t modified_ms;
};

// Returns the subfolders whose names are numbers (years, months or days), newest first.
std::vector<path> numeric_children(const path& folder) {
    auto children = files::entries_or_none(folder);
    std::erase_if(children, [](const path& child) {
        const auto name = child.filename().native();
        return name.find_first_not_of("0123456789") != name.npos || !files::is_folder(child);
    });
    std::ranges::sort(children, std::greater());
    return children;
}

std::vector<path> newest_day_folders(const path& sessions) {
    std::vector<path> days;
    for (const auto& year : numeric_children(sessions)) {
        for (const auto& month : numeric_children(year)) {
            for (auto& day : numeric_children(month)) {
                days.push_back(std::move(day));
                if (days.size() == most_day_folders) return days;
            }
        }
    }
    return days;
}

// Returns the rollout files (Codex's records of its threads) that were changed in the last 15
// minutes, newest first.
std::vector<RolloutFile> active_rollout_files(const path& sessions, std::int64_t now_ms) {
    std::vector<RolloutFile> active;
    for (const auto& day : newest_day_folders(sessions)) {
        for (const auto& file : files::entries_or_none(day)) {
            const auto name = file.filename().native();
            if (!text::is_valid_utf8(name)) continue;
            const auto parsed = name_of_rollout(name);
            const auto modified = parsed ? modified_ms(file) : std::nullopt;
            if (!modified || now_ms - *modified > active_for_ms) continue;
            active.push_back({file, parsed->thread_id, *modified});
        }
    }
    std::ranges::sort(active, std::greater(), [](const RolloutFile& file) {
        return std::tie(file.modified_ms, file.file);
    });
    if (active.size() > most_files) active.resize(most_files);
    return active;
}

}  // namespace

// ---- New events in these files

namespace {

constexpr std::size_t most_read_at_once = 512 << 10;
// Events that are older than this aren't reported. Such events turn up if a file wasn't read for a
// while.
constexpr std::int64_t news_for_ms = 60 * 1000;

// Returns the complete lines after `offset`, with their line feeds, and moves `offset` past them.
std::string new_lines(const path& file, std::uint64_t& offset) {
    const files::Reader reader(file);
    const auto size = reader.size();
    // If the file was replaced by a shorter one, read that from its start.
    if (offset > size) offset = 0;
    auto bytes = reader.read(offset, std::min<std::uint64_t>(size - offset, most_read_at_once));

    const auto end = bytes.rfind('\n');
    if (end != bytes.npos) {
        offset += end + 1;
    } else if (bytes.size() == most_read_at_once) {
        // Skip this part of a very long line, because the events that we look for are always in
        // short lines.
        offset += bytes.size();
    }
    bytes.resize(end + 1);  // Empty if there was no line feed.
    return bytes;
}

// Sorts the events by time. Events of the same time stay in their order.
std::vector<RolloutEvent> by_time(std::vector<RolloutEvent> events) {
    std::multimap<std::int64_t, RolloutEvent> sorted;
    for (auto& event : events) sorted.emplace(event.at_ms, std::move(event));
    events.clear();
    for (auto& [time, event] : sorted) events.push_back(std::move(event));
    return events;
}

}  // namespace

std::vector<RolloutEvent> RolloutWatcher::poll(std::int64_t now_ms) {
    std::vector<RolloutEvent> events;
    std::map<path, std::uint64_t> offsets;
    for (const auto& [file, thread_id, modified] : active_rollout_files(sessions_, now_ms)) {
        const auto known = offsets_.find(file);
        auto offset = known == offsets_.end() ? 0 : known->second;
        try {
            for (const auto line : text::lines(new_lines(file, offset))) {
                auto event = parse_line(line, thread_id);
                if (event && now_ms - event->at_ms <= news_for_ms) {
                    events.push_back(std::move(*event));
                }
            }
        } catch (const Failure&) {
            // Ignore the failure: the next call may be able to read the file.
        }
        offsets[file] = offset;
    }
    offsets_ = std::move(offsets);
    return by_time(std::move(events));
}

std::vector<RolloutEvent> RolloutWatcher::reseed(std::int64_t now_ms) {
    // The latest event of each Codex thread. One thread can have several files that have changed
    // lately.
    std::map<std::string, RolloutEvent> last;
    offsets_.clear();
    for (const auto& [file, thread_id, modified] : active_rollout_files(sessions_, now_ms)) {
        const auto latest = latest_lifecycle_event(file, thread_id);
        if (!latest) continue;
        offsets_[file] = latest->file_length;
        if (!latest->event) continue;
        auto& known = last.try_emplace(thread_id, *latest->event).first->second;
        if (latest->event->at_ms > known.at_ms) known = *latest->event;
    }

    std::vector<RolloutEvent> running;
    for (auto& [thread_id, event] : last) {
        if (event.kind == RolloutKind::task_started) running.push_back(std::move(event));
    }
    return by_time(std::move(running));
}

// ---- Running tasks

namespace {

// The running tasks, by the ids of the Codex conversations (threads) to which they belong. Each
// conversation runs one task at a time.
using ActiveTasks = std::map<std::string, RolloutEvent>;

Guarded<ActiveTasks>& active_tasks() {
    static Guarded<ActiveTasks> tasks;
    return tasks;
}

void apply(const RolloutEvent& event) {
    active_tasks().with_even_broken([&](ActiveTasks& tasks) {
        if (event.kind == RolloutKind::task_started) {
            tasks.insert_or_assign(event.thread_id, event);
        } else {
            tasks.erase(event.thread_id);
        }
    });
}

// Replaces the list of running tasks. Returns the events for the pages: an end for each task that
// is no longer running, and a start for each running one.
std::vector<RolloutEvent> replace(std::vector<RolloutEvent> running, std::int64_t now_ms) {
    ActiveTasks tasks;
    for (auto& event : running) tasks.insert_or_assign(event.thread_id, std::move(event));

    std::vector<RolloutEvent> news;
    active_tasks().with_even_broken([&](ActiveTasks& known) {
        for (auto [thread_id, event] : known) {
            if (tasks.contains(thread_id)) continue;
            event.kind = RolloutKind::task_aborted;
            event.at_ms = now_ms;
            news.push_back(std::move(event));
        }
        for (const auto& [thread_id, event] : tasks) news.push_back(event);
        known = std::move(tasks);
    });
    return by_time(std::move(news));
}

// Returns the running tasks in the order of their start.
std::vector<RolloutEvent> active_task_snapshot() {
    std::vector<RolloutEvent> tasks;
    active_tasks().with_even_broken([&](const ActiveTasks& active) {
        for (const auto& [thread_id, event] : active) tasks.push_back(event);
    });
    return by_time(std::move(tasks));
}

constexpr Event<RolloutEvent> rollout_event{"korvel://codex-rollout"};

}  // namespace

void add_commands(Commands& commands) {
    commands.in_order("desktop_pet_active_tasks", active_task_snapshot);
    commands.event(rollout_event);
}

// ---- Watching

namespace {

bool pet_is_on(App& app) {
    try {
        return commands::desktop_pet::enabled(app);
    } catch (const Failure&) {
        return false;
    }
}

Task<void> watch(App& app, path sessions) {
    RolloutWatcher watcher(std::move(sessions));
    // Whether the list of running tasks was read since the user switched the desktop pet on.
    bool seeded = false;
    const auto look = [&] {
        const auto now = times::now_ms();
        if (!pet_is_on(app)) {
            seeded = false;
        } else if (!seeded) {
            for (const auto& event : replace(watcher.reseed(now), now)) {
                app.emit(rollout_event, event);
            }
            seeded = true;
        } else {
            for (const auto& event : watcher.poll(now)) {
                apply(event);
                app.emit(rollout_event, event);
            }
        }
    };
    while (true) {
        co_await sleep_for(700ms);
        co_await blocking(look);
    }
}

}  // namespace

void on_start(App& app) {
    try {
        app.background().start(watch(app, commands::codex::effective_codex_dir() / "sessions"));
    } catch (const Failure&) {
        // Ignore the failure: without a home folder, there are no tasks to watch.
    }
}

}  // namespace desktop_lib::codex_rollout
