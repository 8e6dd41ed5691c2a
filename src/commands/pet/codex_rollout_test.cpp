/*
 * Checks how a RolloutWatcher turns growing files into events, and how `latest_lifecycle_event`
 * searches a single file from its end. Each case builds its own Sessions folder and appends JSON
 * lines to rollout files in it. The watcher is given the fixed time `now`, and file times and
 * timestamps are set relative to it, so the age limits can be tested to the millisecond. Events
 * are compared as short texts that name a thread by its number.
 */
#include "commands/pet/codex_rollout.h"

#include <doctest/doctest.h>

#include "base/times.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace codex_rollout;

namespace {

constexpr std::int64_t now = 1'772'863'509'120;

std::string id(int number) {
    // The prefix has 24 characters and the number fills the last 12. `text_of` relies on this to
    // get the number back.
    return fmt::format("0F3a9c1e-77aa-4b1e-9d11-{:012}", number);
}

// Returns a line as Codex writes it, about an event that happened `age_ms` ago.
std::string record(std::string_view type, std::int64_t age_ms = 0, std::string_view turn = "t") {
    return fmt::format(
        R"({{"timestamp":"{}","type":"event_msg","payload":{{"type":"{}","turn_id":"{}"}}}})"
        "\n",
        times::to_rfc3339(times::utc_time(now - age_ms)), type, turn);
}

class Sessions {
 public:
    // Appends the text to the thread's file.
    void add(int thread, std::string_view text, std::string_view day = "2026/03/07") {
        const auto file = path(thread, day);
        files::make_folders(file.parent_path());
        files::append(file, text);
        // Appending stamps the file with the real clock's time. Without this, the age and order of
        // the files would depend on when the test runs.
        set_age(file, 0);
    }
    files::Path path(int thread, std::string_view day = "2026/03/07") const {
        return home_ / "sessions" / day / fmt::format("rollout-2026-{}.jsonl", id(thread));
    }
    static void set_age(const files::Path& file, std::int64_t age_ms) {
        const std::chrono::sys_time<std::chrono::milliseconds> time{
            std::chrono::milliseconds(now - age_ms)};
        // The file clock may count from another epoch than the system clock, so the time has to be
        // converted.
        std::filesystem::last_write_time(file, std::chrono::file_clock::from_sys(time));
    }
    RolloutWatcher watcher() const { return RolloutWatcher(home_ / "sessions"); }

 private:
    TestHome home_;
};

// Returns the events as a text such as "1 started, 2 completed".
std::string text_of(const std::vector<RolloutEvent>& events) {
    std::string text;
    for (const auto& event : events) {
        // A kind is encoded like `task_started`, so dropping five characters leaves `started`.
        const auto kind = *json::encode(event.kind).string();
        text += fmt::format("{}{} {}", text.empty() ? "" : ", ",
                            std::stoi(event.thread_id.substr(24)), kind.substr(5));
    }
    return text;
}

}  // namespace

TEST_CASE("every new start and end of a turn is told once, in the order of their times") {
    Sessions sessions;
    auto watcher = sessions.watcher();
    // An age of exactly 60,000 ms is still news, but 60,001 ms isn't. So each of the two files
    // loses one of its events.
    sessions.add(1, record("task_started", 60'000) + record("task_complete", 60'001));
    sessions.add(2, record("turn_aborted", 60'000 + 1) + record("task_started", 60'000 - 1));
    const auto events = watcher.poll(now);
    CHECK(text_of(events) == "1 started, 2 started");
    CHECK(json::to_text(events[0]) ==
          R"({"kind":"task_started","threadId":"0F3a9c1e-77aa-4b1e-9d11-000000000001",)"
          R"("threadHash":"e8474000","turnId":"t","atMs":1772863449120})");

    // A line counts only when it is complete.
    const auto line = record("task_complete");
    // Without a line feed the offset stays where it is, so the next poll reads these 50 characters
    // again together with the rest.
    sessions.add(1, line.substr(0, 50));
    CHECK(text_of(watcher.poll(now)) == "");
    sessions.add(1, line.substr(50) + R"({"type":"event_msg","payload":{"type":"token_count"}})");
    CHECK(text_of(watcher.poll(now)) == "1 completed");
    CHECK(text_of(watcher.poll(now)) == "");

    // A replaced file is read from its start. A line that is too long to be read at once doesn't
    // hide the next one.
    std::filesystem::remove(sessions.path(1));
    // The first read ends after 524,288 bytes: the `x`, 174,762 characters of three bytes and one
    // byte of the next character. So the second read begins in the middle of a character.
    std::string long_line = "x";
    while (long_line.size() < 600 << 10) long_line += "话";
    // The new file is shorter than the offset known for the old one, which makes the watcher start
    // again at 0.
    sessions.add(1, record("turn_aborted"));
    sessions.add(2, long_line + "\n" + record("task_complete"));
    CHECK(text_of(watcher.poll(now)) == "1 aborted");
    CHECK(text_of(watcher.poll(now)) == "2 completed");
}

