#pragma once

#include "base/json/records.h"

// The states that Zelvo's database stores as texts. The CHECKs in schema.cpp list the same texts.
namespace desktop_lib::commands::zelvo_store {

// A text that should be the name of a value of the enumeration `E`. Any other text is kept as it is
// and equals no value: a damaged file or a wrong command may contain one. For the page's compiler,
// the type is `E`.
template <json::IsNamed E>
class Stored : public std::string {
 public:
    using PageType = E;

    Stored() = default;
    Stored(std::string text) : std::string(std::move(text)) {}
    Stored(E value) : std::string(json::encode(value).text()) {}
    static Stored from_json(const json::Value& value) { return json::decode<std::string>(value); }

    // Returns nothing if the text is none of the names.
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

// How far the user's message has come on its way to Codex. The order counts, see `rank`.
enum class DeliveryState { queued, delivering, accepted, delivered, undelivered, indeterminate };
constexpr auto json_names(DeliveryState) {
    using enum DeliveryState;
    return std::array{
        json::named("queued", queued),           json::named("delivering", delivering),
        json::named("accepted", accepted),       json::named("delivered", delivered),
        json::named("undelivered", undelivered), json::named("indeterminate", indeterminate),
    };
}

// Whether the operation has changed anything, such as the user's files. The order counts, too.
enum class EffectState { none, possible, confirmed };
constexpr auto json_names(EffectState) {
    using enum EffectState;
    return std::array{json::named("none", none), json::named("possible", possible),
                      json::named("confirmed", confirmed)};
}

// ---- Threads, approvals and notifications

// Who works in a thread.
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
