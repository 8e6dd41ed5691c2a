/*
 * Opens the SQLite file and brings its tables to `schema_version`. `open` checks the version
 * before and after opening the file for writing, then sends version 0 to `create` and versions 1
 * to 7 to `upgrade`. Both change the tables and `user_version` in one transaction, so the stored
 * number matches the tables even after an interruption. The SQL constants at the top describe the
 * newest tables, and some upgrade steps reuse them, so editing such a constant also changes what
 * older files receive.
 */
#include "commands/zelvo/zelvo_store/schema.h"

#include "base/files.h"
#include "commands/zelvo/zelvo_store/store.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

using namespace std::chrono_literals;
using sqlite::Database;

constexpr auto busy_limit = 5s;

// ---- Version 8

constexpr std::string_view workspace_columns = R"sql((
    workspace_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('managed_worktree', 'shared_non_git', 'shared_local')),
    root_ref TEXT NOT NULL,
    repo_fingerprint TEXT,
    state TEXT NOT NULL CHECK (state IN ('ready', 'archived', 'blocked')),
    manifest_json TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
);
)sql";

// The index is partial, so many threads may lack a Codex thread, but two threads can't share one.
// A workspace can't be deleted while a thread refers to it.
constexpr std::string_view threads = R"sql(
CREATE TABLE IF NOT EXISTS zelvo_threads (
    thread_id TEXT PRIMARY KEY,
    codex_thread_id TEXT,
    -- The Codex thread that this one was forked from, while Codex's own window held it. Lists of
    -- Codex threads leave it out: the same conversation would stand there twice.
    forked_from_codex_thread_id TEXT,
    workspace_id TEXT NOT NULL REFERENCES zelvo_workspaces(workspace_id) ON DELETE RESTRICT,
    owner TEXT NOT NULL CHECK (owner IN ('idle', 'zelvo', 'local_external', 'unknown')),
    owner_generation INTEGER NOT NULL DEFAULT 0 CHECK (owner_generation >= 0),
    owner_reason_code TEXT,
    epoch TEXT NOT NULL,
    last_seq INTEGER NOT NULL DEFAULT 0 CHECK (last_seq >= 0),
    state TEXT NOT NULL,
    runtime_cwd TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS ux_zelvo_threads_codex
    ON zelvo_threads(codex_thread_id) WHERE codex_thread_id IS NOT NULL;
)sql";

// The primary key allows one token per device and thread. `thread_token` in store.cpp relies on
// it: its insert does nothing on a conflict, and the existing token is read back.
constexpr std::string_view thread_tokens = R"sql(
CREATE TABLE IF NOT EXISTS zelvo_thread_tokens (
    device_id TEXT NOT NULL,
    thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    opaque_thread_token TEXT NOT NULL UNIQUE,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (device_id, thread_id)
);
)sql";

// The UNIQUE pair keeps a device from storing the same `client_operation_id` twice, while
// different devices may use equal ids. `accepted_seq` has no default, so an insert has to supply a
// number from 1 upwards.
constexpr std::string_view operations = R"sql(
CREATE TABLE IF NOT EXISTS zelvo_operations (
    operation_id TEXT PRIMARY KEY,
    client_operation_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE RESTRICT,
    kind TEXT NOT NULL,
    request_json TEXT NOT NULL,
    delivery_state TEXT NOT NULL CHECK (delivery_state IN
        ('queued', 'delivering', 'accepted', 'delivered', 'undelivered', 'indeterminate')),
    effect_state TEXT NOT NULL CHECK (effect_state IN ('none', 'possible', 'confirmed')),
    state TEXT NOT NULL CHECK (state IN
        ('queued', 'waiting_resource', 'running', 'waiting_approval',
         'succeeded', 'failed', 'cancelled', 'indeterminate')),
    codex_turn_id TEXT,
    accepted_seq INTEGER NOT NULL CHECK (accepted_seq > 0),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (device_id, client_operation_id)
);
)sql";

// Serves queries that filter by state, such as the search for interrupted operations in
// restart.cpp.
constexpr std::string_view operations_by_state =
    "CREATE INDEX IF NOT EXISTS idx_zelvo_operations_recovery"
    " ON zelvo_operations(state, updated_at);";

