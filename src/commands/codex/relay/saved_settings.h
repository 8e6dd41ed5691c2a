#pragma once

#include "base/toml/document.h"

// Korvel's service replaces some of the user's settings in Codex's files, such as the provider, the
// model and the API key. While the service is on, these settings are saved in Codex's home folder.
// They are restored when it is switched off.
namespace desktop_lib::commands::codex {

// Returns whether Codex's "auth.json" still contains Korvel's API key. When Korvel's service is
// off, the key must not stay there, because Codex would use it instead of the user's sign-in.
bool our_key_is_left();

// Saves the user's settings from Codex's files. Call this before changing these files to switch
// Korvel's service on (`applying`) or off (`clearing`).
enum class Before { applying, clearing };
void save_user_settings(Before before);

// Returns whether Korvel has begun to switch its service off, but hasn't restored the user's saved
// settings yet.
bool restore_is_pending();
// Restore the user's saved settings, except those that the user has changed since. First call
// `restore_user_settings` for Codex's configuration, then `restore_user_auth` for "auth.json",
// which also deletes the saved settings. The message of a Failure is a full sentence for the user.
void restore_user_settings(toml::Document& config);
void restore_user_auth();

// Replaces Korvel's API key in "auth.json", if it is there, with the user's saved key or sign-in.
// Call `save_user_settings` first.
void remove_our_key();

}  // namespace desktop_lib::commands::codex
