#pragma once

#include "base/files.h"
#include "bridge/app.h"
#include "commands/relays/account_binding.h"
#include "net/runtime.h"

// The accounts with which users have signed in for their relay services. They are kept in
// "provider-oauth.json", together with their tokens. Times are whole seconds since 1970.
namespace desktop_lib::commands::provider_oauth {

// Messages of Failures. Callers compare a Failure's message with them, to find out whether the user
// must sign in again.
inline constexpr auto sign_in_again = "账号授权已失效，请在 Pivra 中重新登录该账号。";
inline constexpr auto another_account = "登录账号或工作区与原账号不一致，请添加为新的供应商。";
inline constexpr auto not_supported = "此账号登录方式已停止支持，当前仅支持 ChatGPT。";

// Thrown if a request couldn't reach the account service or ChatGPT. The request had no effect
// there, so it can be sent again.
class Unreachable : public Failure {
    using Failure::Failure;
};

std::int64_t now();

struct Account {
    std::string id;
    std::string owner;
    Provider provider = Provider::chatgpt;
    std::string identity;  // "USER:WORKSPACE", as ChatGPT identifies them.
    std::string label;
    std::string access_token;
    std::string refresh_token;
    // The next two members belong to GitHub accounts, which only earlier versions of Korvel could
    // use.
    std::string github_token;
    std::int64_t github_expires_at = 0;
    std::int64_t expires_at = 0;
    std::string token_endpoint;
    std::string api_base;
    bool reauth = false;           // The user must sign in again.
    std::uint64_t generation = 0;  // Changes whenever the tokens change.

    // The tokens are not renewed before this time, because the last attempt failed. Not saved.
    std::int64_t refresh_blocked_until = 0;

    static constexpr auto fields = std::tuple{
        json::required("id", &Account::id),
        json::required("owner", &Account::owner),
        json::required("provider", &Account::provider),
        json::required("identity", &Account::identity),
        json::required("label", &Account::label),
        json::required("access_token", &Account::access_token),
        json::required("refresh_token", &Account::refresh_token),
        json::required("github_token", &Account::github_token),
        json::defaulted("github_expires_at", &Account::github_expires_at),
        json::required("expires_at", &Account::expires_at),
        json::required("token_endpoint", &Account::token_endpoint),
        json::required("api_base", &Account::api_base),
        json::defaulted("reauth", &Account::reauth),
        json::defaulted("generation", &Account::generation),
    };

    OwnedBinding binding() const { return {owner, {provider, id}}; }
};

// ChatGPT gives users credits, each of which can reset an account's usage limits once. This is a
// credit that is being spent. It is saved before the request is sent, so that a retry uses the same
// id and can't spend a second credit.
struct PendingReset {
    std::string id;
    bool applied = false;  // The service has confirmed that the credit is spent.

    static constexpr auto fields = std::tuple{
        json::required("id", &PendingReset::id),
        json::required("applied", &PendingReset::applied),
    };
};

struct Store {
    std::vector<Account> accounts;
    std::map<std::string, PendingReset> pending_resets;  // By the account's id.

    static constexpr auto fields = std::tuple{
        json::required("accounts", &Store::accounts),
        json::defaulted("pending_resets", &Store::pending_resets),
    };
};

// Owns the accounts and keeps their tokens fresh. The application has one, which lasts until the
// process ends. Callable from any thread. Functions that don't return a Task block while they write
// the file.
//
// If a change can't be saved, the caller gets a Failure, but the change stays in memory. It is
// saved together with the next one.
class Manager {
 public:
    // Gets new tokens for an account. Throws a Failure with `sign_in_again` or `another_account` if
    // the user must sign in again, and Unreachable if the account service couldn't be reached.
    using Refresh = std::function<Task<void>(Account&)>;

    Manager(std::filesystem::path path, Refresh refresh);

    // Returns the account as it is stored, even if its tokens have expired.
    Account account(const OwnedBinding& binding);
    std::vector<Account> accounts();

    // Adds the account, or replaces the one with the same owner and id.
    void put(const Account& account);
    void remove(const std::string& owner, const std::string& account_id);
    // Removes all accounts that no relay service uses. `bindings` names the accounts in use.
    void retain_bindings(const std::vector<OwnedBinding>& bindings);

    // Returns the account with a token that is valid for a while. Renews the tokens if necessary,
    // but only once for all tasks that wait for them.
    Task<Account> valid_account(OwnedBinding binding);
    // Like `valid_account`, but never returns `refused_token`, which ChatGPT has refused.
    Task<Account> valid_account_after_rejection(OwnedBinding binding, std::string refused_token);
    // Like `valid_account`, but always renews the tokens.
    Task<Account> renewed_account(OwnedBinding binding);

    // For the end of the program. Starts no more renewals, and waits for those in progress, at most
    // as long as `patience`: their new tokens must be saved, because the old ones are void.
    void finish(std::chrono::milliseconds patience);

    // Throws a Failure if the account's tokens have changed, so that `generation` is out of date.
    void check_generation(const OwnedBinding& binding, std::uint64_t generation);

    std::optional<PendingReset> pending_reset(const std::string& account_id);
    // Records that the credit with this id is being spent to reset the account's usage limits. When
    // this returns, the file has reached the disk. Throws a Failure if the account's tokens have
    // changed, so that `generation` is out of date.
    void begin_reset(const OwnedBinding& binding, std::uint64_t generation, const std::string& id);
    void confirm_reset(const std::string& account_id, const std::string& id);

 private:
    class Renewal;
    Task<Account> usable_account(OwnedBinding binding, std::function<bool(const Account&)> is_good);
    Task<Account> renew(Account account, TaskMutex::Held turn);
    // The next version of the accounts file, for which enough space is already reserved on the
    // disk.
    using NextFile = std::unique_ptr<files::Replacement>;
    NextFile reserve_file();
    Account commit_refresh(const Account& before, const Account& after, NextFile next_file);
    TaskMutex refresh_lock(const std::string& account_id);

    Account* find(const std::string& owner, const std::string& account_id);
    void change_and_save(NextFile next_file = {});
    void save_if_changed(NextFile next_file = {});

    const std::filesystem::path path_;
    const Refresh refresh_;

    std::mutex mutex_;  // Guards the next four members.
    Store store_;
    bool changed_ = false;  // `store_` has changes that aren't saved.
    int renewing_ = 0;
    bool finishing_ = false;
    std::condition_variable renewed_;

    std::mutex locks_mutex_;
    std::map<std::string, TaskMutex> refresh_locks_;  // By the account's id.
};

// Returns the application's Manager. The first call reads the accounts and begins to keep their
// tokens fresh. Throws a Failure if the accounts can't be read; the next call tries again.
Manager& manager(App& app);

}  // namespace desktop_lib::commands::provider_oauth
