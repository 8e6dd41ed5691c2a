#include "commands/cli/automation/operation_log.h"

#include <doctest/doctest.h>

#include "base/times.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::automation;

namespace {

std::string line(const std::string& id, std::int64_t at_ms, const std::string& status) {
    return json::to_text(OperationLog{id, at_ms, "desktop.open", status}) + "\n";
}

std::string ids(const auto& logs) {
    std::string ids;
    for (const auto& entry : logs) ids += entry.id + " ";
    return ids;
}

}  // namespace

TEST_CASE("of the daily logs the newest entries are read, and files older than a month go") {
    const times::StoppedClock clock;  // 2026-03-07
    const TestHome home;
    home.write("logs/cli-2026-02-04.jsonl", line("too old", 1, "pending"));
    home.write("logs/cli-2026-02-05.jsonl", line("fourth newest", 1, "pending"));
    home.write("logs/cli-2026-03-05.jsonl", line("a", 1, "pending") + "{\"id\":\"cut\n" +
                                                line("b", 2, "pending") + "\xFF\n" +
                                                line("behind bytes", 3, "pending"));
    // Only the last 128 KB of each log file are read. This file is one byte longer, so reading
    // begins in the middle of its first line, which must be skipped.
    const std::string long_line(128 * 1024 + 1 - line("c", 4, "pending").size(), '\n');
    home.write("logs/cli-2026-03-06.jsonl",
               line("lost", 3, "x").substr(0, 1) + long_line.substr(1) + line("c", 4, "pending"));
    home.write(
        "logs/cli-2026-03-07.jsonl",
        R"({"status":"running","method":"codex.task","atMs":5,"id":"d","exitCode":null,"new":1})"
        "\n");
    home.write("logs/cli-latest.jsonl", line("no date", 1, "pending"));
    home.write("logs/proxy-2020-01-01.jsonl", "{}\n");

    CHECK(ids(read_logs(home / "logs")) == "a b c d ");
    CHECK(files::entries(home / "logs").size() == 6);
    CHECK(read_logs(home / "nothing").empty());

    std::string many;
    for (int i = 0; i < 250; ++i) many += line(std::to_string(i), i, "completed");
    home.write("logs/cli-2026-03-07.jsonl", many);
    const auto logs = read_logs(home / "logs");
    CHECK((logs.size() == 200 && logs.front().id == "50" && logs.back().id == "249"));
}

TEST_CASE("a line that was cut by a kill costs no other line") {
    const times::StoppedClock clock;
    const TestHome home;
    home.write("logs/cli-2026-03-07.jsonl", line("a", 1, "pending") + "{\"id\":\"cut");
    write_entry(home / "logs", {"b", 2, "codex.task", "exited", TaskInfo{7, "/", "exec"}, 3});
    write_entry(home / "logs", {"c", 3, "desktop.open", "pending"});
    const auto logs = read_logs(home / "logs");
    CHECK(ids(logs) == "a b c ");
    CHECK(json::to_text(logs[1]) == R"({"id":"b","atMs":2,"method":"codex.task","status":"exited",)"
                                    R"("task":{"pid":7,"cwd":"/","command":"exec"},"exitCode":3})");
}

TEST_CASE("an operation is open until its newest entry says that it has ended") {
    const OperationLogs logs = {{"done", 1, "m", "pending"},   {"z", 2, "m", "starting"},
                                {"done", 3, "m", "completed"}, {"late", 9, "m", "accepted"},
                                {"z", 5, "m", "running"},      {"a", 5, "m", "pending"},
                                {"other", 5, "m", "Running"}};
    CHECK(ids(unfinished_logs(logs)) == "a z late ");
}
