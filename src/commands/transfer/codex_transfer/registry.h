#pragma once

#include "bridge/app.h"
#include "commands/transfer/codex_transfer/threads.h"

// Remembers which of Codex's threads carries which conversation, and what the conversation was when
// it last travelled. So a conversation that comes back is recognised.
namespace desktop_lib::commands::codex_transfer {

struct RegistryThread {
    // What `base_events` look like. Older ones can't be compared.
    static constexpr std::uint32_t current_schema = 2;

    std::string conversation_id;
    std::string snapshot_id;
    std::vector<PortableEvent> base_events;
    std::optional<std::uint64_t> imported_event_count;  // how many came from elsewhere
    std::uint32_t events_schema = 0;

    static constexpr auto fields = std::tuple{
        json::required("conversationId", &RegistryThread::conversation_id),
        json::required("snapshotId", &RegistryThread::snapshot_id),
        json::defaulted("baseEvents", &RegistryThread::base_events),
        json::left_out("importedEventCount", &RegistryThread::imported_event_count),
        json::defaulted("eventsSchema", &RegistryThread::events_schema),
    };
};

struct TransferRegistry {
    std::string device_id;                          // this computer's, in everything that it sends
    std::map<std::string, RegistryThread> threads;  // by the id of Codex's thread
};

// The registry as it stands, an empty one when there is none yet. It holds whole conversations:
// only those threads are read that are wanted.
using Wanted =
    std::function<bool(const std::string& thread_id, const std::string& conversation_id)>;
TransferRegistry load_registry(const App& app, const Wanted& wanted);
// Adds or replaces one entry and leaves the others as they are by then. Keeps the conversation's
// attachments, which lie in this folder.
void save_thread(const App& app, const std::string& thread_id, const RegistryThread& entry,
                 const Path& attachments);

// How many events at the start of the thread came from elsewhere; nothing when it began here.
std::optional<std::uint64_t> imported_boundary(const RegistryThread& entry,
                                               const std::string& thread_id);

// Puts the recorded events in the place of the same ones as Codex gives them back: they keep their
// names, times and origins, and what was said since follows them.
std::vector<PortableEvent> align_imported_prefix(std::vector<PortableEvent> events,
                                                 const RegistryThread* entry,
                                                 const ThreadRow& thread, const Path& codex_home);

}  // namespace desktop_lib::commands::codex_transfer
