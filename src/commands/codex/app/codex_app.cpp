#include "commands/codex/app/codex_app.h"

#include <plist/plist.h>
#include <unistd.h>

#include "base/files.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/processes.h"
#include "base/text.h"
#include "commands/codex/app/codex_app_restart.h"
#include "commands/codex/app/codex_host.h"

namespace desktop_lib::commands::codex_app {

using std::filesystem::path;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view identifier = "com.openai.codex";

// Reads the texts in "Info.plist", which describes an application's bundle.
class Information {
 public:
    explicit Information(const path& bundle) {
        const auto text = files::read_if_exists(bundle / "Contents/Info.plist", 1 << 20);
        if (!text) return;
        const auto read =
            plist_is_binary(text->data(), text->size()) ? plist_from_bin : plist_from_xml;
        read(text->data(), text->size(), &root_);
    }
    Information(const Information&) = delete;
    ~Information() { plist_free(root_); }

    std::optional<std::string> text(const char* key) const {
        if (!root_ || plist_get_node_type(root_) != PLIST_DICT) return std::nullopt;
        auto* node = plist_dict_get_item(root_, key);
        if (!node || plist_get_node_type(node) != PLIST_STRING) return std::nullopt;
        std::uint64_t length = 0;
        const auto* text = plist_get_string_ptr(node, &length);
        return std::string(text, length);
    }

 private:
    plist_t root_ = nullptr;
};

bool is_codex(const path& bundle) {
    try {
        return Information(bundle).text("CFBundleIdentifier") == identifier;
    } catch (const Failure&) {
        return false;
    }
}

// Looks for Codex's desktop application with "mdfind", which searches the system's index of files
// and prints one path on each line.
std::vector<path> search_bundles() {
    std::vector<path> found;
    try {
        const auto result = process::run(
            {"mdfind", {fmt::format("kMDItemCFBundleIdentifier == '{}'", identifier)}}, 10s);
        for (const auto line : text::lines(result.output)) {
            if (!line.empty()) found.emplace_back(line);
        }
    } catch (const Failure&) {
        // Ignore the error: only some systems have the program "mdfind".
    }
    return found;
}

// Runs `open`, the system's own way to start applications.
process::Result run_open(std::vector<std::string> arguments) {
    try {
        return process::run({"open", std::move(arguments)}, 30s);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("调用 open 失败: {}", failure.message()));
    }
}

// ---- Commands

path require_app() {
    if (auto bundle = installed_app_path()) return *bundle;
    throw Failure("未找到电脑上的 ChatGPT 应用");
}

struct ModelRuntime {
    bool installed = false;
    std::vector<int> app_servers;  // Process ids.

    static constexpr std::string_view contract_name = "CodexAppModelRuntime";
    static constexpr auto fields = std::tuple{
        json::required("installed", &ModelRuntime::installed),
        json::required("appServers", &ModelRuntime::app_servers),
    };
};

// ---- Installing and updating the application, which is impossible on this system

constexpr auto unsupported_text = "Korvel 不安装 ChatGPT 桌面应用";

struct CodexAppUpdate {
    std::optional<std::string> installed_version, installed_build, latest_version, latest_build;
    bool update_available = false;
    std::optional<std::string> reason = "unsupported";
    std::optional<std::uint64_t> latest_size;
    std::string platform = "linux";
    bool managed_by_store = false;

    static constexpr auto fields = std::tuple{
        json::optional("installedVersion", &CodexAppUpdate::installed_version),
        json::optional("installedBuild", &CodexAppUpdate::installed_build),
        json::optional("latestVersion", &CodexAppUpdate::latest_version),
        json::optional("latestBuild", &CodexAppUpdate::latest_build),
        json::required("updateAvailable", &CodexAppUpdate::update_available),
        json::optional("reason", &CodexAppUpdate::reason),
        json::optional("latestSize", &CodexAppUpdate::latest_size),
        json::required("platform", &CodexAppUpdate::platform),
        json::required("managedByStore", &CodexAppUpdate::managed_by_store),
        json::required("platformManagedByStore", &CodexAppUpdate::managed_by_store),
    };
};

CodexAppUpdate check_update() {
    const auto status = detect();
    return {.installed_version = status.version, .installed_build = status.build};
}

bool is_running() {
    const auto bundle = installed_app_path();
    return bundle && !running_processes(*bundle).empty();
}

}  // namespace

