#pragma once

#include <filesystem>

// Replaces a damaged database with a new one that contains everything that can still be read. The
// damaged file is kept under another name.
namespace desktop_lib::commands::zelvo_store {

// Close the damaged database before calling this. Throws if the replacement fails. Korvel then
// tries again when it next uses the database.
void replace_damaged(const std::filesystem::path& path);

// Completes a replacement that was interrupted. Call it before opening the database.
void finish_replacing(const std::filesystem::path& path);

}  // namespace desktop_lib::commands::zelvo_store
