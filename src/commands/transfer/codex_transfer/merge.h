#pragma once

#include "commands/transfer/codex_transfer/registry.h"

// Compares a received conversation with the threads on this computer.
namespace desktop_lib::commands::codex_transfer {

enum class Relation {  // from the closest to the most distant
    same,
    newer_here,   // this computer has everything that was received, and more
    newer_there,  // the received conversation has everything from here, and more
    branched,     // they begin with the same events, but continue differently
    unrelated,
};

struct RelatedThread {
    std::string thread_id;
    Relation relation;
};
// `carriers` contains this computer's threads from the same conversation. Returns the one that is
// closest to `received`, or nothing if the user has deleted or archived all of them.
std::optional<RelatedThread> compare_registered_threads(const Path& codex_home,
                                                        const TransferRegistry& carriers,
                                                        const PortableConversation& received);

namespace merge {

Relation compare(const std::string& conversation_id, const std::vector<std::string>& local_heads,
                 const std::vector<PortableEvent>& local_events,
                 const PortableConversation& received);

}  // namespace merge

}  // namespace desktop_lib::commands::codex_transfer
