/*
 * Counts the listeners of each event behind one guard, so that `any` can tell whether an event is
 * worth creating.
 */
#include "shell/listeners.h"

#include <map>
#include <optional>

#include "base/guarded.h"

namespace korvel::shell::listeners {

namespace {

// How many pages listen to each event.
using Counts = std::map<std::string, int, std::less<>>;

Guarded<std::optional<Counts>>& counts() {
    static Guarded<std::optional<Counts>> counts;
    return counts;
}

}  // namespace

void add(const std::string& event) {
    counts().with([&](auto& counts) {
        if (!counts) counts.emplace();
        ++(*counts)[event];
    });
}

void remove(const std::string& event) {
    // Needs an earlier `add`, which creates the map.
    counts().with([&](auto& counts) { --(*counts)[event]; });
}

bool any(std::string_view event) {
    return counts().with([&](const auto& counts) {
        if (!counts) return true;
        const auto found = counts->find(event);
        // An entry stays at 0 after its last listener has gone, so finding it isn't enough.
        return found != counts->end() && found->second > 0;
    });
}

}  // namespace korvel::shell::listeners
