#pragma once

#include <string>
#include <string_view>

namespace korvel {
struct Url;
}

// The addresses of all services outside this machine, and the names and keys that belong to them.
// The build can override each value after #ifndef, as in -DKORVEL_SERVICE_DOMAIN=example.com.
namespace desktop_lib::deployment {

#ifndef KORVEL_PRODUCT_DOMAIN
#define KORVEL_PRODUCT_DOMAIN "korvel.example"
#endif
#ifndef KORVEL_SERVICE_DOMAIN
#define KORVEL_SERVICE_DOMAIN "korvel-service.example"
#endif

inline constexpr auto product_name = "Korvel";
// Defined in the .cpp file, so that changing the version recompiles only that file.
extern const char* const version;
inline constexpr auto identifier = "com.brellan.desktop";
// The platform that Korvel's C++ code reports to our services and writes into exported chats. It is
// "macos" even on Linux, because the receivers expect this value from every desktop program.
inline constexpr auto client_platform = "macos";

// The domain of Korvel's web service, and the domain of its other services, such as the models and
// the updates.
inline constexpr auto product_domain = KORVEL_PRODUCT_DOMAIN;
inline constexpr auto service_domain = KORVEL_SERVICE_DOMAIN;

// Where Korvel looks for updates while it hasn't chosen a network route to its own service yet.
inline constexpr std::string_view update_hosts[] = {"https://" KORVEL_PRODUCT_DOMAIN,
                                                    "https://updates." KORVEL_SERVICE_DOMAIN};
// Returns the public key that verifies the signatures of Korvel's updates: a minisign key file in
// Base64. In development with a stand-in for the outside services, this is a test key.
std::string_view update_key();

// Hosts from which pages may load pictures: the image cache, the skill marketplace's storage, and
// GitHub's raw files.
inline constexpr auto image_cache_host = "images." KORVEL_SERVICE_DOMAIN;
inline constexpr auto skill_storage_host = "skills-storage." KORVEL_SERVICE_DOMAIN;
inline constexpr auto raw_files_host = "raw.githubusercontent.com";

// The skill marketplace: its API, its website, and the issuer's name in its signatures. Skill
// packages may also come from the marketplace's storage, which has a second host for one region.
#ifndef KORVEL_SKILL_HUB_DOMAIN
#define KORVEL_SKILL_HUB_DOMAIN "skills.test"
#endif
inline constexpr auto skill_hub_api = "https://api." KORVEL_SKILL_HUB_DOMAIN;
inline constexpr auto skill_hub_site = "https://" KORVEL_SKILL_HUB_DOMAIN;
inline constexpr std::string_view skill_hub_issuer = KORVEL_SKILL_HUB_DOMAIN;
inline constexpr auto regional_skill_storage_host = "skills-storage-cn." KORVEL_SERVICE_DOMAIN;

// Korvel's model service, and the published list of all network routes to it.
inline constexpr auto primary_route = "https://relay." KORVEL_SERVICE_DOMAIN;
inline constexpr auto route_catalog =
    "https://downloads." KORVEL_SERVICE_DOMAIN "/relay-routes.json";

// The hub, through which the members of a team answer each other's questions: its address, its
// fallback address, and the prefix of its API keys.
inline constexpr auto hub = "https://hub." KORVEL_SERVICE_DOMAIN;
inline constexpr auto backup_hub = "https://hub-backup." KORVEL_SERVICE_DOMAIN;
inline constexpr auto hub_key_start = "qoz-";

// The script with which OpenAI installs Codex.
inline constexpr auto codex_install_script = "https://chatgpt.com/codex/install.sh";

// OpenAI's account service, the public client id that Codex has there, and ChatGPT, where the
// accounts are used.
#ifndef KORVEL_ACCOUNT_SERVICE
#define KORVEL_ACCOUNT_SERVICE "https://auth.openai.com"
#endif
#ifndef KORVEL_CHATGPT
#define KORVEL_CHATGPT "https://chatgpt.com"
#endif
inline constexpr auto account_service = KORVEL_ACCOUNT_SERVICE;
inline constexpr auto codex_client_id = "app_EMoamEEZ73f0CkXaXp7hrann";
inline constexpr auto chatgpt = KORVEL_CHATGPT;

// The prefix of the tokens by which Korvel's service bills an agent's run.
inline constexpr auto run_token_prefix = "kvr_";
// The prefix of the tokens for requests from WorkBuddy.
inline constexpr std::string_view workbuddy_token_prefix = "qozwb-";

// DeepSeek's model service, which users may connect with their own key.
inline constexpr auto deepseek_service = "https://api.deepseek.com";

// Returns whether development mode is on: KORVEL_ROUTE_STATE_DEV is exactly "1".
bool development();

// Returns KORVEL_DEV_SERVICE: the loopback address of a program that stands in for all outside
// services. Empty if there is none. Always empty outside development mode.
const std::string& stand_in();

// Returns the address to use for an outside service: `address` itself, or the same path and query
// at the stand-in if there is one. Every outside request takes its address from here.
std::string outside(const std::string& address);

// Returns whether nobody on the way can read or change requests to this address: it uses HTTPS, or
// in development mode plain HTTP to this machine.
bool is_private(const korvel::Url& url);

}  // namespace desktop_lib::deployment
