// Simulates OpenAI's account service, where users sign in with a ChatGPT account, and ChatGPT's
// backend, which offers models to these accounts. To sign in, the user opens "/codex/device" and
// enters a code. Tests do that with
//
//     GET /codex/device?user_code=ABCD-1234&user=ann&workspace=home      or &deny=1
//
// POST "/control/openai" changes how the services behave:
//
//     {"token_seconds": 30}    how long new access tokens are valid
//     {"interval": 1}          seconds between two polls while the user signs in
//     {"revoke": "ann"}        makes the user's tokens invalid until the next sign-in
#include "base/crypto.h"
#include "base/times.h"
#include "base/url.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

constexpr auto claims_key = "https://api.openai.com/auth";

std::int64_t now() {
    return times::now_ms() / 1000;
}

Value error(std::string code) {
    return Object{
        {"error", Object{{"code", std::move(code)}, {"message", "told by the stand-in"}}}};
}

// Returns a field of a submitted form.
std::string field(std::string_view form, std::string_view name) {
    for (auto& [key, value] : form_decoded(form)) {
        if (key == name) return value;
    }
    return "";
}

// A user in a workspace, such as "ann:home".
using Identity = std::string;

struct DeviceCode {
    std::string user_code;
    Identity identity;  // Empty until the user has agreed.
    bool denied = false;
};

struct State {
    std::map<std::string, DeviceCode> codes;     // By "device_auth_id".
    std::map<std::string, Identity> grants;      // By authorization code.
    std::map<Identity, std::uint64_t> renewals;  // How often the refresh token was replaced.
    std::set<std::string> revoked;               // Users whose tokens are invalid.
    std::map<Identity, std::set<std::string>> resets;
    std::int64_t token_seconds = 3600, interval = 5;
    std::string installer;  // The script that installs Codex.
};

class OpenAi {
 public:
    explicit OpenAi(StandIn& stand_in) : stand_in_(stand_in) {
        stand_in_.on("POST", "/control/openai", handler_of(&OpenAi::control));
        add_installer();
        add_sign_in();
        add_models();
        add_usage();
    }

 private:
    struct Response {
        int status = 200;
        Value value;
    };
    using Method = Response (OpenAi::*)(State&, const Request&);

    StandIn::Handler handler_of(Method method) {
        return [this, method](const Request& request, http::Exchange& exchange) -> Task<void> {
            auto response =
                state_.with([&](State& state) { return (this->*method)(state, request); });
            co_await respond_json(exchange, response.status, std::move(response.value));
        };
    }

    Response control(State& state, const Request& request) {
        const auto body = request.json();
        if (const auto seconds = body["token_seconds"].integer()) state.token_seconds = *seconds;
        if (const auto seconds = body["interval"].integer()) state.interval = *seconds;
        if (const auto* user = body["revoke"].string()) state.revoked.insert(*user);
        return {};
    }

