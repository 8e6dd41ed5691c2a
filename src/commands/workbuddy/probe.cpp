/*
 * Fetches a provider's list of models, and tests a model through our own server on this computer.
 * For the list, the provider is resolved for the signed-in user and asked directly. For the test,
 * prepare() collects the port, token and alias under `command_lock`; then the request is sent
 * without the lock, and judge() decides whether the answer is good enough. Expected problems
 * become Failures, except that a refused or unsuitable answer to the test is returned as a result
 * with `ok` false.
 */
#include "commands/workbuddy/probe.h"

#include <set>

#include "base/text.h"
#include "commands/workbuddy/listener.h"
#include "commands/workbuddy/upstream.h"

namespace desktop_lib::commands::workbuddy {

using json::Array;
using json::Object;
using namespace std::chrono_literals;

namespace {

// The limit is in bytes, not characters. A name that is blank or contains control characters is
// refused.
bool is_usable_name(const std::string& name) {
    return name.size() <= 512 && !text::trim(name).empty() &&
           std::ranges::none_of(text::characters(name), text::is_control);
}

// Returns the names in a service's list of models. Korvel's gateway calls this list "models", other
// services call it "data".
std::vector<std::string> models_in(const json::Value& response, bool is_gateway) {
    constexpr std::size_t most_models = 1000;
    const auto& member = response[is_gateway ? "models" : "data"];
    // Some responses are the list itself, without an object around it.
    const auto* list = member.array() ? member.array() : response.array();
    if (!list) throw Failure("供应商未提供有效的模型列表，您可以手动输入模型 ID。");

    std::vector<std::string> models;
    std::set<std::string> seen;
    for (const auto& entry : *list) {
        // An entry may be the name itself or an object with an "id". Entries that yield no usable
        // name are skipped, so one bad entry doesn't spoil the list.
        const auto* name = entry.string() ? entry.string() : entry["id"].string();
        if (!name || !is_usable_name(*name) || !seen.insert(*name).second) continue;
        models.push_back(*name);
        // Counts the accepted names, so skipped entries and duplicates don't use up the limit.
        if (models.size() == most_models) break;
    }
    return models;
}

// ---- The test of a model

constexpr auto tool_name = "connection_check";

struct Probe {
    std::uint16_t port;
    std::string token;
    std::string model;
};

// Reads files, so it blocks, and needs `command_lock` because it calls listener_port(). It reads
// the applied ledger, so a model that was only chosen, but not applied, can't be tested.
Probe prepare(const App& app, const std::string& owner, const ModelBinding& model) {
    const auto settings = settings_at(settings_path(app));
    const auto* account = settings.account_of(owner);
    const auto ledger = account ? ledger_at(account->directory) : std::nullopt;
    if (!ledger) throw Failure("请先应用 WorkBuddy 配置。");
    if (!same_owner(*ledger, settings.installation_id, owner)) throw Failure(other_owner_text);
    const auto binding = std::ranges::find_if(
        ledger->bindings, [&](const ModelBinding& known) { return known.is_same_model(model); });
    if (binding == ledger->bindings.end()) {
        throw Failure("该模型尚未接入，请先应用 WorkBuddy 配置。");
    }
    // The alias is made from the ledger's binding, not from the one that the caller passed. The
    // result holds its own strings, because `account` points into the local `settings`.
    return {listener_port(), account->token, alias(settings.installation_id, owner, *binding)};
}

Object request_for(const Probe& probe, bool with_tool) {
    // The tool's name and the value OK must agree with `tool_name` and is_right_call(), or a
    // correct answer would fail the test.
    constexpr auto task = "Reply OK. If tools are provided, call connection_check with value OK.";
    Object request{{"max_tokens", 128},
                   {"messages", Array{Object{{"content", task}, {"role", "user"}}}},
                   {"model", probe.model},
                   {"stream", false}};
    if (!with_tool) return request;
    const Object parameters{{"properties", Object{{"value", Object{{"type", "string"}}}}},
                            {"required", Array{"value"}},
                            {"type", "object"}};
    // Names the function that the model has to call, rather than leaving the choice to the model.
    request.set("tool_choice",
                Object{{"function", Object{{"name", tool_name}}}, {"type", "function"}});
    request.set("tools", Array{Object{{"function", Object{{"description", "Check connection"},
                                                          {"name", tool_name},
                                                          {"parameters", parameters}}},
                                      {"type", "function"}}});
    return request;
}

// The arguments arrive as a string that itself contains JSON, so they are parsed separately. The
// string {"value":"OK"} passes; {"value":"ok"}, invalid JSON or an empty call id doesn't.
bool is_right_call(const json::Value& call) {
    const auto* id = call["id"].string();
    const auto* arguments = call["function"]["arguments"].string();
    const auto given = arguments ? json::try_parse(*arguments) : std::nullopt;
    return call["function"]["name"] == tool_name && id && !id->empty() && given &&
           (*given)["value"] == "OK";
}

WorkBuddyProbeResult judge(const json::Value& response, bool needs_tool_call) {
    const auto* choices = response["choices"].array();
    // A named value, because `message` is a reference and needs something to refer to if there are
    // no choices.
    const json::Value nothing;
    const auto& message = choices && !choices->empty() ? choices->front()["message"] : nothing;
    const auto* calls = message["tool_calls"].array();
    const auto* content = message["content"].string();
    const bool has_call = calls && std::ranges::any_of(*calls, is_right_call);
    const bool has_text = content && !text::trim(*content).empty();
    // If a tool call is needed, text alone fails the test. If not, there must be text, and a tool
    // call without text fails. `has_call` is reported in either case.
    if (needs_tool_call ? !has_call : !has_text) {
        return {false, has_call, "供应商未返回所需的文本或工具调用，暂不能确认可用。"};
    }
    return {true, has_call,
            has_call ? "本机接入与工具调用验证通过；仍需在 WorkBuddy 中完成一次实际任务。"
                     : "本机接入验证通过；仍需在 WorkBuddy 中完成一次实际任务。"};
}

}  // namespace

Task<std::vector<std::string>> workbuddy_models(App& app, std::string owner,
                                                std::string provider_id) {
    check_owner(owner);
    const auto session = co_await current_session(owner);
    const auto provider = co_await resolve_provider(app, session, provider_id);
    const bool is_gateway = provider_id == korvel_provider;
    // Also checks the base address, so this runs for the gateway too, although its result is then
    // replaced.
    auto url = upstream_url(provider.base_url);
    if (is_gateway) {
        url = gateway_origin() + "/api/relay/models";
    } else {
        // upstream_url() always ends in "/chat/completions", so rfind() finds exactly that ending,
        // even if the same text occurs earlier in the path. A base path of "/v1/" leads to
        // "/v1/models".
        url.replace(url.rfind("/chat/completions"), url.npos, "/models");
    }

    constexpr auto unavailable = "暂时无法获取模型列表，您可以手动输入模型 ID。";
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await upstream_client().open(
            {.url = url,
             .headers = {{"authorization", "Bearer " + provider.api_key}},
             .timeout = 20s});
    } catch (const http::RequestError& error) {
        throw Failure(error.not_begun ? "无法创建模型列表连接。" : unavailable);
    }
    if (response->status < 200 || response->status > 299) throw Failure(unavailable);
    co_return models_in(co_await limited_json(*response), is_gateway);
}

