#pragma once

#include "commands/transfer/codex_transfer/threads.h"

// The pictures of conversations that travel. What has travelled once is kept in Codex home, and
// goes where its conversations go: the file that it came from may change or vanish, or was never on
// this computer.
namespace desktop_lib::commands::codex_transfer {

using korvel_chat_transfer::BlobDescriptor;

struct WrittenAttachments {
    std::vector<BlobDescriptor> attachments;
    bool some_missing = false;
};
// Writes what the events name into the folder, each file named by its digest. It comes from what
// was read now, else from what is kept.
WrittenAttachments write_attachments(const Path& folder, const std::vector<PortableEvent>& events,
                                     std::vector<zelvo_codex::ProjectedBlob> read);

// Keeps the files of such a folder, which may be missing, in place of those that were kept for the
// thread.
void keep_attachments(const std::string& thread_id, const Path& folder);

// Deletes what is kept for threads that were deleted.
void delete_unneeded_attachments();

}  // namespace desktop_lib::commands::codex_transfer
