/*
 * Checks the events that come out of small record files, written into a home folder for tests.
 * `event` and `item` build single lines; `Conversation` provides the pictures, runs the projection
 * and joins the payloads into one string that can be compared. Each test has its own
 * `Conversation`, but calls within a test overwrite the same rollout.jsonl. Besides the form of
 * the payloads, the tests cover the limits on lines, events, texts and pictures, and the reading
 * of times.
 */
#include "commands/zelvo/projection/rollout.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::zelvo_codex;

namespace {

// The eight bytes of the PNG signature are enough for a file to be accepted as a picture. Text
// added after them gives files with different digests.
const std::string png = "\x89PNG\r\n\x1a\n";

// The line break is part of the result, so lines can be joined with "+".
std::string event(std::string_view payload, std::string_view time = "2025-01-02T03:04:05.678Z") {
    return fmt::format(R"({{"timestamp":"{}","type":"event_msg","payload":{}}})", time, payload) +
           "\n";
}
// Gives no thread id, so the check for messages of other threads doesn't apply to these items.
std::string item(std::string_view item) {
    return event(fmt::format(R"({{"type":"item_completed","item":{}}})", item));
}

// A conversation in the folder "work" with a few pictures.
struct Conversation : TestHome {
    Conversation() {
        set("TMPDIR", path() / "tmp");
        write("work/a b.png", png);
        write("work/chart.png", png + "chart");
        // Lies outside both the working folder and Codex's home, so it must never be shown.
        write("secret.png", png);
        // The folder has the name of the session, "s1", which a case below sets with a session
        // record.
        write(".codex/generated_images/s1/ig_1.png", png + "drawn");
    }
    // Fills the fields by position, so their order in `MediaContext` matters.
    MediaContext media(MediaMode mode) const {
        return {"thread", (path() / "work").native(), path() / ".codex", mode};
    }
    // By default nothing is left out, not even items of unknown types, so a test sees whatever the
    // projector makes of the lines.
    RolloutProjection project(const std::string& lines, const std::optional<MediaContext>& media,
                              std::size_t most = all_events,
                              UnknownItems unknown = UnknownItems::include) const {
        write("rollout.jsonl", lines);
        return project_rollout_full(path() / "rollout.jsonl", media, most, unknown);
    }
    // Returns the payloads of all events. "HOME" stands for the home folder, also in the result.
    std::string payloads(std::string lines, MediaMode mode = MediaMode::local_paths) const {
        const auto replace = [](std::string& text, const std::string& from, const std::string& to) {
            // Goes on behind the inserted text, so the loop ends even if `to` contains `from`.
            for (auto at = text.find(from); at != text.npos; at = text.find(from, at + to.size())) {
                text.replace(at, from.size(), to);
            }
        };
        replace(lines, "HOME", path().native());
        std::string text;
        for (const auto& event : project(lines, media(mode)).events) {
            // Sorted keys make the text independent of the order in which a payload was built.
            // Nothing separates the payloads: two events give "{...}{...}", and no event gives an
            // empty text.
            text += json::write(event.payload, json::Keys::sorted);
        }
        replace(text, path().native(), "HOME");
        return text;
    }
};

}  // namespace

