#pragma once

#include <gtk/gtk.h>

#include "shell/shell.h"

// These functions show a dialog and return at once. `answer` is called later. Both happen on the
// window's thread.
namespace korvel::shell {

void show_question(GtkWindow* parent, const Question& question,
                   std::function<void(std::optional<std::size_t>)> answer);
void show_path_question(GtkWindow* parent, const PathQuestion& question,
                        std::function<void(std::optional<std::string>)> answer);

}  // namespace korvel::shell
