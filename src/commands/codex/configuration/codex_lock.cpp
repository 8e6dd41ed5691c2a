#include "commands/codex/configuration/codex_lock.h"

#include <signal.h>
#include <sys/stat.h>

#include <fstream>

#include "base/text.h"
#include "base/times.h"

namespace desktop_lib::commands::codex_lock {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds patience = 5s, pause = 120ms, abandoned_after = 60s;

// A program that edits Codex's configuration creates a folder as a lock. This file in the folder
// says that the program also holds a system lock, which ends with its process. So once we get the
// system lock, a folder with this file is only a leftover.
constexpr auto held_by_system = "locked";

constexpr auto busy = "另一个程序正在修改本机配置，请稍后重试。";

// Locks a private file. If other users could open the file, they could lock it too and keep us
// waiting.
files::Lock take_system_lock(const files::Path& codex_home) {
    auto lock = files::Lock::take(codex_home / ".korvel-lock", patience);
    if (!lock) throw Failure(busy);
    return std::move(*lock);
}

// Returns false if the folder already exists. Creates it as a private folder, because we couldn't
// delete files that other users put into it.
bool create(const files::Path& folder) {
    if (mkdir(folder.c_str(), 0700) == 0) return true;
    if (errno != EEXIST) throw SystemFailure(errno);
    return false;
}

// Returns whether the program that created the folder has ended. Call this while holding the system
// lock: then the file `held_by_system` in the folder proves it. Without that file, checks the
// process id that the program has written into the folder. If the id is missing after a power cut,
// or if another process has it by now, the folder's age decides.
bool is_abandoned(const files::Path& folder, std::chrono::nanoseconds age) {
    if (age > abandoned_after || files::is_file(folder / held_by_system)) return true;
    constexpr std::string_view start = "pid=";
    const auto text = files::read_if_exists(folder / "owner", 1000).value_or("");
    if (!text.starts_with(start)) return abs(age) > 1s;
    const auto number = std::string_view(text).substr(start.size(), text.find('\n') - start.size());
    const auto id = text::to_number<pid_t>(number);
    return id && *id > 0 && kill(*id, 0) != 0 && errno == ESRCH;
}

bool remove_abandoned(const files::Path& folder) {
    try {
        const auto info = files::info(folder, files::Links::refuse);
        if (!info || !is_abandoned(folder, times::now_ms() * 1ms - info->modified_ns * 1ns)) {
            return false;
        }
        files::remove_tree(folder);
        return true;
    } catch (const SystemFailure&) {
        return false;
    }
}

}  // namespace

ConfigLock::ConfigLock(const files::Path& codex_home, std::string_view who) try
    : folder_(codex_home / ".korvel.lock"), alone_(take_system_lock(codex_home)) {
    const auto deadline = times::steady_now() + patience;
    while (!create(folder_)) {
        if (remove_abandoned(folder_)) continue;
        if (times::steady_now() >= deadline) throw Failure(busy);
        std::this_thread::sleep_for(pause);
    }
    // Ignore errors while writing these files: the folder is a lock without them, too.
    std::ofstream(folder_ / held_by_system).close();
    std::ofstream(folder_ / "owner") << fmt::format("pid={}\nwho={}\n", getpid(), who);
} catch (const SystemFailure& failure) {
    throw Failure(fmt::format("无法创建配置锁: {}", failure.message()));
}

ConfigLock::~ConfigLock() {
    std::error_code ignored;  // If the folder stays, the next writer replaces it.
    std::filesystem::remove_all(folder_, ignored);
}

}  // namespace desktop_lib::commands::codex_lock
