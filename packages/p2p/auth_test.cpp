/*
 * Tests the list of allowed phones through a save and a reload, and the reading of phone ids. The
 * first test goes from an absent file to a stored grant, with random keys. The second holds
 * `PublicKey::parse` to exact texts.
 */
#include "p2p/auth.h"

#include <doctest/doctest.h>

#include "base/text.h"
#include "support/test_home.h"

using namespace korvel;
using namespace korvel_p2p;
using auth::AuthCheck;
using auth::Authorizer;

TEST_CASE("exactly the phones on the list are authorized") {
    const TestHome home;
    const auto path = home / "data/p2p-grants.json";
    const auto mine = SecretKey::random().public_key(), other = SecretKey::random().public_key();
    auto authorizer = Authorizer::load(path);
    CHECK(authorizer.check(mine) == AuthCheck::no_grants);

    authorizer.add({mine.text(), "Pixel", 5});
    authorizer.save();
    const auto loaded = Authorizer::load(path);
    CHECK(loaded.check(mine) == AuthCheck::authorized);
    CHECK(loaded.check(other) == AuthCheck::not_authorized);
    // This compares the whole text, so a change to the field names, their order or the indentation
    // fails here.
    CHECK(files::read(path) ==
          fmt::format("{{\n  \"grants\": [\n    {{\n      \"endpoint_id\": \"{}\",\n"
                      "      \"label\": \"Pixel\",\n      \"granted_at_ms\": 5\n    }}\n  ]\n}}",
                      mine.text()));
}

TEST_CASE("a phone's id is read in both of its forms and in no other") {
    // The public key of the secret that is all zeros.
    const std::string hex = "3b6a27bcceb6a42d62a3a8d02a6f0d73653215771de243a63ac048a18b59da29";
    CHECK(SecretKey(std::string(32, '\0')).public_key().text() == hex);
    const std::string base32 = "hnvcppgow2sc2yvdvdicu3ynonstefldhxreh2khrqaivbrtxwuq";
    for (const auto& text :
         {hex, std::string("HNVCPPGOW2SC2YVDVDICU3YNONSTEFLXDXREHJR2YBEKDC2Z3IUQ")}) {
        CAPTURE(text);
        CHECK(PublicKey::parse(text).text() == hex);
    }
    std::string capitals = hex;
    std::ranges::transform(capitals, capitals.begin(),
                           [](unsigned char c) { return std::toupper(c); });
    // Cutting off two digits leaves 62 characters, so `parse` tries base 32 and meets a digit
    // outside its alphabet. The capitals still number 64 and go to `from_hex`, which knows
    // lower-case digits only.
    for (const auto& text : {std::string(), hex.substr(2), capitals, std::string(64, '0')}) {
        CAPTURE(text);
        CHECK_THROWS_AS(PublicKey::parse(text), Failure);
    }
}
