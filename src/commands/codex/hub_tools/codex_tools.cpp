#include "commands/codex/hub_tools/codex_tools.h"

#include "base/paths.h"
#include "base/program.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/hub_tools/prompts.h"
#include "commands/hub/mcp/client.h"
#include "commands/hub/mcp/server.h"
#include "commands/network/state_path.h"
#include "deployment.h"

namespace desktop_lib::hub_mcp {

namespace codex_config = commands::codex_config;
using codex_config::EditError;
using codex_config::Step;

namespace {

constexpr auto servers_key = "mcp_servers";
constexpr auto entry_key = "korvel_hub";
// Earlier versions of Korvel added their entry under this name, and didn't mark it as Korvel's.
constexpr auto old_entry_key = "ask_teammate";

constexpr auto sync_failure_text = "配置团队查询工具的任务未能完成。";
constexpr auto invalid_config_text = "本机配置格式无效，未写入团队查询工具。";

struct HubCodexToolsStatus {
    bool installed = true;
    bool directory_synced = false;
    std::uint64_t source_count = 0;
    std::vector<std::string> prompt_names;

    static constexpr auto fields = std::tuple{
        json::required("installed", &HubCodexToolsStatus::installed),
        json::required("directorySynced", &HubCodexToolsStatus::directory_synced),
        json::required("sourceCount", &HubCodexToolsStatus::source_count),
        json::required("promptNames", &HubCodexToolsStatus::prompt_names),
    };
};

// ---- The entry in Codex's configuration

// Returns whether Korvel has marked this entry of "mcp_servers" as its own.
bool is_managed(const toml::Item& server) {
    return server.is_table() && server["env"]["KORVEL_HUB_MANAGED"].string() == "1";
}

bool is_old_entry(const toml::Item& server) {
    if (is_managed(server)) return true;
    const auto& arguments = server["args"];
    const auto& environment = server["env"];
    return server.is_table() && arguments.kind() == toml::Kind::array &&
           std::ranges::any_of(arguments.items(),
                               [](const auto& item) { return item.string() == "--hub-mcp"; }) &&
           environment["KORVEL_HUB_RELAY_URL"].string() &&
           environment["KORVEL_HUB_API_KEY"].string();
}

void write_entry(toml::Item& root, const std::string& key) {
    auto& servers = root.ensure_parent(servers_key);
    if (!servers.is_table()) throw Failure("本机配置中的 mcp_servers 格式无效。");
    if (servers[entry_key].exists() && !is_managed(servers[entry_key])) {
        throw Failure("当前工具已存在同名 MCP 配置，未覆盖您原有的设置。");
    }
    if (is_old_entry(servers[old_entry_key])) servers.remove(old_entry_key);
    if (program_path().empty()) throw Failure("无法定位 Korvel 程序文件。");

    auto& entry = servers.ensure_table(entry_key);
    entry.set("command", paths::text_of(program_path()));
    entry.set("args", toml::array({"--hub-mcp"}));
    // Codex starts the tool server, so the server doesn't inherit Korvel's environment. These
    // variables tell it which network route is in use.
    entry.set(
        "env",
        toml::inline_table({
            {"KORVEL_HUB_MANAGED", "1"},
            {"KORVEL_HUB_RELAY_URL", primary_relay()},
            {"KORVEL_ROUTE_STATE_DEV", deployment::development() ? "1" : "0"},
            {"KORVEL_ROUTE_STATE_PATH", paths::text_of(commands::network_route::state_path())},
            {"KORVEL_HUB_API_KEY", key},
        }));
    entry.set("enabled", true);
    entry.set("required", false);
    entry.set("startup_timeout_sec", 10);
    entry.set("tool_timeout_sec", 330);
    entry.set("enabled_tools", toml::array({tool_names.begin(), tool_names.end()}));
}

void remove_entries(toml::Item& root) {
    auto& servers = root[servers_key];
    if (!servers.is_table()) return;
    if (is_managed(servers[entry_key])) servers.remove(entry_key);
    if (is_old_entry(servers[old_entry_key])) servers.remove(old_entry_key);
    if (servers.size() == 0) root.remove(servers_key);
}

std::string without_entries(const std::string& config) {
    try {
        auto document = toml::parse(config);
        remove_entries(document.root());
        return document.text();
    } catch (const toml::ParseError&) {
        throw Failure(invalid_config_text);
    }
}

// ---- Installing the tools

std::string sync_text(const EditError& error) {
    switch (error.step) {
        case Step::prepare:
            return "无法创建本机配置目录。";
        case Step::read:
        case Step::parse:
            return invalid_config_text;
        case Step::backup:
        case Step::write:
            return "写入团队查询配置失败。";
        case Step::locked:
        case Step::mutate:
        case Step::verify:
            return error.message();
    }
}

// Edits Codex's configuration. If nothing has changed, the file isn't written, because each write
// makes a backup, and only a few backups are kept.
void edit_config(codex_config::Intent intent, const std::function<void(toml::Item& root)>& change) {
    intent.scope = codex_config::Projected{without_entries};
    codex_config::edit(intent, [&](codex_config::Session& session) {
        const auto before = session.document.text();
        change(session.document.root());
        if (session.document.text() == before) session.mark_unchanged();
    });
}

void install_entry(const std::string& key) {
    try {
        edit_config({.who = "desktop-hub-tools", .create_home = true},
                    [&](toml::Item& root) { write_entry(root, key); });
    } catch (const EditError& error) {
        throw Failure(sync_text(error));
    }
}

HubCodexToolsStatus sync_codex_tools(const std::string& key) {
    if (!is_hub_key(key)) throw Failure("团队查询身份无效，请刷新连接后重试。");
    install_entry(key);
    // Refuse a key with a null character. Codex passes the key to Korvel's tool server in an
    // environment variable, which can't contain null characters.
    if (key.contains('\0')) throw Failure(sync_failure_text);
    use_key(key);

    DirectoryResponse directory;
    try {
        directory = fetch_directory();
    } catch (const Failure&) {
        // Ignore the error. Only the slash commands need this list of the team's knowledge sources,
        // and the present commands may still be right.
        return {.prompt_names = written_prompts(commands::codex::codex_dir())};
    }
    return {.directory_synced = true,
            .source_count = directory.sources.size(),
            .prompt_names = sync_prompts(directory.sources)};
}

// ---- Removing the tools

std::string cleanup_text(const EditError& error) {
    switch (error.step) {
        case Step::read:
            return "读取本机配置失败。";
        case Step::parse:
            return "本机配置格式无效，未清理团队查询工具。";
        case Step::backup:
        case Step::write:
            return "清理团队查询配置失败。";
        default:
            return sync_text(error);
    }
}

}  // namespace

void cleanup_codex_tools() {
    const auto codex_home = commands::codex::codex_dir();
    try {
        edit_config({.who = "desktop-hub-tools-cleanup", .skip_if_missing = true}, remove_entries);
    } catch (const EditError& error) {
        throw Failure(cleanup_text(error));
    }
    remove_prompts(codex_home);
}

void add_commands(Commands& commands) {
    commands.in_background("sync_hub_codex_tools", sync_codex_tools, "apiKey");
    commands.set_unexpected_error_text("sync_hub_codex_tools", sync_failure_text);
    commands.in_background("clear_hub_codex_tools", cleanup_codex_tools);
    commands.set_unexpected_error_text("clear_hub_codex_tools", "清理团队查询工具的任务未能完成。");
}

}  // namespace desktop_lib::hub_mcp
