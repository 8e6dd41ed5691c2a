#include "commands/cli/automation/server.h"

#include <thread>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "commands/cli/automation/methods.h"
#include "commands/cli/automation/tasks.h"
#include "commands/cli/client/endpoint.h"

namespace desktop_lib::commands::automation {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t most_bytes = 16'384;
// How long the server may take to answer its last requests when it is stopped. This must be longer
// than the two minutes for which a request may wait for the page's answer.
constexpr auto drain_limit = 130s;

struct Call {
    std::string method;
    json::Value params;

    static constexpr auto fields = std::tuple{
        json::required("method", &Call::method),
        json::defaulted("params", &Call::params),
    };
};

// ---- Authorization

// Returns whether the caller has the token and isn't a web page. For a web page, the browser sends
// an "Origin" header, or a "Host" header with the page's own host.
bool is_authorized(const Control& control, const http::Headers& headers) {
    return !headers.find("origin") &&
           headers.get("host") == fmt::format("127.0.0.1:{}", control.port.load()) &&
           crypto::same_secret(headers.get("authorization"), "Bearer " + control.token);
}

bool is_json(std::string_view content_type) {
    const auto type = text::lower_ascii(text::trim(content_type.substr(0, content_type.find(';'))));
    return type == "application/json" ||
           (type.starts_with("application/") && type.ends_with("+json"));
}

// ---- Calls

Task<void> refuse(http::Exchange& exchange, int status, std::string reason) {
    co_await exchange.respond(status, {{"content-type", "text/plain; charset=utf-8"}},
                              std::move(reason));
}

Task<void> respond_to_call(std::shared_ptr<Control> control, http::Exchange& exchange) {
    if (!is_json(exchange.headers().get("content-type"))) {
        co_return co_await refuse(exchange, 415, "Expected a JSON body");
    }
    const auto body = co_await exchange.read_body(most_bytes);
    if (body.end == http::ReceivedBody::End::too_large) {
        co_return co_await refuse(exchange, 413, "The body is too large");
    }
    if (!body.data) co_return;
    const auto value = json::try_parse(*body.data);
    if (!value) co_return co_await refuse(exchange, 400, "The body is not valid JSON");
    Call call;
    std::string fault;
    try {
        call = json::decode<Call>(*value);
    } catch (const json::DecodeError& error) {
        fault = error.message();
    }
    if (!fault.empty()) co_return co_await refuse(exchange, 422, fault);

    Response response{403, error_body("本机访问未授权")};
    if (control->open && is_authorized(*control, exchange.headers())) {
        response = co_await run_method(control, call.method, call.params);
    }
    co_await exchange.respond(response.status, {{"content-type", "application/json"}},
                              json::write(response.body, json::Keys::sorted));
}

std::shared_ptr<Control> begin(App& app) {
    const auto control = std::make_shared<Control>(app, crypto::new_uuid() + crypto::new_uuid(),
                                                   automation::read_logs(app.folders().logs));
    // An earlier run of the application has left these operations unfinished, so it is unknown how
    // they ended.
    for (const auto& entry : unfinished_logs(control->recent.copy())) {
        record_entry(*control, entry.id, entry.method, "unknown", entry.task);
    }

    http::Router router;
    router.add("POST", "/rpc", [control](http::Exchange& exchange, const auto&) {
        return respond_to_call(control, exchange);
    });
    control->server = std::make_unique<http::Server>(
        http::ServerOptions{.thread_name = "desktop-cli"}, std::move(router));
    control->port = control->server->port();
    return control;
}

// Stops the server on another thread. Stopping waits for the running requests, and the caller may
// be one of them.
void end(std::unique_ptr<http::Server> server) {
    std::thread([server = std::move(server)] { server->stop(drain_limit); }).detach();
}

}  // namespace

std::filesystem::path endpoint_file(App& app) {
    return app.folders().data / "cli-endpoint.json";
}

void start_server(App& app) {
    running().with([&](auto& slot) {
        if (slot) return;
        with_general_error([&] {
            auto control = begin(app);
            try {
                files::make_folders(app.folders().data);
                files::write_atomic(endpoint_file(app), json::to_text(automation_cli::Endpoint{
                                                            control->port, control->token}));
            } catch (const Failure&) {
                end(std::move(control->server));
                throw;
            }
            cli_requests::set_current(control->requests);
            slot = std::move(control);
        });
    });
}

void shutdown(App& app) {
    const auto control = running().with([&](auto& slot) {
        // Delete the file while `running()` is locked. Later, a new server could already have
        // written its own file, which must stay.
        std::error_code no_matter;
        std::filesystem::remove(endpoint_file(app), no_matter);
        cli_requests::set_current(nullptr);
        return std::exchange(slot, nullptr);
    });
    if (!control) return;
    control->open = false;
    give_up_tasks(*control);
    cancel_pending(*control, "本机访问已关闭");
    end(std::move(control->server));
}

}  // namespace desktop_lib::commands::automation
