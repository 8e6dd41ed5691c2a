#include "commands/relays/custom_relay/models.h"

#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/relays/custom_relay/upstream.h"
#include "commands/relays/provider_oauth/bridge.h"
#include "commands/relays/services/rules.h"

namespace desktop_lib::commands::custom_relay {

using namespace std::chrono_literals;

namespace {

Task<CustomRelayService> chosen_service(App& app, const std::string& owner,
                                        const std::optional<std::string>& id,
                                        const std::optional<ModelListDraft>& draft) {
    if (draft) {
        CustomRelayService service;
        service.base_url = normalize_base_url(draft->base_url);
        service.api_key = validate_api_key(draft->api_key);
        co_return service;
    }
    if (!id) throw Failure("请选择供应商");
    auto service = co_await blocking([&] { return find_service(app, owner, *id); });
    co_return co_await provider_oauth::resolve_service(app, owner, std::move(service));
}

// Returns the models' names in their order, each only once.
std::vector<std::string> parse_models_body(std::string_view body) {
    const auto response = json::try_parse(body).value_or(json::Value());
    const auto* items = response.array() ? response.array() : response["data"].array();
    std::vector<std::string> models;
    if (!items) return models;
    std::set<std::string_view> known;
    for (const auto& item : *items) {
        const auto* name = item.string() ? item.string() : item["id"].string();
        if (name && !name->empty() && known.insert(*name).second) models.push_back(*name);
    }
    return models;
}

std::string refusal(int status, bool uses_account) {
    if (status != 401 && status != 403) {
        return "无法获取模型列表，请稍后重试或手动输入模型名称。";
    }
    return uses_account ? "账号授权不可用，请检查订阅或在供应商设置中重新登录。"
                        : "API Key 无效或没有访问权限，请检查该供应商的 API Key。";
}

Task<CustomRelayModelList> fetch_custom_relay_models(const CustomRelayService& service) {
    const auto url = endpoint_url(service.base_url, "/models");
    CustomRelayModelList list;
    try {
        const auto response = co_await send(service, {.url = url}, 15s);
        const auto body = co_await read_text(*response);
        if (response->status < 200 || response->status > 299) {
            log_line("custom relay models {} -> {}: {}", without_secrets(url), response->status,
                     text::first_characters(without_key(body, service), 300));
            list.status_code = response->status;
            list.message = refusal(response->status, service.oauth.has_value());
            co_return list;
        }
        list.models = parse_models_body(body);
        list.ok = !list.models.empty();
        if (!list.ok) list.message = "该服务未返回模型列表，请手动输入模型名称";
    } catch (const http::RequestError& error) {
        log_line("custom relay models {} failed: {}", without_secrets(url), error.message());
        list.message = "无法获取模型列表，请检查网络后重试或手动输入模型名称";
    }
    co_return list;
}

}  // namespace

Task<CustomRelayModelList> list_models(App& app, std::string owner_user_id,
                                       std::optional<std::string> id,
                                       std::optional<ModelListDraft> draft) {
    const auto owner = checked_owner(owner_user_id);
    const auto service = co_await chosen_service(app, owner, id, draft);
    auto default_model = co_await blocking(codex_config_model);
    auto list = co_await fetch_custom_relay_models(service);
    list.default_model = std::move(default_model);
    co_return list;
}

}  // namespace desktop_lib::commands::custom_relay
