#pragma once

#include <gtk/gtk.h>

#include "shell/shell.h"

// Call these functions on the window's thread. They show a dialog and return at once. `answer` is
// called later, on the same thread.
namespace korvel::shell {

void show_question(GtkWindow* parent, const Question& question,
                   std::function<void(std::optional<std::size_t>)> answer);
void show_path_question(GtkWindow* parent, const PathQuestion& question,
                        std::function<void(std::optional<std::string>)> answer);

}  // namespace korvel::shell
