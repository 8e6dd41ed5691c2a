#pragma once

#include <filesystem>

#include "base/sqlite.h"

// The form of the Zelvo database.
//
// A file that older versions have written has some columns in another order than a new one: every
// statement names its columns.
namespace desktop_lib::commands::zelvo_store {

inline constexpr int schema_version = 8;

// Creates a missing file and brings an older one to this version, as a whole or not at all. A file
// of a newer version is refused and stays as it is. Only for the one connection of `with_store`.
sqlite::Database open(const std::filesystem::path& path);

}  // namespace desktop_lib::commands::zelvo_store
