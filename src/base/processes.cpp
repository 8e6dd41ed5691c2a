#include "base/processes.h"

#include <signal.h>
#include <unistd.h>

#include <ranges>

#include "base/files.h"
#include "base/tcp_sockets.h"
#include "base/text.h"

namespace korvel::processes {

namespace {

files::Path path_of(pid_t process, std::string_view file) {
    return fmt::format("/proc/{}/{}", process, file);
}

files::Path target_of(const files::Path& link) {
    std::error_code unknown;
    return std::filesystem::read_symlink(link, unknown);
}

// A list ends each of its texts with a zero byte.
std::vector<std::string> list_in(pid_t process, std::string_view file) {
    const auto list = read(process, file);
    std::vector<std::string> texts;
    for (const auto text : std::views::split(list, '\0'))
        texts.emplace_back(std::string_view(text));
    if (!texts.empty()) texts.pop_back();
    return texts;
}

}  // namespace

std::vector<pid_t> all() {
    std::vector<pid_t> processes;
    for (const auto& entry : files::entries_or_none("/proc")) {
        const auto id = text::to_number<pid_t>(entry.filename().native());
        if (id) processes.push_back(*id);
    }
    return processes;
}

files::Path program_of(pid_t process) {
    return target_of(path_of(process, "exe"));
}

std::vector<std::string> command_line_of(pid_t process) {
    return list_in(process, "cmdline");
}

Variables environment_of(pid_t process) {
    Variables variables;
    for (const auto& entry : list_in(process, "environ")) {
        const auto equals = entry.find('=');
        if (equals != entry.npos) variables[entry.substr(0, equals)] = entry.substr(equals + 1);
    }
    return variables;
}

std::vector<files::Path> open_files_of(pid_t process) {
    auto files = files::entries_or_none(path_of(process, "fd"));
    for (auto& file : files) file = target_of(file);
    return files;
}

std::string read(pid_t process, std::string_view file) {
    try {
        return files::read(path_of(process, file));
    } catch (const Failure&) {
        return {};
    }
}

bool listens_at(pid_t group, std::uint16_t port) {
    const auto socket = TcpSocket::listening_at(port);
    if (!socket) return false;
    const files::Path name = fmt::format("socket:[{}]", socket->inode);
    return std::ranges::any_of(all(), [&](pid_t process) {
        return getpgid(process) == group && std::ranges::count(open_files_of(process), name) > 0;
    });
}

bool is_ending(pid_t process) {
    const auto status = read(process, "stat");
    // The second word is the program's name, in brackets and with whatever it holds.
    const auto words =
        text::split(text::trim(std::string_view(status).substr(status.rfind(')') + 1)), " ");
    constexpr std::size_t flags = 6, pending_signals = 28;
    if (words.size() <= pending_signals) return true;
    constexpr std::uint64_t exiting = 4, killed = 1 << (SIGKILL - 1);
    const auto number = [&](std::size_t word) {
        return text::to_number<std::uint64_t>(words[word]).value_or(0);
    };
    return words[0] == "Z" || (number(flags) & exiting) != 0 ||
           (number(pending_signals) & killed) != 0;
}

}  // namespace korvel::processes
