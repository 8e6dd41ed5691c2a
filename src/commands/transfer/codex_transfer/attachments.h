#pragma once

#include "commands/transfer/codex_transfer/threads.h"

// The pictures in conversations that are sent or received. We keep copies in Codex's home folder,
// beside its threads, because the original files may change or vanish, or were never on this
// computer.
namespace desktop_lib::commands::codex_transfer {

using korvel_chat_transfer::BlobDescriptor;

struct WrittenAttachments {
    std::vector<BlobDescriptor> attachments;
    bool some_missing = false;
};
// Writes the attachments that the events refer to into the folder, named by their digests. Takes
// them from `read`, or else from our copies.
WrittenAttachments write_attachments(const Path& folder, const std::vector<PortableEvent>& events,
                                     std::vector<zelvo_codex::ProjectedBlob> read);

// Replaces our copies for the thread with the files in this folder. The folder may be missing.
void keep_attachments(const std::string& thread_id, const Path& folder);

// Deletes our copies for threads that the user has deleted.
void delete_unneeded_attachments();

}  // namespace desktop_lib::commands::codex_transfer
