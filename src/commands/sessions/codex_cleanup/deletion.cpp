#include "commands/sessions/codex_cleanup/deletion.h"

#include <unordered_map>

#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/conversation.h"
#include "commands/codex/rollout/rollout_file.h"

namespace desktop_lib::commands::codex_cleanup {

namespace {

// Codex usually deletes a thread in half a second. If it hangs, it is ended after this time.
constexpr std::chrono::minutes time_limit{2};

std::atomic<bool> CANCEL = false;

process::Result run_delete(const std::string& program, const std::string& id) {
    try {
        return process::run({program, {"delete", "--force", id}}, time_limit);
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("无法执行本机任务程序: {}", failure.message()));
    }
}

// Lets Codex delete a thread. Returns nothing if Codex reports success and the file is gone.
std::optional<CleanupFailure> delete_session(const std::string& program, const ArchiveItem& item) {
    const auto result = run_delete(program, item.id);
    std::error_code unreachable;  // Ignored: a file that can't be reached counts as gone.
    const bool file_gone = !std::filesystem::exists(item.path, unreachable);
    if (file_gone && result.exit.succeeded()) return {};

    const auto status = result.exit.status;
    const auto errors = text::to_valid_utf8(result.errors);
    return CleanupFailure{
        item.id,
        file_gone ? "当前工具版本过低,清理过程中出现异常。请将 ChatGPT 或 Codex CLI "
                    "更新到最新版本后重试。"
                  : "清理未能完成,已停止。请稍后重试;若持续出现,请更新 ChatGPT 或 Codex CLI。",
        fmt::format("exit={} file_gone={} bin={} stderr={}",
                    status ? fmt::format("Some({})", *status) : "None", file_gone, program,
                    text::trim(errors)),
        file_gone};
}

// Returns whether the thread's file has disappeared from the archive since the scan, although this
// function's caller hasn't deleted it. A file that Codex has compressed hasn't disappeared.
bool has_disappeared(const ArchiveItem& item, const CleanupReport& report) {
    return !files::info(codex_rollout::stored_rollout(item.path)) &&
           std::ranges::find(report.deleted_ids, item.id) == report.deleted_ids.end();
}

using Items = std::vector<const ArchiveItem*>;

bool is_stopped(const CleanupReport& report) {
    return report.cancelled || report.failed;
}

// Deletes the threads. Returns those that Codex keeps because other threads were forked from them.
Items delete_each(App& app, const std::string& program, const Items& items, std::size_t total,
                  CleanupReport& report) {
    Items kept;
    std::optional<std::set<std::string>> forked;  // Only read if needed, as that takes a moment.
    for (const auto* item : items) {
        report.cancelled = CANCEL;
        if (report.cancelled) break;
        app.emit(cleanup_progress,
                 {CleanupStage::progress, report.deleted, total, report.freed_bytes});
        const bool is_gone = has_disappeared(*item, report);
        // Skip a thread that the user has taken out of the archive, because it is in use again.
        if (is_gone && codex_rollout::stored_threads(codex::codex_dir()).contains(item->id)) {
            continue;
        }
        // A thread that is gone counts as deleted: Codex deletes the threads of sub-agents together
        // with the one that started them.
        const auto failure = is_gone ? std::nullopt : delete_session(program, *item);
        if (!failure) {
            ++report.deleted;
            report.deleted_ids.push_back(item->id);
            report.freed_bytes += item->bytes;
            continue;
        }
        if (!forked) forked = codex_rollout::forked_threads(codex::codex_dir());
        if (failure->file_gone || !forked->contains(item->id)) {
            report.failed = failure;
            break;
        }
        log_line("[codex-cleanup] a forked conversation stays: {}", failure->detail);
        kept.push_back(item);
    }
    return kept;
}

}  // namespace

CleanupReport delete_impl(App& app, const std::vector<std::string>& ids) {
    CANCEL = false;
    const auto scan = scan_impl();
    if (!scan.env.ready) {
        throw Failure(scan.env.notice.value_or("当前环境暂时无法执行清理。"));
    }
    std::unordered_map<std::string, const ArchiveItem*> archived;
    for (const auto& group : scan.projects) {
        for (const auto& item : group.sessions) archived[item.id] = &item;
    }
    Items chosen;
    for (const auto& id : ids) {
        if (const auto item = archived.find(id); item != archived.end()) {
            chosen.push_back(item->second);
        }
    }

    CleanupReport report;
    auto remaining = chosen;
    std::size_t tried = 0;
    do {
        tried = remaining.size();
        remaining = delete_each(app, *scan.env.codex_bin, remaining, chosen.size(), report);
        // Try the kept threads again: their forks may have been deleted by now.
    } while (!is_stopped(report) && !remaining.empty() && remaining.size() < tried);
    for (const auto* item : remaining) report.forked_ids.push_back(item->id);
    if (!is_stopped(report)) {
        app.emit(cleanup_progress,
                 {CleanupStage::done, chosen.size(), chosen.size(), report.freed_bytes});
    }
    return report;
}

void cancel_codex_cleanup() {
    CANCEL = true;
}

}  // namespace desktop_lib::commands::codex_cleanup
