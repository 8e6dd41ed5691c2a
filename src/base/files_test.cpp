/*
 * Runs the file helpers against real files in a scratch home folder that each test case creates
 * for itself. Many cases check the content and then the list of folder entries, where a leftover
 * temporary file would show up as an extra one. FullDisk makes large writes fail, DiskWatch
 * reports disk calls so that their order can be checked or a rival change slipped in, and forked
 * children stand for other processes.
 */
#include "base/files.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <fstream>

#include "base/leftovers.h"
#include "base/paths.h"
#include "base/process.h"
#include "support/disk_watch.h"
#include "support/full_disk.h"
#include "support/patience.h"
#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;

namespace {

unsigned mode_of(const files::Path& path) {
    return static_cast<unsigned>(std::filesystem::status(path).permissions());
}

}  // namespace

TEST_CASE("an atomic write replaces the whole file and makes it private") {
    const TestHome home;
    home.write("config.toml", "old");
    // Starts with a mode that others can read, so that 0600 below can't simply be the mode of the
    // old file.
    chmod((home / "config.toml").c_str(), 0644);

    files::write_atomic(home / "config.toml", "new");

    CHECK(home.read("config.toml") == "new");
    CHECK(mode_of(home / "config.toml") == 0600);
    CHECK(files::entries(home.path()).size() == 1);

    // 255 bytes is the longest name that common Linux file systems allow, so a temporary name made
    // by extending the target's name would be too long.
    const std::string longest_name(255, 'x');
    files::write_atomic(home / longest_name, "new");
    CHECK(home.read(longest_name) == "new");
}

