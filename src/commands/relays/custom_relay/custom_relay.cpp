#include "commands/relays/custom_relay/custom_relay.h"

#include "commands/relays/custom_relay/editing.h"
#include "commands/relays/custom_relay/models.h"
#include "commands/relays/custom_relay/trial.h"
#include "commands/relays/provider_oauth/bridge.h"

namespace desktop_lib::commands::custom_relay {

namespace {

// Returns a relay service with its API key. No other command sends such a key to the page.
Task<CustomRelayService> read_secret(App& app, std::string owner_user_id, std::string id) {
    const auto owner = checked_owner(owner_user_id);
    auto service = co_await blocking([&] { return find_service(app, owner, id); });
    co_return co_await provider_oauth::resolve_service(app, owner, std::move(service));
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_order("read_custom_relay_config", read_config, "ownerUserId");
    commands.in_order("save_custom_relay_config", save_config, "ownerUserId", "config");
    commands.in_order("delete_custom_relay_config", delete_config, "ownerUserId", "id");
    commands.in_order("reorder_custom_relay_services", reorder_services, "ownerUserId", "order");
    commands.in_background("read_custom_relay_secret", read_secret, "ownerUserId", "id");
    commands.in_background("list_custom_relay_models", list_models, "ownerUserId", "id", "draft");
    commands.in_background("test_custom_relay_service", test_service, "ownerUserId", "id", "model");
}

}  // namespace desktop_lib::commands::custom_relay
