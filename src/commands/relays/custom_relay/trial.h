#pragma once

#include "commands/relays/services/store.h"
#include "net/task.h"

namespace desktop_lib::commands::custom_relay {

// The result of testing a relay service with a small request.
struct CustomRelayTestReport {
    bool ok = false;
    std::optional<std::uint16_t> status;
    std::uint64_t latency_ms = 0;  // Until the response began.
    std::string model;
    std::optional<std::string> message;  // Why it failed.
    bool image_test = false;
    std::optional<std::string> reply_text;
    bool reply_image = false;
    std::optional<std::string> reply_image_data;
    std::optional<std::string> upstream_error;

    static constexpr auto fields = std::tuple{
        json::required("ok", &CustomRelayTestReport::ok),
        json::optional("status", &CustomRelayTestReport::status),
        json::required("latencyMs", &CustomRelayTestReport::latency_ms),
        json::required("model", &CustomRelayTestReport::model),
        json::optional("message", &CustomRelayTestReport::message),
        json::required("imageTest", &CustomRelayTestReport::image_test),
        json::optional("replyText", &CustomRelayTestReport::reply_text),
        json::required("replyImage", &CustomRelayTestReport::reply_image),
        json::optional("replyImageData", &CustomRelayTestReport::reply_image_data),
        json::optional("upstreamError", &CustomRelayTestReport::upstream_error),
    };
};

// Tests a relay service: asks a text model for a short reply, or an image model for a picture.
// Without `model`, tests the model that Codex uses.
Task<CustomRelayTestReport> test_service(App& app, std::string owner_user_id, std::string id,
                                         std::optional<std::string> model);

}  // namespace desktop_lib::commands::custom_relay
