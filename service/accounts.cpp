// Simulates Korvel's account service: sign-in, devices, teams, announcements, API keys, usage, and
// the address and API key of the model service. Any phone number can sign in. The real service
// sends a code to the phone; this program prints the code instead.
#include <ctime>
#include <random>

#include "base/crypto.h"
#include "base/times.h"
#include "service/billing.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// The price of one model token in fen, a hundredth of a yuan. It is high enough to see the
// account's balance change.
constexpr double fen_per_token = 0.001;

// A session token ends with the user's phone number. So it needn't be stored, and is still valid
// after this program was restarted.
constexpr std::string_view token_start = "session-";

// The id is derived from the phone number, so it needs no storage: "555" always gives "user-555".
// member() builds ids in the same way, so that a user has the same id in a team.
Value user_of(const std::string& phone) {
    return Object{{"id", "user-" + phone}, {"phone", phone}};
}

// on_public recognizes a failure by the "error" member of this object and then answers with status
// 400.
Value error(std::string code, std::string message) {
    return Object{{"error", Object{{"code", std::move(code)}, {"message", std::move(message)}}}};
}

// Uses the computer's local time zone, so that a day starts at the user's midnight. dates_of
// compares these texts with `<=` and therefore needs a format whose text order is the order of the
// dates.
std::string date_of(std::int64_t at_ms) {
    return times::date_text(times::local_time(at_ms).date());
}

// localtime_r writes to our own variable, while std::localtime would use a buffer that all threads
// share. The hour is local, as the date in date_of is, so both describe the same moment.
int hour_of(std::int64_t at_ms) {
    const std::time_t seconds = at_ms / 1000;
    std::tm local{};
    localtime_r(&seconds, &local);
    return local.tm_hour;
}

// The sum of the tokens that a model used for several responses.
struct Sum {
    // `cached` is the part of `input` that came from the cache, not an addition to it. That is why
    // tokens() leaves it out.
    std::uint64_t input = 0, cached = 0, output = 0;

    void add(const TokenUsage& usage) {
        input += usage.input;
        cached += usage.cached;
        output += usage.output;
    }
    std::uint64_t tokens() const { return input + output; }
    // Adding 0.5 before the cast rounds to the nearest fen: 1,400 tokens cost 1 fen and 1,600 cost
    // 2. Each sum is rounded by itself, so parts needn't add up to the total. Two models with 400
    // tokens each show 0 fen, but together 1 fen.
    std::uint64_t fen() const { return static_cast<std::uint64_t>(tokens() * fen_per_token + 0.5); }
};

// The two members that days, hours and models have in common. Callers add what identifies the row.
Object totals(const Sum& sum) {
    return {{"tokens", sum.tokens()}, {"costFen", sum.fen()}};
}

// Returns one row for each model, ordered by name because the map is. A model without usage in the
// range has no row.
Array by_model(const std::map<std::string, Sum>& models) {
    Array rows;
    for (const auto& [model, sum] : models) {
        auto row = totals(sum);
        row.add("model", model);
        // Input is split into uncached and cached tokens: 1,000 with 300 cached gives 700 here and
        // 300 below. The min() keeps the unsigned subtraction from wrapping around if more is
        // reported as cached than as input.
        row.add("inputTokens", sum.input - std::min(sum.cached, sum.input));
        row.add("outputTokens", sum.output);
        row.add("cacheCreationTokens", 0);
        row.add("cacheReadTokens", sum.cached);
        rows.push_back(row);
    }
    return rows;
}

// Returns the dates of a range: "today", "7d", "14d", "30d", or "first~last", both included.
std::vector<std::string> dates_of(std::string_view range) {
    constexpr std::int64_t day_ms = 24 * 60 * 60 * 1000;
    const auto now = times::now_ms();
    std::vector<std::string> dates;
    if (const auto middle = range.find('~'); middle != range.npos) {
        const auto first = range.substr(0, middle), last = range.substr(middle + 1);
        // Tries each day from 400 days ago until today and keeps those within the limits. So the
        // dates come out oldest first, later days than today are left out, and limits in the wrong
        // order give an empty list.
        for (int back = 400; back >= 0; --back) {
            const auto date = date_of(now - back * day_ms);
            if (first <= date && date <= last) dates.push_back(date);
        }
        return dates;
    }
    // Today counts as one of the days: "7d" goes from 6 days ago to today. Any other text,
    // including an empty one, means today alone.
    const int days = range == "7d" ? 7 : range == "14d" ? 14 : range == "30d" ? 30 : 1;
    for (int back = days - 1; back >= 0; --back) dates.push_back(date_of(now - back * day_ms));
    return dates;
}

