/*
 * Checks that a thread's scratch folder depends on its key and on the day of its first use, with a
 * stopped clock that the test moves forward by hand.
 */
#include "commands/zelvo/zelvo_scratch.h"

#include <doctest/doctest.h>

#include "base/times.h"
#include "support/test_home.h"

using namespace desktop_lib;
using commands::zelvo_scratch::resolve_scratch_cwd;

TEST_CASE("a conversation keeps its folder on later days") {
    const TestHome home;
    times::StoppedClock clock;
    const auto root = home / "Documents/Codex";
    const auto folder = resolve_scratch_cwd(root, "t1");
    CHECK(files::is_folder(folder));
    CHECK(folder == std::filesystem::canonical(root) / "2026-03-07/zelvo-628b49d96dcd");

    clock.advance(std::chrono::days(2));
    CHECK(resolve_scratch_cwd(root, "t1") == folder);
    CHECK(resolve_scratch_cwd(root, "t2").parent_path().filename() == "2026-03-09");
    // Now the thread has folders for March 7 and 8. The later one must win, although the clock
    // already shows March 9.
    const auto later = folder.parent_path().parent_path() / "2026-03-08" / folder.filename();
    files::make_folders(later);
    CHECK(resolve_scratch_cwd(root, "t1") == later);

    home.write("blocked", "");
    CHECK_THROWS_WITH(resolve_scratch_cwd(home / "blocked", "t1"),
                      "创建临时会话目录失败：路径中有一部分不是文件夹");
}
