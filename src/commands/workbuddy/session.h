#pragma once

#include "bridge/commands.h"
#include "commands/workbuddy/ledger.h"
#include "net/runtime.h"

// WorkBuddy is an AI agent on this computer that can use Korvel's models. This file gives access to
// Korvel's settings for WorkBuddy, and says which user is signed in to Korvel.
namespace desktop_lib::commands::workbuddy {

struct Account {
    std::string directory;
    std::string token;  // WorkBuddy's requests have to contain this token.

    static constexpr auto fields = std::tuple{
        json::required("directory", &Account::directory),
        json::required("token", &Account::token),
    };
};

// The content of "workbuddy.json".
struct Settings {
    std::uint8_t version = 1;
    std::string installation_id;
    std::uint16_t port = 0;                   // Chosen at the first start, and then kept.
    std::map<std::string, Account> accounts;  // By the user's id.

    const Account* account_of(const std::string& owner) const {
        const auto found = accounts.find(owner);
        return found == accounts.end() ? nullptr : &found->second;
    }

    static constexpr auto fields = std::tuple{
        json::required("version", &Settings::version),
        json::required("installationId", &Settings::installation_id),
        json::required("port", &Settings::port),
        json::required("accounts", &Settings::accounts),
    };
};

// These three functions block.
Path settings_path(const App& app);
// Reads the settings. If there is no file, returns new ones.
Settings settings_at(const Path& path);
void write_settings(const App& app, const Settings& settings);

// A temporary credential, with which Korvel's gateway accepts WorkBuddy's requests.
struct GatewayCredential {
    std::string token;
    std::uint64_t expires_at = 0;
    std::string origin;  // The gateway for which it is valid.

    static constexpr auto fields = std::tuple{
        json::required("token", &GatewayCredential::token),
        json::required("expiresAt", &GatewayCredential::expires_at),
    };
};

struct Active {
    std::optional<std::string> owner, session;
    std::optional<GatewayCredential> credential;
    std::uint64_t generation = 0;  // Grows whenever a user signs in or out.

    bool is_same_session(const Active& other) const {
        return owner == other.owner && generation == other.generation;
    }
};
// Returns who is signed in. Callable from any thread, also while a command holds `command_lock`.
Guarded<Active>& active();

// Each command holds this while it uses the settings, the server and WorkBuddy's files.
TaskMutex& command_lock();

// Throws a Failure if this can't be a user's id.
void check_owner(const std::string& owner_user_id);
// Returns the session if this user is signed in. Otherwise throws a Failure.
Task<Active> current_session(std::string owner_user_id);
inline constexpr auto other_session_text = "登录账号已变化，请重新登录后操作。";

}  // namespace desktop_lib::commands::workbuddy