// The triggers refuse an `accepted_seq` below 1. New tables also have a CHECK for this, but tables
// from older versions of Korvel don't, because the column was added to them later.
constexpr std::string_view accepted_order = R"sql(
CREATE UNIQUE INDEX IF NOT EXISTS ux_zelvo_operations_thread_seq
    ON zelvo_operations(thread_id, accepted_seq);
CREATE TRIGGER IF NOT EXISTS trg_zelvo_operations_accepted_seq_insert
    BEFORE INSERT ON zelvo_operations WHEN NEW.accepted_seq <= 0
    BEGIN SELECT RAISE(ABORT, 'accepted_seq must be positive'); END;
CREATE TRIGGER IF NOT EXISTS trg_zelvo_operations_accepted_seq_update
    BEFORE UPDATE OF accepted_seq ON zelvo_operations WHEN NEW.accepted_seq <= 0
    BEGIN SELECT RAISE(ABORT, 'accepted_seq must be positive'); END;
)sql";

// "{}" is replaced with the column `watermark`, or with nothing to create the first version of the
// table, which didn't have that column.
constexpr std::string_view queue_barriers_form = R"sql(
CREATE TABLE IF NOT EXISTS zelvo_queue_barriers (
    thread_id TEXT PRIMARY KEY REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    blocker_operation_id TEXT NOT NULL
        REFERENCES zelvo_operations(operation_id) ON DELETE RESTRICT,
    state TEXT NOT NULL CHECK (state IN ('blocked', 'resumed')),
    {}
    updated_at INTEGER NOT NULL
);
)sql";

// If a turn has failed, the thread's other turns up to this number have to wait. Turns with higher
// numbers may run, because the user sent them after learning about the failure.
constexpr std::string_view watermark = "blocked_until_seq INTEGER NOT NULL DEFAULT 0";

// The comma is added here because `add_watermark` uses the same column text in ALTER TABLE, where
// a trailing comma would be a syntax error.
std::string queue_barriers() {
    return fmt::format(queue_barriers_form, fmt::format("{},", watermark));
}

