#pragma once

#include <gtk/gtk.h>

#include "shell/shell.h"

// Dialogs that let the event loop run on and answer later. On the window's thread.
namespace korvel::shell {

void show_question(GtkWindow* parent, const Question& question,
                   std::function<void(std::optional<std::size_t>)> answer);
void show_path_question(GtkWindow* parent, const PathQuestion& question,
                        std::function<void(std::optional<std::string>)> answer);

}  // namespace korvel::shell
