#pragma once

#include <filesystem>
#include <string>

// Servers that have proved who they are by answering over TLS. If the certificate of such a server
// is refused later, a network's login page has probably answered in its place, so the request is
// worth repeating. Callable from any thread.
namespace korvel::known_servers {

// Loads the servers that the last run has saved in this file, and saves new ones there. Blocks.
void keep_in(const std::filesystem::path& file);

void add(const std::string& origin);
bool contain(const std::string& origin);

}  // namespace korvel::known_servers
