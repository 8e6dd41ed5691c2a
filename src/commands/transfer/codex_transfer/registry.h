#pragma once

#include "bridge/app.h"
#include "commands/transfer/codex_transfer/threads.h"

// Remembers the conversation in each of Codex's threads as it was last sent or received, to
// recognize it when it comes back from a phone.
namespace desktop_lib::commands::codex_transfer {

struct RegistryThread {
    // The format of `base_events`. Entries with an older format are ignored.
    static constexpr std::uint32_t current_schema = 2;

    std::string conversation_id;
    std::string snapshot_id;
    std::vector<PortableEvent> base_events;
    std::optional<std::uint64_t> imported_event_count;  // events at the start that were imported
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
    std::string device_id;                          // this computer's id in chat packages
    std::map<std::string, RegistryThread> threads;  // by the id of Codex's thread
};

// Chooses the threads to read.
using Wanted =
    std::function<bool(const std::string& thread_id, const std::string& conversation_id)>;
// Returns the registry, empty if there is none yet. It contains whole conversations, so only the
// threads for which `wanted` returns true are read.
TransferRegistry load_registry(const App& app, const Wanted& wanted);
// Adds or replaces the thread's entry. Also keeps copies of the thread's attachments, because the
// folder `attachments` is temporary.
void save_thread(const App& app, const std::string& thread_id, const RegistryThread& entry,
                 const Path& attachments);

// Returns how many events at the start of the thread were imported, or nothing if the thread began
// on this computer.
std::optional<std::uint64_t> imported_boundary(const RegistryThread& entry,
                                               const std::string& thread_id);

// If events at the start of a thread were already sent or received, replaces them with their copies
// in `entry`. The copies have the ids, times and origins that other devices know.
std::vector<PortableEvent> align_imported_prefix(std::vector<PortableEvent> events,
                                                 const RegistryThread* entry,
                                                 const ThreadRow& thread, const Path& codex_home);

}  // namespace desktop_lib::commands::codex_transfer
