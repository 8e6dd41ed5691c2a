#include "commands/zelvo/zelvo_store/upkeep.h"

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/times.h"
#include "commands/zelvo/zelvo_store/schema.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

constexpr std::int64_t day_ms = 24 * 60 * 60 * 1000;
constexpr auto notifications_stay_ms = 30 * day_ms;
constexpr auto threads_stay_ms = 90 * day_ms;
// How long to keep files that have no row in the database. A new picture may not have its row yet,
// because its file is written first.
constexpr auto orphans_stay_ms = 7 * day_ms;

// Returns the current time or, if that is earlier, the time of the newest operation. With the
// current time alone, everything would look old enough to be deleted if the clock is ahead.
std::int64_t time_of_cleanup(const Store& store) {
    const auto newest = store.get<std::optional<std::int64_t>>(
        "读取最近 operation 时间失败", "SELECT max(created_at) FROM zelvo_operations");
    return std::min(times::now_ms(), newest.value_or(std::numeric_limits<std::int64_t>::max()));
}

// ---- Rows

std::vector<std::string> stale_threads(const Store& store, std::int64_t now) {
    return store.list<std::string>(
        {"准备过期会话查询失败", "读取过期会话失败", "解码过期会话失败"},
        "SELECT t.thread_id FROM zelvo_threads t WHERE t.updated_at < ?1 AND t.owner='idle'"
        " AND EXISTS (SELECT 1 FROM zelvo_operations terminal WHERE terminal.thread_id=t.thread_id"
        "  AND terminal.state IN ('succeeded', 'failed', 'cancelled'))"
        " AND NOT EXISTS (SELECT 1 FROM zelvo_operations o WHERE o.thread_id=t.thread_id"
        "  AND o.state IN"
        "   ('queued', 'waiting_resource', 'running', 'waiting_approval', 'indeterminate'))"
        " AND NOT EXISTS (SELECT 1 FROM zelvo_approvals a"
        "  JOIN zelvo_operations o ON o.operation_id=a.operation_id"
        "  WHERE o.thread_id=t.thread_id AND a.state='pending')"
        " AND NOT EXISTS (SELECT 1 FROM zelvo_queue_barriers b"
        "  WHERE b.thread_id=t.thread_id AND b.state='blocked')",
        {now - threads_stay_ms});
}

void delete_threads(const Store& store, const std::vector<std::string>& threads) {
    constexpr auto operations_step = "清理过期 operation 失败";
    // For each deleted operation, SQLite looks for rows that refer to it. Without these indexes, it
    // would read whole tables each time, which takes minutes in a large database.
    constexpr std::array children = {"zelvo_timeline_events", "zelvo_approvals", "zelvo_artifacts"};
    for (const auto* table : children) {
        store.run(operations_step,
                  fmt::format("CREATE INDEX {0}_cleanup ON {0}(operation_id)", table));
    }
    // Barriers refer to operations, and operations to threads, so any other order fails. SQLite
    // deletes everything else that belongs to a thread.
    for (const auto& thread_id : threads) {
        store.run("清理过期队列屏障失败", "DELETE FROM zelvo_queue_barriers WHERE thread_id=?1",
                  {thread_id});
        store.run(operations_step, "DELETE FROM zelvo_operations WHERE thread_id=?1", {thread_id});
        store.run("清理过期会话投影失败", "DELETE FROM zelvo_threads WHERE thread_id=?1",
                  {thread_id});
    }
    for (const auto* table : children) {
        store.run(operations_step, fmt::format("DROP INDEX {}_cleanup", table));
    }
}

// Deletes old rows. Returns the artifact files of the deleted threads.
std::vector<std::string> clean_up_rows(const Store& store, std::int64_t now,
                                       CleanupReport& report) {
    StoreTransaction transaction(store, "开始 Zelvo 清理事务失败");
    report.notifications = store.run(
        "清理过期通知元数据失败",
        "DELETE FROM zelvo_notification_outbox WHERE state='delivered' AND updated_at < ?1",
        {now - notifications_stay_ms});
    const auto threads = stale_threads(store, now);
    report.threads = threads.size();
    std::vector<std::string> locators;
    for (const auto& thread_id : threads) {
        store.each({"准备过期产物查询失败", "读取过期产物失败", "解码过期产物失败"},
                   "SELECT local_locator FROM zelvo_artifacts WHERE thread_id=?1", {thread_id},
                   [&](const sqlite::Row& row) { locators.push_back(row.get<std::string>(0)); });
    }
    if (!threads.empty()) delete_threads(store, threads);
    transaction.commit("提交 Zelvo 清理事务失败");
    return locators;
}

// ---- Files

void remove(const std::filesystem::path& file, std::uint64_t& removed, CleanupReport& report) {
    try {
        if (files::remove_file(file)) ++removed;
    } catch (const Failure&) {
        ++report.failed_files;
    }
}

