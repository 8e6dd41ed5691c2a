#pragma once

#include "commands/codex/configuration/codex_merge.h"

// The alias is a provider that replaces Korvel's provider in Codex's configuration while Korvel's
// service is off. It has the same name, "custom", but the settings of the user's own provider.
// Codex can open a thread only if its configuration contains the thread's provider. So with the
// alias, it can open threads that still belong to Korvel's provider, even if Korvel has been
// deleted.
namespace desktop_lib::commands::codex_migrate {

using codex_merge::korvel_provider;

bool has_alias(const toml::Document& config);
// Adds the alias, which replaces Korvel's provider while Korvel's service is off. Doesn't change an
// existing provider of that name. Returns whether `config` has changed.
bool add_alias(toml::Document& config);
// These two functions change Codex's "config.toml", and throw as codex_config::edit does. If the
// user has chosen the alias as Codex's provider, `remove_alias` only removes Korvel's mark from it,
// because Codex needs the provider.
void add_alias();
void remove_alias();

}  // namespace desktop_lib::commands::codex_migrate