Task<WorkBuddyProbeResult> workbuddy_probe(App& app, std::string owner, ModelBinding model) {
    check_owner(owner);
    std::optional<Probe> probe;
    {
        // Release the lock before the test. Otherwise, other commands would have to wait until the
        // model has answered.
        const auto held = co_await command_lock().lock();
        // Without a signed-in user, `owner` is empty and differs from every id, so this refuses
        // that case too.
        if (active().copy().owner != owner) throw Failure("请先登录后验证接入。");
        probe = co_await blocking([&] { return prepare(app, owner, model); });
    }

    // This request stays on this computer, so it doesn't use upstream_client(), whose options come
    // from network_proxy. The timeout has to leave time for the model's answer.
    static const http::Client direct({.timeout = 60s});
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await direct.open(
            {.method = "POST",
             .url = fmt::format("http://127.0.0.1:{}/workbuddy/v1/chat/completions", probe->port),
             .headers = {{"authorization", "Bearer " + probe->token},
                         {"content-type", "application/json"}},
             .body = http::body_of(
                 json::write(request_for(*probe, model.supports_tool_call), json::Keys::sorted))});
    } catch (const http::RequestError&) {
        throw Failure("验证请求未能完成，请检查本机服务。");
    }
    // A refusal is a result of the test, not a Failure, so the user gets to see the status.
    if (response->status < 200 || response->status > 299) {
        constexpr auto refused =
            "验证未通过（HTTP {}），请检查供应商是否支持 Chat Completions 与所选模型。";
        co_return WorkBuddyProbeResult{false, false, fmt::format(refused, response->status)};
    }
    co_return judge(co_await limited_json(*response), model.supports_tool_call);
}

}  // namespace desktop_lib::commands::workbuddy
