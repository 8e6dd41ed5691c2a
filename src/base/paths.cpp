/*
 * Compares, splits and resolves paths. The textual functions all build on `components`, so they
 * agree on what counts as the same path, while the functions that follow links ask the file
 * system. `leads_inside` joins both: it resolves the two paths first and then compares their
 * components.
 */
#include "base/paths.h"

#include <pwd.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"

namespace korvel::paths {

std::vector<std::string> components(const Path& path) {
    const std::string_view text = path.native();
    std::vector<std::string> result;
    if (text.starts_with('/')) result.push_back("/");
    for (std::size_t start = 0; start < text.size();) {
        const auto end = std::min(text.find('/', start), text.size());
        const auto name = text.substr(start, end - start);
        start = end + 1;
        // A "." is kept only as the first component: "./a" gives "." and "a", but "/./a" gives "/"
        // and "a".
        if (name.empty() || (name == "." && !result.empty())) continue;
        result.emplace_back(name);
    }
    return result;
}

bool same(const Path& a, const Path& b) {
    return components(a) == components(b);
}

bool is_inside(const Path& path, const Path& folder) {
    const auto inner = components(path), outer = components(folder);
    // Comparing whole components keeps "/a/bc" out of "/a/b", which a comparison of characters
    // would not.
    return !outer.empty() && outer.size() <= inner.size() &&
           std::equal(outer.begin(), outer.end(), inner.begin());
}

std::optional<std::string> name_of(const Path& path) {
    const auto parts = components(path);
    if (parts.empty()) return {};
    const auto& last = parts.back();
    if (last == "/" || last == "." || last == "..") return {};
    return last;
}

std::optional<Path> parent_of(const Path& path) {
    auto parts = components(path);
    if (parts.empty() || parts.back() == "/") return {};
    parts.pop_back();
    Path parent;
    for (const auto& part : parts) parent /= part;
    return parent;
}

std::string text_of(const Path& path) {
    return text::to_valid_utf8(path.native());
}

Path canonical(const Path& path) {
    // Refuse a path with a zero byte, because the system would ignore everything after that byte.
    if (path.native().contains('\0')) throw SystemFailure(std::errc::invalid_argument);
    std::error_code error;
    auto result = std::filesystem::canonical(path, error);
    if (error) throw SystemFailure(error.value());
    return result;
}

namespace {

// Resolves as much as exists and appends the rest. If "/r/x" is a link to the missing "y", it
// continues with "/r/y", finds no link there, resolves "/r" and appends "y". `most_links` ends
// this for links that form a circle.
Path follow(const Path& path, int most_links) {
    std::error_code error;
    if (auto existing = std::filesystem::canonical(path, error); !error) return existing;
    const auto folder = path.parent_path();
    const auto target = std::filesystem::read_symlink(path, error);
    // A relative target counts from the link's folder. If the target is absolute, `/` drops the
    // folder.
    if (!error && most_links > 0) return follow(folder / target, most_links - 1);
    // "/" and the empty path are their own parents, so the recursion ends there.
    return folder == path ? path : follow(folder, most_links) / path.filename();
}

}  // namespace

Path destination(const Path& path) {
    return follow(path, 40);  // The system also follows at most 40 links.
}

bool leads_inside(const Path& path, const Path& folder) {
    try {
        return is_inside(paths::canonical(path), paths::canonical(folder));
    } catch (const SystemFailure&) {
        return false;
    }
}

std::optional<Path> home_folder() {
    if (const auto* home = std::getenv("HOME"); home && *home) return home;
    std::vector<char> buffer(16384);
    passwd entry{}, *found = nullptr;
    getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found);
    // `pw_dir` points into `buffer`, so the returned path must be a copy.
    if (!found || !*found->pw_dir) return {};
    return found->pw_dir;
}

}  // namespace korvel::paths
