#include "commands/zelvo/zelvo_store/ownership.h"

#include "base/text.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

// Returns whether the owner of a thread may change from `from` to `to`. Two changes are refused:
// - "unknown" to "zelvo": Korvel first has to check whether another program is using the thread.
// - "idle" to "local_external": Korvel notices another program only when opening the thread, and
//   always takes the thread before that.
bool may_follow(const Stored<ThreadOwner>& from, const Stored<ThreadOwner>& to) {
    using enum ThreadOwner;
    return !(from == idle && to == local_external) && !(from == unknown && to == zelvo);
}

void check(const TransitionOwnershipInput& input) {
    check_id("threadId", input.thread_id);
    if (input.expected_generation < 0) throw Failure("owner generation 非法");
    if (!input.owner.value()) throw Failure("owner 非法");
    const auto& reason = input.reason_code;
    if (input.owner != ThreadOwner::idle && text::trim(reason.value_or("")).empty()) {
        throw Failure("非空闲 owner 必须带原因码");
    }
    if (reason && (reason->empty() || reason->size() > 128)) {
        throw Failure("owner reasonCode 非法");
    }
}

}  // namespace

OwnershipRecord ownership(const Store& store, const std::string& thread_id) {
    check_id("threadId", thread_id);
    return store.get<OwnershipRecord>(
        "读取 Zelvo 会话所有权失败",
        "SELECT thread_id, owner, owner_generation, owner_reason_code FROM zelvo_threads"
        " WHERE thread_id=?1",
        {thread_id});
}

OwnershipRecord transition_ownership(const Store& store, const TransitionOwnershipInput& input) {
    check(input);
    StoreTransaction transaction(store, "开始所有权切换事务失败");
    const auto current = ownership(store, input.thread_id);
    if (current.generation != input.expected_generation) throw Failure("owner_generation_conflict");
    if (current.owner == input.owner) {
        transaction.commit("提交所有权幂等读取失败");
        return current;
    }
    if (!may_follow(current.owner, input.owner)) {
        throw Failure(
            fmt::format("owner_transition_not_allowed:{}->{}", current.owner, input.owner));
    }

    const bool needs_reason =
        input.owner == ThreadOwner::local_external || input.owner == ThreadOwner::unknown;
    store.run("切换 Zelvo 会话所有权失败",
              "UPDATE zelvo_threads SET owner=?2, owner_generation=owner_generation+1,"
              " owner_reason_code=?3, updated_at=?4 WHERE thread_id=?1",
              {input.thread_id, input.owner, needs_reason ? input.reason_code : std::nullopt,
               newest_thread_time(store)});
    const auto changed = ownership(store, input.thread_id);
    transaction.commit("提交 Zelvo 会话所有权失败");
    return changed;
}

}  // namespace desktop_lib::commands::zelvo_store
