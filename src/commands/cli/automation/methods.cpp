#include "commands/cli/automation/methods.h"

#include "base/crypto.h"
#include "base/paths.h"
#include "commands/cli/automation/automation.h"
#include "commands/cli/automation/status.h"
#include "commands/cli/automation/tasks.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::automation {

using json::Array;
using json::Object;
using json::Value;

namespace {

// The requests from the command `korvel` that the page carries out, in
// frontend/src/app/commandLine/methods.ts. `native_methods` below contains those that need no page.
// All others are refused, except for "desktop.access.disable".
constexpr std::array page_methods = {
    "desktop.open",          "desktop.service.start", "desktop.service.stop",
    "desktop.settings.get",  "desktop.settings.set",  "desktop.providers.list",
    "desktop.providers.use",
};

// ---- Methods that need no page

Value resolve_codex() {
    const auto status = public_status();
    if (!status.relay_ready) {
        throw Failure("请先在 Korvel Desktop 中开启中转服务，并确认本机配置已接入。");
    }
    const auto program = with_general_error(codex::resolve_catalog_source_bin);
    return Object{{"codexHome", json::encode(status.codex_home)},
                  {"path", paths::text_of(program)}};
}

std::string id_in(const Value& params) {
    const auto* id = params["id"].string();
    return id ? *id : "";
}

std::optional<std::int32_t> exit_code_in(const Value& params) {
    const auto code = params["exitCode"].integer();
    const bool fits = code && *code == static_cast<std::int32_t>(*code);
    return fits ? std::optional(static_cast<std::int32_t>(*code)) : std::nullopt;
}

Value read_logs(Control& control) {
    Array operations, tasks;
    for (const auto& entry : control.recent.copy()) {
        (entry.task ? tasks : operations).push_back(json::encode(entry));
    }
    return Object{{"operations", std::move(operations)}, {"tasks", std::move(tasks)}};
}

using NativeMethod = Value (*)(const std::shared_ptr<Control>&, const Value& params);

const std::map<std::string_view, NativeMethod> native_methods = {
    {"codex.resolve", [](const auto&, const Value&) { return resolve_codex(); }},
    {"codex.task.start",
     [](const auto& control, const Value& params) -> Value {
         return Object{{"id", start_task(control, params)}};
     }},
    {"codex.task.running",
     [](const auto& control, const Value& params) -> Value {
         mark_running(*control, id_in(params));
         return Object();
     }},
    {"codex.task.finish",
     [](const auto& control, const Value& params) -> Value {
         const auto code = exit_code_in(params);
         finish_task(*control, id_in(params), code == 0 ? "completed" : "failed", code);
         return Object();
     }},
    {"desktop.status", [](const auto&, const Value&) { return json::encode(public_status()); }},
    {"desktop.logs", [](const auto& control, const Value&) { return read_logs(*control); }},
};

Response run_natively(const std::shared_ptr<Control>& control, const std::string& method,
                      NativeMethod run, const Value& params) {
    Response response;
    bool failed = false;
    try {
        response.body = Object{{"result", run(control, params)}};
    } catch (const Failure& failure) {
        response.body = error_body(failure.message());
        failed = true;
    }
    if (!control->open) return {403, error_body("本机访问已关闭。")};
    if (failed && method == "codex.resolve") {
        record_entry(*control, crypto::new_uuid(), method, "failed");
    }
    return response;
}

// Forbids the command `korvel` to use the application. This stops the server that received the
// request, but the server still sends the response first.
Response disable_access(App& app) {
    try {
        return {.body = Object{{"result", json::encode(set_enabled(app, false))}}};
    } catch (const Failure& failure) {
        return {.body = error_body(failure.message())};
    }
}

}  // namespace

Task<Response> run_method(std::shared_ptr<Control> control, std::string method, Value params) {
    if (method == "desktop.access.disable") {
        co_return co_await blocking([&] { return disable_access(control->app); });
    }
    if (const auto native = native_methods.find(method); native != native_methods.end()) {
        co_return co_await blocking(
            [&] { return run_natively(control, method, native->second, params); });
    }
    if (std::ranges::count(page_methods, method) > 0) {
        co_return co_await run_on_page(control, crypto::new_uuid(), method, params);
    }
    co_return Response{400, error_body("不支持该 Desktop 操作")};
}

}  // namespace desktop_lib::commands::automation
