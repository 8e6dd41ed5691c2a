#pragma once

#include <string>

// Korvel's extension for Visual Studio Code.
namespace desktop_lib::commands::vscode_bridge {

struct Extension {
    std::string id;  // "PUBLISHER.NAME", as the editor lists it.
    std::string version;
};
Extension our_extension();

// Returns the extension as a file that the editor can install (.vsix).
std::string extension_package();

}  // namespace desktop_lib::commands::vscode_bridge