// Adds up the usage in the range in one pass: in total, by day, by model, and by hour and model.
// Then it builds the JSON from these sums. `usage` may contain entries from outside the range and
// needn't be sorted.
Value summary(const std::vector<TokenUsage>& usage, std::string_view range) {
    const auto dates = dates_of(range);
    std::map<std::string, Sum> days, models;
    std::map<int, std::map<std::string, Sum>> hours;
    Sum all;
    for (const auto& each : usage) {
        const auto date = date_of(each.at_ms);
        // Skipping the entry here keeps it out of all sums, so the total matches the days in the
        // series.
        if (std::ranges::find(dates, date) == dates.end()) continue;
        all.add(each);
        days[date].add(each);
        models[each.model].add(each);
        hours[hour_of(each.at_ms)][each.model].add(each);
    }

    Array series;
    for (const auto& date : dates) {
        // For a day without usage, `days[date]` creates an empty sum. So the series has an entry
        // for each date of the range, with zeros where nothing happened.
        auto day = totals(days[date]);
        day.add("date", date);
        series.push_back(day);
    }
    Object result{{"totalTokens", all.tokens()},
                  {"totalCostFen", all.fen()},
                  {"series", series},
                  {"byModel", by_model(models)}};
    // Only the exact text "today" adds the hours. An unknown range also covers today alone, but
    // gets no "hourly".
    if (range == "today") {
        Array hourly;
        for (int hour = 0; hour < 24; ++hour) {
            Sum sum;
            for (const auto& each : usage) {
                // "today" gives exactly one date, so `dates[0]` exists. The hour is summed from
                // the entries themselves and not from the rounded costs of its models.
                if (date_of(each.at_ms) == dates[0] && hour_of(each.at_ms) == hour) sum.add(each);
            }
            auto row = totals(sum);
            row.add("hour", hour);
            // An hour without usage gets an empty list of models, again because `[]` creates the
            // missing entry.
            row.add("models", by_model(hours[hour]));
            hourly.push_back(row);
        }
        result.add("hourly", hourly);
    }
    return result;
}

// A user's devices, teams and API keys, as the JSON objects that responses contain.
struct Account {
    // The handlers search these objects by their members: devices by "deviceId", teams and API
    // keys by "id". An entry must therefore have that member from the start.
    Array devices, teams, api_keys;

    // The form in which accounts are kept between runs. The constructor encodes and decodes them
    // through this list, so a list that is missing here would be lost on a restart.
    static constexpr auto fields = std::tuple{
        json::required("devices", &Account::devices),
        json::required("teams", &Account::teams),
        json::required("api_keys", &Account::api_keys),
    };
};

// Returns the first object in the list whose member `key` has the text `value`, or the end of the
// list.
Array::iterator find(Array& list, std::string_view key, std::string_view value) {
    return std::ranges::find_if(list,
                                [&](const Value& entry) { return entry[key].text() == value; });
}

