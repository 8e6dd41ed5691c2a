#pragma once

#include "base/toml/document.h"

// What of the user's own settings the service takes the place of: his key, his provider, his model
// and what belongs to them. They are kept in Codex home while the service is on.
namespace desktop_lib::commands::codex {

// Codex puts a key before the user's sign-in: ours may not outlive the service.
bool our_key_is_left();

// To be called before Codex's files are changed for the service, or cleared of it.
enum class Before { applying, clearing };
void keep_own_setup(Before before);

// Whether clearing was begun, and what was kept is still to be put back.
bool own_setup_is_due();
// These put it back where nobody has set anything else since: first what belongs into Codex's
// configuration, then the rest. Fails in full sentences, and then keeps it.
void put_back_own_settings(toml::Document& config);
void put_back_own_auth();

}  // namespace desktop_lib::commands::codex
