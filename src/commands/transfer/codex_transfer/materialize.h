#pragma once

#include "chat-transfer/conversation.h"
#include "commands/codex/home.h"
#include "net/task.h"

// Codex's own importer turns a conversation into a thread: Korvel never writes into Codex's files.
namespace desktop_lib::commands::codex_transfer {

using codex::Path;

// Makes a new thread that works in this folder and gives its id, after Codex has given back every
// message. The thread belongs to the project, if one is given. Takes up to three minutes, for which
// the conversation is lent.
Task<std::string> materialize_with_codex(
    Path codex_program, Path codex_home,
    const korvel_chat_transfer::PortableConversation& conversation, std::string work_folder,
    std::optional<std::string> project_id);

// The causes of its failures are for logs.
Task<void> delete_codex_thread(Path codex_program, Path codex_home, std::string thread_id);

}  // namespace desktop_lib::commands::codex_transfer
