#pragma once

#include "bridge/app.h"

namespace desktop_lib::commands::remote {

// Where a page can connect to an app-server: "ws://127.0.0.1:PORT/TOKEN".
struct AppServerEndpoint {
    std::uint16_t port = 0;
    std::string token;

    static constexpr auto fields = std::tuple{
        json::required("port", &AppServerEndpoint::port),
        json::required("token", &AppServerEndpoint::token),
    };
};

struct AppServerOptions {
    // The port on which Codex has to listen. If absent, Korvel chooses one.
    std::optional<std::uint16_t> port;
    // The Codex to start. If it isn't one that Korvel has found on this computer, the first one
    // found is started.
    std::optional<std::string> codex_path;
    // Codex sends this token with each request to Korvel's model service. The token tells the
    // service who pays for the request.
    std::optional<std::string> run_scope_token;
};

// Returns the path of the Codex program that an AppServer with this `codex_path` starts. Throws if
// Codex isn't installed, or if it is so old that other users of this computer could control it.
// Blocks.
std::filesystem::path usable_program(const std::optional<std::string>& codex_path);

// A running Codex app-server that only our own pages can use. The destructor ends it with
// everything that it has started. Everything here blocks.
class AppServer {
 public:
    // Throws a Failure with a sentence for the user.
    AppServer(App& app, const AppServerOptions& options);
    AppServer(AppServer&&) noexcept;
    AppServer& operator=(AppServer&&) noexcept;
    ~AppServer();

    bool is_running() const;
    AppServerEndpoint endpoint() const;

 private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace desktop_lib::commands::remote
