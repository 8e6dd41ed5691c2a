#include "commands/codex/configuration/codex_config.h"

#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/crypto.h"
#include "support/failure_of.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex_config;

namespace {

const Intent plain{.scope = Provider{"custom"}, .who = "desktop"};

void set_model(Session& session) {
    session.document.root().set("model", "gpt-5");
}

std::size_t backups(const TestHome& home) {
    const auto folder = home / ".codex/.korvel-backups";
    return files::is_folder(folder) ? files::entries(folder).size() : 0;
}

// Returns the names of all files in Codex's home folder, except for "config.toml" and the file that
// ConfigLock locks.
std::vector<std::string> others_in(const TestHome& home) {
    std::vector<std::string> names;
    for (const auto& file : files::entries(home / ".codex")) names.push_back(file.filename());
    std::erase(names, "config.toml");
    std::erase(names, ".korvel-lock");
    return names;
}

}  // namespace

TEST_CASE("an edit changes its own line, keeps the old file and leaves no lock") {
    const TestHome home;
    home.write(".codex/config.toml", "# mine\r\nmodel = 'a' # why\r\n\r\n[ tui ]\r\nx=1");

    CHECK(edit(plain, set_model) == Outcome::written);
    CHECK(home.read(".codex/config.toml") ==
          "# mine\r\nmodel = \"gpt-5\" # why\r\n\r\n[ tui ]\r\nx=1");
    CHECK(backups(home) == 1);
    CHECK(others_in(home) == std::vector<std::string>{".korvel-backups"});

    CHECK(edit(plain, [](Session& session) { session.mark_unchanged(); }) == Outcome::unchanged);
    CHECK(backups(home) == 1);
}

TEST_CASE("a missing file is begun or left missing, as the edit wants it") {
    const TestHome home;
    CHECK(failure_of([] { edit(plain, set_model); }) == "无法创建配置锁: 文件或文件夹不存在");

    auto intent = plain;
    intent.create_home = intent.skip_if_missing = true;
    CHECK(edit(intent, set_model) == Outcome::missing);
    intent.skip_if_missing = false;
    CHECK(edit(intent, set_model) == Outcome::written);
    CHECK(home.read(".codex/config.toml") == "model = \"gpt-5\"\n");
}

TEST_CASE("a file that can't be edited safely stays as it is, and the user learns why") {
    struct Case {
        std::string content;
        std::function<void(Session&)> mutate;
        std::string message;
    };
    const Case cases[] = {
        {"a = \"sk-secret\n", set_model,
         "解析现有 config.toml 失败: 第 1 行第 5 个字符：字符串缺少右引号"},
        {"a = '\xff'", set_model, "读取 config.toml 失败: 文件不是 UTF-8 编码的文本"},
        {std::string(16 * 1024 * 1024, ' ') + "\n", set_model,
         "读取 config.toml 失败: File too large"},
        {"a = 1", [](Session& session) { session.document.root().remove("a"); },
         "配置校验未通过(有 1 个顶层配置项没能保留下来)。已保留您原有的配置，未做任何改动。"},
        {"a = 1", [](Session& session) { session.replace_raw("a = "); }, "config.toml 语法错误"},
    };
    for (const auto& [content, mutate, message] : cases) {
        const TestHome home;
        home.write(".codex/config.toml", content);
        CHECK(failure_of([&] { edit(plain, mutate); }) == message);
        CHECK(home.read(".codex/config.toml") == content);
        CHECK(others_in(home).empty());
    }
}

TEST_CASE("a link to the file stays, and one that leads nowhere is left alone") {
    const TestHome home;
    home.write("dotfiles/codex.toml", "a = 1\n");
    files::make_folders(home / ".codex");
    const auto link = home / ".codex/config.toml";

    std::filesystem::create_symlink("../dotfiles/codex.toml", link);
    edit(plain, set_model);
    CHECK(std::filesystem::is_symlink(link));
    CHECK(home.read("dotfiles/codex.toml") == "a = 1\nmodel = \"gpt-5\"\n");

    files::remove_file(home / "dotfiles/codex.toml");
    CHECK(failure_of([] { edit(plain, set_model); }) ==
          "读取 config.toml 失败: 文件或文件夹不存在");
    CHECK(std::filesystem::is_symlink(link));
}

TEST_CASE("a check of its own decides what an edit may touch") {
    const TestHome home;
    home.write(".codex/config.toml", "a = 1\nb = 2\n");
    const auto drop_a = [](Session& session) { session.document.root().remove("a"); };

    auto intent = plain;
    intent.scope = ExpectHash{crypto::sha256_hex("something else")};
    CHECK(failure_of([&] { edit(intent, drop_a); }).contains("配置文件在编辑期间已被其它程序修改"));

    intent.scope = Projected{[](const std::string& text) {
        auto document = toml::parse(text);
        document.root().remove("a");
        return document.text();
    }};
    CHECK(edit(intent, drop_a) == Outcome::written);
    CHECK(home.read(".codex/config.toml") == "b = 2\n");
}

TEST_CASE("what Codex writes during an edit stays") {
    const TestHome home;
    home.write(".codex/config.toml", "a = 1\n");
    int runs = 0;
    edit(plain, [&](Session& session) {
        if (++runs == 1) home.write(".codex/config.toml", "a = 1\nb = 2\n");
        set_model(session);
    });
    CHECK(home.read(".codex/config.toml") == "a = 1\nb = 2\nmodel = \"gpt-5\"\n");

    const auto always = [&](Session& session) {
        home.write(".codex/config.toml", fmt::format("a = {}\n", ++runs));
        set_model(session);
    };
    CHECK(failure_of([&] { edit(plain, always); }).contains("已被其它程序修改"));
    CHECK(!home.read(".codex/config.toml").contains("model"));
}

TEST_CASE("programs that edit at the same time lose nothing") {
    const TestHome home;
    home.write(".codex/config.toml", "");
    std::vector<pid_t> programs;
    for (int i = 0; i < 6; ++i) {
        programs.push_back(fork());
        if (programs.back() != 0) continue;
        [i]() noexcept {
            edit(plain, [i](Session& session) {
                session.document.root().set("key" + std::to_string(i), i);
            });
        }();
        _exit(0);
    }
    for (const auto program : programs) {
        int status = -1;
        waitpid(program, &status, 0);
        CHECK(status == 0);
    }
    CHECK(toml::parse(home.read(".codex/config.toml")).root().size() == 6);
}
