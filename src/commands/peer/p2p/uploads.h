#pragma once

#include "bridge/commands.h"
#include "p2p/session.h"

// Receives pictures from phones. A phone chooses an id for each picture and also sends the id to
// the page. The picture is stored until the page asks for it with this id.
namespace desktop_lib::commands::p2p {

using Path = std::filesystem::path;

// Returns whether the text can be the id of a file from or for a phone: 1 to 128 letters, digits,
// "-" or "_".
bool is_file_id(std::string_view text);
// Returns the SHA-256 of the bytes: "sha256:…".
std::string digest_of(std::string_view bytes);

// Returns the folder for received files, and creates it if necessary. If that fails, throws a
// Failure with a message for the user.
Path upload_dir(const App& app);
// Deletes received files that are older than 30 days. Newer ones may belong to a message that Codex
// hasn't got yet.
void sweep_uploads(const Path& folder);

// Receives one file. If the stream breaks off, nothing is saved.
Task<void> receive_upload(korvel_p2p::quic::ReceiveStream stream, Path folder);

void add_upload_commands(Commands& commands);

}  // namespace desktop_lib::commands::p2p
