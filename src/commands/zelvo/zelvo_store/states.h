#pragma once

#include "base/json/records.h"

// The states that Korvel's database for phones stores as texts. The CHECKs in schema.cpp list the
// same texts.
namespace desktop_lib::commands::zelvo_store {

// A state as a text, normally the name of a value of `E`. A damaged database or a wrong command may
// contain another text. Such a text is kept, but differs from all values of `E`. In the page's
// TypeScript code, the type is simply `E`.
template <json::IsNamed E>
class Stored : public std::string {
 public:
    using PageType = E;

    Stored() = default;
    Stored(std::string text) : std::string(std::move(text)) {}
    Stored(E value) : std::string(json::encode(value).text()) {}
    static Stored from_json(const json::Value& value) { return json::decode<std::string>(value); }

    // Returns nothing if the text isn't the name of a value of `E`.
    std::optional<E> value() const {
        for (const auto& [name, value] : json_names(E{})) {
            if (name == *this) return value;
        }
        return std::nullopt;
    }
    bool operator==(E other) const { return value() == other; }
};

// ---- Operations

enum class OperationState {
    queued,
    waiting_resource,
    running,
    waiting_approval,
    succeeded,
    failed,
    cancelled,
    indeterminate,  // The operation was interrupted, and nobody knows how far it had come.
};
constexpr auto json_names(OperationState) {
    using enum OperationState;
    return std::array{
        json::named("queued", queued),       json::named("waiting_resource", waiting_resource),
        json::named("running", running),     json::named("waiting_approval", waiting_approval),
        json::named("succeeded", succeeded), json::named("failed", failed),
        json::named("cancelled", cancelled), json::named("indeterminate", indeterminate),
    };
}

// How far the user's message has come on its way to Codex. The order of the values matters, because
// a message can't go back to an earlier state (see `rank` in operations.cpp).
enum class DeliveryState { queued, delivering, accepted, delivered, undelivered, indeterminate };
constexpr auto json_names(DeliveryState) {
    using enum DeliveryState;
    return std::array{
        json::named("queued", queued),           json::named("delivering", delivering),
        json::named("accepted", accepted),       json::named("delivered", delivered),
        json::named("undelivered", undelivered), json::named("indeterminate", indeterminate),
    };
}

// Whether the operation has changed anything, such as the user's files. The order of the values
// matters, because an operation can't go back to an earlier value.
enum class EffectState { none, possible, confirmed };
constexpr auto json_names(EffectState) {
    using enum EffectState;
    return std::array{json::named("none", none), json::named("possible", possible),
                      json::named("confirmed", confirmed)};
}

// ---- Threads, approvals and notifications

// Which program is using a thread. `zelvo` is Korvel itself, working for a phone.
enum class ThreadOwner {
    idle,  // Nobody.
    zelvo,
    local_external,  // Another program on this computer.
    unknown,
};
constexpr auto json_names(ThreadOwner) {
    using enum ThreadOwner;
    return std::array{json::named("idle", idle), json::named("zelvo", zelvo),
                      json::named("local_external", local_external),
                      json::named("unknown", unknown)};
}

enum class ApprovalState { pending, approved, denied, expired };
constexpr auto json_names(ApprovalState) {
    using enum ApprovalState;
    return std::array{json::named("pending", pending), json::named("approved", approved),
                      json::named("denied", denied), json::named("expired", expired)};
}

enum class NotificationState { pending, sending, delivered, failed };
constexpr auto json_names(NotificationState) {
    using enum NotificationState;
    return std::array{json::named("pending", pending), json::named("sending", sending),
                      json::named("delivered", delivered), json::named("failed", failed)};
}

}  // namespace desktop_lib::commands::zelvo_store
