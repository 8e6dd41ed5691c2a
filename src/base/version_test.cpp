#include "base/version.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("versions have the order of the standard, and nothing else is a version") {
    const std::string ascending[] = {
        "0.9.10",       "1.0.0-1",         "1.0.0-2",
        "1.0.0-10",     "1.0.0-alpha",     "1.0.0-alpha.1",
        "1.0.0-beta.2", "1.0.0-beta.11",   "1.0.0-rc.1",
        "1.0.0",        "1.0.0+build.007", "1.2.0",
        "1.10.0",       "10.0.0",          "99999999999999999999999.0.0",
    };
    for (std::size_t i = 0; i + 1 < std::size(ascending); ++i) {
        CAPTURE(ascending[i]);
        const auto version = Version::parse(ascending[i]), next = Version::parse(ascending[i + 1]);
        REQUIRE(version);
        REQUIRE(next);
        CHECK(*version < *next);
        CHECK_FALSE(*next < *version);
        CHECK(*version == *version);
    }
    for (const auto* text :
         {"", "1", "1.0", "1.0.0.0", "v1.0.0", "01.0.0", "1.0.0-01", "1.0.0-", "1.0.0+",
          "1.0.0-a..b", "1.0.0-ü", " 1.0.0", "1.0.0 ", "1..0", "-1.0.0"}) {
        CAPTURE(text);
        CHECK_FALSE(Version::parse(text));
    }
}
