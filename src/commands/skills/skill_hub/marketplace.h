#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/json/records.h"
#include "base/url.h"
#include "net/http_client.h"

// The one way to the skill marketplace. It answers with JSON and with the files of packages.
//
// Each failure is one English line of diagnostics and one sentence for the user. The label names
// the request in the former: "load catalog".
namespace desktop_lib::commands::skill_hub {

inline constexpr std::size_t skill_hub_file_max_bytes = 32 << 20;

struct MarketplaceRequest {
    std::string path;
    FormFields query;
    std::chrono::milliseconds limit{30'000};  // redirects and the answer's body included
};

// No answer has come at all.
class MarketplaceUnreachable : public Failure {
 public:
    using Failure::Failure;
};

// Whole, or not at all.
Task<std::string> skill_hub_response_bytes(std::string label, http::Stream& answer,
                                           std::size_t limit);

// For one command, which may send several requests at once.
class MarketplaceClient {
 public:
    // Follows redirects, but only to the marketplace's own hosts. Throws an http::RequestError.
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

// Fails when the user's proxy can't be used: requests never go past it.
Task<MarketplaceClient> skill_hub_client();

// Runs job(0) to job(count - 1), at most so many at once. A failure stops the others.
Task<void> run_some_at_once(std::size_t at_once, std::size_t count,
                            std::function<Task<void>(std::size_t)> job);

// The first of the two that says something, else nothing.
std::string best_text(const std::optional<std::string>& preferred,
                      const std::optional<std::string>& fallback);

// The icon's address when pages may load it.
std::optional<std::string> safe_icon_url(const std::optional<std::string>& address);

}  // namespace desktop_lib::commands::skill_hub
