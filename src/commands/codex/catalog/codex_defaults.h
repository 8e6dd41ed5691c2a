#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/zelvo_models.h"
#include "commands/codex/configuration/codex_config.h"

// The model and the reasoning effort with which Codex starts.
namespace desktop_lib::commands::codex_defaults {

// A type of its own: who gives a wrong argument reads this name.
struct Defaults : zelvo_models::CodexModelSelection {};

// What the user wants, and what the page showed when the user chose it.
struct Request {
    Defaults selection;
    Defaults expected;
    std::optional<std::string> expected_provider;
    std::vector<zelvo_models::CodexModelOption> menu;
};

// Sets both in an edit of Codex's configuration. False when they were set already. Fails when the
// menu doesn't offer them, or when somebody else has changed them meanwhile.
bool update(codex_config::Session& session, const Request& request);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_defaults
