#pragma once

#include "commands/relays/services/store.h"

namespace desktop_lib::commands::custom_relay {

// A relay service as the user has entered it.
struct SaveCustomRelayConfig {
    std::optional<std::string> id;  // Absent: a new service.
    std::string name;
    std::string base_url;
    std::optional<std::string> api_key;  // Absent or blank: the saved key stays.
    std::string website_url;

    static constexpr auto fields = std::tuple{
        json::optional("id", &SaveCustomRelayConfig::id),
        json::defaulted("name", &SaveCustomRelayConfig::name),
        json::required("baseUrl", &SaveCustomRelayConfig::base_url),
        json::optional("apiKey", &SaveCustomRelayConfig::api_key),
        json::defaulted("websiteUrl", &SaveCustomRelayConfig::website_url),
    };
};

struct ReorderCustomRelay {
    std::uint64_t korvel_position = 0;
    std::vector<std::string> ids;

    static constexpr auto fields = std::tuple{
        json::required("korvelPosition", &ReorderCustomRelay::korvel_position),
        json::required("ids", &ReorderCustomRelay::ids),
    };
};

// Checks a relay service, and adds it to `store` or changes it there. Returns the service's id. The
// caller has to write the store to its file.
std::string apply_save(CustomRelayStore& store, const std::string& owner,
                       const SaveCustomRelayConfig& config);

CustomRelaySummary read_config(App& app, const std::string& owner_user_id);
SavedCustomRelay save_config(App& app, const std::string& owner_user_id,
                             const SaveCustomRelayConfig& config);
// Also succeeds if there is no such service.
CustomRelaySummary delete_config(App& app, const std::string& owner_user_id, const std::string& id);
CustomRelaySummary reorder_services(App& app, const std::string& owner_user_id,
                                    const ReorderCustomRelay& order);

}  // namespace desktop_lib::commands::custom_relay