    // Serves the script that installs Codex, which a POST to "/control/codex-installer" has set.
    void add_installer() {
        stand_in_.on("POST", "/control/codex-installer",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         state_.with([&](State& state) { state.installer = request.body; });
                         co_await exchange.respond(204);
                     });
        stand_in_.on("GET", "/codex/install.sh",
                     [this](const Request&, http::Exchange& exchange) -> Task<void> {
                         const auto script = state_.copy().installer;
                         co_await exchange.respond(script.empty() ? 404 : 200, {}, script);
                     });
    }

    // ---- Signing in

    void add_sign_in() {
        stand_in_.on("POST", "/api/accounts/deviceauth/usercode", handler_of(&OpenAi::make_code));
        stand_in_.on("POST", "/api/accounts/deviceauth/token", handler_of(&OpenAi::poll));
        stand_in_.on("POST", "/oauth/token", handler_of(&OpenAi::issue_tokens));
        stand_in_.on("GET", "/codex/device",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         const auto said =
                             state_.with([&](State& state) { return decide(state, request); });
                         co_await exchange.respond(
                             200, {{"content-type", "text/html; charset=utf-8"}},
                             "<title>ChatGPT</title><h1>" + said +
                                 "</h1><form>Code <input name=user_code> <button>Sign in</button>");
                     });
    }

    Response make_code(State& state, const Request&) {
        const auto id = "device-" + crypto::new_uuid();
        auto code = crypto::hex(crypto::random_bytes(4)).insert(4, "-");
        std::ranges::transform(code, code.begin(),
                               [](char letter) { return std::toupper(letter); });
        state.codes[id] = {.user_code = code};
        return {200, Object{{"device_auth_id", id},
                            {"user_code", code},
                            {"interval", std::to_string(state.interval)}}};
    }

    std::string decide(State& state, const Request& request) {
        const auto user_code = request.query("user_code");
        if (user_code.empty()) return "Sign in with a device code";
        for (auto& [id, code] : state.codes) {
            if (code.user_code != user_code) continue;
            const auto user = request.query("user"), workspace = request.query("workspace");
            code.denied = !request.query("deny").empty();
            code.identity =
                (user.empty() ? "ann" : user) + ":" + (workspace.empty() ? "home" : workspace);
            return "Done. Go back to Korvel.";
        }
        return "There is no such code";
    }

    Response poll(State& state, const Request& request) {
        const auto body = request.json();
        const auto found = state.codes.find(body["device_auth_id"].text());
        if (found == state.codes.end() || found->second.user_code != body["user_code"].text()) {
            return {400, Object{{"error", "expired_token"}}};
        }
        if (found->second.denied) return {400, Object{{"error", "access_denied"}}};
        if (found->second.identity.empty()) return {403, error("deviceauth_authorization_unknown")};
        const auto code = "code-" + crypto::new_uuid();
        state.grants[code] = found->second.identity;
        state.codes.erase(found);
        return {200, Object{{"authorization_code", code}, {"code_verifier", "verifier"}}};
    }

    Response issue_tokens(State& state, const Request& request) {
        if (field(request.body, "grant_type") == "authorization_code") {
            const auto grant = state.grants.extract(field(request.body, "code"));
            if (!grant) return {400, error("invalid_grant")};
            const auto& identity = grant.mapped();
            state.revoked.erase(user_of(identity));
            return tokens(state, identity, ++state.renewals[identity]);
        }
        // A refresh token looks like "refresh-ann:home:3". One from an earlier run of this program
        // is valid too.
        const auto token = field(request.body, "refresh_token");
        const auto colon = token.rfind(':'), start = std::string("refresh-").size();
        if (colon == token.npos || colon < start) return {400, error("invalid_grant")};
        const auto identity = token.substr(start, colon - start);
        const auto renewal = std::stoull(token.substr(colon + 1));
        auto& latest = state.renewals.try_emplace(identity, renewal).first->second;
        if (state.revoked.contains(user_of(identity))) return {400, error("invalid_grant")};
        if (renewal != latest) return {400, error("refresh_token_reused")};
        return tokens(state, identity, ++latest);
    }

    static std::string user_of(const Identity& identity) {
        return identity.substr(0, identity.find(':'));
    }

    static Response tokens(const State& state, const Identity& identity, std::uint64_t renewal) {
        const auto user = user_of(identity);
        const Object claims{
            {"sub", user},
            {"email", user + "@mail.example"},
            {"exp", now() + state.token_seconds},
            {"turn", renewal},
            {claims_key, Object{{"chatgpt_account_id", identity.substr(user.size() + 1)}}}};
        const auto token = "e30." + crypto::to_base64url(json::write(claims)) + ".signature";
        return {200, Object{{"access_token", token},
                            {"id_token", token},
                            {"refresh_token", fmt::format("refresh-{}:{}", identity, renewal)},
                            {"expires_in", state.token_seconds}}};
    }

    // ---- Models for signed-in users

    void add_models() {
        const std::string backend = "/backend-api/codex";
        for_accounts(
            "GET", backend + "/models", [](const Request& request, http::Exchange& exchange) {
                const auto version = request.query("client_version");
                return respond_json(
                    exchange, 200,
                    Object{{"models", Array{Object{{"slug", "gpt-5.5"}, {"for", version}},
                                            Object{{"slug", "hidden"}, {"visibility", "hide"}}}}});
            });
        for_accounts("POST", backend + "/responses",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         if (const auto wrong = problem_of(request.json()); !wrong.empty()) {
                             co_return co_await respond_json(exchange, 400,
                                                             Object{{"detail", wrong}});
                         }
                         co_await respond(stand_in_, request, exchange);
                     });
        for_accounts(
            "POST", backend + "/responses/compact", [](const Request&, http::Exchange& exchange) {
                return respond_json(exchange, 200,
                                    Object{{"output", Array{Object{{"type", "compaction"}}}}});
            });
        for_accounts("POST", backend + "/images/generations", make_image);
        for_accounts("POST", backend + "/images/edits", make_image);
        for_accounts("POST", backend + "/alpha/search",
                     [](const Request&, http::Exchange& exchange) {
                         return respond_json(exchange, 200, Object{{"results", Array()}});
                     });
    }

    void for_accounts(std::string method, std::string path, StandIn::Handler handler) {
        stand_in_.on(std::move(method), std::move(path),
                     [this, handler = std::move(handler)](const Request& request,
                                                          http::Exchange& exchange) -> Task<void> {
                         const bool known = state_.with(
                             [&](State& state) { return account_of(state, request).has_value(); });
                         if (known) co_return co_await handler(request, exchange);
                         co_await respond_json(exchange, 401, error("token_expired"));
                     });
    }

    // Returns what is wrong with the request. ChatGPT's backend is stricter than other services.
    static std::string problem_of(const Value& body) {
        for (const auto* key : {"max_output_tokens", "temperature", "previous_response_id"}) {
            if (!body[key].is_null()) return fmt::format("Unsupported parameter: {}", key);
        }
        if (body["stream"] != Value(true)) return "Stream must be set to true";
        if (body["store"] != Value(false)) return "Store must be set to false";
        if (!body["instructions"].string()) return "Instructions are required";
        return body["input"].array() ? "" : "Input must be a list";
    }

    // ---- Usage

    void add_usage() {
        const std::string backend = "/backend-api/wham";
        stand_in_.on("GET", backend + "/usage", handler_of(&OpenAi::usage));
        stand_in_.on("GET", backend + "/rate-limit-reset-credits",
                     handler_of(&OpenAi::reset_credits));
        stand_in_.on("POST", backend + "/rate-limit-reset-credits/consume",
                     handler_of(&OpenAi::consume));
    }

    // Returns the user who sent the request, or nothing if its access token isn't valid.
    std::optional<Identity> account_of(const State& state, const Request& request) {
        const auto bearer = request.headers.get("authorization");
        const auto start = bearer.find('.') + 1, end = bearer.rfind('.');
        if (start == 0 || end <= start) return std::nullopt;
        const auto payload = crypto::from_base64url(bearer.substr(start, end - start));
        const auto claims = json::try_parse(payload.value_or("")).value_or(Value());
        const auto user = claims["sub"].text();
        const auto workspace = claims[claims_key]["chatgpt_account_id"].text();
        const bool good = claims["exp"].integer().value_or(0) > now() &&
                          !state.revoked.contains(user) &&
                          request.headers.get("chatgpt-account-id") == workspace;
        return good ? std::optional(user + ":" + workspace) : std::nullopt;
    }

    static constexpr std::uint64_t credits = 2;

    Response usage(State& state, const Request& request) {
        const auto identity = account_of(state, request);
        if (!identity) return {401, error("token_expired")};
        std::uint64_t tokens = 0;
        for (const auto& usage : stand_in_.usage()) tokens += usage.input + usage.output;
        const auto window = [&](std::int64_t seconds, double full) {
            return Object{{"used_percent", std::min(100.0, std::floor(tokens / full * 100))},
                          {"limit_window_seconds", seconds},
                          {"reset_after_seconds", seconds / 2},
                          {"reset_at", now() + seconds / 2}};
        };
        return {200, Object{{"plan_type", "plus"},
                            {"rate_limit", Object{{"allowed", true},
                                                  {"limit_reached", false},
                                                  {"primary_window", window(18'000, 1e6)},
                                                  {"secondary_window", window(604'800, 1e7)}}},
                            {"credits", Object{{"unlimited", false}, {"balance", "12.50"}}}}};
    }

    Response reset_credits(State& state, const Request& request) {
        const auto identity = account_of(state, request);
        if (!identity) return {401, error("token_expired")};
        const auto spent = state.resets[*identity].size();
        Array left;
        for (auto i = spent; i < credits; ++i) {
            left.push_back(Object{{"reset_type", "codex_rate_limits"},
                                  {"status", "available"},
                                  {"expires_at", now() + 86'400}});
        }
        return {200, Object{{"available_count", left.size()}, {"credits", left}}};
    }

    Response consume(State& state, const Request& request) {
        const auto identity = account_of(state, request);
        if (!identity) return {401, error("token_expired")};
        auto& spent = state.resets[*identity];
        const auto id = request.json()["redeem_request_id"].text();
        if (!spent.contains(id) && spent.size() == credits) return {409, error("no_credit")};
        spent.insert(id);
        return {200, Object{{"code", "reset"}}};
    }

    StandIn& stand_in_;
    Guarded<State> state_;
};

}  // namespace

void add_openai(StandIn& stand_in) {
    // Static, because the request handlers use it until the program ends.
    static std::vector<std::unique_ptr<OpenAi>> services;
    services.push_back(std::make_unique<OpenAi>(stand_in));
}

}  // namespace korvel::service
