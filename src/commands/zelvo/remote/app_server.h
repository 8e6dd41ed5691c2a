#pragma once

#include "bridge/app.h"

namespace desktop_lib::commands::remote {

// Where a page reaches an app-server: "ws://127.0.0.1:PORT/TOKEN".
struct AppServerEndpoint {
    std::uint16_t port = 0;
    std::string token;

    static constexpr auto fields = std::tuple{
        json::required("port", &AppServerEndpoint::port),
        json::required("token", &AppServerEndpoint::token),
    };
};

struct AppServerOptions {
    // Where Codex is to listen. Without it Korvel chooses.
    std::optional<std::uint16_t> port;
    // Taken when it is one of those that can be started; else the first of them.
    std::optional<std::string> codex_path;
    // Codex tells it to the model service with each request, which bills the run by it.
    std::optional<std::string> run_scope_token;
};

// The Codex that would be started. Fails in full sentences when there is none that only we can
// reach. Blocks.
std::filesystem::path usable_program(const std::optional<std::string>& codex_path);

// A running Codex app-server, which only our own pages can reach. It ends with this object, and so
// does all that it has started. Everything here blocks.
class AppServer {
 public:
    // Fails in full sentences.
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
