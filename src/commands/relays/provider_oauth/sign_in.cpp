#include "commands/relays/provider_oauth/sign_in.h"

#include "base/crypto.h"
#include "base/log.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/provider_oauth/auth.h"
#include "commands/relays/services/rules.h"
#include "deployment.h"

namespace desktop_lib::commands::provider_oauth {

using custom_relay::CustomRelayAccount;
using custom_relay::CustomRelayService;
using custom_relay::SavedCustomRelay;
using json::Object;

namespace {

constexpr std::size_t most_at_once = 32;

struct SignIn {
    const std::string owner, name;
    const std::optional<std::string> service_id;
    const std::string device_auth_id, user_code;
    const std::int64_t expires_at;

    TaskMutex polling;  // Held during a poll. Guards the next three members.
    std::int64_t interval;
    std::int64_t next_poll_at;
    std::optional<Account> account;  // The new account, until it is stored.

    std::mutex ending;  // Held while the account is stored. Guards `cancelled`.
    bool cancelled = false;
};

// Returns the sign-ins in progress, by their ids.
Guarded<std::map<std::string, std::shared_ptr<SignIn>>>& in_progress() {
    static auto* all = new Guarded<std::map<std::string, std::shared_ptr<SignIn>>>;
    return *all;
}

std::shared_ptr<SignIn> find(const std::string& owner, const std::string& login_id) {
    return in_progress().with([&](auto& all) -> std::shared_ptr<SignIn> {
        const auto found = all.find(login_id);
        return found != all.end() && found->second->owner == owner ? found->second : nullptr;
    });
}

void forget(const std::string& login_id) {
    in_progress().with([&](auto& all) { all.erase(login_id); });
}

Task<void> forget_later(std::string login_id, std::int64_t expires_at) {
    co_await sleep_for(std::chrono::seconds(std::max<std::int64_t>(expires_at - now(), 1)));
    forget(login_id);
}

std::string account_service(std::string_view path) {
    return std::string(deployment::account_service) + std::string(path);
}

// ---- The account service

struct DeviceCode {
    std::string device_auth_id, user_code;
    std::int64_t expires_in, interval;
};

Task<DeviceCode> request_device_code() {
    const auto reply = co_await auth::request_json(
        auth::post_json(deployment::outside(account_service("/api/accounts/deviceauth/usercode")),
                        Object{{"client_id", deployment::codex_client_id}}));
    if (reply.status == 401 || reply.status == 403) {
        log_line("provider oauth login start rejected: HTTP {}", reply.status);
        throw Failure(
            "无法开始账号登录，授权服务拒绝了当前连接。请检查系统代理或 TUN "
            "模式及网络环境后重试。");
    }
    auth::ensure_success(reply);
    const auto& response = reply.value;
    co_return DeviceCode{
        .device_auth_id = auth::text_field(response, "device_auth_id"),
        .user_code = auth::text_field(response, "user_code"),
        .expires_in = std::clamp<std::int64_t>(auth::number(response, "expires_in", 900), 1, 1800),
        .interval = std::clamp<std::int64_t>(auth::number(response, "interval", 5), 1, 60)};
}

// A code that the account service issues once the user has confirmed the sign-in. It can be
// exchanged for tokens.
struct Grant {
    std::string code, verifier;
};

// Asks the account service for the code that can be exchanged for tokens. Returns nothing if the
// user hasn't confirmed the sign-in yet.
Task<std::optional<Grant>> ask_for_grant(SignIn& sign_in) {
    const auto response = co_await auth::send(auth::post_json(
        deployment::outside(account_service("/api/accounts/deviceauth/token")),
        Object{{"device_auth_id", sign_in.device_auth_id}, {"user_code", sign_in.user_code}}));
    if (response->status == 403 || response->status == 404) co_return std::nullopt;
    const auto reply = co_await auth::read_json(*response);

    const auto* error = reply.value["error"].string();
    const std::string code = error ? *error : "";
    if (code == "authorization_pending") co_return std::nullopt;
    if (code == "slow_down") {
        sign_in.interval += 5;
        sign_in.next_poll_at = now() + sign_in.interval;
        co_return std::nullopt;
    }
    if (code == "access_denied") throw Failure("您已取消授权，可重新登录。");
    if (code == "expired_token") throw Failure("验证码已过期，请重新登录。");
    auth::ensure_success(reply);
    co_return Grant{auth::text_field(reply.value, "authorization_code"),
                    auth::text_field(reply.value, "code_verifier")};
}

Task<Account> exchange(Grant grant, std::string owner) {
    const auto reply = co_await auth::request_json(
        auth::post_form(deployment::outside(auth::token_address()),
                        {{"grant_type", "authorization_code"},
                         {"client_id", deployment::codex_client_id},
                         {"code", grant.code},
                         {"code_verifier", grant.verifier},
                         {"redirect_uri", account_service("/deviceauth/callback")}}));
    auth::ensure_success(reply);
    Account account{.id = crypto::new_uuid(),
                    .owner = std::move(owner),
                    .token_endpoint = auth::token_address(),
                    .api_base = auth::codex_backend(),
                    .generation = 1};
    auth::apply_tokens(account, reply.value);
    if (account.label.empty()) account.label = account.identity;
    co_return account;
}

// ---- Storing the account and its service

// Gives the new account the id of the service's old account, so that it replaces that one.
void reuse_account_id(Account& account, const CustomRelayService& service, Manager& manager) {
    account.id = service.oauth->account_id;
    const auto accounts = manager.accounts();
    const auto present = std::ranges::find_if(accounts, [&](const Account& other) {
        return other.owner == account.owner && other.id == account.id;
    });
    // If the accounts file was lost, accept any account, because that is the only way to repair the
    // service.
    if (present == accounts.end()) return;
    if (present->identity != account.identity) throw Failure(another_account);
    account.generation = present->generation + 1;
}

CustomRelayService new_service(const std::string& name, const CustomRelayAccount& bucket) {
    return {.id = crypto::new_uuid(),
            .name = name,
            .base_url = auth::codex_backend(),
            .website_url = deployment::chatgpt,
            .slug_key = custom_relay::slug_key_from(name, bucket.services)};
}

// Throws a Failure if a sign-in may not create a service with this name, or may not renew the
// service with this id.
void check_target(App& app, const std::string& owner, const std::string& name,
                  const std::optional<std::string>& service_id, Provider provider) {
    if (provider != Provider::chatgpt) throw Failure(not_supported);
    const auto valid_name = custom_relay::validate_name(name);
    const auto store = custom_relay::read_store(custom_relay::store_path(app));
    const auto* bucket = store.bucket(owner);
    const auto account = bucket ? *bucket : CustomRelayAccount();
    const auto service = std::ranges::find(account.services, service_id, &CustomRelayService::id);
    const bool exists = service != account.services.end();
    if (!exists || valid_name != service->name) {
        custom_relay::reject_duplicate_name(account.services, valid_name, service_id);
    }
    if (!service_id) return custom_relay::check_service_limit(account);
    if (!exists) throw Failure("该服务不存在，请刷新后重试");
    if (!service->oauth || service->oauth->provider != Provider::chatgpt) {
        throw Failure("该供应商的账号类型不匹配。");
    }
}

SavedCustomRelay commit_service(App& app, const SignIn& sign_in, Account account) {
    const std::scoped_lock lock(custom_relay::mutation_lock());
    const auto& [owner, id] = std::tie(sign_in.owner, sign_in.service_id);
    check_target(app, owner, sign_in.name, id, account.provider);
    auto& accounts = manager(app);
    const auto path = custom_relay::store_path(app);
    auto store = custom_relay::read_store(path);

    auto& bucket = store.bucket_for_write(owner);
    const auto name = custom_relay::validate_name(sign_in.name);
    if (!id) bucket.services.push_back(new_service(name, bucket));
    const auto service = id ? std::ranges::find(bucket.services, *id, &CustomRelayService::id)
                            : std::prev(bucket.services.end());
    if (service == bucket.services.end()) throw Failure("供应商已删除");
    if (id) reuse_account_id(account, *service, accounts);
    service->name = name;
    service->oauth = Binding{account.provider, account.id};

    try {
        accounts.put(account);
        custom_relay::write_store(path, store);
    } catch (const Failure&) {
        // Remove a new account again, because no service uses it. If the service existed before,
        // its account keeps the new tokens.
        if (!id) {
            try {
                accounts.remove(owner, account.id);
            } catch (const Failure&) {
                // Ignore the error: the account is no longer in memory, and the next change removes
                // it from the file.
            }
        }
        throw;
    }
    return {service->id, summary_of(store, owner)};
}

SavedCustomRelay finish(App& app, SignIn& sign_in) {
    // Lock this, so that the user can't cancel the sign-in while the account is being stored.
    const std::scoped_lock lock(sign_in.ending);
    if (sign_in.cancelled || sign_in.expires_at <= now()) {
        throw Failure("登录请求已取消或过期，请重新登录。");
    }
    return commit_service(app, sign_in, *sign_in.account);
}

}  // namespace

void restore_services(App& app, const std::vector<Account>& accounts) {
    if (accounts.empty()) return;
    const auto path = custom_relay::store_path(app);
    auto store = custom_relay::read_store(path);
    for (const auto& account : accounts) {
        const auto binding = account.binding().binding;
        auto& bucket = store.bucket_for_write(account.owner);
        if (std::ranges::count(bucket.services, binding, &CustomRelayService::oauth) > 0) continue;
        std::string name = "ChatGPT";
        for (int i = 2; custom_relay::name_taken(bucket.services, name); ++i) {
            name = fmt::format("ChatGPT{}", i);
        }
        auto service = new_service(name, bucket);
        service.oauth = binding;
        bucket.services.push_back(std::move(service));
    }
    store.replaces_lost_store.reset();
    custom_relay::write_store(path, store);
}

Task<LoginStart> start_sign_in(App& app, std::string owner_user_id, Provider provider,
                               std::string name, std::optional<std::string> service_id) {
    const auto owner = custom_relay::checked_owner(owner_user_id);
    co_await blocking([&] {
        check_target(app, owner, name, service_id, provider);
        manager(app);
    });
    if (in_progress().with([](auto& all) { return all.size(); }) >= most_at_once) {
        throw Failure("登录请求过多，请先关闭其他授权窗口。");
    }
    const auto code = co_await request_device_code();

    const auto login_id = crypto::new_uuid();
    const auto expires_at = now() + code.expires_in;
    const std::shared_ptr<SignIn> sign_in(new SignIn{.owner = owner,
                                                     .name = name,
                                                     .service_id = service_id,
                                                     .device_auth_id = code.device_auth_id,
                                                     .user_code = code.user_code,
                                                     .expires_at = expires_at,
                                                     .interval = code.interval,
                                                     .next_poll_at = now() + code.interval});
    in_progress().with([&](auto& all) { all[login_id] = sign_in; });
    app.background().start(forget_later(login_id, expires_at));
    co_return LoginStart{.login_id = login_id,
                         .user_code = code.user_code,
                         .verification_uri = deployment::outside(account_service("/codex/device")),
                         .expires_at = expires_at,
                         .interval = static_cast<std::uint64_t>(code.interval)};
}

Task<LoginPoll> poll_sign_in(App& app, std::string owner_user_id, std::string login_id) {
    const auto owner = custom_relay::checked_owner(owner_user_id);
    const auto sign_in = find(owner, login_id);
    if (!sign_in) throw Failure("登录请求已结束，请重新登录。");
    const auto turn = co_await sign_in->polling.lock();
    {
        const std::scoped_lock lock(sign_in->ending);
        if (sign_in->cancelled || sign_in->expires_at <= now()) {
            throw Failure("登录请求已取消或过期，请重新登录。");
        }
    }

    // If an earlier poll got an account but couldn't save it, save that account now. The account
    // service issues the tokens of a sign-in only once.
    if (!sign_in->account && now() >= sign_in->next_poll_at) {
        sign_in->next_poll_at = now() + sign_in->interval;
        if (auto grant = co_await ask_for_grant(*sign_in)) {
            sign_in->account = co_await exchange(std::move(*grant), owner);
        }
    }
    if (!sign_in->account) {
        co_return LoginPoll{.interval = static_cast<std::uint64_t>(sign_in->interval)};
    }
    auto saved = co_await blocking([&] { return finish(app, *sign_in); });
    forget(login_id);
    co_return LoginPoll{.status = LoginStatus::complete, .saved = std::move(saved)};
}

void cancel_sign_in(const std::string& owner_user_id, const std::string& login_id) {
    const auto sign_in = find(custom_relay::checked_owner(owner_user_id), login_id);
    if (!sign_in) return;
    {
        const std::scoped_lock lock(sign_in->ending);
        sign_in->cancelled = true;
    }
    forget(login_id);
}

}  // namespace desktop_lib::commands::provider_oauth
