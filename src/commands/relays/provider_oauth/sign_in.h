#pragma once

#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/services/store.h"
#include "net/task.h"

// Signing in to ChatGPT with a device code: the user types it on a page of the account service
// while we ask there whether it has happened. What is in progress is gone with the process.
namespace desktop_lib::commands::provider_oauth {

struct LoginStart {
    std::string login_id;
    std::string user_code;
    std::string verification_uri;
    std::int64_t expires_at = 0;
    std::uint64_t interval = 0;  // Seconds from one poll to the next.

    static constexpr auto fields = std::tuple{
        json::required("loginId", &LoginStart::login_id),
        json::required("userCode", &LoginStart::user_code),
        json::required("verificationUri", &LoginStart::verification_uri),
        json::required("expiresAt", &LoginStart::expires_at),
        json::required("interval", &LoginStart::interval),
    };
};

enum class LoginStatus { pending, complete };
constexpr auto json_names(LoginStatus) {
    return std::array{json::named("pending", LoginStatus::pending),
                      json::named("complete", LoginStatus::complete)};
}

struct LoginPoll {
    LoginStatus status = LoginStatus::pending;
    std::uint64_t interval = 0;
    std::optional<custom_relay::SavedCustomRelay> saved;

    static constexpr auto fields = std::tuple{
        json::required("status", &LoginPoll::status),
        json::required("interval", &LoginPoll::interval),
        json::optional("saved", &LoginPoll::saved),
    };
};

// For a new service of that name, or for the one that is named.
Task<LoginStart> start_sign_in(App& app, std::string owner_user_id, Provider provider,
                               std::string name, std::optional<std::string> service_id);
// Once the user has agreed, stores the account and ties the service to it.
Task<LoginPoll> poll_sign_in(App& app, std::string owner_user_id, std::string login_id);
// At any moment; a poll that is under way then comes to nothing.
void cancel_sign_in(const std::string& owner_user_id, const std::string& login_id);

// After the list of services was lost: gives each account a new one, so that its user sees that he
// is signed in, and can sign out. The caller holds the lock of the services.
void restore_services(App& app, const std::vector<Account>& accounts);

}  // namespace desktop_lib::commands::provider_oauth
