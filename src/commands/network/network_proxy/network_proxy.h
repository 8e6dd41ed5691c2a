#pragma once

#include "bridge/commands.h"
#include "net/http_client.h"

// Decides how requests leave this computer: directly, or through the system's proxy.
namespace desktop_lib::commands::network_proxy {

// Creates the settings file if it is missing, and saves the environment's proxy variables for
// `load_environment`. Never throws.
void on_start(App& app);

// Sets the environment variables that name proxies, such as HTTP_PROXY, to the values that the
// application has saved. Variables that are already set stay as they are. Korvel's tool server
// calls this, because Codex starts it without these variables. Never throws.
void load_environment();

// Returns the options for clients that send requests to other computers. The proxy is chosen anew
// for each request, by the current settings of the user and the system. The caller adds limits and
// a name:
//
//     auto options = network_proxy::builder();
//     options.timeout = 30s;
//     const http::Client client(std::move(options));
http::ClientOptions builder();

// Returns the proxy for one address. Throws a Failure if the user's settings can't be read.
http::ProxyChoice proxy_for(const std::string& url);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_proxy
