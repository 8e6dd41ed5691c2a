/*
 * Finds header lines by a linear scan, with one ASCII case-insensitive comparison that lookup,
 * removal, replacement and redirect detection share.
 */
#include "net/http.h"

namespace korvel::http {

namespace {
char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
}  // namespace

bool same_name(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, [](char x, char y) { return lower(x) == lower(y); });
}

// The pointer leads into `lines_`, so a later `add`, `set` or `remove` can leave it dangling.
const std::string* Headers::find(std::string_view name) const {
    for (const auto& line : lines_) {
        if (same_name(line.first, name)) return &line.second;
    }
    return nullptr;
}

void Headers::remove(std::string_view name) {
    std::erase_if(lines_, [&](const Line& line) { return same_name(line.first, name); });
}

void Headers::set(std::string_view name, std::string value) {
    const auto first =
        std::ranges::find_if(lines_, [&](const Line& line) { return same_name(line.first, name); });
    if (first == lines_.end()) return add(std::string(name), std::move(value));
    first->second = std::move(value);
    // The search starts after the kept line, which holds its place and spelling: setting "a" on A,
    // B, a leaves A, B.
    lines_.erase(std::remove_if(first + 1, lines_.end(),
                                [&](const Line& line) { return same_name(line.first, name); }),
                 lines_.end());
}

const std::string* redirect(int status, const Headers& headers) {
    constexpr int redirects[] = {301, 302, 303, 307, 308};
    // A 302 without a Location line also gives null, as does a 304 that has one.
    return std::ranges::count(redirects, status) ? headers.find("location") : nullptr;
}

}  // namespace korvel::http