TEST_CASE("a failed atomic write leaves the old file and nothing else") {
    const TestHome home;
    home.write("config.toml", "old");
    home.write("folder/file", "");
    struct Case {
        files::Path path;
        std::string message;
    };
    const Case cases[] = {
        {home / "config.toml", "写入临时文件失败: File too large"},
        {home / "missing/config.toml", "写入临时文件失败: 文件或文件夹不存在"},
        {home / "folder", "替换文件失败: 这是一个文件夹，不是文件"},
        {"/", "目标路径缺少父目录"},
    };
    for (const auto& [path, message] : cases) {
        // Only the first two paths end in config.toml and get the limit of 10,000 bytes, which the
        // 20,000 bytes exceed. The other two have no limit, so that what fails is the replacing or
        // the missing parent, not the writing.
        const FullDisk full(path.filename() == "config.toml" ? 10'000 : RLIM_INFINITY);
        CHECK_THROWS_WITH(files::write_atomic(path, std::string(20'000, 'x')), message.c_str());
    }
    CHECK(home.read("config.toml") == "old");
    CHECK(files::entries(home.path()).size() == 2);
}

TEST_CASE(
    "after a power cut a file is the old one or the new one, and new once the call returned") {
    const TestHome home;
    const auto target = home / "target";
    home.write("source", "new");
    struct Case {
        std::string name;
        std::optional<std::string> old;
        std::function<void()> replace;
    };
    const Case cases[] = {
        {"write_atomic", "old", [&] { files::write_atomic(target, "new"); }},
        {"write_atomic_over", "old", [&] { files::write_atomic_over(target, "old", "new"); }},
        {"the first one", {}, [&] { files::write_atomic_over(target, std::nullopt, "new"); }},
        {"copy", {}, [&] { files::copy(home / "source", target); }},
        {"piece by piece", "old",
         [&] {
             files::Replacement file(target);
             file.write("new");
             file.commit();
         }},
    };
    for (const auto& [name, old, replace] : cases) {
        CAPTURE(name);
        // Each round needs a fresh start: `copy` throws if the target exists, and
        // `write_atomic_over` with nullopt would return false.
        files::remove_file(target);
        if (old) home.write("target", *old);
        std::string order;
        {
            const DiskWatch watch([&](std::string_view call, const std::string& path) {
                const auto* what = path == target        ? "target"
                                   : path == home.path() ? "folder"
                                                         : "new";
                order += fmt::format("{} {}, ", call, what);
                return 0;
            });
            replace();
        }
        // The content must be flushed before the rename, or a power cut could leave the target's
        // name on incomplete data. The folder is flushed after it because the rename itself is a
        // change to the folder. Other calls may follow, so only the start is compared.
        CHECK(order.starts_with("create new, write new, flush new, rename target, flush folder, "));
        CHECK(home.read("target") == "new");
    }
}

TEST_CASE("a killed writer leaves the old file, and its temporary file is removed later") {
    const TestHome home;
    home.write("state.json", "old");
    const auto writer = fork();
    if (writer == 0) {
        // The child kills itself in `may_replace`, when the new file is written but hasn't
        // replaced the old one. No destructor runs, so the temporary file stays behind.
        files::write_atomic_if(home / "state.json", "a key", [] { return raise(SIGKILL) == 0; });
    }
    waitpid(writer, nullptr, 0);
    CHECK(home.read("state.json") == "old");
    CHECK(files::entries(home.path()).size() == 2);
    files::remove_leftovers(home.path());
    CHECK(files::entries(home.path()) == std::vector{home / "state.json"});

    // Temporary files of a running program stay, because the program may still need them.
    files::write_atomic_if(home / "state.json", "new", [&] {
        // If this deleted the new file, there would be nothing left to rename, and the check for
        // the new content below would fail.
        files::remove_leftovers(home.path());
        return true;
    });
    CHECK(home.read("state.json") == "new");
}

TEST_CASE("a file that another program has changed meanwhile is not replaced") {
    const TestHome home;
    const auto file = home / "config.toml";
    CHECK(files::write_atomic_over(file, std::nullopt, "first"));
    CHECK_FALSE(files::write_atomic_over(file, std::nullopt, "other"));
    CHECK_FALSE(files::write_atomic_over(file, "old", "other"));
    CHECK(home.read("config.toml") == "first");
    CHECK(files::write_atomic_over(file, "first", "second"));
    CHECK(home.read("config.toml") == "second");
    CHECK_FALSE(files::write_atomic_over(home / "gone", "second", "other"));

    bool last_moment = true;
    const DiskWatch watch([&](std::string_view call, const std::string&) {
        // Plays another program that writes at the last moment, when the rename is reported.
        // `std::exchange` lets this happen only at the first rename, so that further ones don't
        // write again.
        if (call == "rename" && std::exchange(last_moment, false)) std::ofstream(file) << "theirs";
        return 0;
    });
    CHECK_FALSE(files::write_atomic_over(file, "second", "other"));
    CHECK(home.read("config.toml") == "theirs");
    CHECK(files::entries(home.path()) == std::vector{file});
}

TEST_CASE("reading takes regular files within the limit, whatever size they claim") {
    const TestHome home;
    home.write("file", "12345");
    std::filesystem::create_symlink("file", home / "link");
    // Opening a pipe that has no writer normally blocks, so the check below also shows that `read`
    // fails instead of hanging.
    mkfifo((home / "pipe").c_str(), 0600);

    CHECK(files::read(home / "file", 5) == "12345");
    CHECK_THROWS_WITH(files::read(home / "file", 4), "File too large");
    CHECK(files::read(home / "link") == "12345");
    CHECK_THROWS_AS(files::read(home / "link", 5, files::Links::refuse), SystemFailure);
    CHECK_THROWS_AS(files::read(home / "pipe"), SystemFailure);
    CHECK_THROWS_WITH(files::read(home.path()), "这是一个文件夹，不是文件");
    CHECK_FALSE(files::read_if_exists(home / "missing").has_value());

    // Files in /proc report a size of 0, but have to be read completely.
    CHECK(files::read("/proc/self/status").contains("Name:"));
    // With a reported size of 0, the limit can only take effect on the bytes that are really read.
    CHECK_THROWS_WITH(files::read("/proc/self/status", 10), "File too large");
}

TEST_CASE("deleting a tree keeps the targets of its links") {
    const TestHome home;
    home.write("kept/file", "");
    home.write("tree/below/file", "");
    std::filesystem::create_directory_symlink(home / "kept", home / "tree/below/link");
    std::filesystem::create_directory_symlink(home / "kept", home / "link");

    files::remove_tree(home / "tree");
    files::remove_tree(home / "link");
    files::remove_tree(home / "missing");

    CHECK(files::entries(home.path()) == std::vector{home / "kept"});
    CHECK(files::is_file(home / "kept/file"));
}

TEST_CASE("other users can't change new folders and files, whatever the umask is") {
    const TestHome home;
    // An umask of 0 takes no bits away, so it can't hide a mode that is too loose. It belongs to
    // the whole process and has to be restored.
    const auto usual = umask(0);
    // This folder already exists with looser access, which `make_private_folder` has to tighten.
    mkdir((home / "open").c_str(), 0755);
    files::make_private_folder(home / "open");
    files::make_private_folder(home / "a/b");
    files::append(home / "a/b/log", "1\n");
    files::append(home / "a/b/log", "2\n");
    files::create_public(home / "a/shown");
    umask(usual);

    CHECK(mode_of(home / "open") == 0700);
    CHECK(mode_of(home / "a") == 0755);
    CHECK(mode_of(home / "a/b") == 0700);
    CHECK(mode_of(home / "a/b/log") == 0600);
    CHECK(mode_of(home / "a/shown") == 0644);
    CHECK(home.read("a/b/log") == "1\n2\n");
}

TEST_CASE("a lock is exclusive until it is released, even if a child process lives on") {
    const TestHome home;
    for (const auto& path : {home / "file.lock", home.path()}) {
        auto held = files::Lock::take(path, 0ms);
        REQUIRE(held);
        CHECK_FALSE(files::Lock::take(path, 30ms));

        const auto child = fork();
        // If the child kept the lock's descriptor past `execlp`, the lock would stay taken while
        // `sleep` runs, even after `held` is released.
        if (child == 0) execlp("sleep", "sleep", "60", nullptr);
        // Declared after `held`, so the thread is joined before `held` is destroyed at the end of
        // the round.
        std::jthread release([&] {
            std::this_thread::sleep_for(30ms);
            held.reset();
        });
        CHECK(files::Lock::take(path, patience));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
}

TEST_CASE("a zero byte can't hide which file a path names") {
    const TestHome home;
    home.write("secret", "x");
    // The explicit length of 5 keeps the zero byte. A system call would stop there and see the
    // path of `secret`, although the whole name ends in .png.
    const files::Path hidden = (home / "secret").native() + std::string("\0.png", 5);

    CHECK(!files::is_file(hidden));
    CHECK(!paths::leads_inside(hidden, home.path()));
    CHECK_THROWS_AS(files::read(hidden), SystemFailure);
    CHECK_THROWS_AS(files::remove_file(hidden), SystemFailure);
    CHECK_THROWS_AS(process::run({"cat", {hidden}}, patience), SystemFailure);
}
