#pragma once

#include "bridge/commands.h"
#include "commands/workbuddy/ledger.h"
#include "net/runtime.h"

// What the commands and the endpoint share: our settings, and who is signed in.
namespace desktop_lib::commands::workbuddy {

struct Account {
    std::string directory;
    std::string token;  // By which WorkBuddy shows who it is.

    static constexpr auto fields = std::tuple{
        json::required("directory", &Account::directory),
        json::required("token", &Account::token),
    };
};

// "workbuddy.json"
struct Settings {
    std::uint8_t version = 1;
    std::string installation_id;
    std::uint16_t port = 0;                   // Stays the same from the first start on.
    std::map<std::string, Account> accounts;  // By the owner's id.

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

// These block.
Path settings_path(const App& app);
// A missing file gives new settings.
Settings settings_at(const Path& path);
void write_settings(const App& app, const Settings& settings);

// With this the gateway lets WorkBuddy's requests pass for a while.
struct GatewayCredential {
    std::string token;
    std::uint64_t expires_at = 0;
    std::string origin;  // Where it is good.

    static constexpr auto fields = std::tuple{
        json::required("token", &GatewayCredential::token),
        json::required("expiresAt", &GatewayCredential::expires_at),
    };
};

struct Active {
    std::optional<std::string> owner, session;
    std::optional<GatewayCredential> credential;
    std::uint64_t generation = 0;  // Grows whenever somebody signs in or out.

    bool is_same_session(const Active& other) const {
        return owner == other.owner && generation == other.generation;
    }
};
// Callable from any thread, also while a command holds the lock below.
Guarded<Active>& active();

// Held by each command while it looks at the settings, the listener and WorkBuddy's files.
TaskMutex& command_lock();

// Fails with a sentence for the user.
void check_owner(const std::string& owner_user_id);
// The session, when it is this user's.
Task<Active> current_session(std::string owner_user_id);
inline constexpr auto other_session_text = "登录账号已变化，请重新登录后操作。";

}  // namespace desktop_lib::commands::workbuddy
