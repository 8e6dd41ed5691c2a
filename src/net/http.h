#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace korvel::http {

// Header lines in their original order and spelling, repeated names included. Names are compared
// without regard to case. Values need not be valid UTF-8.
class Headers {
 public:
    using Line = std::pair<std::string, std::string>;

    Headers() = default;
    Headers(std::initializer_list<Line> lines) : lines_(lines) {}

    void add(std::string name, std::string value) {
        lines_.emplace_back(std::move(name), std::move(value));
    }
    // Replaces the first line of that name and removes the others.
    void set(std::string_view name, std::string value);
    void remove(std::string_view name);

    // Returns the value of the first line of that name, or null.
    const std::string* find(std::string_view name) const;
    // Like `find`, but returns an empty text instead of null.
    std::string_view get(std::string_view name) const {
        const auto* value = find(name);
        return value ? std::string_view(*value) : std::string_view();
    }

    auto begin() const { return lines_.begin(); }
    auto end() const { return lines_.end(); }
    bool empty() const { return lines_.empty(); }
    std::size_t size() const { return lines_.size(); }

 private:
    std::vector<Line> lines_;
};

// Compares two header names without regard to the case of ASCII letters.
bool same_name(std::string_view a, std::string_view b);

// Returns the Location header of a redirect, unchanged, or null if the response isn't a redirect.
const std::string* redirect(int status, const Headers& headers);

// A body that several owners can share without copying it.
using Body = std::shared_ptr<const std::string>;

// Thrown when the other end of the connection has gone.
class PeerGone : public std::runtime_error {
 public:
    using std::runtime_error::runtime_error;
};

inline Body body_of(std::string text) {
    return std::make_shared<const std::string>(std::move(text));
}

}  // namespace korvel::http
