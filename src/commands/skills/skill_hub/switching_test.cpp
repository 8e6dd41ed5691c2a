/*
 * Runs the switching functions on a real "config.toml" and real skill folders in a test home. Most
 * cases write a configuration, switch a skill, and then compare the file's whole text or ask
 * `skill_enabled`. Together they cover how entries are matched to skills, which text an edit must
 * preserve, which input is refused, and how a renamed skill stays off.
 */
#include "commands/skills/skill_hub/switching.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::skill_hub;

namespace {

struct Skills : TestHome {
    Skills() {
        // The files are empty, so these skills have no front matter and go by their folders'
        // names.
        for (const std::string id : {"alpha", "beta"}) write(skills / id / "SKILL.md", "");
        // The link lies outside the skills folder, so an entry that uses it matches "alpha" only
        // through its real path.
        std::filesystem::create_directory_symlink(path() / skills / "alpha", path() / "link");
    }

    // Replaces the "~" in paths with the test's home folder.
    std::string with_home(std::string text) const {
        // Replaces only the "~" and keeps the slash. The loop ends because the home folder's own
        // path doesn't contain "~/".
        for (std::size_t at; (at = text.find("~/")) != text.npos;) {
            text.replace(at, 1, path().native());
        }
        return text;
    }
    void write_config(const std::string& text) const {
        write(".codex/config.toml", with_home(text));
    }
    std::string config() const { return read(".codex/config.toml"); }

    // Relative to the home folder, hence `home / home.skills` in the tests. It is initialized
    // before the constructor's body runs, although it is declared after it.
    const files::Path skills = ".agents/skills";
};

}  // namespace

TEST_CASE("switching a skill off and on leaves the rest of Codex's configuration as it was") {
    const Skills home;
    // The entry for another folder called "alpha" must survive, as must the comments, the quotes
    // and the spacing.
    const std::string others = R"(model = 'gpt-5' # mine

[skills]  # hands off
bundled = { enabled = true }

[[skills.config]]
path = "/opt/skills/alpha/SKILL.md" # theirs
enabled = false
)";
    home.write_config(others);

    set_skill_hub_skill_enabled("alpha", false);
    // The second call must replace the entry of the first, not add another.
    set_skill_hub_skill_enabled("alpha", false);
    CHECK(home.config() == home.with_home(others + R"(
[[skills.config]]
path = "~/.agents/skills/alpha/SKILL.md"
enabled = false
)"));
    CHECK_FALSE(skill_enabled(read_codex_config(), home / home.skills / "alpha"));
    CHECK(skill_enabled(read_codex_config(), home / home.skills / "beta"));

    set_skill_hub_skill_enabled("alpha", true);
    // Switching on has to restore the text exactly, without a leftover blank line.
    CHECK(home.config() == others);
}

TEST_CASE("an entry names a skill by its file, its folder or a link, and the last one counts") {
    const Skills home;
    struct Case {
        std::string entries;
        bool enabled;
    };
    // Covers untidy slashes and dots, links to the folder and to the file, and an `enabled` of the
    // wrong type. In the last case the second entry has no `enabled` and overrules the first.
    const Case cases[] = {
        {"path = '~/.agents/skills/alpha/SKILL.md'\nenabled = false", false},
        {"path = '~/.agents//skills/./alpha/'\nenabled = false", false},
        {"path = '~/link/SKILL.md'\nenabled = false", false},
        {"path = '~/link'\nenabled = false", false},
        {"path = '~/link'\nenabled = 'false'", true},
        {"path = '~/link'\nenabled = false\n[[skills.config]]\npath = '~/.agents/skills/alpha'",
         true},
    };
    const auto folder = home / home.skills / "alpha";
    for (const auto& [entries, enabled] : cases) {
        CAPTURE(entries);
        home.write_config("[[skills.config]]\n" + entries);
        CHECK(skill_enabled(read_codex_config(), folder) == enabled);
        // Must remove the entries in whichever form they name the skill, including those that
        // already leave it on.
        set_skill_hub_skill_enabled("alpha", true);
        CHECK(home.config().find("path") == std::string::npos);
    }

    // A bare "alpha" isn't looked up in the skills folder, and the entry for "beta" concerns
    // another skill.
    home.write_config(
        "[[skills.config]]\npath = 'alpha'\nenabled = false\n[[skills.config]]\n"
        "path = '~/.agents/skills/beta'\nenabled = false");
    CHECK(skill_enabled(read_codex_config(), folder));
}

