#pragma once

#include <filesystem>
#include <string>

// Servers that have answered over TLS, and so proved who they are. Callable from any thread.
namespace korvel::known_servers {

// Loads the servers that the last run has saved in this file, and saves new ones there. Blocks.
void keep_in(const std::filesystem::path& file);

void add(const std::string& origin);
bool contain(const std::string& origin);

}  // namespace korvel::known_servers
