#pragma once

#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "base/toml/document.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/home.h"

// The one way to change Codex's "config.toml". The file belongs to the user and to Codex: an edit
// keeps every line that is not its own.
//
//     codex_config::edit({.scope = codex_config::Projected{without_hub}, .who =
//     "desktop-hub-tools"},
//                        [](codex_config::Session& session) {
//                            add_hub(session.document.root());
//                        });
namespace desktop_lib::commands::codex_config {

// What must be the same after an edit.
//
// Everything but the sub-tables of one provider.
struct Provider {
    std::string id;
};
// Everything but the named tables and keys.
using codex_merge::Removals;
// All that this function leaves of a text. It may throw a Failure.
struct Projected {
    std::function<std::string(const std::string&)> without_edited_part;
};
// The text before the edit: its SHA-256. The new text may be any.
struct ExpectHash {
    std::string sha256_hex;
};
using VerifyScope = std::variant<Provider, Removals, Projected, ExpectHash>;

struct Intent {
    VerifyScope scope;
    std::string who;  // names the writer for others who wait
    bool create_home = false;
    // What ends the edit quietly instead of failing it. Without `skip_if_missing` a missing file
    // counts as an empty one.
    bool skip_if_missing = false, skip_if_unreadable = false, skip_if_busy = false;

    // Fails when the edit has changed what it had no business with.
    void verify(const std::string& old_text, const std::string& new_text) const;
};

// What an edit works on.
struct Session {
    toml::Document document;
    Intent intent;                   // the edit may still narrow its scope down
    std::optional<std::string> raw;  // written in place of the document
    bool changed = true;

    // Takes a whole new text. Fails with "config.toml 语法错误" when it is no TOML.
    void replace_raw(std::string text);
    void mark_unchanged() { changed = false; }
};

// The file in Codex home, as it stands. Needs no lock, since editors replace it as a whole. Nothing
// when there is none. Fails when it can't be read or is no TOML.
std::optional<toml::Document> read();

// Whether Codex knows a provider of that name, by itself or from its configuration.
bool has_provider(const toml::Document& config, const std::string& id);
// And the table of all of them with the last one.
void remove_provider(toml::Item& root, std::string_view id);

enum class Outcome { written, unchanged, missing, unreadable, busy };

enum class Step { prepare, locked, read, parse, mutate, verify, backup, write };

// An edit that failed; the file is as it was. Its message is for the user.
class EditError : public Failure {
 public:
    EditError(Step step, const std::string& cause);

    // For diagnostics: `Read("没有权限")`.
    std::string debug_text() const;

    const Step step;
    const std::string cause;
};

// Reads the file, lets `mutate` change it, checks that nothing else got lost, keeps a copy of the
// old file and replaces it, while no other editor can. When Codex itself was faster, all of this
// begins anew, `mutate` included. A Failure of `mutate` ends the edit. Blocks, up to five seconds
// for other editors alone.
Outcome edit(const Intent& intent, const std::function<void(Session&)>& mutate);
Outcome edit_in(const codex::Path& codex_home, const Intent& intent,
                const std::function<void(Session&)>& mutate);

}  // namespace desktop_lib::commands::codex_config
