#pragma once

#include "commands/zelvo/zelvo_store/states.h"
#include "commands/zelvo/zelvo_store/store.h"

// The owner of a thread is the program that is using it: none ("idle"), Korvel for a phone
// ("zelvo"), or another program on this computer ("local_external"). The owner is "unknown" if
// Korvel can't be sure, for example after a crash.
namespace desktop_lib::commands::zelvo_store {

struct OwnershipRecord {
    std::string thread_id;
    Stored<ThreadOwner> owner;
    std::int64_t generation = 0;  // Grows by one with every change of the owner.
    std::optional<std::string> reason_code;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &OwnershipRecord::thread_id),
        json::required("owner", &OwnershipRecord::owner),
        json::required("generation", &OwnershipRecord::generation),
        json::optional("reasonCode", &OwnershipRecord::reason_code),
    };
};
OwnershipRecord ownership(const Store& store, const std::string& thread_id);

struct TransitionOwnershipInput {
    std::string thread_id;
    std::int64_t expected_generation = 0;  // The generation that the caller saw last.
    Stored<ThreadOwner> owner;
    std::optional<std::string> reason_code;

    static constexpr auto fields = std::tuple{
        json::required("threadId", &TransitionOwnershipInput::thread_id),
        json::required("expectedGeneration", &TransitionOwnershipInput::expected_generation),
        json::required("owner", &TransitionOwnershipInput::owner),
        json::optional("reasonCode", &TransitionOwnershipInput::reason_code),
    };
};
OwnershipRecord transition_ownership(const Store& store, const TransitionOwnershipInput& input);

}  // namespace desktop_lib::commands::zelvo_store
