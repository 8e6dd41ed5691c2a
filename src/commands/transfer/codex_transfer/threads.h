#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/sqlite.h"
#include "chat-transfer/conversation.h"
#include "commands/codex/home.h"
#include "commands/zelvo/projection/rollout.h"

// Reads Codex's threads as conversations that can travel. Changes nothing of Codex's.
namespace desktop_lib::commands::codex_transfer {

using codex::Path;
using korvel_chat_transfer::PortableConversation;
using korvel_chat_transfer::PortableEvent;

struct ThreadRow {
    std::string id;
    std::string rollout_path;
    std::string title;
    std::string cli_version;  // may be empty
    std::string history_mode;
    std::string cwd;  // may be empty
};

sqlite::Database open_state_db(const Path& codex_home);
ThreadRow query_thread(const Path& codex_home, const std::string& thread_id);

// Whether Codex knows the thread, archived or not.
bool has_thread(const Path& codex_home, const std::string& thread_id);

// Tells whether Codex has written into the thread's file meanwhile.
struct RolloutState {
    std::uint64_t size;
    std::int64_t modified_ns;

    bool operator==(const RolloutState&) const = default;
};
RolloutState rollout_state(const ThreadRow& thread);

// 32 digits that stand for these texts.
std::string short_hash(std::initializer_list<std::string_view> parts);

struct ParsedRollout {
    std::vector<PortableEvent> events;  // each follows the one before it
    std::vector<zelvo_codex::ProjectedBlob> blobs;
    bool incomplete = false;  // something that was said is missing
};
// The same file always gives the same events. Holds the attachments in memory.
ParsedRollout parse_rollout(const ThreadRow& thread, const std::string& conversation_id,
                            const std::string& device_id, const Path& codex_home);

// ---- Events on their way through Codex

// What an event becomes when it is given to Codex.
struct Message {
    bool from_user = false;
    std::string text;
};
// Codex takes nothing but messages: any other event travels as the JSON text of one. Nothing for an
// empty message, which Codex would drop.
std::optional<Message> message_of(const PortableEvent& event);
// Whether the user has said the first of these messages. False when there is none.
bool user_begins(std::span<const PortableEvent> events);

// The event as it reads when it has been given to Codex: without the blanks at a message's ends,
// for example. Nothing when Codex doesn't keep it.
std::optional<zelvo_codex::ProjectedEvent> read_back(const PortableEvent& event,
                                                     const ThreadRow& thread,
                                                     const Path& codex_home);

// The room that the conversation will probably need on a phone.
std::uint64_t estimated_mobile_storage_bytes(const PortableConversation& conversation,
                                             std::uint64_t package_bytes,
                                             std::size_t account_id_bytes);

}  // namespace desktop_lib::commands::codex_transfer