// Returns the names of all picture files that the database lists. Leaves out their folders, because
// these are outdated if the user's home folder was renamed. The names alone are unique.
std::set<std::string> known_file_names(const Store& store) {
    std::set<std::string> names;
    store.each({"准备产物引用查询失败", "读取产物引用失败", "解码产物引用失败"},
               "SELECT local_locator FROM zelvo_artifacts", {}, [&](const sqlite::Row& row) {
                   names.insert(std::filesystem::path(row.get<std::string>(0)).filename());
               });
    return names;
}

void remove_orphans(const Store& store, const std::filesystem::path& folder, std::int64_t now,
                    CleanupReport& report) {
    const auto known = known_file_names(store);
    const auto entries = attempt("读取 Zelvo 产物目录失败", [&] { return files::entries(folder); });
    for (const auto& file : entries) {
        if (!files::is_file(file) || known.contains(paths::text_of(file.filename()))) continue;
        const auto info = files::info(file, files::Links::refuse);
        if (info && info->modified_ns >= 0 &&
            info->modified_ns / 1'000'000 < now - orphans_stay_ms) {
            remove(file, report.orphan_files, report);
        }
    }
}

// ---- Diagnostics

std::map<std::string, std::int64_t> grouped_counts(const Store& store, std::string_view sql) {
    std::map<std::string, std::int64_t> counts;
    store.each({"准备 Zelvo 诊断计数失败", "读取 Zelvo 诊断计数失败", "解码 Zelvo 诊断计数失败"},
               sql, {}, [&](const sqlite::Row& row) {
                   counts[row.get<std::string>(0)] = row.get<std::int64_t>(1);
               });
    return counts;
}

std::uint64_t size_of(const std::filesystem::path& file) {
    try {
        const auto info = files::info(file);
        return info ? info->size : 0;
    } catch (const Failure&) {
        return 0;
    }
}

}  // namespace

StoreInfo initialize(App& app) {
    with_store(app, check_integrity);
    clean_up(app);
    const auto path = database_path(app);
    return {schema_version, paths::text_of(path), files::last_set_aside(path)};
}

CleanupReport clean_up(App& app) {
    return with_store(app, [&](const Store& store) {
        const auto now = time_of_cleanup(store);
        const auto folder = artifact_directory(app);
        CleanupReport report;
        // Delete the rows from the database first, and then the files. Otherwise, if the
        // transaction failed, the database would still list deleted files.
        for (const auto& locator : clean_up_rows(store, now, report)) {
            if (paths::is_inside(locator, folder)) {
                remove(locator, report.artifact_files, report);
            } else {
                ++report.failed_files;
            }
        }
        // If the database was damaged, keep files without a row, because their rows may have been
        // lost.
        if (!files::last_set_aside(database_path(app))) remove_orphans(store, folder, now, report);
        log_line(
            "[zelvo] cleanup threads={} notifications={} artifact_files={} orphan_files={} "
            "failed_files={}",
            report.threads, report.notifications, report.artifact_files, report.orphan_files,
            report.failed_files);
        return report;
    });
}

DiagnosticReport diagnostics(App& app) {
    const auto path = database_path(app);
    return with_store(app, [&](const Store& store) -> DiagnosticReport {
        const auto count = [&](std::string_view step, std::string_view sql) {
            return store.get<std::int64_t>(step, sql);
        };
        return {
            .schema_version = schema_version,
            .integrity =
                store.get<std::string>("检查 Zelvo 数据完整性失败", "PRAGMA quick_check(1)"),
            .database_bytes = size_of(path),
            .wal_bytes = size_of(path.native() + "-wal"),
            .thread_count = count("统计 Zelvo 会话失败", "SELECT count(*) FROM zelvo_threads"),
            .operation_states = grouped_counts(
                store, "SELECT state, count(*) FROM zelvo_operations GROUP BY state"),
            .ownership_states =
                grouped_counts(store, "SELECT owner, count(*) FROM zelvo_threads GROUP BY owner"),
            .notification_states = grouped_counts(
                store, "SELECT state, count(*) FROM zelvo_notification_outbox GROUP BY state"),
            .pending_approvals =
                count("统计 Zelvo 待审批失败",
                      "SELECT count(*) FROM zelvo_approvals WHERE state='pending'"),
            .blocked_queues = count("统计 Zelvo 阻塞队列失败",
                                    "SELECT count(*) FROM zelvo_queue_barriers barrier"
                                    " WHERE barrier.state='blocked' AND EXISTS ("
                                    "SELECT 1 FROM zelvo_operations blocked"
                                    " WHERE blocked.thread_id=barrier.thread_id"
                                    " AND blocked.state IN ('queued', 'waiting_resource')"
                                    " AND blocked.accepted_seq <= barrier.blocked_until_seq)"),
        };
    });
}

}  // namespace desktop_lib::commands::zelvo_store
