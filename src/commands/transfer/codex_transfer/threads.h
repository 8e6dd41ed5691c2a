#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/sqlite.h"
#include "chat-transfer/conversation.h"
#include "commands/codex/home.h"
#include "commands/zelvo/projection/rollout.h"

// Converts Codex's threads to conversations for other devices. Only reads Codex's files.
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

// Returns whether Codex's database contains the thread, archived or not.
bool has_thread(const Path& codex_home, const std::string& thread_id);

// The size of a thread's file and the time of its last change. Compare two of these to find out
// whether Codex has written into the file in the meantime.
struct RolloutState {
    std::uint64_t size;
    std::int64_t modified_ns;

    bool operator==(const RolloutState&) const = default;
};
RolloutState rollout_state(const ThreadRow& thread);

// Returns a hash of the texts, as 32 hexadecimal digits.
std::string short_hash(std::initializer_list<std::string_view> parts);

struct ParsedRollout {
    std::vector<PortableEvent> events;  // each one's parent is the event before it
    std::vector<zelvo_codex::ProjectedBlob> blobs;
    bool incomplete = false;  // a part of the conversation is missing
};
// Converts the thread's rollout files to events. The events and their ids are the same each time,
// as long as the files don't change. Keeps all attachments in memory.
ParsedRollout parse_rollout(const ThreadRow& thread, const std::string& conversation_id,
                            const std::string& device_id, const Path& codex_home);

// ---- Importing events into Codex

// The message that an event becomes when a conversation is imported into Codex.
struct Message {
    bool from_user = false;
    std::string text;
};
// Codex imports only messages, so any other event becomes a message with its JSON as the text.
// Returns nothing for an empty message, which Codex would drop.
std::optional<Message> message_of(const PortableEvent& event);
// Returns whether the first message is the user's. Returns false if the events contain no message.
bool user_begins(std::span<const PortableEvent> events);

// Returns what we read from Codex after it has imported the event. This can differ from the event:
// for example, Codex removes blanks at the ends of texts. Returns nothing if Codex drops the event.
std::optional<zelvo_codex::ProjectedEvent> read_back(const PortableEvent& event,
                                                     const ThreadRow& thread,
                                                     const Path& codex_home);

// Estimates the space that the conversation will need on a phone.
std::uint64_t estimated_mobile_storage_bytes(const PortableConversation& conversation,
                                             std::uint64_t package_bytes,
                                             std::size_t account_id_bytes);

}  // namespace desktop_lib::commands::codex_transfer
