#pragma once

#include <cstdlib>
#include <ctime>
#include <map>
#include <optional>
#include <string>

#include "base/files.h"

namespace korvel {

// An empty home folder for one test. $HOME points to it, and variables that name folders outside of
// it are changed or unset. The destructor restores them and deletes the folder.
//
//     TestHome home;
//     home.write(".codex/config.toml", "model = \"gpt-5\"\n");
class TestHome {
 public:
    TestHome() {
        set("HOME", path().native());
        set("CODEX_HOME", (path() / ".codex").native());
        for (const auto* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME",
                                 "XDG_STATE_HOME", "KORVEL_ROUTE_STATE_PATH"}) {
            set(name, std::nullopt);
        }
    }
    TestHome(const TestHome&) = delete;
    ~TestHome() {
        for (const auto& [name, value] : before_) apply(name, value);
    }

    const files::Path& path() const { return folder_.path(); }
    files::Path operator/(const files::Path& below) const { return path() / below; }

    // Writes a file, and first makes the folders that it needs.
    void write(const files::Path& below, std::string_view content) const {
        files::make_folders((path() / below).parent_path());
        files::write_atomic(path() / below, content);
    }
    std::string read(const files::Path& below) const { return files::read(path() / below); }

    // Sets an environment variable for the time of the test, or unsets it without a value.
    void set(const std::string& name, const std::optional<std::string>& value) {
        const auto* present = std::getenv(name.c_str());
        before_.try_emplace(name, present ? std::optional<std::string>(present) : std::nullopt);
        apply(name, value);
    }

 private:
    static void apply(const std::string& name, const std::optional<std::string>& value) {
        if (value) {
            setenv(name.c_str(), value->c_str(), 1);
        } else {
            unsetenv(name.c_str());
        }
        // The C library reads "TZ" only in this call.
        tzset();
    }

    files::TemporaryFolder folder_{"korvel-test-"};
    std::map<std::string, std::optional<std::string>> before_;
};

}  // namespace korvel
