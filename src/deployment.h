#pragma once

#include <string>
#include <string_view>

namespace korvel {
struct Url;
}

// Every address outside this machine, and the keys that belong to them. The hosts are the maker's
// to choose: the build may override each with -D.
namespace desktop_lib::deployment {

#ifndef KORVEL_PRODUCT_DOMAIN
#define KORVEL_PRODUCT_DOMAIN "korvel.example"
#endif
#ifndef KORVEL_SERVICE_DOMAIN
#define KORVEL_SERVICE_DOMAIN "korvel-service.example"
#endif

inline constexpr auto product_name = "Korvel";
// Not known to the compiler, so that a new version compiles one file.
extern const char* const version;
inline constexpr auto identifier = "com.brellan.desktop";

// The product's web service, and the maker's domain whose hosts serve relay, gateway and updates.
inline constexpr auto product_domain = KORVEL_PRODUCT_DOMAIN;
inline constexpr auto service_domain = KORVEL_SERVICE_DOMAIN;

// Who is asked for a newer version while there is no route.
inline constexpr std::string_view update_hosts[] = {"https://" KORVEL_PRODUCT_DOMAIN,
                                                    "https://updates." KORVEL_SERVICE_DOMAIN};
// The minisign key of our releases: its file in Base64. With a stand-in its key, which is no
// secret.
std::string_view update_key();

// Where pages may take pictures from: the image cache, the skill marketplace's storage, and the raw
// files of the public code host.
inline constexpr auto image_cache_host = "images." KORVEL_SERVICE_DOMAIN;
inline constexpr auto skill_storage_host = "skills-storage." KORVEL_SERVICE_DOMAIN;
inline constexpr auto raw_files_host = "raw.githubusercontent.com";

// The skill marketplace: its interface, its site, and the name with which it signs. Packages may
// also come from its storage, which has a second host for one region.
#ifndef KORVEL_SKILL_HUB_DOMAIN
#define KORVEL_SKILL_HUB_DOMAIN "skills.test"
#endif
inline constexpr auto skill_hub_api = "https://api." KORVEL_SKILL_HUB_DOMAIN;
inline constexpr auto skill_hub_site = "https://" KORVEL_SKILL_HUB_DOMAIN;
inline constexpr std::string_view skill_hub_issuer = KORVEL_SKILL_HUB_DOMAIN;
inline constexpr auto regional_skill_storage_host = "skills-storage-cn." KORVEL_SERVICE_DOMAIN;

// The relay service, and the published list of all routes to it.
inline constexpr auto primary_relay = "https://relay." KORVEL_SERVICE_DOMAIN;
inline constexpr auto route_catalog =
    "https://downloads." KORVEL_SERVICE_DOMAIN "/relay-routes.json";

// The hub, where a team's members ask each other's material, the one that stands in for it, and how
// its keys begin.
inline constexpr auto hub = "https://hub." KORVEL_SERVICE_DOMAIN;
inline constexpr auto backup_hub = "https://hub-backup." KORVEL_SERVICE_DOMAIN;
inline constexpr auto hub_key_start = "qoz-";

// Codex's maker installs it with this script.
inline constexpr auto codex_install_script = "https://chatgpt.com/codex/install.sh";

// OpenAI's account service, where Codex has this public name, and ChatGPT, which serves the
// accounts.
#ifndef KORVEL_ACCOUNT_SERVICE
#define KORVEL_ACCOUNT_SERVICE "https://auth.openai.com"
#endif
#ifndef KORVEL_CHATGPT
#define KORVEL_CHATGPT "https://chatgpt.com"
#endif
inline constexpr auto account_service = KORVEL_ACCOUNT_SERVICE;
inline constexpr auto codex_client_id = "app_EMoamEEZ73f0CkXaXp7hrann";
inline constexpr auto chatgpt = KORVEL_CHATGPT;

// How the tokens begin by which the service bills an agent's run.
inline constexpr auto run_token_prefix = "kvr_";
// The same for what WorkBuddy asks.
inline constexpr std::string_view workbuddy_token_prefix = "qozwb-";

// DeepSeek's own model service, which users may connect with a key of theirs.
inline constexpr auto deepseek_service = "https://api.deepseek.com";

// The development mode: KORVEL_ROUTE_STATE_DEV is exactly "1".
bool development();

// Only in development mode: KORVEL_DEV_SERVICE, a loopback address at which one program stands in
// for all outside services. Empty when there is none.
const std::string& stand_in();

// The address of an outside service: `address` itself, or in development mode the same path and
// query at the stand-in. Every outside request takes its address through here.
std::string outside(const std::string& address);

// Nobody on the way reads or changes what goes there: HTTPS, and in development mode also plain
// HTTP to this machine.
bool is_private(const korvel::Url& url);

}  // namespace desktop_lib::deployment