// Only `create` runs this script, so a change here reaches existing files only through a new step
// in `upgrade_tables`. Events are keyed by epoch as well as number, so numbering can start again
// at 1 under a new epoch. Deleting an operation removes its approvals and artifacts, but its
// events stay with an empty reference. The outbox has no foreign keys, and its `dedupe_key`
// rejects a second notification with the same key.
constexpr std::string_view other_tables = R"sql(
CREATE TABLE IF NOT EXISTS zelvo_timeline_events (
    thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    epoch TEXT NOT NULL,
    seq INTEGER NOT NULL CHECK (seq > 0),
    operation_id TEXT REFERENCES zelvo_operations(operation_id) ON DELETE SET NULL,
    kind TEXT NOT NULL,
    payload_json TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (thread_id, epoch, seq)
);
CREATE TABLE IF NOT EXISTS zelvo_approvals (
    approval_id TEXT PRIMARY KEY,
    operation_id TEXT NOT NULL REFERENCES zelvo_operations(operation_id) ON DELETE CASCADE,
    state TEXT NOT NULL CHECK (state IN ('pending', 'approved', 'denied', 'expired')),
    request_payload TEXT NOT NULL,
    decision_payload TEXT,
    expires_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS zelvo_artifacts (
    artifact_id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    operation_id TEXT NOT NULL REFERENCES zelvo_operations(operation_id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    local_locator TEXT NOT NULL,
    display_name TEXT NOT NULL,
    mime TEXT NOT NULL,
    size INTEGER NOT NULL CHECK (size >= 0),
    digest TEXT NOT NULL,
    created_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS zelvo_notification_outbox (
    notification_id TEXT PRIMARY KEY,
    device_id TEXT NOT NULL,
    event_type TEXT NOT NULL CHECK (event_type IN
        ('approval_required', 'turn_completed', 'recoverable_error')),
    opaque_thread_token TEXT NOT NULL,
    dedupe_key TEXT NOT NULL UNIQUE,
    state TEXT NOT NULL CHECK (state IN ('pending', 'sending', 'delivered', 'failed')),
    attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
    available_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
);
)sql";

void write_version(const Database& database) {
    attempt("写入 Zelvo 数据库版本失败",
            [&] { database.run_script(fmt::format("PRAGMA user_version = {}", schema_version)); });
}

// Runs for version 0, the value of a new file. The order of the parts matters where an index or
// trigger needs its table: `accepted_order` and `operations_by_state` have to follow `operations`.
void create(const Store& store) {
    StoreTransaction transaction(store, "开始 Zelvo 数据库初始化失败");
    attempt("创建 Zelvo 数据库失败", [&] {
        store.database().run_script(
            fmt::format("CREATE TABLE IF NOT EXISTS zelvo_workspaces {}{}{}{}{}{}{}{}",
                        workspace_columns, threads, thread_tokens, operations, accepted_order,
                        operations_by_state, queue_barriers(), other_tables));
    });
    // Until the commit, the file still has version 0, so an interrupted creation starts over at
    // the next opening.
    write_version(store.database());
    transaction.commit("提交 Zelvo 数据库初始化失败");
}

// ---- Versions 1 to 7

constexpr auto number_operations = R"sql(
ALTER TABLE zelvo_operations ADD COLUMN accepted_seq INTEGER NOT NULL DEFAULT 0;
UPDATE zelvo_operations SET accepted_seq = ranked.place FROM (
    SELECT operation_id, row_number() OVER (
        PARTITION BY thread_id ORDER BY created_at, operation_id) AS place
    FROM zelvo_operations) AS ranked
WHERE ranked.operation_id = zelvo_operations.operation_id;
DROP INDEX IF EXISTS idx_zelvo_operations_thread_created;
)sql";

// Adds the column only if it is missing, because ALTER TABLE fails for a column that exists. The
// table may already have it: if step 6 in `upgrade_tables` had to create the table, it did so with
// the column. SQLite accepts a new NOT NULL column only with a default other than NULL, which
// `watermark` provides.
void add_watermark(const Database& database) {
    const auto known = attempt("读取 Zelvo 队列屏障列失败", [&] {
        return database.first<std::int64_t>(
            "SELECT 1 FROM pragma_table_info('zelvo_queue_barriers') "
            "WHERE name = 'blocked_until_seq'");
    });
    if (known) return;
    attempt("升级 Zelvo 队列屏障水位线失败", [&] {
        database.run_script(
            fmt::format("ALTER TABLE zelvo_queue_barriers ADD COLUMN {}", watermark));
    });
}

// Applies the steps that a file of the given version still needs. `version` stays the starting
// version throughout, so a file runs each step whose limit is not below it. A file of version 5,
// for example, skips steps 1, 3 and 4, and runs the token table, steps 5 and 6, the watermark and
// the new workspace table.
void upgrade_tables(const Database& database, std::int64_t version) {
    const auto until = [&](int last_version, std::string_view step, const std::string& sql) {
        if (version <= last_version) attempt(step, [&] { database.run_script(sql); });
    };
    // Creates the first form of the table, without the watermark. For such a file, step 6 then
    // finds the table and does nothing, and `add_watermark` adds the column.
    until(1, "升级 Zelvo 队列屏障失败", fmt::format(queue_barriers_form, ""));
    // This also runs for files that may already have the table, where IF NOT EXISTS leaves its
    // tokens alone.
    until(7, "升级 Zelvo 不透明会话令牌失败", std::string(thread_tokens));
    until(3, "升级 Zelvo 所有权原因字段失败",
          "ALTER TABLE zelvo_threads ADD COLUMN owner_reason_code TEXT");
    // Number the operations before creating the unique index. The new column starts as 0 in all
    // rows, so two operations in one thread would collide. Operations a, b and c of one thread,
    // created at 10, 20 and 20, get 1, 2 and 3, because the id decides between equal times.
    until(4, "升级 Zelvo operation 接收序号失败",
          fmt::format("{}{}", number_operations, accepted_order));
    until(5, "升级 Zelvo fork 来源字段失败",
          "ALTER TABLE zelvo_threads ADD COLUMN forked_from_codex_thread_id TEXT");
    until(6, "升级 Zelvo 队列屏障建表失败", queue_barriers());
    if (version <= 6) add_watermark(database);
    // Copy the table, because the allowed kinds of workspaces have changed, and SQLite can't change
    // a CHECK.
    until(7, "升级本地工作区类型失败",
          fmt::format("CREATE TABLE zelvo_workspaces_v8 {}"
                      "INSERT INTO zelvo_workspaces_v8 SELECT * FROM zelvo_workspaces;"
                      "DROP TABLE zelvo_workspaces;"
                      "ALTER TABLE zelvo_workspaces_v8 RENAME TO zelvo_workspaces;",
                      workspace_columns));
}

void upgrade(const Store& store, std::int64_t version) {
    const auto& database = store.database();
    // Switch off foreign keys. Otherwise, SQLite wouldn't drop the old table of workspaces, because
    // threads refer to it. SQLite ignores this setting inside a transaction, so change it before
    // the transaction begins.
    database.run_script("PRAGMA foreign_keys = OFF");
    StoreTransaction transaction(store, "开始升级 Zelvo 数据库失败");
    upgrade_tables(database, version);
    // Foreign keys were off during the steps, so look for dangling references before committing.
    // The check covers the whole database, so a reference that was already broken before the
    // upgrade stops it too.
    if (database.first<std::int64_t>("SELECT count(*) FROM pragma_foreign_key_check") != 0) {
        throw Failure("工作区升级外键检查失败");
    }
    write_version(database);
    transaction.commit("提交 Zelvo 数据库升级失败");
    // This has to follow the commit, as the setting is ignored inside a transaction. If a step
    // throws, foreign keys stay off, but `open` fails too and doesn't return this connection.
    database.run_script("PRAGMA foreign_keys = ON");
}

// ---- Opening

std::int64_t version_of(const Database& database) {
    return database.first<std::int64_t>("PRAGMA user_version").value();
}

// The current version passes: with `schema_version` 8, 8 is accepted and 9 throws.
void refuse_newer(std::int64_t version) {
    if (version > schema_version) {
        throw Failure(
            fmt::format("Zelvo 数据库版本 {} 高于当前支持版本 {}", version, schema_version));
    }
}

// Throws if the file comes from a newer version of Korvel. Opens the file only for reading, because
// opening it for writing might already change it.
void refuse_newer_file(const std::filesystem::path& path) {
    std::int64_t version;
    try {
        // The read-only connection is a temporary that ends with this statement, before `open`
        // opens the file for writing.
        version = version_of(Database::open_read_only(path, busy_limit));
    } catch (const sqlite::Error&) {
        // Ignore this error: the file doesn't exist yet, or opening it for writing will report the
        // problem.
        return;
    }
    refuse_newer(version);
}

}  // namespace

