#include "commands/relays/provider_oauth/accounts.h"

#include "base/files.h"
#include "base/leftovers.h"
#include "base/log.h"
#include "base/times.h"
#include "commands/relays/provider_oauth/auth.h"
#include "commands/relays/provider_oauth/sign_in.h"
#include "commands/relays/services/store.h"

namespace desktop_lib::commands::provider_oauth {

using namespace std::chrono_literals;

namespace {

constexpr std::int64_t renew_before_s = 60, pause_after_failure_s = 30;

constexpr auto not_saved = "无法保存账号授权，请检查磁盘空间和文件权限后重试。";
constexpr auto not_now = "账号授权暂时无法刷新，请稍后重试。";

bool is_store(const std::string& text) {
    try {
        json::read<Store>(text);
        return true;
    } catch (const Failure&) {
        return false;
    }
}

Store read_store(const std::filesystem::path& path) {
    std::optional<std::string> text;
    try {
        // Korvel may have ended after writing new tokens into a temporary file, but before that
        // file replaced the accounts file. Replace the accounts file now, because the old tokens
        // are void.
        files::finish_replacement(path, is_store);
        text = files::read_if_exists(path);
    } catch (const Failure&) {
        throw Failure(not_saved);
    }
    if (!text) return {};
    try {
        return json::read<Store>(*text);
    } catch (const Failure&) {
        throw Failure("无法读取账号授权文件，请检查文件是否损坏。");
    }
}

bool has_valid_token(const Account& account) {
    return account.expires_at > now() + renew_before_s;
}

// Returns whether the account's tokens can't be renewed yet, because the last attempt has just
// failed. Ignores a pause that ends far in the future, because it was set while the clock was
// wrong.
bool is_paused(const Account& account) {
    const auto left = account.refresh_blocked_until - now();
    return left > 0 && left <= pause_after_failure_s;
}

}  // namespace

std::int64_t now() {
    return times::now_ms() / 1000;
}

Manager::Manager(std::filesystem::path path, Refresh refresh)
    : path_(std::move(path)),
      refresh_(std::move(refresh)),
      store_(provider_oauth::read_store(path_)) {}

// ---- The store

void Manager::change_and_save(NextFile next_file) {
    changed_ = true;
    save_if_changed(std::move(next_file));
}

void Manager::save_if_changed(NextFile next_file) {
    if (!changed_) return;
    const bool has_new_tokens = next_file != nullptr;
    try {
        if (!next_file) next_file = std::make_unique<files::Replacement>(path_);
        next_file->write(json::to_text(store_));
        // On a full btrfs disk, replacing the file can fail. If it does, keep the new tokens in a
        // file beside it, where `read_store` finds them.
        if (has_new_tokens) next_file->keep();
        next_file->commit();
    } catch (const Failure&) {
        throw Failure(not_saved);
    }
    changed_ = false;
}

Manager::NextFile Manager::reserve_file() {
    constexpr std::size_t growth = 64 << 10;  // New tokens may be longer.
    const std::scoped_lock lock(mutex_);
    try {
        auto next_file = std::make_unique<files::Replacement>(path_);
        next_file->reserve(json::to_text(store_).size() + growth);
        return next_file;
    } catch (const Failure&) {
        throw Failure(not_saved);
    }
}

Account* Manager::find(const std::string& owner, const std::string& account_id) {
    const auto found = std::ranges::find_if(store_.accounts, [&](const Account& account) {
        return account.owner == owner && account.id == account_id;
    });
    return found == store_.accounts.end() ? nullptr : &*found;
}

Account Manager::account(const OwnedBinding& binding) {
    if (binding.binding.provider != Provider::chatgpt) throw Failure(not_supported);
    const std::scoped_lock lock(mutex_);
    const auto* account = find(binding.owner, binding.binding.account_id);
    if (!account || account->provider != Provider::chatgpt) throw Failure(sign_in_again);
    return *account;
}

std::vector<Account> Manager::accounts() {
    const std::scoped_lock lock(mutex_);
    return store_.accounts;
}

void Manager::put(const Account& account) {
    const std::scoped_lock lock(mutex_);
    if (auto* present = find(account.owner, account.id)) {
        *present = account;
    } else {
        store_.accounts.push_back(account);
    }
    change_and_save();
}

void Manager::remove(const std::string& owner, const std::string& account_id) {
    const std::scoped_lock lock(mutex_);
    std::erase_if(store_.accounts, [&](const Account& account) {
        return account.owner == owner && account.id == account_id;
    });
    store_.pending_resets.erase(account_id);
    change_and_save();
}

void Manager::retain_bindings(const std::vector<OwnedBinding>& bindings) {
    const std::scoped_lock lock(mutex_);
    const auto removed = std::erase_if(store_.accounts, [&](const Account& account) {
        const OwnedBinding own{account.owner, {account.provider, account.id}};
        return std::ranges::find(bindings, own) == bindings.end();
    });
    std::erase_if(store_.pending_resets, [&](const auto& reset) {
        return std::ranges::find(store_.accounts, reset.first, &Account::id) ==
               store_.accounts.end();
    });
    changed_ = changed_ || removed > 0;
    save_if_changed();
}

// ---- Tokens

TaskMutex Manager::refresh_lock(const std::string& account_id) {
    const std::scoped_lock lock(locks_mutex_);
    return refresh_locks_[account_id];
}

Task<Account> Manager::valid_account(OwnedBinding binding) {
    return usable_account(std::move(binding), [](const Account&) { return true; });
}

Task<Account> Manager::valid_account_after_rejection(OwnedBinding binding,
                                                     std::string refused_token) {
    // Another request may have renewed the tokens since the refusal, so accept any other token.
    return usable_account(std::move(binding),
                          [refused = std::move(refused_token)](const Account& account) {
                              return account.access_token != refused;
                          });
}

Task<Account> Manager::renewed_account(OwnedBinding binding) {
    return usable_account(std::move(binding), [](const Account&) { return false; });
}

Task<Account> Manager::usable_account(OwnedBinding binding,
                                      std::function<bool(const Account&)> is_good) {
    // Only one task at a time renews the tokens. Tasks that have waited here find the new ones.
    auto turn = co_await refresh_lock(binding.binding.account_id).lock();
    const auto account = co_await blocking([&] {
        {
            const std::scoped_lock lock(mutex_);
            save_if_changed();
        }
        return this->account(binding);
    });
    if (account.reauth) throw Failure(sign_in_again);
    if (is_good(account) && has_valid_token(account)) co_return account;
    if (is_paused(account)) throw Failure(not_now);
    // Finish renewing the tokens even if the caller is stopped meanwhile. The account service may
    // already have replaced the refresh token, so its response must not be lost.
    co_return co_await to_the_end(renew(account, std::move(turn)));
}

// Exists while an account's tokens are being renewed, so that `finish` can wait for the new ones.
class Manager::Renewal {
 public:
    explicit Renewal(Manager& manager) : manager_(manager) {
        const std::scoped_lock lock(manager_.mutex_);
        if (manager_.finishing_) throw Failure(not_now);
        ++manager_.renewing_;
    }
    Renewal(const Renewal&) = delete;
    ~Renewal() {
        const std::scoped_lock lock(manager_.mutex_);
        --manager_.renewing_;
        manager_.renewed_.notify_all();
    }