// The account service. Requests need a signed-in user, unless their handler was added with
// `on_public`.
class AccountService {
 public:
    // Restores the kept accounts first, and only then adds the handlers, so that no request sees
    // an empty list of accounts. The handlers and the function for keep() hold `this`, so the
    // service must stay at its address for as long as `stand_in` may call them.
    explicit AccountService(StandIn& stand_in) : stand_in_(stand_in) {
        const auto kept =
            stand_in.keep("accounts", [this] { return json::encode(accounts_.copy()); });
        // Null means that nothing was kept, as on a first start. The map then stays empty and
        // fills as users sign in.
        if (!kept.is_null()) {
            accounts_.with([&](auto& accounts) {
                accounts = json::decode<std::map<std::string, Account>>(kept);
            });
        }
        on_public("GET", "/api/health", [](const Request&) { return Object{{"ok", true}}; });
        on_public("GET", "/api/status", [](const Request&) {
            return Object{
                {"indicator", "operational"},
                {"updatedAt", times::to_rfc3339(times::utc_now())},
                {"components", Array{Object{{"name", "Responses"}, {"state", "operational"}}}}};
        });
        on_public("GET", "/api/app/policy",
                  [](const Request&) { return Object{{"minSupportedVersion", "0.40.0"}}; });
        // Accepts the client's log without reading it.
        on_public("POST", "/api/log/client", [](const Request&) { return Object(); });
        add_sign_in();
        add_account();
        add_settings();
        add_teams();
        add_api_keys();
        add_model_service();
    }

 private:
    using Handler = std::function<Value(const Request&)>;
    using UserHandler = std::function<Value(const Request&, const std::string& phone)>;

    // Adds a handler that gets no phone number, for requests that must work before sign-in. The
    // handler reports a failure by returning error(), and its "error" member turns the status from
    // 200 to 400.
    void on_public(std::string method, std::string path, Handler handler) {
        stand_in_.on(std::move(method), std::move(path),
                     [handler = std::move(handler)](const Request& request,
                                                    http::Exchange& exchange) -> Task<void> {
                         const auto value = handler(request);
                         const int status = value["error"].is_null() ? 200 : 400;
                         co_await respond_json(exchange, status, value);
                     });
    }

    // Adds a handler that runs only if the request's token names a phone number; otherwise the
    // answer is 401. Unlike on_public, this doesn't look for an "error" member: what the handler
    // returns is sent with status 200.
    void on_signed_in(std::string method, std::string path, UserHandler handler) {
        stand_in_.on(std::move(method), std::move(path),
                     [handler = std::move(handler)](const Request& request,
                                                    http::Exchange& exchange) -> Task<void> {
                         const auto phone = phone_number_of(request);
                         if (phone.empty()) {
                             co_return co_await respond_json(exchange, 401,
                                                             error("unauthorized", "请重新登录"));
                         }
                         co_await respond_json(exchange, 200, handler(request, phone));
                     });
    }

    // Signing in takes two requests. "send-code" stores a code for the phone number, and "verify"
    // compares it and returns the token that on_signed_in expects later. The two invitation
    // requests before them both answer that no invitation is needed.
    void add_sign_in() {
        on_public("POST", "/api/auth/registration-requirement",
                  [](const Request&) { return Object{{"inviteRequired", false}}; });
        on_public("POST", "/api/auth/validate-invite-code",
                  [](const Request&) { return Object{{"inviteRequired", false}}; });
        on_public("POST", "/api/auth/send-code", [this](const Request& request) {
            const auto phone = request.json()["phone"].text();
            // The code has six digits with leading zeros, so 42 becomes "000042".
            const auto code = fmt::format("{:06}", std::random_device()() % 1'000'000);
            // A new code replaces the previous one for this number, so only the latest is
            // accepted. Codes aren't kept with the accounts: after a restart, the user must
            // request another.
            codes_.with([&](auto& codes) { codes[phone] = code; });
            fmt::print("验证码 {}：{}\n", phone, code);
            // Output to a pipe or a file is buffered, and the code might otherwise appear much
            // later.
            std::fflush(stdout);
            return Object{{"devCode", code}};
        });
        on_public("POST", "/api/auth/verify", [this](const Request& request) -> Value {
            const auto body = request.json();
            const auto phone = body["phone"].text();
            const bool right = codes_.with([&](auto& codes) {
                // find() doesn't add anything for an unknown number. With `[]`, such a number
                // would get an empty code, which an empty input would match.
                const auto sent = codes.find(phone);
                return sent != codes.end() && sent->second == body["code"].text();
            });
            if (!right) return error("invalid_code", "验证码不正确，请重新输入");
            // Happens only after the code was right, so a failed attempt leaves no device and
            // creates no account.
            remember_device(phone, body);
            return Object{{"token", std::string(token_start) + phone}, {"user", user_of(phone)}};
        });
    }