Database open(const std::filesystem::path& path) {
    // SQLite creates a missing file, but not the folders above it.
    attempt("创建 Zelvo 数据目录失败", [&] { files::make_folders(path.parent_path()); });
    refuse_newer_file(path);
    const Store store(
        attempt("打开 Zelvo 数据库失败", [&] { return Database::open(path, busy_limit); }));
    const auto& database = store.database();
    // Foreign keys are set per connection, so they have to be switched on at each opening. WAL
    // mode can't be entered inside a transaction, so this comes before `create` and `upgrade`
    // begin theirs. FULL makes SQLite sync the log at each commit, so a power failure doesn't undo
    // a finished one.
    attempt("配置 Zelvo 数据库失败", [&] {
        database.run_script(
            "PRAGMA foreign_keys = ON;"
            "PRAGMA journal_mode = WAL;"
            "PRAGMA synchronous = FULL;");
    });
    // Check again on this connection: the first check gives no answer if the read-only opening
    // failed, and the file may have changed since.
    const auto version = attempt("读取 Zelvo 数据库版本失败", [&] { return version_of(database); });
    refuse_newer(version);
    // A file that already has version 8 needs neither branch and is returned with its tables
    // unchanged.
    if (version == 0) create(store);
    if (version > 0 && version < schema_version) upgrade(store, version);
    return database;
}

}  // namespace desktop_lib::commands::zelvo_store
