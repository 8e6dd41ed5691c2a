#include "commands/relays/custom_relay/trial.h"

#include "base/log.h"
#include "base/text.h"
#include "base/times.h"
#include "base/url.h"
#include "commands/relays/custom_relay/upstream.h"
#include "commands/relays/provider_oauth/bridge.h"

namespace desktop_lib::commands::custom_relay {

using json::Object;
using json::Value;
using namespace std::chrono_literals;

namespace {

std::string tested_model(std::string_view wanted) {
    const auto model = text::trim(wanted);
    if (model.empty()) return codex_config_model();
    if (model.size() > 256 || std::ranges::any_of(text::characters(model), text::is_control)) {
        throw Failure("模型名称格式不正确");
    }
    return std::string(model);
}

bool is_image_model(std::string_view model) {
    const auto name = text::lower_ascii(model);
    return name.contains("image") || name.contains("dall-e");
}

Value request_for(const std::string& model, bool image) {
    if (image) {
        return Object{{"model", model},
                      {"n", 1},
                      {"prompt", "A simple blue circle on a white background"},
                      {"size", "1024x1024"}};
    }
    return Object{
        {"input", "ping"}, {"max_output_tokens", 16}, {"model", model}, {"stream", false}};
}

// ---- Reading the response

std::optional<std::string> upstream_error(const Value& response,
                                          const CustomRelayService& service) {
    const auto* message = response["error"]["message"].string();
    const auto trimmed = message ? text::trim(*message) : "";
    if (trimmed.empty()) return std::nullopt;
    return text::clamp_text(without_key(trimmed, service), 300);
}

void extract_reply(const Value& response, CustomRelayTestReport& report) {
    const auto is = [](const Value& item, std::string_view type) {
        return item["type"].string() && *item["type"].string() == type;
    };
    static const json::Array none;
    const auto list = [](const Value& value) -> const json::Array& {
        return value.array() ? *value.array() : none;
    };
    std::string reply;
    for (const auto& item : list(response["output"])) {
        report.reply_image |= is(item, "image_generation_call");
        if (!is(item, "message")) continue;
        for (const auto& part : list(item["content"])) {
            const auto* said = part["text"].string();
            if (!is(part, "output_text") || !said || text::trim(*said).empty()) continue;
            if (!reply.empty()) reply += '\n';
            reply += text::trim(*said);
        }
    }
    if (!reply.empty()) report.reply_text = text::clamp_text(reply, 400);
}

void extract_image_reply(const Value& response, CustomRelayTestReport& report) {
    const auto* images = response["data"].array();
    if (!images || images->empty()) return;
    const auto& first = images->front();
    const auto* data = first["b64_json"].string();
    if (data && !data->empty()) report.reply_image_data = "data:image/png;base64," + *data;
    report.reply_image = report.reply_image_data || first["url"].string();
}

// ---- Messages for the user

std::string classify_test_status(int status, const std::string& model, std::string_view path) {
    if (status == 400 || status == 422) {
        return fmt::format("已连通，但请求被拒绝（HTTP {}），该服务可能不支持模型 {}", status,
                           model);
    }
    if (status == 401 || status == 403) return "API Key 无效或没有权限";
    if (status == 404) {
        return fmt::format("已连通，但该地址下没有 {} 接口，请检查 API 地址", path);
    }
    if (status == 429) return "已连通，但服务返回限流（HTTP 429）";
    if (status >= 500) return fmt::format("服务异常（HTTP {}），请稍后重试", status);
    return fmt::format("请求未成功（HTTP {}）", status);
}

std::string cause_of(const http::RequestError& error) {
    if (error.timed_out) return "连接超时，请检查网络或 API 地址是否正确";
    if (error.connecting) return "无法连接到该地址，请检查网络或 API 地址是否正确";
    return "网络请求失败，请稍后重试";
}

constexpr auto picture_path = "/images/generations", text_path = "/responses";
constexpr std::size_t largest_picture = 20 << 20;

void read_response(const std::string& body, const CustomRelayService& service,
                   CustomRelayTestReport& report) {
    report.ok = report.status >= 200 && report.status <= 299;
    const auto content = json::try_parse(body).value_or(Value());
    report.upstream_error = upstream_error(content, service);
    if (report.image_test) {
        extract_image_reply(content, report);
    } else {
        extract_reply(content, report);
    }
    if (report.ok) return;

    const auto* path = report.image_test ? picture_path : text_path;
    log_line("custom relay test {} -> {}: {}",
             without_secrets(endpoint_url(service.base_url, path)), *report.status,
             text::first_characters(without_key(body, service), 500));
    report.message = service.oauth
                         ? report.upstream_error.value_or("账号请求未成功，请检查授权状态及模型。")
                         : classify_test_status(*report.status, report.model, path);
}

Task<void> call(const CustomRelayService& service, CustomRelayTestReport& report) {
    const auto url = endpoint_url(service.base_url, report.image_test ? picture_path : text_path);
    const auto began = times::steady_now();
    const auto stop_clock = [&] {
        const auto taken = times::steady_now() - began;
        report.latency_ms = std::chrono::duration_cast<std::chrono::milliseconds>(taken).count();
    };

    std::unique_ptr<http::Stream> response;
    try {
        http::Request request{
            .method = "POST",
            .url = url,
            .headers = {{"content-type", "application/json"}},
            .body = http::body_of(json::write(request_for(report.model, report.image_test)))};
        response = co_await send(service, std::move(request), report.image_test ? 90s : 30s);
        stop_clock();
    } catch (const http::RequestError& error) {
        stop_clock();
        log_line("custom relay test {} failed: {}", without_secrets(url), error.message());
        report.message = cause_of(error);
        co_return;
    }

    const auto body =
        co_await read_text(*response, report.image_test ? largest_picture : 2'000'000);
    report.status = response->status;
    // Parse the response on another thread: a picture may be large, and other tasks need this
    // thread.
    co_await blocking([&] { read_response(body, service, report); });
}

}  // namespace

Task<CustomRelayTestReport> test_service(App& app, std::string owner_user_id, std::string id,
                                         std::optional<std::string> model) {
    const auto owner = checked_owner(owner_user_id);
    auto saved = co_await blocking([&] { return find_service(app, owner, id); });
    const auto service = co_await provider_oauth::resolve_service(app, owner, std::move(saved));

    CustomRelayTestReport report;
    report.model = co_await blocking([&] { return tested_model(model.value_or("")); });
    report.image_test = is_image_model(report.model);
    co_await call(service, report);
    co_return report;
}

}  // namespace desktop_lib::commands::custom_relay
