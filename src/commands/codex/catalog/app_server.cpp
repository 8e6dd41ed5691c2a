#include "commands/codex/catalog/app_server.h"

#include "commands/codex/tool/program.h"
#include "deployment.h"
#include "net/json_lines.h"

namespace desktop_lib::commands::codex_catalog {

namespace {

Task<JsonLines> start(std::filesystem::path executable, std::filesystem::path codex_home) {
    try {
        co_return co_await JsonLines::start(
            {executable, {"app-server"}, {{"CODEX_HOME", codex_home}}});
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("启动模型校验进程失败：{}", failure.message()));
    }
}

Task<json::Array> read_models(JsonLines& server) {
    const json::Object client = {{"name", "korvel-desktop"},
                                 {"title", deployment::product_name},
                                 {"version", deployment::version}};
    int last_id = 0;
    const auto ask = [&](std::string method, json::Object parameters) -> Task<json::Value> {
        const auto response = co_await server.ask(++last_id, method, std::move(parameters));
        const auto& error = response["error"];
        if (error.is_null()) co_return response["result"];
        const auto* message = error["message"].string();
        throw Failure(
            fmt::format("当前工具拒绝读取模型列表：{}", message ? *message : json::write(error)));
    };
    co_await ask("initialize", {{"clientInfo", client}});
    co_await server.send(json::Object{{"method", "initialized"}});

    json::Array models;
    json::Object parameters = {{"includeHidden", true}};
    while (true) {
        const auto response = co_await ask("model/list", parameters);
        if (const auto* page = response["data"].array()) {
            models.insert(models.end(), page->begin(), page->end());
        }
        if (!response["nextCursor"].string()) co_return models;
        parameters.set("cursor", response["nextCursor"]);
    }
}

Task<json::Array> query(std::filesystem::path executable, std::filesystem::path codex_home) {
    auto server = co_await start(std::move(executable), std::move(codex_home));
    try {
        auto models = co_await within(codex::time_to_answer, read_models(server));
        if (models) co_return std::move(*models);
        throw Failure("模型列表校验超时，请检查本机工具是否可以正常运行");
    } catch (const ProgramEnded&) {
        // Codex has ended. Report its exit status below instead of this exception, because the
        // status says more about the cause.
    }
    const auto exit = co_await server.stop();
    throw Failure(fmt::format(
        "启动模型校验进程失败：{}",
        exit.status ? fmt::format("exit status {}", *exit.status) : "ended by a signal"));
}

}  // namespace

json::Array query_model_list(const std::filesystem::path& executable,
                             const std::filesystem::path& codex_home) {
    return Runtime::shared().run(query(executable, codex_home));
}

}  // namespace desktop_lib::commands::codex_catalog
