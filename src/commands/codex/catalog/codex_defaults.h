#pragma once

#include "bridge/commands.h"
#include "commands/codex/catalog/zelvo_models.h"
#include "commands/codex/configuration/codex_config.h"

// The model and the reasoning effort with which Codex starts.
namespace desktop_lib::commands::codex_defaults {

// A separate type, so that the error message for a wrong argument says "expected struct Defaults".
struct Defaults : zelvo_models::CodexModelSelection {};

// The user's choice, and what the page showed when the user made it.
struct Request {
    Defaults selection;
    Defaults expected;
    std::optional<std::string> expected_provider;
    std::vector<zelvo_models::CodexModelOption> menu;
};

// Sets the model and the effort in an edit of Codex's configuration. Returns false if they were set
// already. Throws a Failure if the menu doesn't offer them, or if the configuration has changed
// since the page showed it.
bool update(codex_config::Session& session, const Request& request);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_defaults
