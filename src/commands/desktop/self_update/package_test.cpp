#include "commands/desktop/self_update/package.h"

#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/process.h"
#include "support/disk_watch.h"
#include "support/test_home.h"

using namespace desktop_lib;
using commands::self_update::install_program;

namespace {

// Returns a program that only ends successfully, followed by content that depends on the version.
std::string program(std::string_view version) {
    auto bytes = files::read("/bin/true");
    for (int i = 0; i < 300'000; ++i) bytes += version;
    return bytes;
}

// Returns the new program with another text in the place of this one.
std::string changed(std::string_view part, std::string_view into) {
    auto bytes = program("new");
    return bytes.replace(bytes.find(part), part.size(), into);
}

struct InstalledProgram : TestHome {
    InstalledProgram() { write("bin/korvel", program("old")); }

    std::string pack(const std::string& name, const std::string& content) const {
        write(name, content);
        const process::Command tar{"tar", {"-czf", "package", name}, {}, path()};
        REQUIRE(process::run(tar, std::chrono::seconds(30)).exit.succeeded());
        return read("package");
    }
    void install(std::string_view package) const { install_program(package, *this / "bin/korvel"); }
    std::string on_disk() const {
        const auto bytes = read("bin/korvel");
        return bytes == program("old") ? "old" : bytes == program("new") ? "new" : "broken";
    }
};

}  // namespace

TEST_CASE("the new program takes the old one's place, and nothing else does") {
    const InstalledProgram home;
    const auto package = home.pack("korvel", program("new"));
    struct Case {
        std::string package, failure;
    };
    const Case cases[] = {
        {package.substr(0, package.size() / 2), "更新包不完整"},
        {"no archive", "更新包不完整"},
        {home.pack("other", program("new")), "更新包里没有 Korvel 程序"},
        {home.pack("korvel", program("new").replace(18, 1, "\xff")), "更新包不适用于这台电脑"},
        // These programs need a library, or a version of it, that this computer doesn't have.
        {home.pack("korvel", changed("libc.so.6", "libc.so.0")), "更新包不适用于这台电脑"},
        {home.pack("korvel", changed("GLIBC_2", "GLIBC_0")), "更新包不适用于这台电脑"},
    };
    for (const auto& [package, failure] : cases) {
        CHECK_THROWS_WITH_AS(home.install(package), failure.c_str(), Failure);
        CHECK(home.on_disk() == "old");
        CHECK(files::entries(home / "bin").size() == 1);
    }
    home.install(package);
    CHECK(home.on_disk() == "new");
    CHECK(access((home / "bin/korvel").c_str(), X_OK) == 0);
}

TEST_CASE("an installation that fails or is ended at any step leaves a whole program") {
    for (const bool ended : {false, true}) {
        for (int step = 1, reached = 1; reached; ++step) {
            CAPTURE(ended);
            CAPTURE(step);
            const InstalledProgram home;
            const auto package = home.pack("korvel", program("new"));
            const auto child = fork();
            if (child == 0) {
                int count = 0;
                const DiskWatch watch([&](std::string_view, const std::string& path) {
                    if (path == home / "bin") return 0;  // The new program is already in place.
                    if (++count == step && ended) _exit(1);
                    return count == step ? ENOSPC : 0;
                });
                try {
                    home.install(package);
                } catch (const Failure&) {
                }
                _exit(count >= step);
            }
            int status = 0;
            waitpid(child, &status, 0);
            reached = status;
            CHECK(home.on_disk() == (reached ? "old" : "new"));
            home.install(package);
            CHECK(home.on_disk() == "new");
            CHECK(files::entries(home / "bin").size() == 1);
        }
    }
}
