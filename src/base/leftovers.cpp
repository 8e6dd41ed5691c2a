#include "base/leftovers.h"

#include <signal.h>

#include "base/text.h"
#include "base/times.h"

namespace korvel::files {

namespace {

using namespace std::chrono_literals;

// Returns the process id from a name such as ".auth.json.korvel-tmp-4711-1700000000000000000-0".
std::optional<pid_t> writer_of(std::string_view name) {
    constexpr std::string_view mark = ".korvel-tmp-";
    const auto at = name.rfind(mark);
    if (!name.starts_with('.') || at == name.npos) return {};
    const auto numbers = name.substr(at + mark.size());
    return text::to_number<pid_t>(numbers.substr(0, numbers.find('-')));
}

bool is_abandoned(pid_t writer, const Path& path) {
    // If the writer has ended, another process may have its id. So files older than an hour also
    // count as abandoned: replacing a file never takes that long.
    const bool runs = kill(writer, 0) == 0 || errno != ESRCH;
    const auto file = info(path, Links::refuse);
    return file && (!runs || times::now_ms() * 1ms - file->modified_ns * 1ns > 1h);
}

bool is_replacement(std::string_view name) {
    return name.size() == 10 && name.starts_with(".tmp");
}

}  // namespace

void remove_leftovers(const Path& folder) {
    if (!is_folder(folder)) return;
    for (const auto& entry : entries(folder)) {
        const auto writer = writer_of(entry.filename().native());
        if (writer && *writer > 0 && is_abandoned(*writer, entry)) remove_file(entry);
    }
}

void finish_replacement(const Path& target,
                        const std::function<bool(const std::string&)>& is_whole) {
    if (!is_folder(target.parent_path())) return;
    for (const auto& entry : entries(target.parent_path())) {
        if (!is_replacement(entry.filename().native()) || !is_file(entry)) continue;
        const auto left = info(entry), present = info(target);
        const bool newer = !present || left->modified_ns > present->modified_ns;
        if (newer && is_whole(read(entry))) {
            files::rename(entry, target);
        } else {
            remove_file(entry);
        }
    }
}

}  // namespace korvel::files
