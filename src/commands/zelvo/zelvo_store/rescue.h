#pragma once

#include <filesystem>

// Replaces a damaged database with a new one that contains everything that can still be read. The
// damaged file is kept under another name.
namespace desktop_lib::commands::zelvo_store {

// The damaged database must not be open. If this throws, the next use of the database tries again.
void replace_damaged(const std::filesystem::path& path);

// Completes a replacement that was interrupted. Call it before opening the database.
void finish_replacing(const std::filesystem::path& path);

}  // namespace desktop_lib::commands::zelvo_store
