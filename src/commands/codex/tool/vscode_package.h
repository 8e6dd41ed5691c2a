#pragma once

#include <string>

// The extension that Korvel brings for Visual Studio Code.
namespace desktop_lib::commands::vscode_bridge {

struct Extension {
    std::string id;  // with its publisher, as the editor lists it
    std::string version;
};
Extension our_extension();

// The extension as the file that the editor installs.
std::string extension_package();

}  // namespace desktop_lib::commands::vscode_bridge
