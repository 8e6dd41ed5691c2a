#pragma once

#include <array>
#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel {

// A version as Semantic Versioning 2.0.0 writes it: "1.4.0", "2.0.0-beta.2+build.7". The order is
// that of the standard; versions that differ only behind "+" are ordered by that.
struct Version {
    // Nothing when the text is anything else: "1.4", "v1.4.0" and "1.04.0" are none.
    static std::optional<Version> parse(std::string_view text);

    std::array<std::string, 3> numbers;  // as digits, so that they can have any size
    std::vector<std::string> pre_release;
    std::vector<std::string> build;

    std::strong_ordering operator<=>(const Version& other) const;
    bool operator==(const Version&) const = default;
};

}  // namespace korvel
