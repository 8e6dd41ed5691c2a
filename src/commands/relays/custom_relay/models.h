#pragma once

#include "commands/relays/services/store.h"
#include "net/task.h"

namespace desktop_lib::commands::custom_relay {

// A relay service that the user has entered, but not saved yet.
struct ModelListDraft {
    std::string base_url;
    std::string api_key;

    static constexpr auto fields = std::tuple{
        json::required("baseUrl", &ModelListDraft::base_url),
        json::required("apiKey", &ModelListDraft::api_key),
    };
};

struct CustomRelayModelList {
    std::optional<std::uint16_t> status_code;  // Set if the service has refused the request.
    bool ok = false;
    std::vector<std::string> models;
    std::string default_model;
    std::optional<std::string> message;  // Why there are no models.

    static constexpr auto fields = std::tuple{
        json::optional("statusCode", &CustomRelayModelList::status_code),
        json::required("ok", &CustomRelayModelList::ok),
        json::required("models", &CustomRelayModelList::models),
        json::required("defaultModel", &CustomRelayModelList::default_model),
        json::optional("message", &CustomRelayModelList::message),
    };
};

// Returns the models of the draft, or else of the saved service. If the service refuses the request
// or can't be reached, the result says so, and no Failure is thrown.
Task<CustomRelayModelList> list_models(App& app, std::string owner_user_id,
                                       std::optional<std::string> id,
                                       std::optional<ModelListDraft> draft);

}  // namespace desktop_lib::commands::custom_relay
