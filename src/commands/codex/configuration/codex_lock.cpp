#include "commands/codex/configuration/codex_lock.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>

#include "base/text.h"
#include "base/times.h"

namespace desktop_lib::commands::codex_lock {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds patience = 5s, pause = 120ms, abandoned_after = 60s;
// When the owner's process is gone.
constexpr std::chrono::milliseconds abandoned_by_dead_after = 2s;
constexpr auto busy = "另一个程序正在修改本机配置，请稍后重试。";

files::Path folder_in(const files::Path& codex_home) {
    return codex_home / ".korvel.lock";
}

// Keeps others from taking over or releasing the lock. An empty path is the working folder.
std::optional<files::Lock> take_home(const files::Path& codex_home,
                                     std::chrono::milliseconds limit) {
    return files::Lock::take(codex_home / ".", limit);
}

// False when somebody else holds the lock.
bool create(const files::Path& folder) {
    std::error_code error;
    if (std::filesystem::create_directory(folder, error)) return true;
    if (error && error != std::errc::file_exists) {
        throw Failure(fmt::format("无法创建配置锁: {}", SystemFailure(error.value()).message()));
    }
    return false;
}

bool owner_is_gone(const files::Path& folder) {
    constexpr std::string_view start = "pid=";
    const auto text = files::read_if_exists(folder / "owner", 1000).value_or("");
    if (!text.starts_with(start)) return false;
    const auto number = std::string_view(text).substr(start.size(), text.find('\n') - start.size());
    const auto id = text::to_number<pid_t>(number);
    return id && *id > 0 && kill(*id, 0) != 0 && errno == ESRCH;
}

bool is_abandoned(const files::Path& folder) {
    const auto info = files::info(folder, files::Links::refuse);
    if (!info) return false;
    const auto age = times::now_ms() * 1ms - info->modified_ns * 1ns;
    return age > abandoned_after || (age > abandoned_by_dead_after && owner_is_gone(folder));
}

// Two programs may find the same old lock. The one that comes second must not remove what the first
// has made since, so both look again while nobody else can act.
bool remove_abandoned(const files::Path& codex_home) {
    const auto folder = folder_in(codex_home);
    try {
        if (!is_abandoned(folder)) return false;
        const auto alone = take_home(codex_home, 0ms);
        if (!alone || !is_abandoned(folder)) return false;
        files::remove_tree(folder);
        return true;
    } catch (const SystemFailure&) {
        return false;
    }
}

}  // namespace

ConfigLock ConfigLock::acquire(const files::Path& codex_home, std::string_view who) {
    const auto deadline = times::steady_now() + patience;
    for (;;) {
        if (create(folder_in(codex_home))) return ConfigLock(codex_home, who);
        if (remove_abandoned(codex_home)) continue;
        if (times::steady_now() >= deadline) throw Failure(busy);
        std::this_thread::sleep_for(pause);
    }
}

ConfigLock::ConfigLock(files::Path codex_home, std::string_view who)
    : codex_home_(std::move(codex_home)),
      folder_(folder_in(codex_home_)),
      owner_file_(open((folder_ / "owner").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600)) {
    // The folder is the lock. The file only informs, so it may fail.
    const auto text = fmt::format("pid={}\nwho={}\n", getpid(), who);
    std::ignore = write(owner_file_.number(), text.data(), text.size());
}

ConfigLock::~ConfigLock() {
    try {
        const auto alone = take_home(codex_home_, patience);
        if (is_ours()) files::remove_tree(folder_);
    } catch (const SystemFailure&) {
        // The next writer removes it when it is old enough.
    }
}

files::Lock ConfigLock::confirm() const {
    auto alone = take_home(codex_home_, patience);
    if (!alone || !is_ours()) throw Failure(busy);
    return std::move(*alone);
}

bool ConfigLock::is_ours() const {
    if (!owner_file_) return true;
    struct stat status{};
    return fstat(owner_file_.number(), &status) == 0 && status.st_nlink > 0;
}

}  // namespace desktop_lib::commands::codex_lock
