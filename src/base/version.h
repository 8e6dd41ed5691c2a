#pragma once

#include <array>
#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel {

// A version as in Semantic Versioning 2.0.0: "1.4.0", "2.0.0-beta.2+build.7". Versions are ordered
// by the rules of that standard. If two differ only after the "+", that part decides.
struct Version {
    // Returns nothing for any other text, such as "1.4", "v1.4.0" or "1.04.0".
    static std::optional<Version> parse(std::string_view text);

    std::array<std::string, 3> numbers;  // As digits, so that they can have any size.
    std::vector<std::string> pre_release;
    std::vector<std::string> build;

    std::strong_ordering operator<=>(const Version& other) const;
    bool operator==(const Version&) const = default;
};

}  // namespace korvel
