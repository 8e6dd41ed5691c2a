#pragma once

#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/services/store.h"
#include "net/task.h"

// Signing in to ChatGPT with a device code. The user enters the code on a page of the account
// service, while we ask that service again and again whether it has happened. If the process ends,
// the user has to start again.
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

// Starts a sign-in to ChatGPT for a new relay service with this name, or for the existing relay
// service with this id.
Task<LoginStart> start_sign_in(App& app, std::string owner_user_id, Provider provider,
                               std::string name, std::optional<std::string> service_id);
// Asks the account service whether the user has agreed. If so, stores the account, and creates or
// updates the relay service that uses it.
Task<LoginPoll> poll_sign_in(App& app, std::string owner_user_id, std::string login_id);
// Cancels a sign-in at any time. If a poll is in progress, it fails.
void cancel_sign_in(const std::string& owner_user_id, const std::string& login_id);

// Creates a relay service for each account after the list of relay services was lost. Otherwise,
// the user would still be signed in without seeing it, and couldn't sign out. The caller holds
// `custom_relay::mutation_lock`.
void restore_services(App& app, const std::vector<Account>& accounts);

}  // namespace desktop_lib::commands::provider_oauth