std::optional<path> installed_app_path() {
    std::vector<path> folders = {"/Applications"};
    if (const auto home = paths::home_folder()) folders.push_back(*home / "Applications");
    for (const auto& folder : folders) {
        for (const auto* name : {"ChatGPT.app", "Codex.app"}) {
            if (is_codex(folder / name)) return folder / name;
        }
    }
    for (const auto& bundle : search_bundles()) {
        if (is_codex(bundle)) return bundle;
    }
    return std::nullopt;
}

std::optional<path> executable() {
    const auto bundle = installed_app_path();
    if (!bundle) return std::nullopt;
    auto program = *bundle / "Contents/Resources/codex";
    return files::is_file(program) ? std::optional(std::move(program)) : std::nullopt;
}

CodexAppStatus detect() {
    const auto bundle = installed_app_path();
    if (!bundle) return {};
    const Information information(*bundle);
    auto name = information.text("CFBundleDisplayName");
    if (!name) name = information.text("CFBundleName");
    return {
        .installed = true,
        .path = paths::text_of(*bundle),
        .display_name = name,
        .version = information.text("CFBundleShortVersionString"),
        .build = information.text("CFBundleVersion"),
    };
}

std::vector<AppProcess> running_processes(const path& bundle) {
    std::vector<AppProcess> found;
    const auto folder = paths::canonical(bundle);
    for (const auto process : processes::all()) {
        if (!paths::is_inside(processes::program_of(process), folder)) continue;
        // Korvel itself also runs the Codex program in this folder. Leave out those processes.
        if (processes::parent_of(process) == getpid()) continue;
        const auto words = processes::command_line_of(process);
        found.push_back({process, std::ranges::count(words, "app-server") > 0});
    }
    return found;
}

std::vector<int> app_servers() {
    std::vector<int> ids;
    const auto bundle = installed_app_path();
    if (!bundle) return ids;
    for (const auto& process : running_processes(*bundle)) {
        if (process.is_app_server) ids.push_back(process.id);
    }
    return ids;
}

void open(const path& bundle) {
    const auto result = run_open({bundle});
    if (result.exit.succeeded()) return;
    const auto reason = text::to_valid_utf8(result.errors);
    throw Failure(fmt::format("调用 open 失败: {}", text::trim(reason)));
}

void open_codex_thread(const std::string& id) {
    const auto allowed = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               c == '_' || c == '-';
    };
    if (id.empty() || id.size() > 128 || !std::ranges::all_of(id, allowed)) {
        throw Failure("invalid Codex thread id");
    }
    const auto result = run_open({"-b", std::string(identifier), "codex://threads/" + id});
    if (!result.exit.succeeded()) {
        throw Failure("official Codex app rejected the thread deep link");
    }
}

void add_commands(Commands& commands) {
    commands.in_background("detect_codex_app", detect);
    commands.set_unexpected_error_text("detect_codex_app", "检测任务失败: {}");
    commands.in_background("codex_app_running", is_running);
    commands.set_unexpected_error_text("codex_app_running", "检测运行状态失败: {}");
    commands.in_background("codex_app_model_runtime", [] {
        return ModelRuntime{installed_app_path().has_value(), app_servers()};
    });
    commands.set_unexpected_error_text("codex_app_model_runtime", "检测模型菜单进程失败: {}");
    commands.in_background("zelvo_codex_app_ready", [] { return !app_servers().empty(); });
    commands.in_background("open_codex_app", [] { open(require_app()); });
    commands.set_unexpected_error_text("open_codex_app", "打开任务失败: {}");
    commands.in_background("restart_codex_app",
                           [] { return codex_app_restart::restart_codex_app(require_app()); });
    commands.set_unexpected_error_text("restart_codex_app", "重启任务失败: {}");
    commands.in_background("zelvo_restart_codex_app_server",
                           [] { return codex_app_restart::restart_codex_app(require_app()); });
    commands.in_background("check_codex_app_update", check_update);
    commands.set_unexpected_error_text("check_codex_app_update", "检查更新任务失败: {}");
    commands.in_background(
        "install_codex_app",
        [](const std::optional<std::string>&) { throw Failure(unsupported_text); }, "via");
    commands.in_background("install_codex_app_update", [] {
        if (is_running()) throw Failure("请先退出 ChatGPT 再升级,否则会中断正在进行的会话");
        throw Failure(unsupported_text);
    });
    commands.in_order(
        "set_codex_host", [](const std::string& host) { codex_host::CURRENT = host == "cli"; },
        "host");
}

}  // namespace desktop_lib::commands::codex_app
