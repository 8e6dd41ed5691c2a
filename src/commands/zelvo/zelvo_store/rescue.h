#pragma once

#include <filesystem>

// A damaged store gives way to a new one, in which everything goes on that can still be read. The
// damaged file stays beside it.
namespace desktop_lib::commands::zelvo_store {

// Nobody may have the store open. Where this fails, the damaged one is still in its place.
void replace_damaged(const std::filesystem::path& path);

// Comes before the store is opened: the program may have ended in the middle.
void finish_replacing(const std::filesystem::path& path);

}  // namespace desktop_lib::commands::zelvo_store