 private:
    Manager& manager_;
};

void Manager::finish(std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex_);
    finishing_ = true;
    renewed_.wait_for(lock, patience, [this] { return renewing_ == 0; });
    // Try again to save changes that could not be saved before.
    save_if_changed();
}

Task<Account> Manager::renew(Account account, TaskMutex::Held) {
    const Renewal under_way(*this);
    // A refresh token works only once. So first make sure that there is space on the disk for the
    // new tokens.
    auto next_file = co_await blocking([&] { return reserve_file(); });
    auto renewed = account;
    std::optional<Failure> failure;
    try {
        co_await refresh_(renewed);
        ++renewed.generation;
        renewed.refresh_blocked_until = 0;
    } catch (const Unreachable&) {
        throw;  // Don't set a pause, so that the next caller can try at once.
    } catch (const Failure& reason) {
        failure = reason;
        renewed.refresh_blocked_until = now() + pause_after_failure_s;
        renewed.reauth = reason.message() == sign_in_again || reason.message() == another_account;
    }
    auto stored =
        co_await blocking([&] { return commit_refresh(account, renewed, std::move(next_file)); });
    if (failure) throw *failure;
    co_return stored;
}

Account Manager::commit_refresh(const Account& before, const Account& after, NextFile next_file) {
    const std::scoped_lock lock(mutex_);
    auto* stored = find(before.owner, before.id);
    if (!stored) throw Failure(sign_in_again);
    // The user has signed in again meanwhile. Keep the tokens of that sign-in.
    if (stored->generation != before.generation) return *stored;
    *stored = after;
    change_and_save(std::move(next_file));
    return after;
}

