#include "commands/relays/provider_oauth/provider_oauth.h"

#include "base/crypto.h"
#include "base/log.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/provider_oauth/quota.h"
#include "commands/relays/provider_oauth/sign_in.h"
#include "commands/relays/services/store.h"

namespace desktop_lib::commands::provider_oauth {

using namespace std::chrono_literals;

namespace {

struct OAuthStatus {
    std::string label;
    bool needs_login = false;
    std::int64_t expires_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("label", &OAuthStatus::label),
        json::required("needsLogin", &OAuthStatus::needs_login),
        json::required("expiresAt", &OAuthStatus::expires_at),
    };
};

// Returns the account that a relay service uses.
Task<OwnedBinding> binding_of(App& app, std::string owner_user_id, std::string service_id) {
    const auto owner = custom_relay::checked_owner(owner_user_id);
    const auto service =
        co_await blocking([&] { return custom_relay::find_service(app, owner, service_id); });
    if (!service.oauth) throw Failure("该供应商未使用账号登录。");
    co_return OwnedBinding{owner, *service.oauth};
}

Task<OAuthStatus> status(App& app, std::string owner_user_id, std::string service_id,
                         bool refresh_token) {
    const auto binding = co_await binding_of(app, owner_user_id, service_id);
    auto& accounts = manager(app);
    const auto account =
        refresh_token ? co_await accounts.renewed_account(binding) : accounts.account(binding);
    co_return OAuthStatus{account.label, account.reauth, account.expires_at};
}

Task<quota::Snapshot> read_quota(App& app, std::string owner_user_id, std::string service_id,
                                 bool force) {
    const auto binding = co_await binding_of(app, owner_user_id, service_id);
    co_return co_await quota::load(manager(app), binding, force);
}

Task<quota::ResetResult> reset_quota(App& app, std::string owner_user_id, std::string service_id,
                                     std::string request_id, std::string confirmation) {
    const auto binding = co_await binding_of(app, owner_user_id, service_id);
    // The page sends this text once the user has agreed to spend a credit, which resets the usage
    // limits of the ChatGPT account.
    if (confirmation != "SPEND_ONE_RATE_LIMIT_CREDIT" || !crypto::parse_uuid(request_id)) {
        throw Failure("请核对账号和恢复次数后再确认。");
    }
    co_return co_await quota::reset(manager(app), binding, request_id);
}

}  // namespace

void on_start(App& app) {
    try {
        manager(app);
    } catch (const Failure&) {
        log_line("provider oauth credential store unavailable");
    }
}

void on_exit(App& app) {
    // If tokens are being renewed, wait as long as the account service may take to respond. If the
    // new tokens were lost, the user would have to sign in again.
    manager(app).finish(35s);
}

void add_commands(Commands& commands) {
    commands.in_background("start_provider_oauth", start_sign_in, "ownerUserId", "provider", "name",
                           "serviceId");
    commands.in_background("poll_provider_oauth", poll_sign_in, "ownerUserId", "loginId");
    commands.in_order("cancel_provider_oauth", cancel_sign_in, "ownerUserId", "loginId");
    commands.in_background("provider_oauth_status", status, "ownerUserId", "serviceId",
                           "refreshToken");
    commands.in_background("provider_oauth_quota", read_quota, "ownerUserId", "serviceId", "force");
    commands.in_background("reset_provider_oauth_quota", reset_quota, "ownerUserId", "serviceId",
                           "requestId", "confirmation");
}

}  // namespace desktop_lib::commands::provider_oauth
