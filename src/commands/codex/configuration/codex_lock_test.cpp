#include "commands/codex/configuration/codex_lock.h"

#include <doctest/doctest.h>

#include <future>

#include "base/times.h"
#include "support/test_home.h"

using namespace desktop_lib;
using commands::codex_lock::ConfigLock;
using namespace std::chrono_literals;

namespace {

struct CodexHome : TestHome {
    const files::Path path = *this / ".codex", lock = path / ".korvel.lock";

    CodexHome() { files::make_folders(path); }

    // Creates the lock's folder as if a program had taken the lock and been killed `age` ago.
    void leave_lock(std::chrono::seconds age, std::string_view owner) const {
        write(".codex/.korvel.lock/owner", owner);
        std::filesystem::last_write_time(lock, std::filesystem::file_time_type::clock::now() - age);
    }
};

// Checks that eight threads that want the lock at the same time get it one after the other.
void take_over(const CodexHome& home) {
    const times::StoppedClock nobody_gives_up(times::now_ms());
    std::atomic<int> holders = 0, served = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            const ConfigLock lock(home.path, "desktop");
            CHECK(++holders == 1);
            std::this_thread::sleep_for(2ms);
            --holders;
            ++served;
        });
    }
    threads.clear();
    CHECK(served == 8);
}

}  // namespace

TEST_CASE("the lock names its holder and vanishes with it") {
    const CodexHome home;
    {
        const ConfigLock lock(home.path, "desktop");
        CHECK(home.read(".codex/.korvel.lock/owner") ==
              fmt::format("pid={}\nwho=desktop\n", getpid()));
        CHECK(std::filesystem::status(home.lock).permissions() ==
              std::filesystem::perms::owner_all);
    }
    CHECK_FALSE(files::is_folder(home.lock));
}

TEST_CASE("whoever finds the lock taken waits five seconds") {
    const CodexHome home;
    home.leave_lock(-24h, "pid=1\nwho=somebody else\n");
    times::StoppedClock clock(times::now_ms());

    auto waiting =
        std::async(std::launch::async, [&] { const ConfigLock lock(home.path, "desktop"); });
    while (waiting.wait_for(1ms) != std::future_status::ready) clock.advance(100ms);
    CHECK_THROWS_WITH(waiting.get(), "另一个程序正在修改本机配置，请稍后重试。");
    CHECK(files::is_folder(home.lock));
}

TEST_CASE("one of many takes over what a dead program has left, the others wait for it") {
    struct Case {
        std::chrono::seconds age;
        std::string owner;
    };
    const Case cases[] = {
        {61s, "pid=1\nwho=somebody else\n"},
        // A power cut came before the lock's owner had written its process id. In the second case,
        // the computer's clock is also wrong.
        {2s, ""},
        {-24h, ""},
        // No process can have this id, so the lock's owner has ended. The folder's age can't show
        // that, because the clock is wrong.
        {-24h, "pid=2000000000\nwho=desktop\n"},
    };
    for (const auto& [age, owner] : cases) {
        const CodexHome home;
        home.leave_lock(age, owner);
        take_over(home);
    }
    // After the computer has restarted, another process may have the owner's process id. Then only
    // the file "locked" shows that the owner has ended.
    const CodexHome home;
    home.write(".codex/.korvel.lock/locked", "");
    home.leave_lock(-24h, "pid=1\nwho=desktop\n");
    take_over(home);
}

TEST_CASE("others who can look into Codex home can't keep anybody from the lock") {
    const CodexHome home;
    const auto held = files::Lock::take(home.path, 0ms);
    const ConfigLock lock(home.path, "desktop");
    for (const auto& file : files::entries(home.path)) {
        const auto rights = std::filesystem::status(file).permissions();
        if (files::is_file(file)) CHECK(rights == std::filesystem::perms(0600));
    }
}
