#pragma once

#include "commands/transfer/codex_transfer/registry.h"

// How a conversation that arrives relates to what is here already.
namespace desktop_lib::commands::codex_transfer {

enum class Relation {  // the better the earlier
    same,
    newer_here,   // all that arrives is here already, and more
    newer_there,  // the other way round
    branched,     // both have gone on by themselves
    unrelated,
};

struct RelatedThread {
    std::string thread_id;
    Relation relation;
};
// Of the threads that carry the conversation the one that is closest to it; nothing when Codex has
// none of them any more.
std::optional<RelatedThread> compare_registered_threads(const Path& codex_home,
                                                        const TransferRegistry& carriers,
                                                        const PortableConversation& received);

namespace merge {

Relation compare(const std::string& conversation_id, const std::vector<std::string>& local_heads,
                 const std::vector<PortableEvent>& local_events,
                 const PortableConversation& received);

}  // namespace merge

}  // namespace desktop_lib::commands::codex_transfer
