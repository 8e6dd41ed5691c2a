#pragma once

#include <gtk/gtk.h>

#include "shell/shell.h"

// Dialogs that don't block: `answer` is called later, on the window's thread. Call them there too.
namespace korvel::shell {

void show_question(GtkWindow* parent, const Question& question,
                   std::function<void(std::optional<std::size_t>)> answer);
void show_path_question(GtkWindow* parent, const PathQuestion& question,
                        std::function<void(std::optional<std::string>)> answer);

}  // namespace korvel::shell
