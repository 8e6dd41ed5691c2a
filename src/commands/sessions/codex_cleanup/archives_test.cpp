/*
 * Checks how is_recent_enough picks the version out of the program's output and compares it with
 * the least version, 0.147.
 */
#include "commands/sessions/codex_cleanup/archives.h"

#include <doctest/doctest.h>

namespace desktop_lib::commands::codex_cleanup {

TEST_CASE("a Codex that can delete conversations is told by its version") {
    // Covers both sides of the limit, a missing third number, a pre-release, and output without a
    // readable version.
    const std::pair<std::string_view, bool> cases[] = {
        {"codex-cli 0.147.0", true}, {"codex-cli 0.146.9", false},  {"codex-cli 1.0.0", true},
        {"codex-cli 0.147", true},   {"0.150.0-alpha.2", true},     {"codex-cli dev", false},
        {"codex-cli 0.x.1", false},  {"codex 7 build 0.147", true},
    };
    for (const auto& [version, is_recent] : cases) {
        CAPTURE(version);
        CHECK(is_recent_enough(std::string(version)) == is_recent);
    }
}

}  // namespace desktop_lib::commands::codex_cleanup
