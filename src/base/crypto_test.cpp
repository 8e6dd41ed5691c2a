/*
 * Checks digests against fixed values, and encodings, UUIDs and compression by reading back what
 * was written. Lists of accepted and refused texts run in loops, where CAPTURE makes a failed
 * check show its text. Only the digest of a file touches the disk, in a TestHome.
 */
#include "base/crypto.h"

#include <doctest/doctest.h>
#include <zstd.h>

#include "support/test_home.h"

using namespace korvel;

TEST_CASE("digests have the known values") {
    constexpr auto abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    CHECK(crypto::sha256_hex("abc") == abc);
    CHECK(crypto::md5_hex("abc") == "900150983cd24fb0d6963f7d28e17f72");
    CHECK(crypto::fnv1a_hex("") == "cbf29ce484222325");
    CHECK(crypto::fnv1a_hex("foobar") == "85944171f73967e8");

    const TestHome home;
    // Larger than the block of 128 KiB that is read at once, so the digest is put together from
    // several pieces: 131072 + 131072 + 37856 bytes.
    const std::string large(300'000, 'x');
    home.write("large", large);
    CHECK(crypto::sha256_hex_of_file(home / "large") == crypto::sha256_hex(large));
}

TEST_CASE("a UUID is read in four forms and written in one") {
    constexpr auto uuid = "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c";
    for (const auto* text :
         {uuid, "0F3A9C1E-77AA-4B1E-9D11-2C6D8F0A1B2C", "0f3a9c1e77aa4b1e9d112c6d8f0a1b2c",
          "{0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c}",
          "urn:uuid:0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c"}) {
        CAPTURE(text);
        CHECK(crypto::parse_uuid(text) == uuid);
    }
    // In order: an empty text, a digit too few, a misplaced hyphen, a letter that isn't a digit,
    // braces without hyphens, and a space at the end.
    for (const auto* text :
         {"", "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2", "0f3a9c1e-77aa-4b1e-9d112-c6d8f0a1b2c",
          "0f3a9c1e77aa4b1e9d112c6d8f0a1b2g", "{0f3a9c1e77aa4b1e9d112c6d8f0a1b2c}",
          "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c "}) {
        CAPTURE(text);
        CHECK_FALSE(crypto::parse_uuid(text));
    }

    const auto made = crypto::new_uuid();
    CHECK(crypto::parse_uuid(made) == made);
    // Position 14 begins the third group, after 8 + 1 + 4 + 1 characters. Position 19 begins the
    // fourth.
    CHECK(made[14] == '4');
    CHECK(std::string_view("89ab").contains(made[19]));
    CHECK(made != crypto::new_uuid());
}

TEST_CASE("base64 is read only in its canonical form") {
    // The explicit length keeps the zero byte, at which the string would otherwise end.
    const std::string bytes("\xFB\xFF\0?", 4);
    CHECK(crypto::to_base64(bytes) == "+/8APw==");
    CHECK(crypto::to_base64url(bytes) == "-_8APw");
    CHECK(crypto::from_base64("+/8APw==") == bytes);
    CHECK(crypto::from_base64url("-_8APw") == bytes);
    CHECK(crypto::from_base64("") == "");
    // "x" differs from "w" only in a bit that belongs to no byte, so a lenient decoder would read
    // the same content from both.
    for (const auto* text : {"+/8APw", "+/8APw=", "+/8AP===", "+/8APx==", "+/8A\nPw==", "-_8APw==",
                             "+/8APw==+/8A", "+", "\xF4\x90\x80\x80"}) {
        CAPTURE(text);
        CHECK_FALSE(crypto::from_base64(text));
    }
    for (const auto* text : {"-_8APw==", "+/8APw", "-_8APx", "-_8AP"}) {
        CAPTURE(text);
        CHECK_FALSE(crypto::from_base64url(text));
    }
}

TEST_CASE("secrets are equal only as a whole") {
    CHECK(crypto::same_secret("qozlocal-1", "qozlocal-1"));
    CHECK_FALSE(crypto::same_secret("qozlocal-1", "qozlocal-2"));
    // A secret must not match its own beginning.
    CHECK_FALSE(crypto::same_secret("qozlocal-1", "qozlocal-"));
    CHECK_FALSE(crypto::same_secret("", "a"));
}

TEST_CASE("what zstd has compressed comes back") {
    const std::string text(100'000, 'x');
    const auto packed = crypto::compress_zstd(text);
    std::string unpacked(text.size(), '\0');
    CHECK(packed.size() < 1'000);
    // Calls zstd directly, because `crypto` has no function that decompresses.
    CHECK(ZSTD_decompress(unpacked.data(), unpacked.size(), packed.data(), packed.size()) ==
          text.size());
    CHECK(unpacked == text);
}
