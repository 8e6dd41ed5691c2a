#pragma once

#include "commands/codex/configuration/codex_merge.h"

// The alias: a provider that takes the name of Korvel's ("custom") in Codex's configuration while
// the service is off, and leads to the service that the user's own provider uses. Codex can open a
// thread only if its configuration has the thread's provider. So with the alias, it can open
// threads that still belong to Korvel's provider, even if Korvel has been deleted.
namespace desktop_lib::commands::codex_migrate {

using codex_merge::korvel_provider;

bool has_alias(const toml::Document& config);
// Adds the alias, unless there is a provider of that name. Returns whether `config` has changed.
bool add_alias(toml::Document& config);
// Change "config.toml", and throw as codex_config::edit does. An alias that the user has chosen as
// Codex's provider isn't removed: it is the user's then.
void add_alias();
void remove_alias();

}  // namespace desktop_lib::commands::codex_migrate
