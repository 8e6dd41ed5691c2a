#pragma once

#include "bridge/commands.h"
#include "net/http_client.h"

// Which way requests leave this machine: straight, or through the system's proxy.
namespace desktop_lib::commands::network_proxy {

// Creates the file at the start. Never fails.
void on_start(App& app);

// Programs of ours that others start, as Codex does with the team's tools, don't get the variables
// of the application's environment that name proxies. This takes them over. Never fails.
void take_over_environment();

// The start of every client for the outside: the proxy is chosen anew for each request, by what the
// user and the system want at that moment. The caller adds limits and a name:
//
//     auto options = network_proxy::builder();
//     options.limit = 30s;
//     const http::Client client(std::move(options));
http::ClientOptions builder();

// The same choice for one address. Throws a Failure when there is none that may be used.
http::ProxyChoice proxy_for(const std::string& url);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_proxy