    void add_account() {
        on_signed_in("GET", "/api/account/overview",
                     [this](const Request& request, const std::string&) -> Value {
                         // The usage belongs to the whole program, not to one phone number, so
                         // each account shows the same. It is read once, so that the balance and
                         // the summary below are based on the same entries.
                         const auto usage = stand_in_.usage();
                         Sum all;
                         for (const auto& each : usage) all.add(each);
                         // The cost of all usage so far, although the summary in this response
                         // covers only today. The balance is what remains of the wallet: 500 fen
                         // with 120 used shows 380.
                         const auto used = static_cast<std::int64_t>(all.fen());
                         const auto purchases = purchases_of(request, used);
                         const auto balance = purchases.wallet_fen - used;
                         return Object{
                             {"account", Object{{"balance", Object{{"amountFen", balance}}},
                                                {"apiKeysAllowed", true}}},
                             {"subscription", purchases.subscription},
                             {"usage", summary(usage, "today")}};
                     });
        on_signed_in("GET", "/api/usage/summary",
                     [this](const Request& request, const std::string&) {
                         return summary(stand_in_.usage(), request.query("range"));
                     });
        on_signed_in("GET", "/api/hub/notifications",
                     [](const Request&, const std::string&) -> Value {
                         return Object{{"notifications", Array()}};
                     });
        on_signed_in("GET", "/api/announcements", [](const Request&, const std::string&) -> Value {
            return Object{
                {"items", Array{Object{{"id", "welcome"},
                                       {"title", "欢迎使用 Korvel"},
                                       {"body", "开启服务后，Codex 就能通过 Korvel 工作。"},
                                       {"createdAt", "2026-01-05T02:00:00Z"}}}}};
        });
        // Offer no other model. The real service offers one only while ChatGPT's service is down.
        for (const auto* method : {"GET", "POST"}) {
            on_signed_in(
                method, "/api/gateway/fallback", [](const Request&, const std::string&) -> Value {
                    return Object{{"available", false}, {"epoch", nullptr}, {"consented", false}};
                });
        }
        // These requests succeed but change nothing. Choosing an active workspace, for example,
        // has no effect on the "activeWorkspaceId" in the list of teams, which stays null.
        for (const auto* path : {"/api/account/devices/profile", "/api/workspace/active",
                                 "/api/hub/notifications", "/api/subscription/overflow"}) {
            on_signed_in("POST", path, [](const Request&, const std::string&) { return Object(); });
        }
    }

    // Puts the device at the end of the user's list. `accounts[phone]` creates the account if this
    // is the first sign-in.
    void remember_device(const std::string& phone, const Value& body) {
        const auto id = body["deviceId"].text();
        const auto now = times::to_rfc3339(times::utc_now());
        accounts_.with([&](auto& accounts) {
            auto& devices = accounts[phone].devices;
            // Signing in again on the same device replaces its entry instead of adding a second
            // one. This also renews "createdAt" and takes over the current label.
            std::erase_if(devices, [&](auto& device) { return device["deviceId"] == id; });
            devices.push_back(Object{{"kind", "desktop"},
                                     {"deviceId", id},
                                     {"label", body["deviceLabel"]},
                                     {"online", true},
                                     {"createdAt", now},
                                     {"lastSeenAt", now}});
        });
    }

    // Sets the handler for requests that read or change the user's account.
    void on_account(std::string method, std::string path,
                    std::function<Value(const Request&, Account&)> handler) {
        on_signed_in(
            std::move(method), std::move(path),
            [this, handler = std::move(handler)](const Request& request, const std::string& phone) {
                // The handler runs inside accounts_.with and gets the stored account itself, so
                // its changes last. It must not keep the reference, or use `accounts_` again. A
                // phone number without an account gets an empty one here, so handlers needn't
                // treat that case.
                return accounts_.with(
                    [&](auto& accounts) { return handler(request, accounts[phone]); });
            });
    }

