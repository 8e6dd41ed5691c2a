#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/json/records.h"
#include "base/url.h"
#include "net/http_client.h"

// Sends requests to the skill marketplace, which responds with JSON and with files.
//
// If a request fails, the Failure has a sentence for the user, and one English line goes to the
// log. That line contains the request's `label`, such as "load catalog".
namespace desktop_lib::commands::skill_hub {

inline constexpr std::size_t skill_hub_file_max_bytes = 32 << 20;

struct MarketplaceRequest {
    std::string path;
    FormFields query;
    std::chrono::milliseconds timeout{30'000};  // Includes redirects and receiving the body.
};

// Thrown if no response from the marketplace could be received, for example without a network.
class MarketplaceUnreachable : public Failure {
 public:
    using Failure::Failure;
};

// Returns the whole body. Throws if the request has failed, the body exceeds `limit`, or the
// connection breaks off.
Task<std::string> skill_hub_response_bytes(std::string label, http::Stream& response,
                                           std::size_t limit);

// Sends the requests that one command needs. It can send several requests at the same time.
class MarketplaceClient {
 public:
    // Sends a request. Follows redirects, but only to the marketplace's own hosts. Throws an
    // http::RequestError.
    Task<std::unique_ptr<http::Stream>> open(MarketplaceRequest request) const;

    template <class Record>
    Task<Record> json(std::string label, MarketplaceRequest request) const {
        const auto text = co_await json_text(label, std::move(request));
        try {
            co_return json::read<Record>(text);
        } catch (const Failure& failure) {
            refuse_json(label, failure);
        }
    }

 private:
    friend Task<MarketplaceClient> skill_hub_client();
    MarketplaceClient();

    Task<std::string> json_text(std::string label, MarketplaceRequest request) const;
    [[noreturn]] static void refuse_json(const std::string& label, const Failure& failure);

    http::Client client_;
};

// Throws if the user's proxy can't be used, because requests must never bypass it.
Task<MarketplaceClient> skill_hub_client();

// Runs job(0) to job(count - 1), at most `at_once` of them at the same time. The first failure
// stops all others.
Task<void> run_some_at_once(std::size_t at_once, std::size_t count,
                            std::function<Task<void>(std::size_t)> job);

// Returns the first of the two texts that isn't blank, or an empty text.
std::string best_text(const std::optional<std::string>& preferred,
                      const std::optional<std::string>& fallback);

// Returns the icon's address, or nothing if pages aren't allowed to load it.
std::optional<std::string> safe_icon_url(const std::optional<std::string>& address);

}  // namespace desktop_lib::commands::skill_hub
