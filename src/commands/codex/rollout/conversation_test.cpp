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

// Returns the text of a rollout file whose records have the numbers from `first` on. `base` says
// where the earlier records are.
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
// Returns a reference to the file with the earlier records, as Codex writes it. The byte offset is
// wrong, as it may be in real files, so the code must not use it.
std::string base(char part, int end) {
    return fmt::format(R"({{"thread_id":"{}","end_ordinal_exclusive":{},"end_byte_offset":1}})",
                       id(part), end);
}

std::string sign_of(Extent extent) {
    constexpr std::array signs = {"", "~", "…"};
    return signs[std::to_underlying(extent)];
}

struct Sessions : TestHome {
    // Returns the numbers of the thread's records. A "~" at the end means that a record was
    // shortened, a "…" that something is missing.
    std::string read(const std::string& file) const {
        std::vector<std::string> numbers;
        const auto extent = read_conversation(path() / file, [&](const auto& record) {
            numbers.push_back(json::write(*record.value({"ordinal"})));
        });
        return fmt::format("{}{}", fmt::join(numbers, " "), sign_of(extent));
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

    // Codex has archived the first part and compressed the second one.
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

TEST_CASE("a compressed conversation is unpacked whole or not at all") {
    const Sessions sessions;
    const auto name = "rollout-2026-12-25T10-00-00-" + id('a') + ".jsonl", packed = name + ".zst";
    const auto content = records(0, 20'000);
    const auto compressed = crypto::compress_zstd(content);
    sessions.write(packed, compressed.substr(0, compressed.size() - 1));
    CHECK_FALSE(unpack(sessions / name));
    CHECK_FALSE(files::is_file(sessions / name));

    sessions.write(packed, compressed);
    const auto written_at = std::filesystem::last_write_time(sessions / packed);
    CHECK(unpack(sessions / name));
    CHECK(sessions.TestHome::read(name) == content);
    // Decompressing must not change the file's time. Otherwise, Codex would wait another week
    // before compressing the file again.
    CHECK(std::filesystem::last_write_time(sessions / name) == written_at);
    CHECK_FALSE(files::is_file(sessions / packed));
}

TEST_CASE("of a record that is too long only the longest strings are left out") {
    const Sessions sessions;
    const std::string large = R"(a\"b\\)" + std::string(4 << 20, 'x'), half(2 << 20, 'x');
    struct Case {
        std::string type, payload, expected;
    };
    const Case cases[] = {
        {"event_msg", R"({"image":")" + large + R"(","text":"why?"})",
         R"({"image":"","text":"why?"}~)"},
        {"event_msg", R"({"files":["a",")" + half + R"("],"text":")" + half + R"(","b":"c"})",
         R"({"files":["a",""],"text":")" + half + R"(","b":"c"}~)"},
        {"event_msg", R"({"message":")" + large + R"("})", R"({"message":""}…)"},
        {"event_msg", "[" + half + half + "]", "…"},
        // A long "result" is a picture that Codex has drawn. Codex also saves it as a file.
        {"event_msg", R"({"id":"ig_1","result":")" + large + R"("})",
         R"({"id":"ig_1","result":""})"},
        // A long "response_item" is skipped, because events contain the same text.
        {"response_item", R"({"type":"event_msg","text":")" + large + R"("})", ""},
    };
    for (const auto& [type, payload, expected] : cases) {
        CAPTURE(payload.substr(0, 20));
        sessions.write("rollout.jsonl",
                       fmt::format(R"({{"type":"{}","payload":{}}})", type, payload));
        std::string read;
        const auto extent = read_conversation(sessions / "rollout.jsonl", [&](const auto& record) {
            read = json::write(*record.value({"payload"}));
        });
        CHECK((read + sign_of(extent) == expected));
    }
}

TEST_CASE("turns that the user took back are gone, also where older versions of Codex kept them") {
    const Sessions sessions;
    // The expected results are what Codex itself shows. "[" and "]" begin and end a task, "u" and
    // "a" are messages of the user and the assistant, and a number says how many turns were rolled
    // back.
    const std::pair<std::string, std::string> cases[] = {
        {"[ua][ua]1[ua]", "[ua]1[ua]"}, {"[ua][ua][ua]1[ua]2[ua]", "[ua]2[ua]"},
        {"[ua][uaua]1", "[ua]1"},       {"[ua][ua][]2", "[ua]2"},
        {"[ua][ua]a1", "[ua][ua]1"},    {"[ua][u1ua]", "[ua]1ua]"},
        {"uaua1ua", "ua1ua"},           {"ua9u0", "9u0"},
    };
    for (const auto& [written, expected] : cases) {
        CAPTURE(written);
        std::string lines;
        for (const char sign : written) {
            const auto type = sign == '['   ? "task_started"
                              : sign == ']' ? "task_complete"
                              : sign == 'u' ? "user_message"
                              : sign == 'a' ? "agent_message"
                                            : "thread_rolled_back";
            lines += fmt::format(
                R"({{"type":"event_msg","sign":"{}","payload":{{"type":"{}","num_turns":{}}}}})"
                "\n",
                sign, type, std::isdigit(sign) ? sign - '0' : 0);
        }
        sessions.write("rollout.jsonl", lines);
        std::string read;
        read_conversation(sessions / "rollout.jsonl",
                          [&](const auto& record) { read += *record.string({"sign"}); });
        CHECK(read == expected);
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