    void add_settings() {
        on_account("GET", "/api/account/devices", [](const Request&, Account& account) -> Value {
            return Object{{"devices", account.devices}, {"maxDesktopDevices", 2}};
        });
        on_account("DELETE", "/api/account/devices", [](const Request& request, Account& account) {
            const auto id = request.json()["deviceId"].text();
            // An unknown id removes nothing, and the request still succeeds.
            std::erase_if(account.devices, [&](auto& device) { return device["deviceId"] == id; });
            return Object();
        });

        on_signed_in(
            "POST", "/api/account/phone/verify-old",
            [](const Request&, const std::string& phone) { return Object{{"ticket", phone}}; });
        on_signed_in("POST", "/api/account/phone",
                     [](const Request& request, const std::string& phone) {
                         // Only the response contains the new phone number. The session token keeps
                         // the old one, by which this program still finds the account.
                         auto user = user_of(phone);
                         // Only "phone" is replaced. Changing 555 to 777 returns the id "user-555"
                         // with the phone number "777".
                         user.object()->set("phone", request.json()["phone"]);
                         return Object{{"user", user}};
                     });
    }

    // Teams are stored in the account of the user who created them. Adding a member changes only
    // that copy: the team doesn't appear in the new member's own account.
    void add_teams() {
        on_account("GET", "/api/team/workspaces", [](const Request&, Account& account) -> Value {
            return Object{{"workspaces", account.teams}, {"activeWorkspaceId", nullptr}};
        });
        on_account(
            "POST", "/api/team/workspaces", [](const Request& request, Account& account) -> Value {
                // The creator becomes the first member. on_account doesn't pass on the phone
                // number, so it is read from the token again. The requests below rely on the
                // "members" list that each team gets here.
                const Object team{{"id", crypto::new_uuid()},
                                  {"name", request.json()["name"]},
                                  {"role", "owner"},
                                  {"members", Array{member(phone_number_of(request), "owner")}}};
                account.teams.push_back(team);
                return Object{{"workspace", team}};
            });

        // The "{id}" is the first parameter of the path, which names() compares with the team's
        // id.
        const std::string path = "/api/team/workspaces/{id}";
        on_team("PATCH", path, [](const Request& request, Object& team) {
            team.set("name", request.json()["name"]);
            return Object();
        });
        // Deleting a team and leaving it have the same effect here: the team disappears from this
        // user's account.
        for (const auto& [method, end] : {std::pair("DELETE", ""), std::pair("POST", "/leave")}) {
            on_account(method, path + end, [](const Request& request, Account& account) {
                std::erase_if(account.teams, [&](auto& team) { return names(request, team); });
                return Object();
            });
        }
        on_team("GET", path + "/members", [](const Request&, Object& team) {
            // Dereferencing without a check relies on each team having "members" since its
            // creation.
            return Object{{"members", *team.find("members")}};
        });
        on_team("POST", path + "/members", [](const Request& request, Object& team) {
            const auto phone = request.json()["phone"].text();
            // The new member needn't have an account. The entry is made from the phone number
            // alone.
            team.find("members")->array()->push_back(member(phone, "member"));
            return Object();
        });
        on_team("PATCH", path + "/members", [](const Request& request, Object& team) {
            const auto body = request.json();
            auto& members = *team.find("members")->array();
            const auto found = find(members, "userId", body["userId"].text());
            // For an unknown user, nothing changes and the answer is the same empty object.
            if (found != members.end()) found->object()->set("remark", body["remark"]);
            return Object();
        });
        on_team("DELETE", path + "/members", [](const Request& request, Object& team) {
            const auto id = request.json()["userId"].text();
            std::erase_if(*team.find("members")->array(),
                          [&](auto& member) { return member["userId"] == id; });
            return Object();
        });
    }

    // The remark starts as null, so the member exists in the JSON before anyone sets it.
    static Value member(const std::string& phone, const char* role) {
        return Object{
            {"userId", "user-" + phone}, {"phone", phone}, {"role", role}, {"remark", nullptr}};
    }

    // Needs a request whose path has an "{id}", because it reads the first parameter without
    // checking that there is one.
    static bool names(const Request& request, const Value& team) {
        return team["id"] == request.parameters[0];
    }

