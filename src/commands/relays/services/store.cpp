#include "commands/relays/services/store.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace desktop_lib::commands::custom_relay {

namespace {

constexpr std::size_t most_owners = 16;

// If `action` fails, logs the cause and throws a Failure with this message for the user.
template <class F>
auto or_log_and_fail(F action, std::string_view log_start, const std::string& message) {
    try {
        return action();
    } catch (const Failure& failure) {
        log_line("{}: {}", log_start, failure.message());
        throw Failure(message);
    }
}

CustomRelayServiceSummary summary_of(const CustomRelayService& service) {
    return {.id = service.id,
            .name = service.name,
            .base_url = service.base_url,
            .website_url = service.website_url,
            .has_api_key = !service.api_key.empty(),
            .oauth = service.oauth,
            .slug_key = relay_key_of(service)};
}

}  // namespace

const CustomRelayAccount* CustomRelayStore::bucket(const std::string& owner) const {
    const auto found = std::ranges::find(accounts, owner, &CustomRelayAccount::owner_user_id);
    return found == accounts.end() ? nullptr : &*found;
}

CustomRelayAccount& CustomRelayStore::bucket_for_write(const std::string& owner) {
    const auto found = std::ranges::find(accounts, owner, &CustomRelayAccount::owner_user_id);
    if (found != accounts.end()) {
        std::rotate(found, found + 1, accounts.end());
    } else {
        while (accounts.size() >= most_owners) accounts.erase(accounts.begin());
        accounts.push_back({.owner_user_id = owner});
    }
    return accounts.back();
}

void CustomRelayStore::normalize() {
    std::erase_if(accounts, [](const auto& account) { return account.owner_user_id.empty(); });
    for (auto& account : accounts) {
        account.korvel_position =
            std::min<std::uint64_t>(account.korvel_position, account.services.size());
    }
    version = 3;
}

CustomRelaySummary summary_of(const CustomRelayStore& store, const std::string& owner) {
    const auto* account = store.bucket(owner);
    if (!account) return {};
    CustomRelaySummary summary{.korvel_position = std::min<std::uint64_t>(
                                   account->korvel_position, account->services.size())};
    for (const auto& service : account->services) summary.services.push_back(summary_of(service));
    return summary;
}

std::mutex& mutation_lock() {
    static std::mutex lock;
    return lock;
}

std::filesystem::path store_path(App& app) {
    const auto& folder = app.folders().data;
    or_log_and_fail([&] { files::make_folders(folder); }, "custom relay app data dir create failed",
                    "无法访问应用数据目录，请稍后重试");
    return folder / "custom-relay.json";
}

std::filesystem::path accounts_path(std::filesystem::path store_path) {
    return store_path.replace_filename("provider-oauth.json");
}

CustomRelayStore read_store(const std::filesystem::path& path) {
    const auto text = or_log_and_fail(
        [&] {
            auto bytes = files::read_if_exists(path);
            if (bytes && !text::is_valid_utf8(*bytes)) throw Failure("not UTF-8");
            return bytes;
        },
        "custom relay store read failed", "无法读取已保存的自定义中转配置");
    if (!text) {
        CustomRelayStore store;
        if (files::is_file(accounts_path(path))) store.replaces_lost_store = true;
        return store;
    }
    auto store = or_log_and_fail([&] { return json::read<CustomRelayStore>(*text); },
                                 "custom relay store parse failed",
                                 "已保存的自定义中转配置无法读取，请清除后重新配置");
    store.normalize();
    return store;
}

void write_store(const std::filesystem::path& path, const CustomRelayStore& store) {
    or_log_and_fail(
        [&] {
            files::write_atomic(path,
                                json::to_text(store, json::Keys::as_given, json::Layout::indented));
        },
        "custom relay store write failed", "无法保存自定义中转配置，请检查磁盘权限后重试");
}

std::string checked_owner(const std::string& owner_user_id) {
    const auto owner = text::trim(owner_user_id);
    if (owner.empty() || owner.size() > 128) throw Failure("请先登录后再配置自定义中转站");
    return std::string(owner);
}

CustomRelayService find_service(App& app, const std::string& owner, const std::string& id) {
    const auto store = read_store(store_path(app));
    if (const auto* account = store.bucket(owner)) {
        for (const auto& service : account->services) {
            if (service.id == id) return service;
        }
    }
    throw Failure("该服务不存在，请刷新后重试");
}

std::string relay_key_of(const CustomRelayService& service) {
    if (!service.slug_key.empty()) return service.slug_key;
    auto key = service.id;
    std::erase(key, '-');
    return std::string(text::first_characters(key, 8));
}

std::optional<std::vector<provider_oauth::OwnedBinding>> oauth_bindings(App& app) {
    const auto store = read_store(store_path(app));
    if (store.accounts.empty() || store.replaces_lost_store == true) return {};
    std::vector<provider_oauth::OwnedBinding> bindings;
    for (const auto& account : store.accounts) {
        for (const auto& service : account.services) {
            if (service.oauth) bindings.push_back({account.owner_user_id, *service.oauth});
        }
    }
    return bindings;
}

}  // namespace desktop_lib::commands::custom_relay
