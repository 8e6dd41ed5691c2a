#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>

typedef struct _GAppLaunchContext GAppLaunchContext;

// Opens files and addresses with other programs of the desktop. Used on the window's thread.
namespace korvel::shell {

// Opens the address with the user's application for it. Throws a Failure if there is none.
void open_address(const std::string& address);

// Shows the file in its folder, in the file manager. If no file manager can do that, only opens the
// folder. `done` gets whether either worked.
void reveal_file(const std::filesystem::path& path, std::function<void(bool)> done);

// Returns an id by which the desktop knows that the user has just asked for a window, so that it
// brings the window to the front. Empty if the desktop doesn't use such ids.
std::string startup_id();

// Returns the environment variables that pass a startup id to a program that we start ourselves, so
// that the program's window comes to the front.
std::map<std::string, std::optional<std::string>> launch_environment();

// Sets GTK's launch context, which creates the startup ids. With such an id, a program that we open
// comes to the front even if it was already running. Without GTK, there are no startup ids.
void set_launch_context(GAppLaunchContext* context);

}  // namespace korvel::shell
