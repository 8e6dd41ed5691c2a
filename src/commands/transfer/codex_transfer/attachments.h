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
// Writes the attachments of a conversation's events into `folder`, with their digests as file
// names. Takes the contents from `read` or, if they are missing there, from our copies.
WrittenAttachments write_attachments(const Path& folder, const std::vector<PortableEvent>& events,
                                     std::vector<zelvo_codex::ProjectedBlob> read);

// Replaces our copies of the thread's attachments with the files in `folder`. If there is no such
// folder, deletes the copies.
void keep_attachments(const std::string& thread_id, const Path& folder);

// Deletes our copies of attachments whose threads the user has deleted.
void delete_unneeded_attachments();

}  // namespace desktop_lib::commands::codex_transfer
