#pragma once

#include <filesystem>
#include <functional>
#include <string>

// Handing things to other programs of the desktop. On the window's thread.
namespace korvel::shell {

// With the user's application for such addresses. Fails when there is none.
void open_address(const std::string& address);

// Shows the file in its folder, in the file manager. Without one that can do that, opens the
// folder. `done` learns whether either worked.
void reveal_file(const std::filesystem::path& path, std::function<void(bool)> done);

}  // namespace korvel::shell
