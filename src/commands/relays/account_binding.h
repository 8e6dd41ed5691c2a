#pragma once

#include "base/json/records.h"

namespace desktop_lib::commands::provider_oauth {

// Only ChatGPT accounts can be used. The other providers occur in files of earlier versions.
enum class Provider { chatgpt, copilot, grok };
constexpr auto json_names(Provider) {
    return std::array{json::named("chatgpt", Provider::chatgpt),
                      json::named("copilot", Provider::copilot),
                      json::named("grok", Provider::grok)};
}

// Names the signed-in account that a relay service uses. The account and the service belong to the
// same user.
struct Binding {
    Provider provider;
    std::string account_id;

    static constexpr auto fields = std::tuple{
        json::required("provider", &Binding::provider),
        json::required("accountId", &Binding::account_id),
    };
    bool operator==(const Binding&) const = default;
};

struct OwnedBinding {
    std::string owner;
    Binding binding;

    bool operator==(const OwnedBinding&) const = default;
};

}  // namespace desktop_lib::commands::provider_oauth