TEST_CASE("messages, steps and pictures of a conversation become items of a timeline") {
    const Conversation conversation;
    // The last case uses this line without its line break, because the final line of a file has to
    // count even if it lacks one.
    const auto last = event(R"({"type":"agent_message","message":"last"})");
    struct Case {
        std::string lines, expected;
    };
    // Only payloads are compared here, not kinds or times. In the second case, two entries in
    // `images` and the refused secret.png add up to 3 pictures.
    const Case cases[] = {
        // Messages of the user. Pictures that can't be shown are only counted.
        {event(R"({"type":"user_message","message":"ctx\n## My request:\n\n please fix "})"),
         R"({"text":"please fix"})"},
        {event(
             R"({"type":"user_message","message":"hi","images":["data:","data:"],"local_images":["HOME/secret.png"]})"),
         R"({"text":"hi\n\n[3 张图片]"})"},
        {event(
             R"({"type":"user_message","message":"","local_images":["file://HOME/work/a%20b.png"]})"),
         R"({"mediaLocal":["HOME/work/a b.png"],"text":""})"},
        {event(R"({"type":"user_message","message":" "})"), ""},
        {item(
             R"({"type":"UserMessage","content":[{"type":"text","text":" a "},{"type":"Text","text":"b"},)"
             R"({"type":"local_image","path":"HOME/work/chart.png"},{"type":"image","url":"data:"}]})"),
         R"({"mediaLocal":["HOME/work/chart.png"],"text":"a\n\nb\n\n[1 张图片]"})"},
        // Messages of the assistant. Pictures that are files on this computer are removed from the
        // text.
        {event(
             R"({"type":"agent_message","message":"see ![chart](HOME/work/chart.png) here, ![x](HOME/secret.png), ![y](images/y.png) and ![z](/"})"),
         R"({"mediaLocal":["HOME/work/chart.png"],"text":"see  here, x, ![y](images/y.png) and ![z](/"})"},
        // A message that was imported from another device.
        {event(
             R"x({"type":"agent_message","message":"{\"$korvelChatTransferEventV1\":{\"kind\":)x"
             R"x(\"user.message\",\"payload\":{\"mediaBlob\":[{}],\"record\":{},\"text\":\"![x](/y)\"}}}"})x") +
             event(R"({"type":"agent_message","message":"<EXTERNAL SESSION IMPORTED>"})"),
         R"({"text":"![x](/y)\n\n[1 张图片]"})"},
        // Steps that Codex took, such as viewing a picture or generating one.
        {item(R"({"type":"ImageView","path":"file://HOME/work/a%20b.png"})"),
         R"({"kind":"other","mediaLocal":["HOME/work/a b.png"],"ok":true,"title":"查看图片"})"},
        {R"({"type":"session_meta","payload":{"session_id":"s1"}})"
         "\n" +
             item(R"({"type":"Extension","kind":"image_gen.generation","id":"ig_1"})") +
             item(R"({"type":"Extension","kind":"image_gen.generation","id":"../s1/ig_1"})"),
         R"({"mediaLocal":["HOME/.codex/generated_images/s1/ig_1.png"],"text":""})"
         R"({"kind":"other","ok":true,"title":"生成图片"})"},
        {item(R"({"type":"Reasoning"})") + item(R"({"text":"no type"})") +
             item(R"({"type":"New","a":1,"data":")" + std::string(8001, 'x') + R"("})"),
         R"x({"kind":"other","ok":true,"record":{"a":1,"data":"","type":"New"},"title":"当前版本无法解读的记录(New)"})x"},
        // A plan becomes a message of the assistant. A task that Codex itself writes for its code
        // reviewer is left out.
        {R"({"type":"session_meta","payload":{"id":"t"}})"
         "\n" +
             item(R"({"type":"Plan","text":"# Plan\n- one\n"})") +
             item(R"({"type":"EnteredReviewMode"})") +
             event(R"({"type":"item_completed","thread_id":"reviewer","item":)"
                   R"({"type":"UserMessage","content":[{"type":"text","text":"Review"}]}})"),
         R"({"text":"# Plan\n- one"}{"kind":"other","ok":true,"title":"开始代码审查"})"},
        // Records of other types are skipped, and so are damaged records.
        {"\n"
         R"({"type":"response_item","payload":{"type":"user_message","message":"no"}})"
         "\n{\"type\":\n" +
             event(R"([])") + last.substr(0, last.size() - 1),
         R"({"text":"last"})"},
    };
    for (const auto& [lines, expected] : cases) {
        // Shows the lines of the failing case, since all cases share one check.
        CAPTURE(lines);
        CHECK(conversation.payloads(lines) == expected);
    }
}

TEST_CASE("only the newest items are kept, and lines that are too long are passed over") {
    const Conversation conversation;
    // Makes a line of `size` bytes without its line break. `empty` includes the break, hence the
    // 1: if `empty` has 100 bytes, a size of 200 needs 101 letters.
    const auto line_of = [](std::size_t size) {
        const auto empty = event(R"({"type":"agent_message","message":""})");
        return event(fmt::format(R"({{"type":"agent_message","message":"{}"}})",
                                 std::string(size + 1 - empty.size(), 'x')));
    };
    // The longest line that is still read, 4194304 bytes. With one byte more, the line is passed
    // over and the result counts as truncated, but the short line after it still gives an event.
    constexpr std::size_t limit = 4 << 20;
    auto projection = conversation.project(line_of(limit), {});
    CHECK((projection.events.size() == 1 && !projection.truncated));
    projection = conversation.project(line_of(limit + 1) + line_of(200), {});
    CHECK((projection.events.size() == 1 && projection.truncated));

    std::string lines;
    // One message more than a timeline holds, so "1" is dropped and "2" becomes the oldest.
    for (int i = 1; i <= 601; ++i) {
        lines += event(fmt::format(R"({{"type":"agent_message","message":"{}"}})", i));
    }
    conversation.write("rollout.jsonl", lines);
    projection = project_rollout(conversation / "rollout.jsonl", {});
    CHECK((projection.events.size() == 600 && projection.truncated));
    CHECK(projection.events.front().payload["text"] == "2");
    // A missing file gives an empty result, not an exception.
    CHECK(project_rollout(conversation / "gone.jsonl", {}).events.empty());
}

TEST_CASE("a long text is cut for timelines and whole for packages") {
    const Conversation conversation;
    const std::string text(8001, 'x');
    const auto shown = [&](MediaMode mode) {
        // The result can be used without a check, because a text that isn't empty gives an event.
        return event_of_message("agent_message", text, conversation.media(mode))->payload["text"];
    };
    // `text.substr(1)` is just a short way to write 8000 letters. The "…" comes on top of the
    // limit.
    CHECK(shown(MediaMode::local_paths) == text.substr(1) + "…");
    CHECK(shown(MediaMode::blobs) == text);
}

TEST_CASE("pictures go along as contents, each once, at most 64 of them") {
    const Conversation conversation;
    // Viewing one file 65 times tests two rules at once: the steps use up all 64 places, yet they
    // need only one blob.
    const auto view = item(R"({"type":"ImageView","path":")" +
                           (conversation / "work/chart.png").native() + R"("})");
    std::string lines;
    for (int i = 0; i < 65; ++i) lines += view;
    const auto projection = conversation.project(lines, conversation.media(MediaMode::blobs));
    REQUIRE(projection.blobs.size() == 1);
    const auto& blob = projection.blobs.front();
    // The digest stands alone here, without the "sha256:" that the payload puts before it.
    CHECK(blob.sha256 == crypto::sha256_hex(png + "chart"));
    CHECK((blob.bytes == png + "chart" && blob.mime == "image/png" && blob.name == "chart.png"));
    // Index 63 is the 64th step, the last with a picture. The 65th still gives an event, but
    // without one.
    CHECK(projection.events[63].payload["mediaBlob"].array());
    CHECK_FALSE(projection.events[64].payload["mediaBlob"].array());
}

TEST_CASE("times are read as Codex writes them") {
    const Conversation conversation;
    // The next three times after the first lose their milliseconds: one has none, "6Z" is too
    // short, and "08:" isn't a number. The last three give 0 because of the month 13, the length
    // of only 17 characters and the minute "+-".
    const std::pair<std::string_view, std::int64_t> cases[] = {
        {"2025-01-02T03:04:05.678Z", 1'735'787'045'678},
        {"2025-01-02T03:04:05Z", 1'735'787'045'000},
        {"2025-01-02T03:04:05.6Z", 1'735'787'045'000},
        {"2025-01-02T03:04:05+08:00", 1'735'787'045'000},
        {"2025-13-02T03:04:05Z", 0},
        {"2025-01-02T03:04:", 0},
        {"2025-01-02T03:+-:05Z", 0},
    };
    for (const auto& [time, expected] : cases) {
        CAPTURE(time);
        const auto line = event(R"({"type":"agent_message","message":"x"})", time);
        // A time that can't be read doesn't cost the event, so `at(0)` finds one in each case.
        CHECK(conversation.project(line, {}).events.at(0).at_ms == expected);
    }
}
