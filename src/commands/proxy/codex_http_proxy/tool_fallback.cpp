#include "commands/proxy/codex_http_proxy/tool_fallback.h"

#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy::tool_fallback {

using namespace std::chrono_literals;

namespace {

constexpr auto most_patience = 2s;
constexpr std::size_t most_inspected = 65'536;

bool rejected_status(int status) {
    constexpr int statuses[] = {401, 402, 404, 405, 429, 500, 501, 502, 503, 504};
    return std::ranges::find(statuses, status) != std::end(statuses);
}

// What has been read of an answer.
struct Beginning {
    std::vector<std::string> pieces;
    std::size_t size = 0;
    bool is_all = false;
    std::optional<http::RequestError> failure;
};

// The same answer once more from its beginning.
class Replayed : public http::Stream {
 public:
    Replayed(Beginning beginning, std::unique_ptr<http::Stream> rest)
        : beginning_(std::move(beginning)), rest_(std::move(rest)) {
        status = rest_->status;
        reason = rest_->reason;
        headers = rest_->headers;
    }

    Task<std::optional<std::string_view>> read() override {
        if (next_ < beginning_.pieces.size()) co_return beginning_.pieces[next_++];
        if (beginning_.failure) throw *beginning_.failure;
        co_return co_await rest_->read();
    }

 private:
    const Beginning beginning_;
    const std::unique_ptr<http::Stream> rest_;
    std::size_t next_ = 0;
};

Task<void> read_beginning(http::Stream& answer, Beginning& beginning) {
    try {
        while (beginning.size <= most_inspected) {
            const auto piece = co_await answer.read();
            if (!piece) {
                beginning.is_all = true;
                co_return;
            }
            beginning.size += piece->size();
            beginning.pieces.emplace_back(*piece);
        }
    } catch (const http::RequestError& error) {
        beginning.failure = error;
    }
}

bool names(const json::Value& error, std::initializer_list<std::string_view> codes) {
    return std::ranges::any_of(std::array{"code", "type"}, [&](auto key) {
        const auto* code = error[key].string();
        return code && std::ranges::find(codes, *code) != codes.end();
    });
}

bool is_content_refusal(const json::Value& error) {
    return names(error, {"cyber_policy", "invalid_prompt", "safety_violation", "moderation_blocked",
                         "content_policy_blocked", "content_policy_violation"});
}

bool is_unsupported(const json::Value& error) {
    return names(error, {"model_not_found", "not_implemented", "unsupported_model",
                         "unsupported_feature", "unsupported_endpoint"});
}

}  // namespace

bool eligible(ProxyShared& proxy, const IncomingRequest& request, bool routed) {
    return routed && !request.fallback_retry && request.exchange.method() == "POST" &&
           is_tool_path(request.path) &&
           proxy.upstream.with([](auto& upstream) { return !!upstream; });
}

Task<std::optional<std::string>> inspect_rejection(std::unique_ptr<http::Stream>& answer) {
    const auto status = answer->status;
    // The service may have done the work, although it answers otherwise.
    const bool outcome_unknown = answer->headers.get("x-korvel-provider-outcome") == "unknown";
    if (outcome_unknown || (status != 400 && !rejected_status(status))) co_return std::nullopt;

    Beginning beginning;
    co_await within(most_patience, read_beginning(*answer, beginning));
    if (beginning.is_all) {
        const auto body = json::try_parse(fmt::format("{}", fmt::join(beginning.pieces, "")));
        const auto error = body.value_or(nullptr)["error"];
        if (!is_content_refusal(error)) {
            if (status != 400) co_return fmt::format("tool_fallback_http_{}", status);
            if (is_unsupported(error)) co_return "tool_fallback_unsupported";
        }
    }
    answer = std::make_unique<Replayed>(std::move(beginning), std::move(answer));
    co_return std::nullopt;
}

}  // namespace desktop_lib::commands::codex_http_proxy::tool_fallback
