#include "commands/codex/configuration/codex_config.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/configuration/codex_lock.h"

namespace desktop_lib::commands::codex_config {

namespace {

// A larger "config.toml" is refused. Files that people write by hand are far smaller.
constexpr std::size_t most_bytes = 16 * 1024 * 1024;

constexpr int most_attempts = 10;

constexpr auto changed_meanwhile = "配置文件在编辑期间已被其它程序修改，请刷新后再保存";

std::string config_edit_message(Step step, const std::string& cause) {
    switch (step) {
        case Step::read:
            return fmt::format("读取 config.toml 失败: {}", cause);
        case Step::parse:
            return fmt::format("解析现有 config.toml 失败: {}", cause);
        case Step::verify:
            return fmt::format("配置校验未通过({})。已保留您原有的配置，未做任何改动。", cause);
        case Step::write:
            return fmt::format("写入 config.toml 失败: {}", cause);
        case Step::prepare:
        case Step::locked:
        case Step::mutate:
        case Step::backup:
            return cause;
    }
}

// Runs one step of an edit. Turns a Failure into an EditError that names the step.
template <class F>
auto run(Step step, F&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        throw EditError(step, failure.message());
    }
}

std::optional<std::string> read_config(const codex::Path& path) {
    auto text = files::read_if_exists(path, most_bytes);
    if (text && !text::is_valid_utf8(*text)) throw Failure("文件不是 UTF-8 编码的文本");
    return text;
}

// Copies the settings that `to` doesn't have, also within tables.
void add_missing(toml::Item& to, const toml::Item& from) {
    for (const auto& setting : from.items()) {
        auto& present = to[setting.key()];
        if (!present.exists()) {
            to.set(setting.key(), setting);
        } else if (present.is_table_or_inline() && setting.is_table_or_inline()) {
            add_missing(present, setting);
        }
    }
}

}  // namespace

std::optional<toml::Document> read() {
    const auto text = read_config(codex::codex_dir() / "config.toml");
    return text ? std::optional(toml::parse(*text)) : std::nullopt;
}

toml::Document read_or_empty(const codex::Path& file) {
    try {
        return toml::parse(read_config(file).value_or(""));
    } catch (const Failure&) {
        return {};
    }
}

toml::Document effective(const toml::Document& config) {
    const codex::Path folder = codex::shared_config_folder;
    auto settings = read_or_empty(folder / "managed_config.toml");
    add_missing(settings.root(), config.root());
    add_missing(settings.root(), read_or_empty(folder / "config.toml").root());
    return settings;
}

bool has_provider(const toml::Document& settings, const std::string& id) {
    constexpr std::string_view built_in[] = {"openai", "ollama", "lmstudio", "amazon-bedrock"};
    return std::ranges::find(built_in, id) != std::end(built_in) ||
           settings.root()["model_providers"][id].exists();
}

void remove_provider(toml::Item& root, std::string_view id) {
    auto& providers = root["model_providers"];
    if (!providers.is_table()) return;
    providers.remove(id);
    if (providers.size() == 0) root.remove("model_providers");
}

EditError::EditError(Step step, const std::string& cause)
    : Failure(config_edit_message(step, cause)), step(step), cause(cause) {}

std::string EditError::debug_text() const {
    constexpr std::array names = {"Prepare", "Locked", "Read",   "Parse",
                                  "Mutate",  "Verify", "Backup", "Write"};
    return fmt::format("{}({})", names[static_cast<std::size_t>(step)], json::quoted(cause));
}

void Intent::verify(const std::string& old_text, const std::string& new_text) const {
    using codex_merge::verify_preserved;

    if (const auto* provider = std::get_if<Provider>(&scope)) {
        verify_preserved(old_text, new_text, provider->id);
    } else if (const auto* removals = std::get_if<Removals>(&scope)) {
        verify_preserved(old_text, new_text, *removals);
    } else if (const auto* projected = std::get_if<Projected>(&scope)) {
        const auto& project = projected->without_edited_part;
        verify_preserved(project(old_text), project(new_text), "__korvel_no_provider__");
    } else if (crypto::sha256_hex(old_text) != std::get<ExpectHash>(scope).sha256_hex) {
        throw Failure(changed_meanwhile);
    }
}

void Session::replace_raw(std::string text) {
    try {
        toml::parse(text);
    } catch (const toml::ParseError&) {
        throw Failure("config.toml 语法错误");
    }
    raw = std::move(text);
    changed = true;
}

Outcome edit(const Intent& intent, const std::function<void(Session&)>& mutate) {
    return edit_in(run(Step::prepare, codex::codex_dir), intent, mutate);
}

namespace {

// Makes one attempt at the edit. Returns nothing if the file has changed meanwhile, which can
// happen because Codex writes it without taking our lock.
std::optional<Outcome> edit_locked(const codex::Path& codex_home, const Intent& intent,
                                   const std::function<void(Session&)>& mutate) {
    const auto path = codex_home / "config.toml";
    const auto target = run(Step::read, [&] { return codex::resolve_link(path); });
    const auto found = run(Step::read, [&] { return read_config(target); });
    if (!found && intent.skip_if_missing) return Outcome::missing;
    const auto old_text = found.value_or("");

    Session session{run(Step::parse, [&] { return toml::parse(old_text); }), intent};
    run(Step::mutate, [&] { mutate(session); });
    if (!session.changed) return Outcome::unchanged;

    const auto new_text = session.raw ? *session.raw : session.document.text();
    run(Step::verify, [&] { session.intent.verify(old_text, new_text); });
    run(Step::backup, [&] {
        codex::backup_file_in(codex_home / ".korvel-backups", path, codex_merge::user_part);
    });

    const bool written =
        run(Step::write, [&] { return files::write_atomic_over(target, found, new_text); });
    return written ? std::optional(Outcome::written) : std::nullopt;
}

}  // namespace

Outcome edit_in(const codex::Path& codex_home, const Intent& intent,
                const std::function<void(Session&)>& mutate) {
    try {
        if (intent.create_home) run(Step::prepare, [&] { files::make_folders(codex_home); });
        const codex_lock::ConfigLock lock =
            run(Step::locked, [&] { return codex_lock::ConfigLock(codex_home, intent.who); });
        for (int attempt = 0; attempt < most_attempts; ++attempt) {
            if (const auto outcome = edit_locked(codex_home, intent, mutate)) return *outcome;
        }
        throw EditError(Step::verify, changed_meanwhile);
    } catch (const EditError& error) {
        if (error.step == Step::locked && intent.skip_if_busy) return Outcome::busy;
        const bool unreadable = error.step == Step::read || error.step == Step::parse;
        if (unreadable && intent.skip_if_unreadable) return Outcome::unreadable;
        throw;
    }
}

}  // namespace desktop_lib::commands::codex_config
