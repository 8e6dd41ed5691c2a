#pragma once

#include "commands/codex/configuration/codex_merge.h"

// The alias is a provider that takes the place and the name ("custom") of Korvel's provider in
// Codex's configuration while the service is off. It leads to the service that the user's own
// provider uses. Codex can open a thread only if its configuration has the thread's provider. So
// with the alias, it can open threads that still belong to Korvel's provider, even if Korvel has
// been deleted.
namespace desktop_lib::commands::codex_migrate {

using codex_merge::korvel_provider;

bool has_alias(const toml::Document& config);
// Adds the alias, unless there is a provider of that name. Returns whether `config` has changed.
bool add_alias(toml::Document& config);
// These two functions change "config.toml", and throw as codex_config::edit does. If the user has
// chosen the alias as Codex's provider, `remove_alias` keeps it, because then it is the user's own
// provider.
void add_alias();
void remove_alias();

}  // namespace desktop_lib::commands::codex_migrate
