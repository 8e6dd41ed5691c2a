#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>

typedef struct _GAppLaunchContext GAppLaunchContext;

// Handing things to other programs of the desktop. On the window's thread.
namespace korvel::shell {

// With the user's application for such addresses. Fails when there is none.
void open_address(const std::string& address);

// Shows the file in its folder, in the file manager. Without one that can do that, opens the
// folder. `done` learns whether either worked.
void reveal_file(const std::filesystem::path& path, std::function<void(bool)> done);

// By which the desktop knows what comes to the front next, since the user has just asked for it.
// Empty when it wants to know nothing.
std::string startup_id();

// For the environment of a program that is started in another way.
std::map<std::string, std::optional<std::string>> launch_environment();

// By this the desktop learns that the user has just asked for another program, which may then come
// to the front even if it runs already. A shell with windows gives it.
void set_launch_context(GAppLaunchContext* context);

}  // namespace korvel::shell
