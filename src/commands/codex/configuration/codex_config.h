#pragma once

#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "base/toml/document.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/home.h"

// The only way to change Codex's "config.toml". The file belongs to the user and to Codex, so an
// edit keeps every line that it doesn't have to change.
//
//     codex_config::edit(
//         {.scope = codex_config::Projected{without_hub}, .who = "desktop-hub-tools"},
//         [](codex_config::Session& session) { add_hub(session.document.root()); });
namespace desktop_lib::commands::codex_config {

// The scope of an edit says what it may remove from the file, besides keys such as "model", which
// every edit may remove. Everything else must still be there afterwards. There are four kinds.
//
// Only sub-tables of this provider may be removed.
struct Provider {
    std::string id;
};
// Lists the providers and top-level keys that the edit may remove (see codex_merge.h).
using codex_merge::Removals;
// The edit may remove anything that `without_edited_part` leaves out of the file's text. That
// function may throw a Failure.
struct Projected {
    std::function<std::string(const std::string&)> without_edited_part;
};
// The edit may change everything, but the old text must have this SHA-256 digest.
struct ExpectHash {
    std::string sha256_hex;
};
using VerifyScope = std::variant<Provider, Removals, Projected, ExpectHash>;

struct Intent {
    VerifyScope scope;
    std::string who;  // The writer's name, which is written into the lock.
    bool create_home = false;
    // Conditions that end the edit without an error. Without `skip_if_missing`, a missing file
    // counts as an empty one.
    bool skip_if_missing = false, skip_if_unreadable = false, skip_if_busy = false;

    // Throws if the edit went beyond its scope.
    void verify(const std::string& old_text, const std::string& new_text) const;
};

// Codex's "config.toml" during an edit.
struct Session {
    toml::Document document;
    Intent intent;                   // `mutate` may still change the scope.
    std::optional<std::string> raw;  // If set, this is written instead of `document`.
    bool changed = true;

    // Replaces the whole text. Throws "config.toml 语法错误" if the new text isn't valid TOML.
    void replace_raw(std::string text);
    void mark_unchanged() { changed = false; }
};

// Returns Codex's "config.toml", or nothing if it doesn't exist. Throws if it can't be read or
// isn't valid TOML. Needs no lock, because every program replaces the file as a whole.
std::optional<toml::Document> read();
// Returns one of Codex's other configuration files, or an empty document if it is missing, can't be
// read or isn't valid TOML.
toml::Document read_or_empty(const codex::Path& file);

// Returns all settings that Codex uses: those of `config`, which is the user's "config.toml", and
// those that an administrator has made for all users of this computer. "managed_config.toml" wins
// over `config`, and `config` over the administrator's "config.toml".
toml::Document effective(const toml::Document& config = read().value_or(toml::Document()));

// Returns whether Codex has a provider with this id, either built in or in its `effective`
// settings.
bool has_provider(const toml::Document& settings, const std::string& id);
// Removes the provider's table. Also removes the table `model_providers` if it is empty then.
void remove_provider(toml::Item& root, std::string_view id);

enum class Outcome { written, unchanged, missing, unreadable, busy };

enum class Step { prepare, locked, read, parse, mutate, verify, backup, write };

// Thrown if an edit of "config.toml" fails. The file is unchanged then. The message is for the
// user.
class EditError : public Failure {
 public:
    EditError(Step step, const std::string& cause);

    // Returns the step and the cause for diagnostics: `Read("没有权限")`.
    std::string debug_text() const;

    const Step step;
    const std::string cause;
};

// Edits Codex's "config.toml". Locks and reads the file, lets `mutate` change it, checks that
// `mutate` has removed only what `intent` allows, makes a backup and replaces the file. If Codex
// has written the file meanwhile, starts again and calls `mutate` again. A Failure in `mutate` ends
// the edit. Blocks, and waits up to five seconds for the lock.
Outcome edit(const Intent& intent, const std::function<void(Session&)>& mutate);
Outcome edit_in(const codex::Path& codex_home, const Intent& intent,
                const std::function<void(Session&)>& mutate);

}  // namespace desktop_lib::commands::codex_config
