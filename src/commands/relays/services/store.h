#pragma once

#include <filesystem>
#include <mutex>

#include "bridge/app.h"
#include "commands/relays/account_binding.h"

// The relay services that users add themselves, kept in "custom-relay.json". Nothing stays in
// memory: every call reads the file anew. All of this blocks.
namespace desktop_lib::commands::custom_relay {

struct CustomRelayService {
    std::string id;
    std::string name;
    std::string base_url;
    std::string api_key;  // Empty when the service uses an account.
    std::optional<provider_oauth::Binding> oauth;
    std::string website_url;
    std::string slug_key;

    static constexpr auto fields = std::tuple{
        json::required("id", &CustomRelayService::id),
        json::defaulted("name", &CustomRelayService::name),
        json::required("baseUrl", &CustomRelayService::base_url),
        json::required("apiKey", &CustomRelayService::api_key),
        json::left_out("oauth", &CustomRelayService::oauth),
        json::defaulted("websiteUrl", &CustomRelayService::website_url),
        json::defaulted("slugKey", &CustomRelayService::slug_key),
    };
};

// What one signed-in user has.
struct CustomRelayAccount {
    std::string owner_user_id;
    std::uint64_t korvel_position = 0;  // So many services stand above Korvel's own one.
    std::vector<CustomRelayService> services;

    static constexpr auto fields = std::tuple{
        json::required("ownerUserId", &CustomRelayAccount::owner_user_id),
        json::defaulted("korvelPosition", &CustomRelayAccount::korvel_position),
        json::defaulted("services", &CustomRelayAccount::services),
    };
};

struct CustomRelayStore {
    std::uint8_t version = 3;
    std::vector<CustomRelayAccount> accounts;  // Whoever changed something last is last.
    // True when the file before this one was lost: what that one knew may still be wanted.
    std::optional<bool> follows_lost_one;

    static constexpr auto fields = std::tuple{
        json::defaulted("version", &CustomRelayStore::version),
        json::defaulted("accounts", &CustomRelayStore::accounts),
        json::left_out("followsLostOne", &CustomRelayStore::follows_lost_one),
    };

    // Null when the owner has none.
    const CustomRelayAccount* bucket(const std::string& owner) const;
    // Moves the owner's to the end or creates it there. A new one may push the oldest out.
    CustomRelayAccount& bucket_for_write(const std::string& owner);
    // Drops what has no owner and puts positions into their range.
    void normalize();
};

// ---- For pages: no key ever leaves with these

struct CustomRelayServiceSummary {
    std::string id;
    std::string name;
    std::string base_url;
    std::string website_url;
    bool has_api_key = false;
    std::optional<provider_oauth::Binding> oauth;
    std::string slug_key;

    static constexpr auto fields = std::tuple{
        json::required("id", &CustomRelayServiceSummary::id),
        json::required("name", &CustomRelayServiceSummary::name),
        json::required("baseUrl", &CustomRelayServiceSummary::base_url),
        json::required("websiteUrl", &CustomRelayServiceSummary::website_url),
        json::required("hasApiKey", &CustomRelayServiceSummary::has_api_key),
        json::optional("oauth", &CustomRelayServiceSummary::oauth),
        json::required("slugKey", &CustomRelayServiceSummary::slug_key),
    };
};

struct CustomRelaySummary {
    std::uint64_t korvel_position = 0;
    std::vector<CustomRelayServiceSummary> services;

    static constexpr auto fields = std::tuple{
        json::required("korvelPosition", &CustomRelaySummary::korvel_position),
        json::required("services", &CustomRelaySummary::services),
    };
};

struct SavedCustomRelay {
    std::string id;
    CustomRelaySummary summary;

    static constexpr auto fields = std::tuple{
        json::required("id", &SavedCustomRelay::id),
        json::required("summary", &SavedCustomRelay::summary),
    };
};

CustomRelaySummary summary_of(const CustomRelayStore& store, const std::string& owner);

// ---- The file

// Held from before the file is read until its change is written. Taken before any lock of the
// account manager.
std::mutex& mutation_lock();

// Creates the folder.
std::filesystem::path store_path(App& app);
// The file of the signed-in accounts, beside it.
std::filesystem::path accounts_path(std::filesystem::path store_path);
// A missing file is an empty store. A damaged one is a Failure and stays as it is.
CustomRelayStore read_store(const std::filesystem::path& path);
void write_store(const std::filesystem::path& path, const CustomRelayStore& store);

// ---- Looking things up

// The signed-in user's id as pages send it, trimmed. Fails when there is none.
std::string checked_owner(const std::string& owner_user_id);

// Fails when the owner has no such service.
CustomRelayService find_service(App& app, const std::string& owner, const std::string& id);

// Names the service in model names: the key, "--" and the model.
std::string relay_key_of(const CustomRelayService& service);

// The accounts that services use. Nothing when the file, or the one before it, was lost: then
// nobody knows which accounts are still wanted.
std::optional<std::vector<provider_oauth::OwnedBinding>> oauth_bindings(App& app);

}  // namespace desktop_lib::commands::custom_relay