void Manager::check_generation(const OwnedBinding& binding, std::uint64_t generation) {
    if (account(binding).generation != generation) {
        throw Failure("账号授权已更新，请刷新后重试。");
    }
}

// ---- Reset credits

std::optional<PendingReset> Manager::pending_reset(const std::string& account_id) {
    const std::scoped_lock lock(mutex_);
    const auto found = store_.pending_resets.find(account_id);
    if (found == store_.pending_resets.end()) return std::nullopt;
    return found->second;
}

void Manager::begin_reset(const OwnedBinding& binding, std::uint64_t generation,
                          const std::string& id) {
    const std::scoped_lock lock(mutex_);
    const auto& account_id = binding.binding.account_id;
    const auto* account = find(binding.owner, account_id);
    if (!account) throw Failure(sign_in_again);
    if (account->generation != generation) {
        throw Failure("账号授权已更新，请刷新额度后重试。");
    }
    store_.pending_resets[account_id] = {.id = id};
    change_and_save();
}

void Manager::confirm_reset(const std::string& account_id, const std::string& id) {
    const std::scoped_lock lock(mutex_);
    const auto reset = store_.pending_resets.find(account_id);
    if (reset != store_.pending_resets.end() && reset->second.id == id) {
        reset->second.applied = true;
        changed_ = true;
    }
    save_if_changed();
}

// ---- The application's Manager

namespace {

// Removes accounts that no relay service uses. If the list of relay services was lost, adds a relay
// service for each account instead.
void match_services(App& app, Manager& manager) {
    // Lock the list of relay services. Otherwise, a sign-in could add an account after the list was
    // read, and the account would be removed again.
    const std::scoped_lock lock(custom_relay::mutation_lock());
    std::optional<std::vector<OwnedBinding>> bindings;
    try {
        bindings = custom_relay::oauth_bindings(app);
        if (!bindings) restore_services(app, manager.accounts());
    } catch (const Failure&) {
        log_line("provider oauth skipped cleanup: provider configuration unavailable");
        return;
    }
    try {
        if (bindings) manager.retain_bindings(*bindings);
    } catch (const Failure&) {
        log_line("provider oauth orphan cleanup could not persist");
    }
}

Task<void> renew_in_background(Manager& manager, OwnedBinding binding) {
    try {
        co_await manager.valid_account(std::move(binding));
    } catch (const Failure&) {
        log_line("provider oauth background refresh failed");
    }
}

Task<void> keep_fresh(App& app, Manager& manager) {
    for (;;) {
        co_await blocking([&] { match_services(app, manager); });
        const auto accounts = co_await blocking([&] { return manager.accounts(); });
        for (const auto& account : accounts) {
            if (account.provider != Provider::chatgpt || account.reauth ||
                has_valid_token(account) || is_paused(account)) {
                continue;
            }
            app.background().start(renew_in_background(manager, account.binding()));
        }
        co_await sleep_for(30s);
    }
}

}  // namespace

Manager& manager(App& app) {
    static std::mutex first_use;
    static Manager* instance = nullptr;
    const std::scoped_lock lock(first_use);
    if (!instance) {
        const auto path = custom_relay::accounts_path(custom_relay::store_path(app));
        // Never destroyed, because tasks use it until the process ends.
        instance = new Manager(path, auth::refresh);
        app.background().start(keep_fresh(app, *instance));
    }
    return *instance;
}

}  // namespace desktop_lib::commands::provider_oauth
