#include "commands/client_profile.h"

#include <ranges>

#include "base/files.h"
#include "base/guarded.h"
#include "base/process.h"

namespace desktop_lib::commands::client_profile {

namespace {

struct Probed {
    std::int64_t modified_ns;
    std::string version;
};
Guarded<std::map<std::filesystem::path, Probed>>& probed() {
    static Guarded<std::map<std::filesystem::path, Probed>> probed;
    return probed;
}

// The first word such as "0.177.3".
std::optional<std::string> version_in(std::string_view output) {
    std::string word;
    for (const char c : fmt::format("{} ", output)) {
        if (!std::isspace(static_cast<unsigned char>(c))) {
            word += c;
            continue;
        }
        if (!word.empty() && word[0] >= '0' && word[0] <= '9' && word.contains('.')) return word;
        word.clear();
    }
    return std::nullopt;
}

std::optional<std::string> ask_version(const std::filesystem::path& program) {
    using namespace std::chrono_literals;
    try {
        const auto result = process::run({program, {"--version"}}, 10s);
        return result.exit.succeeded() ? version_in(result.output) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace

std::optional<std::string> probe_version_cached(const std::filesystem::path& program) {
    const auto modified_ns = [&]() -> std::optional<std::int64_t> {
        try {
            const auto info = files::info(program);
            return info ? std::optional(info->modified_ns) : std::nullopt;
        } catch (const Failure&) {
            return std::nullopt;
        }
    }();
    if (!modified_ns) return std::nullopt;

    const auto known = probed().with([&](const auto& all) -> std::optional<std::string> {
        const auto found = all.find(program);
        if (found == all.end() || found->second.modified_ns != modified_ns) return std::nullopt;
        return found->second.version;
    });
    if (known) return known;

    auto version = ask_version(program);
    if (version) {
        probed().with([&](auto& all) { all[program] = {*modified_ns, *version}; });
    }
    return version;
}

}  // namespace desktop_lib::commands::client_profile
