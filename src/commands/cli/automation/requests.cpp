#include "commands/cli/automation/requests.h"

namespace desktop_lib::commands::automation {

using cli_requests::Pending;
using cli_requests::Reply;

namespace {

constexpr std::size_t most_requests = 16;
constexpr std::chrono::seconds longest_wait(120);

struct Request {
    std::string id, method;
    json::Value params;

    static constexpr std::string_view contract_name = "CliRequest";
    static constexpr auto fields = std::tuple{
        json::required("id", &Request::id),
        json::required("method", &Request::method),
        json::required("params", &Request::params),
    };
};
constexpr Event<Request> request_event{"desktop-cli-request"};

std::atomic<bool> is_page_ready = false;

void give(Reply& reply, json::Value body) {
    reply.body = std::move(body);
    reply.given.give();
}

// Sends the request to the page, and keeps it in the table of pending requests until the page
// answers. If there are too many pending requests, or the server is being stopped, returns an error
// response instead.
std::optional<Response> enqueue(Control& control, const Request& request,
                                const std::shared_ptr<Reply>& reply) {
    const auto refusal = control.requests->with([&](auto& requests) -> std::optional<Response> {
        if (!control.open) return Response{403, error_body("本机访问已关闭。")};
        if (requests.size() >= most_requests) {
            return Response{429, error_body("Desktop 正在处理其他操作，请稍后重试")};
        }
        requests[request.id] = {request.method, times::steady_now() + longest_wait, reply};
        // Log that the request is pending while `requests` is still locked. Otherwise, another
        // thread could log the end of the request first.
        record_entry(control, request.id, request.method, "pending");
        return std::nullopt;
    });
    if (!refusal) control.app.emit(request_event, request);
    return refusal;
}

// Ends a request that has waited too long. Returns nothing if the page is answering it at this
// moment.
std::optional<Response> time_out(Control& control, const Request& request) {
    const auto ended =
        control.requests->with([&](auto& requests) { return requests.extract(request.id); });
    if (!ended) return std::nullopt;
    const bool accepted = ended.mapped().accepted;
    record_entry(control, request.id, request.method, accepted ? "unknown" : "cancelled");
    return Response{
        .body = error_body(accepted ? "操作结果未确认，请检查 Desktop 状态，勿自动重试。"
                                    : "Desktop 尚未接收操作，本次请求已取消。请确认已登录。")};
}

// Waits for the page's answer even if the caller has gone, so that the request is always removed
// from the table of pending requests.
Task<Response> wait_for_page(std::shared_ptr<Control> control, Request request,
                             std::shared_ptr<Reply> reply) {
    if (!co_await within(longest_wait, reply->given.wait())) {
        const auto response = co_await blocking([&] { return time_out(*control, request); });
        if (response) co_return *response;
        co_await reply->given.wait();
    }
    co_return Response{.body = reply->body};
}

}  // namespace

json::Value error_body(std::string text) {
    return json::Object{{"error", std::move(text)}};
}

bool page_ready() {
    return is_page_ready;
}

Task<Response> run_on_page(std::shared_ptr<Control> control, std::string id, std::string method,
                           json::Value params) {
    if (!is_page_ready) {
        co_return Response{.body =
                               error_body("请先登录 Desktop，待界面加载完成后再执行管理操作。")};
    }
    const Request request{std::move(id), std::move(method), std::move(params)};
    const auto reply = std::make_shared<Reply>();
    const auto refusal = co_await blocking([&] { return enqueue(*control, request, reply); });
    if (refusal) co_return *refusal;

    struct Caller {
        Reply& reply;
        ~Caller() { reply.caller_gone = true; }
    } const caller{*reply};
    co_return co_await to_the_end(wait_for_page(control, request, reply));
}

void cancel_pending(Control& control, const std::string& reason) {
    const auto requests =
        control.requests->with([](auto& requests) { return std::exchange(requests, {}); });
    for (const auto& [id, request] : requests) {
        const auto* outcome = request.accepted
                                  ? "{}，操作结果未确认，请检查 Desktop 状态，勿自动重试。"
                                  : "{}，本次操作已取消。";
        give(*request.reply, error_body(fmt::format(fmt::runtime(outcome), reason)));
        record_entry(control, id, request.method, request.accepted ? "unknown" : "cancelled");
    }
}

// ---- Commands for the page

namespace {

// Returns whether the request is pending and `test` returns true for it. The request can't end
// during the test.
bool pending_and(const std::string& id, bool (*test)(Pending&)) {
    return running().with([&](const auto& control) {
        return control && control->requests->with([&](auto& requests) {
            const auto found = requests.find(id);
            return found != requests.end() && test(found->second);
        });
    });
}

bool claim(const std::string& id) {
    return pending_and(id, [](Pending& request) {
        if (request.accepted) return false;
        request.accepted = true;
        if (!request.is_valid()) request.accepted = false;
        return request.accepted;
    });
}

bool request_active(const std::string& id) {
    return pending_and(id, [](Pending& request) { return request.is_valid(); });
}

void complete(const std::string& id, const std::string& method,
              const std::optional<json::Value>& result, const std::optional<std::string>& error) {
    running().with([&](const auto& control) {
        if (!control) return;
        control->requests->with([&](auto& requests) {
            const auto request = requests.extract(id);
            if (!request) return;
            auto& reply = *request.mapped().reply;
            const bool heard = !reply.caller_gone;
            give(reply,
                 error ? error_body(*error) : json::Object{{"result", result.value_or(nullptr)}});
            record_entry(*control, id, method, !heard ? "unknown" : error ? "failed" : "completed");
        });
    });
}

void set_page_ready(bool ready) {
    is_page_ready = ready;
    if (ready) return;
    if (const auto control = running().copy()) cancel_pending(*control, "Desktop 会话已结束");
}

}  // namespace

void add_request_commands(Commands& commands) {
    commands.event(request_event);
    commands.event(log_event);
    commands.in_order("desktop_cli_claim", claim, "id");
    commands.in_order("desktop_cli_request_active", request_active, "id");
    commands.in_order("desktop_cli_complete", complete, "id", "method", "result", "error");
    commands.in_order("desktop_cli_controller_ready", set_page_ready, "ready");
}

}  // namespace desktop_lib::commands::automation
