#pragma once

#include "commands/codex/configuration/codex_merge.h"

// Codex opens only conversations whose provider its configuration has. So while conversations still
// belong to Korvel's provider and the service is off, Codex's configuration keeps one of that name,
// which leads where the user's own does. Codex then opens them whatever Korvel does, also when it
// is gone.
namespace desktop_lib::commands::codex_migrate {

using codex_merge::our_provider;

bool has_stand_in(const toml::Document& config);
// A provider of the user's own that has the name stays. Gives whether the text has changed.
bool add_stand_in(toml::Document& config);
// These change "config.toml", and fail as other edits do. One that the user has made his own stays.
void add_stand_in();
void remove_stand_in();

}  // namespace desktop_lib::commands::codex_migrate
