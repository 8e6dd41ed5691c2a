/*
 * Answers questions about running processes from what Linux shows in /proc. Small readers fetch a
 * file or a link and turn a failure into an empty text or path, from which the public functions
 * take their part. Nothing is kept between calls, so two calls may describe different moments.
 */
#include "base/processes.h"

#include <elf.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>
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
    // With an error code, a link that can't be read gives an empty path instead of an exception.
    return std::filesystem::read_symlink(link, unknown);
}

std::string read(pid_t process, std::string_view file) {
    try {
        return files::read(path_of(process, file));
    } catch (const Failure&) {
        return {};
    }
}

// Reads a list of texts from a file in /proc. Each text ends with a zero byte.
std::vector<std::string> list_in(pid_t process, std::string_view file) {
    const auto list = read(process, file);
    std::vector<std::string> texts;
    for (const auto text : std::views::split(list, '\0'))
        texts.emplace_back(std::string_view(text));
    // "ls\0-l\0" splits into "ls", "-l" and an empty text after the last zero byte, which is
    // dropped here. An empty file gives no texts at all.
    if (!texts.empty()) texts.pop_back();
    return texts;
}

// Returns the words of /proc/PID/stat from the third on. The second one is the process's name, in
// brackets, which may itself contain blanks and brackets.
std::vector<std::string> status_of(pid_t process) {
    const auto status = read(process, "stat");
    // Searching from the end skips brackets in the name: "7 (a) b) S 1" leaves "S 1". If the file
    // couldn't be read, rfind returns npos, npos + 1 is 0, and the rest is empty.
    const auto rest = text::trim(std::string_view(status).substr(status.rfind(')') + 1));
    std::vector<std::string> words;
    for (const auto word : text::split(rest, " ")) words.emplace_back(word);
    return words;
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

std::string name_of(pid_t process) {
    return std::string(text::trim(read(process, "comm")));
}

std::optional<pid_t> parent_of(pid_t process) {
    const auto words = status_of(process);
    return words.size() > 1 ? text::to_number<pid_t>(words[1]) : std::nullopt;
}

std::vector<std::string> command_line_of(pid_t process) {
    return list_in(process, "cmdline");
}

Variables environment_of(pid_t process) {
    Variables variables;
    for (const auto& entry : list_in(process, "environ")) {
        const auto equals = entry.find('=');
        // Only the first equals sign separates: "A=b=c" sets A to "b=c".
        if (equals != entry.npos) variables[entry.substr(0, equals)] = entry.substr(equals + 1);
    }
    return variables;
}

std::vector<files::Path> open_files_of(pid_t process) {
    auto files = files::entries_or_none(path_of(process, "fd"));
    // A descriptor that was closed since the folder was listed becomes an empty path.
    for (auto& file : files) file = target_of(file);
    return files;
}

bool listens_at(pid_t group, std::uint16_t port) {
    const auto socket = TcpSocket::listening_at(port);
    if (!socket) return false;
    const files::Path name = fmt::format("socket:[{}]", socket->inode);
    return std::ranges::any_of(all(), [&](pid_t process) {
        // Compare the group first, so that the open files of processes in other groups aren't
        // looked up.
        return getpgid(process) == group && std::ranges::count(open_files_of(process), name) > 0;
    });
}

// Returns the address of the random bytes that the system gives to each program that it executes.
// The address is random, too, so it differs each time.
std::optional<std::string> execution_id_of(pid_t process) {
    const auto bytes = read(process, "auxv");
    Elf64_auxv_t entry;
    for (std::size_t i = 0; i + sizeof entry <= bytes.size(); i += sizeof entry) {
        std::memcpy(&entry, &bytes[i], sizeof entry);
        if (entry.a_type == AT_RANDOM) return fmt::format("{:x}", entry.a_un.a_val);
    }
    return std::nullopt;
}

bool is_ending(pid_t process) {
    const auto words = status_of(process);
    // The words start at the third field of the file, so field 9 is word 6 and field 31 is word
    // 28.
    constexpr std::size_t flags = 6, pending_signals = 28;
    // A process that is gone has no status to read, and counts as ended.
    if (words.size() <= pending_signals) return true;
    // Signal n has bit n - 1: SIGKILL is 9, so `killed` is 1 << 8 = 256.
    constexpr std::uint64_t exiting = 4, killed = 1 << (SIGKILL - 1);
    const auto number = [&](std::size_t word) {
        return text::to_number<std::uint64_t>(words[word]).value_or(0);
    };
    return words[0] == "Z" || (number(flags) & exiting) != 0 ||
           (number(pending_signals) & killed) != 0;
}

}  // namespace korvel::processes
