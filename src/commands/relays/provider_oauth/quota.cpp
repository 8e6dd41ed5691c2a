#include "commands/relays/provider_oauth/quota.h"

#include "base/log.h"
#include "base/times.h"
#include "commands/relays/provider_oauth/auth.h"
#include "commands/relays/provider_oauth/request.h"
#include "deployment.h"

namespace desktop_lib::commands::provider_oauth::quota {

using json::Value;
using namespace std::chrono_literals;

namespace {

// The last known usage of one account. Hold the lock while reading or resetting the usage.
struct State {
    TaskMutex lock;
    std::optional<Snapshot> snapshot;
    times::Steady stored_at;
    std::uint64_t generation = 0;

    void store(const Snapshot& fresh, const Account& account) {
        snapshot = fresh;
        stored_at = times::steady_now();
        generation = account.generation;
    }
    bool is_good(const Account& account) const {
        return snapshot && generation == account.generation &&
               times::steady_now() - stored_at < 30s;
    }
};

std::shared_ptr<State> state_of(const OwnedBinding& binding) {
    static auto* states = new Guarded<std::map<std::string, std::shared_ptr<State>>>;
    return states->with([&](auto& all) {
        auto& state = all[binding.binding.account_id];
        if (!state) state = std::make_shared<State>();
        return state;
    });
}

Task<auth::Reply> request(const Account& account, std::string_view path,
                          std::optional<Value> body = std::nullopt) {
    auto headers = upstream_headers(account, {}, false);
    // The backend expects this value besides the one that `upstream_headers` sets.
    headers.add("openai-beta", "codex-1");
    http::Request request{
        .url = deployment::outside(fmt::format("{}/backend-api/wham{}", deployment::chatgpt, path)),
        .headers = std::move(headers)};
    if (body) {
        request.method = "POST";
        request.body = http::body_of(json::write(*body));
    }
    return auth::request_json(std::move(request));
}

struct Fetched {
    Value value;
    std::uint64_t generation = 0;  // Identifies the tokens of the request.
};

Task<Fetched> get(Manager& manager, const OwnedBinding& binding, std::string_view path) {
    auto account = co_await manager.valid_account(binding);
    auto reply = co_await request(account, path);
    if (reply.status == 401) {
        account = co_await manager.valid_account_after_rejection(binding, account.access_token);
        reply = co_await request(account, path);
    }
    if (!auth::is_success(reply)) {
        log_line("provider oauth quota rejected: HTTP {}", reply.status);
        throw Failure(reply.status == 401 ? sign_in_again
                                          : "暂时无法获取 ChatGPT 额度，请稍后刷新。");
    }
    manager.check_generation(binding, account.generation);
    co_return Fetched{std::move(reply.value), account.generation};
}

Task<Snapshot> fetch(Manager& manager, const OwnedBinding& binding) {
    const auto usage = co_await get(manager, binding, "/usage");
    auto snapshot = parse(usage.value, now());
    try {
        const auto resets = co_await get(manager, binding, "/rate-limit-reset-credits");
        snapshot.resets = parse_resets(resets.value, snapshot.fetched_at);
    } catch (const Failure& failure) {
        snapshot.resets.error = failure.message();
    }
    manager.check_generation(binding, usage.generation);
    const auto pending = manager.pending_reset(binding.binding.account_id);
    if (pending && !pending->applied) snapshot.pending_reset_id = pending->id;
    co_return snapshot;
}

}  // namespace

Task<Snapshot> load(Manager& manager, OwnedBinding binding, bool force) {
    const auto state = state_of(binding);
    const auto turn = co_await state->lock.lock();
    const auto before = manager.account(binding);
    if (!force && state->is_good(before)) co_return *state->snapshot;

    const auto snapshot = co_await fetch(manager, binding);
    const auto after = manager.account(binding);
    if (after.identity != before.identity) throw Failure(sign_in_again);
    state->store(snapshot, after);
    co_return snapshot;
}

// ---- Reset credits

namespace {

constexpr auto unconfirmed =
    "额度恢复结果尚未确认。请先刷新额度，再核对同一次恢复请求，避免重复消耗恢复次数。";

void check_credits(const ResetCredits& resets) {
    const auto usable = resets.applicable ? resets.applicable : resets.available;
    if (usable.value_or(0) == 0 || resets.error) {
        throw Failure("当前账号没有可使用的额度恢复次数，请先刷新额度。");
    }
}

Task<void> spend(const Account& account, const std::string& request_id) {
    try {
        const auto reply = co_await request(account, "/rate-limit-reset-credits/consume",
                                            json::Object{{"redeem_request_id", request_id}});
        if (auth::is_success(reply)) co_return;
    } catch (const Failure&) {
        // ChatGPT may have reset the usage limits in spite of the error, so report below that the
        // result is unknown.
    }
    throw Failure(unconfirmed);
}

}  // namespace

Task<ResetResult> reset(Manager& manager, OwnedBinding binding, std::string request_id) {
    const auto& account_id = binding.binding.account_id;
    const auto state = state_of(binding);
    const auto turn = co_await state->lock.lock();
    const auto account = co_await manager.valid_account(binding);

    const auto pending = manager.pending_reset(account_id);
    const bool is_same = pending && pending->id == request_id;
    if (pending && !pending->applied && !is_same) throw Failure(unconfirmed);
    if (!is_same) check_credits((co_await fetch(manager, binding)).resets);

    if (!is_same || !pending->applied) {
        co_await blocking([&] { manager.begin_reset(binding, account.generation, request_id); });
        state->snapshot.reset();
        co_await spend(account, request_id);
        try {
            co_await blocking([&] { manager.confirm_reset(account_id, request_id); });
        } catch (const Failure&) {
            co_return ResetResult{
                .applied = true,
                .message = "额度恢复已提交成功，但本机回执未能保存。请先检查磁盘并刷新额度。"};
        }
    }

    std::optional<Snapshot> snapshot;
    try {
        snapshot = co_await fetch(manager, binding);
    } catch (const Failure&) {
        co_return ResetResult{
            .applied = true,
            .message = "额度恢复已提交成功，暂时无法获取更新后的额度，请稍后刷新。"};
    }
    state->store(*snapshot, manager.account(binding));
    co_return ResetResult{.applied = true, .snapshot = std::move(snapshot)};
}

}  // namespace desktop_lib::commands::provider_oauth::quota