TEST_CASE("only the latest files of the newest two days are looked at") {
    Sessions sessions;
    // The newest two days are 2026/10/01 and 2026/09/01, so this one is left out. `notes` isn't a
    // number and doesn't count as a day.
    sessions.add(1, record("task_started"), "2025/12/31");
    sessions.add(2, record("task_started"), "2026/10/01");
    sessions.add(3, record("task_started"), "2026/09/01");
    sessions.add(4, record("task_started"), "2026/10/notes");
    sessions.add(5, record("task_started"), "2026/10/01");
    // One millisecond over the limit of 15 minutes. Thread 6 is exactly at the limit and still
    // counts.
    Sessions::set_age(sessions.path(5, "2026/10/01"), 900'001);
    sessions.add(6, record("task_started"), "2026/10/01");
    Sessions::set_age(sessions.path(6, "2026/10/01"), 900'000);
    std::filesystem::rename(sessions.path(3, "2026/09/01"),
                            sessions.path(3, "2026/09/01").replace_extension(".json"));
    CHECK(text_of(sessions.watcher().poll(now)) == "2 started, 6 started");

    // With threads 2 and 6, 72 files are now active. The newest 64 are thread 2 and threads 100 to
    // 162, so 163 is the first to be dropped.
    for (int thread = 100; thread < 170; ++thread) {
        sessions.add(thread, record("task_started"), "2026/09/01");
        Sessions::set_age(sessions.path(thread, "2026/09/01"), thread);
    }
    const auto events = sessions.watcher().poll(now);
    REQUIRE(events.size() == 64);
    CHECK(
        std::ranges::none_of(events, [](const auto& event) { return event.thread_id == id(163); }));
}

TEST_CASE("beginning anew finds the tasks that run, however long ago they started") {
    Sessions sessions;
    const std::string chatter(200 << 10, 'x');
    // The start has the earlier time but stands later in the file. Within one file the position
    // decides, so the task is running.
    sessions.add(1,
                 record("task_complete", 2) + record("task_started", 1'000'000) + chatter + "\n");
    sessions.add(2, record("task_started", 2'000'000) + chatter);
    sessions.add(3, record("task_started") + record("turn_aborted"));
    sessions.add(4, "");
    auto watcher = sessions.watcher();
    CHECK(text_of(watcher.reseed(now)) == "2 started, 1 started");
    // `reseed` has set the offset to the file's length, so the poll sees just this line.
    sessions.add(1, record("task_complete"));
    CHECK(text_of(watcher.poll(now)) == "1 completed");
}

TEST_CASE("a conversation that goes on in another file is still one task") {
    Sessions sessions;
    auto watcher = sessions.watcher();
    sessions.add(1, record("task_started", 5));
    auto later = sessions.path(1);
    // The new name has both ids, and its events still belong to thread 1. Of the two files' last
    // events, the end is the later one, so nothing is running.
    later.replace_filename(fmt::format("{}_{}.jsonl", later.stem().native(), id(2)));
    files::append(later, record("task_complete", 1));
    Sessions::set_age(later, 0);
    CHECK(text_of(watcher.reseed(now)) == "");
    files::append(later, record("task_started"));
    Sessions::set_age(later, 0);
    CHECK(text_of(watcher.poll(now)) == "1 started");
}

TEST_CASE("the last start or end in a file is found from its end") {
    Sessions sessions;
    const auto latest = [&] { return latest_lifecycle_event(sessions.path(1), id(1)); };
    CHECK_FALSE(latest());
    sessions.add(1, "");
    REQUIRE(latest());
    CHECK((latest()->file_length == 0 && !latest()->event));

    // The first of these long lines has exactly the greatest length that is read, and the second
    // one is one byte longer. The file is read in blocks, and both lines extend over several of
    // them.
    auto padded = record("task_started", 0, "longest");
    // The spaces go after the opening brace, where JSON allows them. The line feed isn't counted,
    // so the line has 262,144 bytes.
    padded.insert(1, (256 << 10) - (padded.size() - 1), ' ');
    auto too_long = record("task_complete");
    too_long.insert(1, (256 << 10) + 1 - (too_long.size() - 1), ' ');
    sessions.add(1, record("turn_aborted") + padded + too_long + "{}\n");
    REQUIRE(latest()->event);
    CHECK(latest()->event->turn_id == "longest");
    // Unlike `poll`, this search accepts a last line without a line feed.
    auto unended = record("task_complete", 0, "last");
    unended.pop_back();
    sessions.add(1, unended);
    CHECK(latest()->event->turn_id == "last");
}
