#pragma once

#include "commands/workbuddy/files.h"

// The ledger: a file beside WorkBuddy's list of models that notes what we have added to the list.
namespace desktop_lib::commands::workbuddy {

// A model that WorkBuddy reaches through us.
struct ModelBinding {
    std::string provider_id;  // "korvel", or one of the user's relay services.
    std::string model;        // The provider's name for the model.
    std::optional<std::string> menu_id, display_menu_id;
    std::vector<std::string> previous_display_ids;  // WorkBuddy may still use these names.
    bool supports_images = false;
    bool supports_reasoning = false;
    bool supports_tool_call = true;

    bool is_same_model(const ModelBinding& other) const {
        return provider_id == other.provider_id && model == other.model;
    }
    bool operator==(const ModelBinding&) const = default;

    static constexpr bool refuses_unknown_keys = true;
    static constexpr auto fields = std::tuple{
        json::required("providerId", &ModelBinding::provider_id),
        json::required("model", &ModelBinding::model),
        json::left_out("menuId", &ModelBinding::menu_id),
        json::left_out("displayMenuId", &ModelBinding::display_menu_id),
        json::left_out("previousDisplayIds", &ModelBinding::previous_display_ids),
        json::defaulted("supportsImages", &ModelBinding::supports_images),
        json::defaulted("supportsReasoning", &ModelBinding::supports_reasoning),
        json::defaulted("supportsToolCall", &ModelBinding::supports_tool_call),
    };
};

struct Ledger {
    std::uint8_t version = 1;
    std::string installation_id, owner_user_id;
    std::vector<ModelBinding> bindings;
    json::Array known_entries;    // Our entries in "models.json", as we have written them.
    json::Array desired_entries;  // The entries that the latest change should write.
    std::vector<std::string> added_whitelist_ids;
    // Whether a change of WorkBuddy's list has begun but not ended. Then the lists above contain
    // both the old and the new items.
    bool pending = false;
    std::optional<std::string> backup_path;

    static constexpr auto fields = std::tuple{
        json::required("version", &Ledger::version),
        json::required("installationId", &Ledger::installation_id),
        json::required("ownerUserId", &Ledger::owner_user_id),
        json::required("bindings", &Ledger::bindings),
        json::required("knownEntries", &Ledger::known_entries),
        json::required("desiredEntries", &Ledger::desired_entries),
        json::required("addedWhitelistIds", &Ledger::added_whitelist_ids),
        json::required("pending", &Ledger::pending),
        json::optional("backupPath", &Ledger::backup_path),
    };
};

inline Path ledger_path(const Path& folder) {
    return folder / ".korvel-workbuddy.json";
}

// Reads the ledger in WorkBuddy's folder. Returns nothing if there is none. Blocks.
std::optional<Ledger> ledger_at(const Path& folder);

// Returns whether this installation of Korvel has written the ledger, for this user.
inline bool same_owner(const Ledger& ledger, const std::string& installation_id,
                       const std::string& owner) {
    return ledger.installation_id == installation_id && ledger.owner_user_id == owner;
}

// Returns the name by which WorkBuddy requests the model.
std::string alias(const std::string& installation_id, const std::string& owner,
                  const ModelBinding& binding);

// Returns the model with the name that a request contains, or null.
const ModelBinding* find_binding(const Ledger& ledger, std::string_view requested_name);

inline constexpr auto malformed_text = "配置文件格式不正确，原文件未被覆盖。";
inline constexpr auto other_owner_text =
    "此目录已有其他账号或另一份 Korvel 管理的接入，请先由原管理方移除接入。";

}  // namespace desktop_lib::commands::workbuddy
