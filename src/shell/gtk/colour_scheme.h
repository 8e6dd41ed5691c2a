#pragma once

namespace korvel::shell {

// Makes all windows light or dark, as the user has chosen for the whole desktop, and follows each
// change. GTK by itself looks only at its theme, which GNOME doesn't change with that choice.
void follow_colour_scheme();

}  // namespace korvel::shell
