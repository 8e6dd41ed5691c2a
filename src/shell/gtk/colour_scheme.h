#pragma once

namespace korvel::shell {

// Shows windows light or dark as the user has chosen for the whole desktop, now and after every
// change. GTK by itself knows only its theme, which GNOME no longer changes for that.
void follow_colour_scheme();

}  // namespace korvel::shell
