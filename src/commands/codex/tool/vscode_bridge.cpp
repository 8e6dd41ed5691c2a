#include "commands/codex/tool/vscode_bridge.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/tool/vscode_package.h"
#include "shell/opener.h"

namespace desktop_lib::commands::vscode_bridge {

using namespace std::chrono_literals;

namespace {

constexpr auto program = "code";
constexpr auto opening_time = 20s;      // Until the folder is open and the extension has started.
constexpr auto request_lifetime = 60s;  // The extension ignores older requests.

struct VscodeBridgeStatus {
    bool ready = false;
    std::optional<std::string> installed_version;

    static constexpr auto fields = std::tuple{
        json::required("ready", &VscodeBridgeStatus::ready),
        json::optional("installedVersion", &VscodeBridgeStatus::installed_version),
    };
};

// Runs the editor's program and returns its output. Throws a Failure with the program's own error
// message.
std::string ask_editor(const std::vector<std::string>& arguments, std::chrono::seconds patience) {
    process::Result result;
    try {
        result = process::run({program, arguments}, patience);
    } catch (const SystemFailure&) {
        throw Failure("vscode_missing");
    }
    if (result.exit.succeeded()) return result.output;
    const auto errors = text::to_valid_utf8(result.errors);
    const std::string words(text::trim(errors));
    const auto* end = result.timed_out ? "timed out" : "failed";
    throw Failure(words.empty() ? fmt::format("{} {}: {}", program, arguments[0], end) : words);
}

void check_editor(const std::string& editor) {
    if (editor != editor_id || !editor_is_installed()) throw Failure("vscode_missing");
}

VscodeBridgeStatus vscode_bridge_status(const std::string& editor) {
    check_editor(editor);
    const auto ours = our_extension();
    const auto list = ask_editor({"--list-extensions", "--show-versions"}, 30s);
    for (const auto line : std::views::split(std::string_view(list), '\n')) {
        const auto extension = text::trim(std::string_view(line));
        const auto at = extension.find('@');
        if (at == extension.npos || extension.substr(0, at) != ours.id) continue;
        const std::string version(extension.substr(at + 1));
        return {version == ours.version, version};
    }
    return {};
}

VscodeBridgeStatus install_vscode_bridge(const std::string& editor) {
    check_editor(editor);
    static std::mutex running;
    const std::unique_lock lock(running, std::try_to_lock);
    if (!lock) throw Failure("vscode_install_busy");

    const files::TemporaryFolder folder;
    const auto package = folder.path() / "korvel.vsix";
    files::write_atomic(package, extension_package());
    ask_editor({"--install-extension", package, "--force"}, 2min);

    const auto status = vscode_bridge_status(editor);
    if (!status.ready) throw Failure("vscode_install_unverified");
    return status;
}

// ---- Requests to the extension

struct Request {
    std::string id;
    std::string directory;
    std::string executable;
    std::int64_t created_at_ms;
    std::optional<std::string> codex_home;

    static constexpr auto fields = std::tuple{
        json::required("id", &Request::id),
        json::required("directory", &Request::directory),
        json::required("executable", &Request::executable),
        json::required("createdAtMs", &Request::created_at_ms),
        json::left_out("codexHome", &Request::codex_home),
    };
};

// Deletes old request files. They remain if Korvel has ended while it waited for the editor.
void remove_old_requests(const files::Path& folder) {
    for (const auto& file : files::entries(folder)) {
        const auto info = files::info(file, files::Links::refuse);
        const auto oldest = times::now_ms() - std::chrono::milliseconds(request_lifetime).count();
        if (info && info->modified_ns / 1'000'000 < oldest) files::remove_file(file);
    }
}

// A request to Korvel's extension for Visual Studio Code. The file with the request exists only
// while we wait for the answer, so that the extension doesn't open Codex later.
class PendingRequest {
 public:
    PendingRequest(const files::Path& folder, const Request& request)
        : start_(folder / request.id) {
        files::make_private_folder(folder);
        remove_old_requests(folder);
        files::write_atomic(file(".json"), json::to_text(request));
    }
    PendingRequest(const PendingRequest&) = delete;
    ~PendingRequest() {
        for (const auto* ending : {".json", ".taken", ".result"}) {
            try {
                files::remove_file(file(ending));
            } catch (const SystemFailure&) {
                // Ignore the error. A file that stays does no harm, because the editor's extension
                // ignores old requests, and a later request deletes the file.
            }
        }
    }

    // Returns the answer of Korvel's extension for Visual Studio Code, or nothing if the answer
    // isn't complete yet.
    std::optional<std::string> answer() const {
        try {
            const auto text = files::read_if_exists(file(".result"), 1024);
            const auto answer = text ? json::try_parse(*text) : std::nullopt;
            const auto* status = answer ? (*answer)["status"].string() : nullptr;
            if (status) return *status;
        } catch (const SystemFailure&) {
            // Treat an answer that can't be read like a missing one.
        }
        return {};
    }

 private:
    files::Path file(const char* ending) const { return start_.native() + ending; }

    const files::Path start_;
};

}  // namespace

bool editor_is_installed() {
    return process::find_program(program).has_value();
}

void open_codex(App& app, const files::Path& executable, const std::string& directory) {
    if (!vscode_bridge_status(std::string(editor_id)).ready) {
        throw Failure("vscode_bridge_required");
    }
    const auto* codex_home = std::getenv("CODEX_HOME");
    const PendingRequest request(
        app.folders().home / ".korvel/vscode-launch",
        {
            .id = crypto::new_uuid(),
            .directory = directory,
            .executable = executable,
            .created_at_ms = times::now_ms(),
            .codex_home = codex_home ? std::optional<std::string>(codex_home) : std::nullopt,
        });

    const auto environment = app.on_window_thread(shell::launch_environment);
    process::Child editor({program, {directory}, environment}, process::Stdio::null,
                          process::Stdio::null, process::Stdio::null);
    const auto end = times::steady_now() + opening_time;
    std::optional<std::string> answer;
    while (!(answer = request.answer()) && times::steady_now() < end) {
        if (editor.has_ended() && !editor.wait().succeeded()) break;
        std::this_thread::sleep_for(100ms);
    }
    process::detach(std::move(editor));
    if (answer == "untrusted") throw Failure("vscode_workspace_untrusted");
    if (answer != "opened") throw Failure("vscode_launch_unconfirmed");
}

void add_commands(Commands& commands) {
    commands.in_background("vscode_bridge_status", vscode_bridge_status, "editor");
    commands.in_background("install_vscode_bridge", install_vscode_bridge, "editor");
}

}  // namespace desktop_lib::commands::vscode_bridge
