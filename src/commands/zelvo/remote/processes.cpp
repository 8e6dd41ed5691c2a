#include "commands/zelvo/remote/processes.h"

#include <signal.h>
#include <unistd.h>

#include <ranges>

#include "base/files.h"
#include "base/tcp_sockets.h"
#include "base/text.h"

namespace desktop_lib::commands::remote {

namespace {

using Words = std::vector<std::string>;

std::string read_or_nothing(const files::Path& path) {
    try {
        return files::read(path);
    } catch (const Failure&) {
        return {};
    }
}

Words words_of(std::string_view line) {
    Words words;
    for (const auto word : std::views::split(text::with_single_blanks(line), ' ')) {
        words.emplace_back(std::string_view(word));
    }
    return words;
}

std::vector<pid_t> all_processes() {
    std::vector<pid_t> processes;
    for (const auto& entry : files::entries_or_none("/proc")) {
        if (const auto id = std::atoi(entry.filename().c_str()); id > 0) processes.push_back(id);
    }
    return processes;
}

bool has_open(pid_t process, const std::string& socket) {
    const auto descriptors = files::entries_or_none(fmt::format("/proc/{}/fd", process));
    return std::ranges::any_of(descriptors, [&](const auto& descriptor) {
        std::error_code gone;
        return std::filesystem::read_symlink(descriptor, gone) == socket;
    });
}

}  // namespace

bool listens_at(pid_t group, std::uint16_t port) {
    const auto socket = TcpSocket::listening_at(port);
    if (!socket) return false;
    const auto name = fmt::format("socket:[{}]", socket->inode);
    return std::ranges::any_of(all_processes(), [&](pid_t process) {
        return getpgid(process) == group && has_open(process, name);
    });
}

bool is_ending(pid_t process) {
    const auto status = read_or_nothing(fmt::format("/proc/{}/stat", process));
    // The second word is the program's name, in brackets and with whatever it holds.
    const auto words = words_of(std::string_view(status).substr(status.rfind(')') + 1));
    constexpr std::size_t flags = 6, pending_signals = 28;
    if (words.size() <= pending_signals) return true;
    constexpr std::uint64_t exiting = 4, killed = 1 << (SIGKILL - 1);
    return words[0] == "Z" || (std::stoull(words[flags]) & exiting) != 0 ||
           (std::stoull(words[pending_signals]) & killed) != 0;
}

std::vector<pid_t> processes_with(std::string_view variable) {
    const auto wanted = fmt::format("\n{}\n", variable);
    auto processes = all_processes();
    std::erase_if(processes, [&](pid_t process) {
        auto environment = "\n" + read_or_nothing(fmt::format("/proc/{}/environ", process));
        std::ranges::replace(environment, '\0', '\n');
        return !environment.contains(wanted);
    });
    return processes;
}

std::string command_line_of(pid_t process) {
    return read_or_nothing(fmt::format("/proc/{}/cmdline", process));
}

}  // namespace desktop_lib::commands::remote
