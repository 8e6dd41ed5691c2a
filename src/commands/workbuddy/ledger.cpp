/*
 * Reads the ledger and translates between our models and the names that WorkBuddy uses for them.
 * `alias` picks one name for a model, while `find_binding` accepts every name that a binding has
 * or had, so entries written earlier still lead to their model.
 */
#include "commands/workbuddy/ledger.h"

#include "base/crypto.h"

namespace desktop_lib::commands::workbuddy {

std::optional<Ledger> ledger_at(const Path& folder) {
    const auto text = read_bytes(ledger_path(folder));
    if (!text) return std::nullopt;
    // A malformed ledger throws instead of counting as missing, or else our entries would look
    // like the user's own.
    const auto ledger = or_fail(malformed_text, [&] { return json::read<Ledger>(*text); });
    if (ledger.version != 1) throw Failure("接入记录版本暂不支持，请更新 Korvel。");
    return ledger;
}

namespace {

// Returns the name that earlier versions of Korvel gave the model in WorkBuddy's list.
std::string legacy_alias(const std::string& installation_id, const std::string& owner,
                         const ModelBinding& binding) {
    // Hashing a JSON array keeps the parts apart: "ab", "c" and "a", "bc" give different names.
    // Changing the parts or their order would orphan older entries.
    const json::Array parts{installation_id, owner, binding.provider_id, binding.model};
    return "korvel-wb-" + crypto::sha256_hex(json::write(parts));
}

}  // namespace

std::string alias(const std::string& installation_id, const std::string& owner,
                  const ModelBinding& binding) {
    if (binding.display_menu_id) return *binding.display_menu_id;
    if (binding.menu_id) return *binding.menu_id;
    return legacy_alias(installation_id, owner, binding);
}

// The result points into `ledger`, so it is valid only while the ledger lives and its bindings
// stay unchanged.
const ModelBinding* find_binding(const Ledger& ledger, std::string_view name) {
    constexpr std::string_view prefix = "custom-local:";
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
    const auto found = std::ranges::find_if(ledger.bindings, [&](const ModelBinding& binding) {
        return binding.display_menu_id == name || binding.menu_id == name ||
               std::ranges::count(binding.previous_display_ids, name) > 0 ||
               legacy_alias(ledger.installation_id, ledger.owner_user_id, binding) == name;
    });
    return found == ledger.bindings.end() ? nullptr : &*found;
}

}  // namespace desktop_lib::commands::workbuddy
