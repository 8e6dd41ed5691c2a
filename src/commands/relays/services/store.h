#pragma once

#include <filesystem>
#include <mutex>

#include "bridge/app.h"
#include "commands/relays/account_binding.h"

// The relay services that users have added, kept in "custom-relay.json". They aren't cached: every
// function reads the file again. These functions block.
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

// The relay services of one Korvel user.
struct CustomRelayAccount {
    std::string owner_user_id;
    std::uint64_t korvel_position = 0;  // How many services are listed above Korvel's own.
    std::vector<CustomRelayService> services;

    static constexpr auto fields = std::tuple{
        json::required("ownerUserId", &CustomRelayAccount::owner_user_id),
        json::defaulted("korvelPosition", &CustomRelayAccount::korvel_position),
        json::defaulted("services", &CustomRelayAccount::services),
    };
};

struct CustomRelayStore {
    std::uint8_t version = 3;
    std::vector<CustomRelayAccount> accounts;  // The one with the oldest change comes first.
    // True if the file with the relay services was lost and this store replaces it. Then don't
    // delete any signed-in accounts, because the lost services may have used them.
    std::optional<bool> replaces_lost_store;

    static constexpr auto fields = std::tuple{
        json::defaulted("version", &CustomRelayStore::version),
        json::defaulted("accounts", &CustomRelayStore::accounts),
        json::left_out("followsLostOne", &CustomRelayStore::replaces_lost_store),
    };

    // Returns the user's services, or null if none were ever stored.
    const CustomRelayAccount* bucket(const std::string& owner) const;
    // Returns the user's services, so that they can be changed, and moves them to the end of
    // `accounts`. Creates an empty entry for a new user. Since the number of users is limited, this
    // may remove the user whose services were changed longest ago.
    CustomRelayAccount& bucket_for_write(const std::string& owner);
    // Removes services that belong to no user, and limits each `korvel_position` to the number of
    // services.
    void normalize();
};

// ---- For pages: these records never contain a key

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

// To change "custom-relay.json", lock this before reading the file and keep it locked until the
// change is written. If you also need a lock of the manager of signed-in accounts, take it after
// this one.
std::mutex& mutation_lock();

// Returns the path of "custom-relay.json". Creates its folder.
std::filesystem::path store_path(App& app);
// Returns the path of the file with the signed-in accounts, which is in the same folder.
std::filesystem::path accounts_path(std::filesystem::path store_path);
// Returns an empty store if the file is missing. Throws a Failure if the file is damaged, and
// leaves it unchanged.
CustomRelayStore read_store(const std::filesystem::path& path);
void write_store(const std::filesystem::path& path, const CustomRelayStore& store);

// ---- Looking things up

// Returns the user's id without blanks around it. Throws a Failure if it is empty: then nobody is
// signed in to Korvel.
std::string checked_owner(const std::string& owner_user_id);

// Throws a Failure if the owner has no such service.
CustomRelayService find_service(App& app, const std::string& owner, const std::string& id);

// Returns the key by which model names refer to the service, such as "work" in "work--gpt-5".
std::string relay_key_of(const CustomRelayService& service);

// Returns the accounts that relay services use. Returns nothing if the list of services was lost,
// because then we don't know which accounts are still needed.
std::optional<std::vector<provider_oauth::OwnedBinding>> oauth_bindings(App& app);

}  // namespace desktop_lib::commands::custom_relay
