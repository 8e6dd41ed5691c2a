#pragma once

#include "commands/relays/provider_oauth/accounts.h"
#include "net/task.h"

// How much an account may still be used, and the credits that reset its usage.
namespace desktop_lib::commands::provider_oauth::quota {

// A period, such as five hours, in which the account may be used only up to a limit.
struct Window {
    std::string id;
    std::string name;
    std::optional<std::uint64_t> seconds;
    std::optional<double> remaining_percent;
    std::optional<std::int64_t> reset_at;
    bool limited = false;

    static constexpr std::string_view contract_name = "QuotaWindow";
    static constexpr auto fields = std::tuple{
        json::required("id", &Window::id),
        json::required("name", &Window::name),
        json::optional("seconds", &Window::seconds),
        json::optional("remainingPercent", &Window::remaining_percent),
        json::optional("resetAt", &Window::reset_at),
        json::required("limited", &Window::limited),
    };
};

struct ResetCredits {
    std::optional<std::uint64_t> available;
    std::optional<std::uint64_t> applicable;  // How many can be used now.
    std::optional<std::int64_t> expires_at;   // The earliest of `expirations`.
    std::vector<std::int64_t> expirations;
    std::optional<std::string> error;  // Why the credits could not be read.

    static constexpr auto fields = std::tuple{
        json::optional("available", &ResetCredits::available),
        json::optional("applicable", &ResetCredits::applicable),
        json::optional("expiresAt", &ResetCredits::expires_at),
        json::required("expirations", &ResetCredits::expirations),
        json::optional("error", &ResetCredits::error),
    };
};

struct Snapshot {
    std::int64_t fetched_at = 0;
    std::optional<std::string> plan;
    std::vector<Window> windows;
    std::optional<std::string> credit_balance;
    bool unlimited_credits = false;
    ResetCredits resets;
    std::optional<std::string> pending_reset_id;  // The service hasn't confirmed this reset yet.

    static constexpr std::string_view contract_name = "QuotaSnapshot";
    static constexpr auto fields = std::tuple{
        json::required("fetchedAt", &Snapshot::fetched_at),
        json::optional("plan", &Snapshot::plan),
        json::required("windows", &Snapshot::windows),
        json::optional("creditBalance", &Snapshot::credit_balance),
        json::required("unlimitedCredits", &Snapshot::unlimited_credits),
        json::required("resets", &Snapshot::resets),
        json::optional("pendingResetId", &Snapshot::pending_reset_id),
    };
};

struct ResetResult {
    bool applied = false;
    std::optional<Snapshot> snapshot;
    std::optional<std::string> message;  // What went wrong after the credit was spent.

    static constexpr auto fields = std::tuple{
        json::required("applied", &ResetResult::applied),
        json::optional("snapshot", &ResetResult::snapshot),
        json::optional("message", &ResetResult::message),
    };
};

// The next two functions read the backend's responses. They throw a Failure if a response makes no
// sense.
Snapshot parse(const json::Value& usage, std::int64_t now);
ResetCredits parse_resets(const json::Value& response, std::int64_t now);

// Returns the account's usage. The result is reused for half a minute, unless `force` is set.
Task<Snapshot> load(Manager& manager, OwnedBinding binding, bool force);

// Spends one of the account's credits to reset its usage limits. Calling this again with the same
// `request_id` never spends a second credit.
Task<ResetResult> reset(Manager& manager, OwnedBinding binding, std::string request_id);

}  // namespace desktop_lib::commands::provider_oauth::quota
