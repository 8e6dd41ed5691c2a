/*
 * Writes small handmade files into a temporary home folder and checks the type and size that
 * `probe` reports, then checks the names chosen for display. The contents are only headers, with
 * just enough bytes for the size readers, so no real pictures are needed.
 */
#include "commands/zelvo/zelvo_media/probe.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::zelvo_media;
using namespace std::string_literals;

TEST_CASE("a file's content tells its type and the size of a picture, else its name the type") {
    const TestHome home;
    // Two segments, E0 and C4, must be skipped before C2 gives a height of 0x20 and a width of
    // 0x100. Without the last two bytes, the size can no longer be read.
    const auto jpeg =
        "\xFF\xD8\xFF\xE0\x00\x04\x11\x22\xFF\xC4\x00\x02\xFF\xC2\x00\x11\x08\x00\x20\x01\x00\x03"s;
    // The height is -100, for rows stored from top to bottom, and must be reported as 100.
    const auto bmp = "BM"s + std::string(16, '\0') + "\x10\x00\x00\x00\x9C\xFF\xFF\xFF"s;
    // `rest` starts at byte 15, the letter that selects the variant. The zeros at the end make the
    // head long enough for each of them.
    const auto webp = [](const std::string& rest) {
        return "RIFF....WEBPVP8"s + rest + std::string(8, '\0');
    };
    struct Case {
        std::string name, content, expected;
    };
    // The names often contradict the contents, to show that the content wins. "hello" has no known
    // signature, so there the name decides.
    const Case cases[] = {
        {"a.png", "\x89PNG\r\n\x1a\n....IHDR\x00\x00\x01\x02\x00\x00\x00\x03"s, "image/png 258x3"},
        {"photo.png", jpeg, "image/jpeg 256x32"},
        {"short.jpg", jpeg.substr(0, 20), "image/jpeg"},
        {"a", "GIF89a\x10\x00\x01\x02"s, "image/gif 16x513"},
        {"a", bmp, "image/bmp 16x100"},
        {"a", "BM"s + std::string(16, '\0') + "\x10\x00\x00\x00\x00\x00\x00\x80"s, "image/bmp"},
        {"a", webp(" ..........\x10\x40\x20\x80"s), "image/webp 16x32"},
        {"a", webp("L.....\x0F\xC0\x07\x00"s), "image/webp 16x32"},
        {"a", webp("X........\x0F\x00\x00\x1F\x00\x00"s), "image/webp 16x32"},
        {"a", "....ftypheix"s, "image/heic"},
        {"a.mov", "....ftypisom"s, "video/mp4"},
        {"notes.TXT", "hello"s, "text/plain"},
        {".png", "hello"s, "-"},
        {"a.exe", "hello"s, "-"},
        {"empty.png", ""s, "-"},
    };
    for (const auto& [name, content, expected] : cases) {
        CAPTURE(expected);
        home.write(name, content);
        const auto media = probe(home / name);
        // "-" stands for a file that isn't accepted; a type without numbers means that the size is
        // unknown.
        std::string found = media ? media->mime : "-";
        if (media && media->width) found += fmt::format(" {}x{}", *media->width, *media->height);
        CHECK(found == expected);
    }
    CHECK_FALSE(probe(home.path()));
    CHECK_FALSE(probe(home / "gone.png"));

    home.write("large.txt", "x");
    // Resizing sets the length without writing 32 MiB by hand. One byte more must be refused.
    std::filesystem::resize_file(home / "large.txt", 32 << 20);
    CHECK(probe(home / "large.txt"));
    std::filesystem::resize_file(home / "large.txt", (32 << 20) + 1);
    CHECK_FALSE(probe(home / "large.txt"));
}

TEST_CASE("a file without a name to show gets one by its type") {
    // The type matters only when a name has to be generated, so a mismatched extension is kept.
    CHECK(display_name("/a/photo.png", "image/jpeg") == "photo.png");
    CHECK(display_name("/a/" + std::string(200, 'x'), "") == std::string(120, 'x'));
    CHECK(display_name("/a/  ", "image/jpeg") == "codex-media.jpg");
    // The byte FF is never valid in UTF-8, and the unknown type leads to "bin".
    CHECK(display_name("/a/\xFF.png", "other") == "codex-media.bin");
}
