#pragma once

#include "base/files.h"
#include "bridge/app.h"
#include "commands/relays/account_binding.h"
#include "net/runtime.h"

// The accounts that users have signed in for their relay services, kept in "provider-oauth.json"
// with their tokens. Times are whole seconds since 1970.
namespace desktop_lib::commands::provider_oauth {

// Callers compare with them to learn that only a new sign-in helps.
inline constexpr auto sign_in_again = "账号授权已失效，请在 Pivra 中重新登录该账号。";
inline constexpr auto another_account = "登录账号或工作区与原账号不一致，请添加为新的供应商。";
inline constexpr auto not_supported = "此账号登录方式已停止支持，当前仅支持 ChatGPT。";

// Nobody was there to be asked, so nothing has been done: it may work later.
class Unreachable : public Failure {
    using Failure::Failure;
};

std::int64_t now();

struct Account {
    std::string id;
    std::string owner;
    Provider provider = Provider::chatgpt;
    std::string identity;  // The user and the workspace, with a colon between.
    std::string label;
    std::string access_token;
    std::string refresh_token;
    std::string github_token;  // Of providers that can't be used any more, like the next.
    std::int64_t github_expires_at = 0;
    std::int64_t expires_at = 0;
    std::string token_endpoint;
    std::string api_base;
    bool reauth = false;           // Only a new sign-in helps.
    std::uint64_t generation = 0;  // Changes with the tokens.

    // Not saved: no attempt to renew the tokens before that.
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

// A reset credit that was asked to be spent. Saved before the request leaves, so that nothing makes
// us spend a second one in its place.
struct PendingReset {
    std::string id;
    bool applied = false;  // The service has confirmed it.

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

// Owns the accounts and keeps their tokens fresh. One for the whole process, until it ends.
// Callable from any thread; what is no Task blocks while the file is written.
//
// A change that can't be saved stays in memory, its caller gets a Failure, and the next change is
// saved together with it.
class Manager {
 public:
    // Gets new tokens for an account. Fails with `sign_in_again` or `another_account` when there
    // will never be any, as Unreachable when nobody was asked.
    using Refresh = std::function<Task<void>(Account&)>;

    Manager(std::filesystem::path path, Refresh refresh);

    // The account as it is, whatever its tokens are worth.
    Account account(const OwnedBinding& binding);
    std::vector<Account> accounts();

    // Puts it in the place of the one with the same owner and id, if there is one.
    void put(const Account& account);
    void remove(const std::string& owner, const std::string& account_id);
    // Removes all accounts that no service uses.
    void retain_bindings(const std::vector<OwnedBinding>& bindings);

    // The account with a token that lasts for a while. However many ask, the tokens are renewed
    // once.
    Task<Account> valid_account(OwnedBinding binding);
    // The same after the service has refused a token.
    Task<Account> valid_account_after_rejection(OwnedBinding binding, std::string refused_token);
    // The same with new tokens in any case.
    Task<Account> renewed_account(OwnedBinding binding);

    // For the end of the program: begins no renewal any more and waits, at most so long, for those
    // under way. Their old tokens are void already.
    void finish(std::chrono::milliseconds patience);

    // Fails when the tokens are not those of that generation any more.
    void check_generation(const OwnedBinding& binding, std::uint64_t generation);

    std::optional<PendingReset> pending_reset(const std::string& account_id);
    // On disk when this returns. Fails unless the account still has the tokens of that generation.
    void begin_reset(const OwnedBinding& binding, std::uint64_t generation, const std::string& id);
    void confirm_reset(const std::string& account_id, const std::string& id);

 private:
    class Renewal;
    Task<Account> usable_account(OwnedBinding binding, std::function<bool(const Account&)> is_good);
    Task<Account> renew(Account account, TaskMutex::Held turn);
    // What takes the file's place next, with room for all that it may hold.
    using Room = std::unique_ptr<files::Replacement>;
    Room make_room();
    Account commit_refresh(const Account& before, const Account& after, Room room);
    TaskMutex refresh_lock(const std::string& account_id);

    Account* find(const std::string& owner, const std::string& account_id);
    void change_and_save(Room room = {});
    void save_if_changed(Room room = {});

    const std::filesystem::path path_;
    const Refresh refresh_;

    std::mutex mutex_;  // Guards the next four.
    Store store_;
    bool changed_ = false;  // Since it was last saved.
    int renewing_ = 0;
    bool finishing_ = false;
    std::condition_variable renewed_;

    std::mutex locks_mutex_;
    std::map<std::string, TaskMutex> refresh_locks_;  // By the account's id.
};

// Reads the accounts and begins to keep their tokens fresh when it is called first. Fails when they
// can't be read; then the next call tries again.
Manager& manager(App& app);

}  // namespace desktop_lib::commands::provider_oauth
