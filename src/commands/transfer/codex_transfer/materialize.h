#pragma once

#include "chat-transfer/conversation.h"
#include "commands/codex/home.h"
#include "net/task.h"

// Turns a received conversation into a thread of Codex. Codex can import sessions of Claude Code,
// so we write the conversation as such a session and let Codex import it.
namespace desktop_lib::commands::codex_transfer {

using codex::Path;

// Creates a thread in this working folder and project. Returns its id after checking that Codex has
// stored every message. Can take minutes, during which `conversation` must exist.
Task<std::string> materialize_with_codex(
    Path codex_program, Path codex_home,
    const korvel_chat_transfer::PortableConversation& conversation, std::string work_folder,
    std::optional<std::string> project_id);

// Throws Failures with English texts, which are meant for logs.
Task<void> delete_codex_thread(Path codex_program, Path codex_home, std::string thread_id);

}  // namespace desktop_lib::commands::codex_transfer
