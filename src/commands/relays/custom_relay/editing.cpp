#include "commands/relays/custom_relay/editing.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/services/rules.h"

namespace desktop_lib::commands::custom_relay {

namespace {

std::string add_service(CustomRelayAccount& account, CustomRelayService service) {
    check_service_limit(account);
    if (service.api_key.empty()) throw Failure("请填写 API Key");
    reject_duplicate_name(account.services, service.name);
    service.id = crypto::new_uuid();
    service.slug_key = slug_key_from(service.name, account.services);
    account.services.push_back(std::move(service));
    return account.services.back().id;
}

void change_service(CustomRelayAccount& account, const std::string& id,
                    const CustomRelayService& wanted) {
    const auto service = std::ranges::find(account.services, id, &CustomRelayService::id);
    if (service == account.services.end()) throw Failure("该服务不存在，请刷新后重试");
    if (wanted.name != service->name) reject_duplicate_name(account.services, wanted.name, id);
    if (service->oauth && (wanted.base_url != service->base_url || !wanted.api_key.empty())) {
        throw Failure("账号登录供应商的地址与凭据由授权服务管理，请使用重新登录。");
    }
    service->name = wanted.name;
    service->base_url = wanted.base_url;
    service->website_url = wanted.website_url;
    if (!wanted.api_key.empty()) service->api_key = wanted.api_key;
}

void remove_service(App& app, CustomRelayAccount& account, const std::string& id) {
    const auto service = std::ranges::find(account.services, id, &CustomRelayService::id);
    if (service == account.services.end()) return;
    if (service->oauth) {
        provider_oauth::manager(app).remove(account.owner_user_id, service->oauth->account_id);
    }
    const auto index = static_cast<std::uint64_t>(service - account.services.begin());
    if (index < account.korvel_position) --account.korvel_position;
    account.services.erase(service);
}

// Returns the services in the order of `ids`, or nothing if `ids` doesn't name each exactly once.
std::optional<std::vector<CustomRelayService>> in_order(std::vector<CustomRelayService> services,
                                                        const std::vector<std::string>& ids) {
    if (ids.size() != services.size()) return std::nullopt;
    std::vector<CustomRelayService> sorted;
    for (const auto& id : ids) {
        const auto service = std::ranges::find(services, id, &CustomRelayService::id);
        if (service == services.end()) return std::nullopt;
        sorted.push_back(std::move(*service));
        services.erase(service);
    }
    return sorted;
}

}  // namespace

std::string apply_save(CustomRelayStore& store, const std::string& owner,
                       const SaveCustomRelayConfig& config) {
    CustomRelayService wanted;
    wanted.name = validate_name(config.name);
    wanted.base_url = normalize_base_url(config.base_url);
    wanted.website_url = normalize_website_url(config.website_url);
    if (config.api_key && !text::trim(*config.api_key).empty()) {
        wanted.api_key = validate_api_key(*config.api_key);
    }

    auto& account = store.bucket_for_write(owner);
    if (!config.id) return add_service(account, std::move(wanted));
    change_service(account, *config.id, wanted);
    return *config.id;
}

CustomRelaySummary read_config(App& app, const std::string& owner_user_id) {
    const auto owner = checked_owner(owner_user_id);
    return summary_of(read_store(store_path(app)), owner);
}

SavedCustomRelay save_config(App& app, const std::string& owner_user_id,
                             const SaveCustomRelayConfig& config) {
    const std::scoped_lock lock(mutation_lock());
    const auto owner = checked_owner(owner_user_id);
    const auto path = store_path(app);
    auto store = read_store(path);
    const auto id = apply_save(store, owner, config);
    write_store(path, store);
    return {id, summary_of(store, owner)};
}

CustomRelaySummary delete_config(App& app, const std::string& owner_user_id,
                                 const std::string& id) {
    const std::scoped_lock lock(mutation_lock());
    const auto owner = checked_owner(owner_user_id);
    const auto path = store_path(app);
    auto store = read_store(path);
    if (store.bucket(owner)) remove_service(app, store.bucket_for_write(owner), id);
    store.normalize();
    write_store(path, store);
    return summary_of(store, owner);
}

CustomRelaySummary reorder_services(App& app, const std::string& owner_user_id,
                                    const ReorderCustomRelay& order) {
    const std::scoped_lock lock(mutation_lock());
    const auto owner = checked_owner(owner_user_id);
    const auto path = store_path(app);
    auto store = read_store(path);

    const auto* present = store.bucket(owner);
    auto services = present ? in_order(present->services, order.ids) : std::nullopt;
    if (!services || order.korvel_position > services->size()) {
        throw Failure("排序未生效：列表已发生变化，请重试");
    }
    auto& account = store.bucket_for_write(owner);
    account.services = std::move(*services);
    account.korvel_position = order.korvel_position;
    write_store(path, store);
    return summary_of(store, owner);
}

}  // namespace desktop_lib::commands::custom_relay
