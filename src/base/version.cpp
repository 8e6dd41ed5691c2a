#include "base/version.h"

#include <algorithm>
#include <ranges>

namespace korvel {

namespace {

constexpr std::string_view digits = "0123456789";
constexpr std::string_view letters_and_hyphen =
    "-ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

bool is_number(std::string_view text) {
    return !text.empty() && text.find_first_not_of(digits) == text.npos;
}

bool has_leading_zero(std::string_view number) {
    return number.size() > 1 && number.front() == '0';
}

std::vector<std::string> split(std::string_view text) {
    std::vector<std::string> parts;
    for (const auto part : text | std::views::split('.'))
        parts.emplace_back(part.begin(), part.end());
    if (parts.empty()) parts.emplace_back();
    return parts;
}

bool is_identifier(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char byte) {
        return digits.contains(byte) || letters_and_hyphen.contains(byte);
    });
}

std::strong_ordering compare_numbers(std::string_view a, std::string_view b) {
    return a.size() != b.size() ? a.size() <=> b.size() : a <=> b;
}

// Compares numbers by their value. Numbers come before words.
std::strong_ordering compare_identifiers(std::string_view a, std::string_view b) {
    const bool a_is_number = is_number(a), b_is_number = is_number(b);
    if (a_is_number && b_is_number) return compare_numbers(a, b);
    return a_is_number == b_is_number ? a <=> b : b_is_number <=> a_is_number;
}

std::strong_ordering compare(const std::vector<std::string>& a, const std::vector<std::string>& b) {
    return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(),
                                                  compare_identifiers);
}

}  // namespace

std::optional<Version> Version::parse(std::string_view text) {
    Version version;
    if (const auto plus = text.find('+'); plus != text.npos) {
        version.build = split(text.substr(plus + 1));
        if (!std::ranges::all_of(version.build, is_identifier)) return {};
        text = text.substr(0, plus);
    }
    if (const auto hyphen = text.find('-'); hyphen != text.npos) {
        version.pre_release = split(text.substr(hyphen + 1));
        const auto is_valid = [](std::string_view part) {
            return is_identifier(part) && !(is_number(part) && has_leading_zero(part));
        };
        if (!std::ranges::all_of(version.pre_release, is_valid)) return {};
        text = text.substr(0, hyphen);
    }
    auto numbers = split(text);
    if (numbers.size() != version.numbers.size()) return {};
    for (const auto& number : numbers) {
        if (!is_number(number) || has_leading_zero(number)) return {};
    }
    std::ranges::move(numbers, version.numbers.begin());
    return version;
}

std::strong_ordering Version::operator<=>(const Version& other) const {
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        if (const auto order = compare_numbers(numbers[i], other.numbers[i]); order != 0)
            return order;
    }
    // A finished version comes after its pre-releases.
    if (pre_release.empty() != other.pre_release.empty()) {
        return pre_release.empty() <=> other.pre_release.empty();
    }
    const auto order = compare(pre_release, other.pre_release);
    return order != 0 ? order : compare(build, other.build);
}

}  // namespace korvel
