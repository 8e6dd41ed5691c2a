#include "commands/zelvo/remote/group_records.h"

#include "base/files.h"
#include "base/process.h"
#include "base/processes.h"
#include "base/text.h"

namespace desktop_lib::commands::remote {

namespace {

using Groups = std::vector<pid_t>;

// Reads the ids of process groups from the file, one from each line.
Groups read_pgids(const files::Path& file) {
    Groups groups;
    try {
        const auto content = files::read(file);
        for (const auto line : text::lines(content)) {
            const auto group = text::to_number<pid_t>(text::trim(line));
            if (group.value_or(0) > 0) groups.push_back(*group);
        }
    } catch (const Failure&) {
        // The file doesn't exist or can't be read, so no groups are known.
    }
    return groups;
}

void write_pgids(const files::Path& file, const Groups& groups) {
    try {
        files::write_atomic(file, fmt::format("{}", fmt::join(groups, "\n")));
    } catch (const Failure&) {
        // Ignore this failure: the file only helps to clean up after a crash.
    }
}

void change(const files::Path& file, const std::function<void(Groups&)>& change) {
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    auto groups = read_pgids(file);
    change(groups);
    write_pgids(file, groups);
}

// Returns whether the process is still a Codex app-server. After an app-server has ended, the
// system may give its process id to another program.
bool is_app_server(pid_t process) {
    const auto command = fmt::format("{}", fmt::join(processes::command_line_of(process), " "));
    return std::ranges::all_of(std::array{"codex", "app-server", "--listen"},
                               [&](const auto* word) { return command.contains(word); });
}

}  // namespace

files::Path group_records_of(const App& app) {
    return app.folders().data / "codex-appserver.pgids";
}

GroupRecord::GroupRecord(std::filesystem::path file, pid_t group)
    : file_(std::move(file)), group_(group) {
    change(file_, [&](Groups& groups) { groups.push_back(group_); });
}

GroupRecord::~GroupRecord() {
    change(file_, [&](Groups& groups) { std::erase(groups, group_); });
}

void end_orphans(const std::filesystem::path& file) {
    auto marked = processes::all();
    std::erase_if(marked, [&](pid_t process) {
        return processes::environment_of(process)[records_variable] != file.native();
    });
    change(file, [&](Groups& groups) {
        groups.insert(groups.end(), marked.begin(), marked.end());
        for (const auto group : std::exchange(groups, {})) {
            if (is_app_server(group)) process::kill_process_group(group);
        }
    });
}

}  // namespace desktop_lib::commands::remote
