#pragma once

#include <filesystem>

#include "base/sqlite.h"

// The tables of the database in which Korvel stores everything for phones.
//
// Statements have to name their columns, because files from older versions have some columns in
// another order.
namespace desktop_lib::commands::zelvo_store {

inline constexpr int schema_version = 8;

// Opens the database. Creates a missing file, and upgrades an older one completely or not at all.
// Throws for a newer version and doesn't change the file. Features use `with_store` instead.
sqlite::Database open(const std::filesystem::path& path);

}  // namespace desktop_lib::commands::zelvo_store
