#include "commands/codex/rollout/conversation.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace codex_rollout;

namespace {

std::string id(char letter) {
    return fmt::format("0f3a9c1e-77aa-4b1e-9d11-{}", std::string(12, letter));
}

// Records with the numbers from `first` on. The first one tells where the past lies, if anywhere.
std::string records(int first, int count, const std::string& base = "null") {
    std::string lines =
        fmt::format(R"({{"ordinal":{},"type":"session_meta","payload":{{"history_base":{}}}}})"
                    "\n",
                    first, base);
    for (int i = first + 1; i < first + count; ++i) {
        lines += fmt::format(R"({{"ordinal":{},"type":"event_msg"}})"
                             "\n",
                             i);
    }
    return lines;
}
// The place in bytes is always wrong: files grow when a conversation changes its provider.
std::string base(char part, int end) {
    return fmt::format(R"({{"thread_id":"{}","end_ordinal_exclusive":{},"end_byte_offset":1}})",
                       id(part), end);
}

struct Sessions : TestHome {
    // The numbers of the records that the conversation has, and "…" when some are missing.
    std::string read(const std::string& file) const {
        std::vector<std::string> numbers;
        const bool is_complete = read_conversation(path() / file, [&](const auto& record) {
            numbers.push_back(json::write(*record.value({"ordinal"})));
        });
        return fmt::format("{}{}", fmt::join(numbers, " "), is_complete ? "" : "…");
    }
};

}  // namespace

TEST_CASE("a conversation is read with its past, wherever that lies") {
    const Sessions sessions;
    const auto today = "sessions/2026/12/25/rollout-2026-12-25T10-00-00-";
    const auto name = [&](const std::string& ids) { return today + ids + ".jsonl"; };
    const auto past = "sessions/2026/11/02/rollout-2026-11-02T10-00-00-" + id('a') + ".jsonl";
    sessions.write(past, records(0, 9));
    sessions.write(name(id('a') + "_" + id('b')), records(5, 4, base('a', 5)));
    sessions.write(name(id('f')), records(8, 2, base('b', 8)));
    CHECK(sessions.read(name(id('a') + "_" + id('b'))) == "0 1 2 3 4 5 6 7 8");
    CHECK(sessions.read(name(id('f'))) == "0 1 2 3 4 5 6 7 8 9");

    // Codex has archived one part, and compressed another.
    std::filesystem::create_directory(sessions / "archived_sessions");
    files::rename(sessions / past, sessions / "archived_sessions" / files::Path(past).filename());
    const auto compressed = name(id('a') + "_" + id('b'));
    sessions.write(compressed + ".zst", crypto::compress_zstd(sessions.TestHome::read(compressed)));
    files::remove_file(sessions / compressed);
    CHECK(sessions.read(compressed) == "0 1 2 3 4 5 6 7 8");
    CHECK(sessions.read(name(id('f'))) == "0 1 2 3 4 5 6 7 8 9");

    sessions.write(compressed + ".zst", "damaged");
    CHECK(sessions.read(name(id('f'))) == "8 9…");
    sessions.write(name(id('c')), records(3, 1, base('c', 3)));
    CHECK(sessions.read(name(id('c'))) == "3…");
    CHECK(sessions.read(name(id('d'))) == "…");
}

TEST_CASE("records that are too long are missed only where they tell something") {
    const Sessions sessions;
    const std::string picture(4 << 20, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {R"({"ordinal":0,"type":"response_item","payload":{"type":"event_msg","image":")" +
             picture + R"("}})",
         "1"},
        {R"({"ordinal":0,"type":"event_msg","payload":{"type":"user_message","message":")" +
             picture + R"("}})",
         "1…"},
        {R"({"ordinal":0,"type":"event_msg","payload":{"item":{"kind":"image_gen.generation",)"
         R"("id":"ig_1","result":")" +
             picture + R"("}}})",
         "0 1"},
    };
    for (const auto& [line, expected] : cases) {
        CAPTURE(line.substr(0, 99));
        sessions.write("rollout.jsonl", line + "\n" + R"({"ordinal":1})");
        CHECK(sessions.read("rollout.jsonl") == expected);
    }
}

TEST_CASE("the name of a rollout file tells its thread and which part of it this is") {
    struct Case {
        std::string name, thread, part;
    };
    const auto a = id('a'), b = id('b');
    const Case cases[] = {
        {"rollout-2026-03-07T14-05-09-" + a + ".jsonl", a, a},
        {"rollout-2026-03-07T14-05-09-" + a + "_" + b + ".jsonl", a, b},
        {"rollout-2026-03-07T14-05-09-" + a + ".jsonl.zst", a, a},
        {"rollout-2026-03-07T14-05-09_" + a + ".jsonl", "", ""},
        {"rollout-2026-03-07T14-05-09-" + a + ".json", "", ""},
        {"rollout-" + a.substr(1) + ".jsonl", "", ""},
    };
    for (const auto& [name, thread, part] : cases) {
        CAPTURE(name);
        const auto found = name_of_rollout(name).value_or(RolloutName());
        CHECK((found.thread_id == thread && found.part_id == part));
    }
}