TEST_CASE("an entry names a skill as the skill calls itself, too") {
    const Skills home;
    // Gives "alpha" a name that differs from its folder's, while "beta" keeps its folder's name.
    home.write(home.skills / "alpha" / "SKILL.md", "---\nname: first-skill\ndescription: d\n---\n");
    struct Case {
        std::string entries;
        bool alpha, beta;
    };
    // Spaces around a name don't matter. The entry `name = 'alpha'` switches nothing off, because
    // that skill now calls itself "first-skill".
    const Case cases[] = {
        {"name = 'first-skill'\nenabled = false", false, true},
        {"name = ' beta '\nenabled = false", true, false},
        {"name = 'alpha'\nenabled = false", true, true},
        {"name = 'first-skill'\nenabled = false\n[[skills.config]]\nname = 'first-skill'", true,
         true},
    };
    for (const auto& [entries, alpha, beta] : cases) {
        CAPTURE(entries);
        home.write_config("[[skills.config]]\n" + entries);
        CHECK(skill_enabled(read_codex_config(), home / home.skills / "alpha") == alpha);
        CHECK(skill_enabled(read_codex_config(), home / home.skills / "beta") == beta);
        for (const auto* id : {"alpha", "beta"}) {
            set_skill_hub_skill_enabled(id, true);
            CHECK(skill_enabled(read_codex_config(), home / home.skills / id));
        }
    }
}

TEST_CASE("a skill that is a link can be switched on after Codex has named it by its true place") {
    const Skills home;
    home.write("repository/SKILL.md", "");
    // The link and its target have different names, so the entry can match only by the real path.
    std::filesystem::create_directory_symlink(home / "repository", home / home.skills / "linked");
    home.write_config("[[skills.config]]\npath = '~/repository/SKILL.md'\nenabled = false\n");
    // The entry's path is outside the skills folder. The edit may drop it only because the
    // stripped configuration leaves out entries that name this skill through a link.
    set_skill_hub_skill_enabled("linked", true);
    CHECK(skill_enabled(read_codex_config(), home / home.skills / "linked"));
}

TEST_CASE("a skill that can't be switched leaves the configuration untouched") {
    const Skills home;
    // Makes a folder called "SKILL.md", so that the path exists but isn't a file.
    files::make_folders(home / home.skills / "folder" / "SKILL.md");
    constexpr auto not_here = "该 Skill 已不在本机，请刷新后重试";
    constexpr auto bad_id = "Skill 标识无效，请刷新后重试";
    struct Case {
        std::string config, id, message;
    };
    // The first four cases fail on the configuration, the others on the id or the missing file
    // before the configuration is opened. The byte 0xff isn't valid UTF-8, which is reported as a
    // failed read, not as a wrong format.
    const Case cases[] = {
        {"skills = {}", "alpha", "本机配置中的 skills 不是表，暂时无法修改"},
        {"skills.config = [{ path = 'a', enabled = false }]", "alpha",
         "本机配置中的 skills.config 格式无效，暂时无法修改"},
        {"a = ", "alpha", "本机配置文件格式无效，暂时无法管理 Skill 启用状态"},
        {"a = '\xff'", "alpha", "无法读取 Skill 配置，请稍后重试"},
        {"", "gamma", not_here},
        {"", "folder", not_here},
        {"", "..", bad_id},
        {"", "alpha/../beta", bad_id},
        {"", "", bad_id},
    };
    for (const auto& [config, id, message] : cases) {
        CAPTURE(message);
        home.write_config(config);
        CHECK_THROWS_WITH(set_skill_hub_skill_enabled(id, false), message.c_str());
        // A refused switch must not even tidy the file, whatever it contains.
        CHECK(home.config() == config);
    }
}

TEST_CASE("a skill that was switched off stays off when its folder moves") {
    const Skills home;
    const auto file = [&](std::string_view id) { return home / home.skills / id / "SKILL.md"; };
    const auto move = [&] { preserve_renamed_skill_disabled(file("alpha"), file("beta")); };
    const std::string alpha_off =
        "[[skills.config]]\npath = '~/.agents/skills/alpha/SKILL.md'\nenabled = false\n";

    home.write_config(alpha_off);
    move();
    // The old entry stays and the new one follows it, so both names are off.
    CHECK(home.config() ==
          home.with_home(alpha_off + "\n[[skills.config]]\npath = "
                                     "\"~/.agents/skills/beta/SKILL.md\"\nenabled = false\n"));

    // Nothing may change if the old skill is on, or if the new one already has an entry of its
    // own.
    for (const std::string& config :
         {std::string("model = 'a'"),
          alpha_off + "[[skills.config]]\npath = '~/.agents/skills/beta'\nenabled = true"}) {
        home.write_config(config);
        // Removes the backups of the earlier edit, so that a backup found after `move` would show
        // that the editor had run.
        files::remove_tree(home / ".codex/.korvel-backups");
        move();
        CHECK(home.config() == home.with_home(config));
        CHECK_FALSE(files::info(home / ".codex/.korvel-backups"));
    }
}
