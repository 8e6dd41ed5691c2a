#include "commands/provider_oauth/request.h"

#include "base/text.h"

namespace desktop_lib::commands::provider_oauth {

namespace {

bool fits_header(std::string_view text) {
    return std::ranges::none_of(
        text, [](unsigned char byte) { return (byte < 0x20 && byte != '\t') || byte == 0x7F; });
}

}  // namespace

http::Headers upstream_headers(const Account& account, http::Headers headers, bool streaming) {
    if (account.provider != Provider::chatgpt) throw Failure(not_supported);
    const auto colon = account.identity.rfind(':');
    const auto workspace =
        colon == std::string::npos ? std::string() : account.identity.substr(colon + 1);
    if (workspace.empty() || !fits_header(workspace) || !fits_header(account.access_token)) {
        throw Failure(sign_in_again);
    }
    headers.set("authorization", "Bearer " + account.access_token);
    headers.set("chatgpt-account-id", workspace);
    headers.set("originator", "codex_cli_rs");
    headers.set("openai-beta", "responses=experimental");
    headers.set("accept", streaming ? "text/event-stream" : "application/json");
    headers.set("content-type", "application/json");
    const auto* session = headers.find("session-id");
    if (session && !headers.find("x-client-request-id")) {
        headers.set("x-client-request-id", *session);
    }
    return headers;
}

}  // namespace desktop_lib::commands::provider_oauth
