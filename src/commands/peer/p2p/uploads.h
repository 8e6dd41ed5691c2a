#pragma once

#include "bridge/commands.h"
#include "p2p/session.h"

// Pictures that phones send. Each waits under the id that its phone chose until the page, which was
// told that id, takes it.
namespace desktop_lib::commands::p2p {

using Path = std::filesystem::path;

// Ids of files, in both directions: 1 to 128 letters, digits, "-" or "_".
bool is_file_id(std::string_view text);
// "sha256:…"
std::string digest_of(std::string_view bytes);

// Where they lie. Creates the folder; fails in the sentence for the user.
Path upload_dir(const App& app);
// Removes what is older than a day.
void sweep_uploads(const Path& folder);

// Takes one file. A stream that breaks off leaves nothing behind.
Task<void> receive_upload(korvel_p2p::quic::ReceiveStream stream, Path folder);

void add_upload_commands(Commands& commands);

}  // namespace desktop_lib::commands::p2p