    // Sets the handler for requests about the team whose id is in the path.
    void on_team(std::string method, std::string path,
                 std::function<Object(const Request&, Object&)> handler) {
        on_account(
            std::move(method), std::move(path),
            [handler = std::move(handler)](const Request& request, Account& account) -> Value {
                // The handler gets the stored team, not a copy, so that its changes last. If this
                // account has no team with the id, the handler isn't called and the answer is an
                // empty object with status 200.
                for (auto& team : account.teams) {
                    if (names(request, team)) return handler(request, *team.object());
                }
                return Object();
            });
    }

    void add_api_keys() {
        const std::string path = "/api/relay/api-keys";
        on_account("GET", path, [](const Request&, Account& account) -> Value {
            return Object{{"keys", account.api_keys}};
        });
        on_account("POST", path, [](const Request& request, Account& account) -> Value {
            const auto id = crypto::new_uuid();
            const auto secret = "sk-" + id;
            account.api_keys.push_back(Object{{"id", id},
                                              {"name", request.json()["name"]},
                                              {"prefix", secret.substr(0, 8)},
                                              {"createdAt", times::to_rfc3339(times::utc_now())},
                                              {"lastUsedAt", nullptr}});
            return Object{{"secret", secret}};
        });
        on_account("DELETE", path + "/{id}", [](const Request& request, Account& account) {
            std::erase_if(account.api_keys,
                          [&](auto& key) { return key["id"] == request.parameters[0]; });
            return Object();
        });
    }

    // Tells Korvel the address of its model service. This program simulates that service, too, and
    // serves it below "/v1".
    void add_model_service() {
        // The key depends only on the phone number, so repeated requests return the same one.
        on_signed_in("GET", "/api/relay/config",
                     [](const Request& request, const std::string& phone) {
                         return model_service_config(request, "qoz-account-" + phone);
                     });
        // Returns a different key each time, by adding eight random characters. It isn't stored,
        // so "/api/relay/config" still returns the plain one afterwards.
        on_signed_in(
            "POST", "/api/relay/refresh-key", [](const Request& request, const std::string& phone) {
                return model_service_config(
                    request, "qoz-account-" + phone + "-" + crypto::new_uuid().substr(0, 8));
            });
        on_signed_in("POST", "/api/relay/revoke",
                     [](const Request&, const std::string&) { return Object(); });
        // Public, so the list is available before sign-in. It includes the model that
        // model_service_config names.
        on_public("GET", "/api/relay/models", [](const Request&) {
            return Object{
                {"models", Array{Object{{"id", "gpt-5.5"}}, Object{{"id", "gpt-5.5-mini"}}}}};
        });
    }

    static Value model_service_config(const Request& request, std::string key) {
        // Uses the host and port by which the client reached this program, so the address is right
        // whatever port it listens on. With the Host header "localhost:8080", the model service is
        // at "/v1" on that port.
        const auto base = fmt::format("http://{}/v1", request.headers.get("host"));
        return Object{{"baseUrl", base},        {"apiKey", std::move(key)}, {"model", "gpt-5.5"},
                      {"providerId", "custom"}, {"providerName", "OpenAI"}, {"version", "1"}};
    }

    // Not owned. It must outlive the service, because handlers read the usage through it.
    StandIn& stand_in_;
    // The latest code for each phone number, in memory only.
    Guarded<std::map<std::string, std::string>> codes_;
    Guarded<std::map<std::string, Account>> accounts_;  // By phone number.
};

}  // namespace

// Returns the phone number at the end of the session token, or an empty text, which on_signed_in
// treats as not signed in. "Bearer session-555" gives "555". A missing header, another kind of
// token, or one with nothing after "session-" gives the empty text.
std::string phone_number_of(const Request& request) {
    const auto bearer = request.headers.get("authorization");
    const auto start = "Bearer " + std::string(token_start);
    return bearer.starts_with(start) ? std::string(bearer.substr(start.size())) : "";
}

void add_accounts(StandIn& stand_in) {
    // Static, because the request handlers use it until the program ends.
    static std::vector<std::unique_ptr<AccountService>> services;
    // The vector holds pointers, so when it grows, the services stay where they are and the `this`
    // in their handlers remains valid.
    services.push_back(std::make_unique<AccountService>(stand_in));
}

}  // namespace korvel::service
