#pragma once

#include "base/toml/document.h"

// The user's settings that the service replaces: the API key, the provider, the model and what
// belongs to them. They are kept in Codex's home folder while the service is on.
namespace desktop_lib::commands::codex {

// Returns whether Codex still has Korvel's key. This key must not stay when the service is off,
// because Codex prefers a key to the user's sign-in.
bool our_key_is_left();

// Saves the user's settings. Call this before changing Codex's files to switch the service on
// (`applying`) or off (`clearing`).
enum class Before { applying, clearing };
void save_user_settings(Before before);

// Returns whether switching off has begun, but the saved settings haven't been restored yet.
bool restore_is_pending();
// Restore the saved settings, unless the user has set others since. Call the first function for
// Codex's configuration, then the second one for "auth.json". The second one also deletes the saved
// settings. The message of a Failure is a full sentence for the user.
void restore_user_settings(toml::Document& config);
void restore_user_auth();

}  // namespace desktop_lib::commands::codex
