#include "commands/zelvo/zelvo_store/store.h"

#include <sqlite3.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_store/rescue.h"
#include "commands/zelvo/zelvo_store/schema.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

// Thrown if the database is damaged. The message names the failed step, then SQLite's reason.
class Damage : public Failure {
 public:
    using Failure::Failure;
};

bool is_damage(const Failure& failure) {
    const auto* error = dynamic_cast<const sqlite::Error*>(&failure);
    if (!error) return dynamic_cast<const Damage*>(&failure) != nullptr;
    // A value of the wrong type is damage too, because each of our columns has only one type.
    return error->is_damage() || error->code == SQLITE_MISMATCH;
}

}  // namespace

void fail_step(std::string_view step, const Failure& cause) {
    const auto message = fmt::format("{}：{}", step, cause.message());
    if (is_damage(cause)) throw Damage(message);
    throw Failure(message);
}

json::Value parse_stored(std::string_view step, std::string_view text) {
    try {
        return json::parse(text);
    } catch (const Failure& failure) {
        throw Damage(fmt::format("{}：{}", step, failure.message()));
    }
}

void check_integrity(const Store& store) {
    constexpr auto step = "检查 Zelvo 数据完整性失败";
    const auto found = store.get<std::string>(step, "PRAGMA integrity_check(1)");
    if (found != "ok") throw Damage(fmt::format("{}：{}", step, found));
}

std::int64_t Store::run(std::string_view step, std::string_view sql, sqlite::Values values) const {
    return attempt(step, [&] { return database_.run(sql, values); });
}

StoreTransaction::StoreTransaction(const Store& store, std::string_view step) {
    attempt(step, [&] { transaction_.emplace(store.database()); });
}

void StoreTransaction::commit(std::string_view step) {
    attempt(step, [&] { transaction_->commit(); });
}

void check_id(std::string_view name, std::string_view id) {
    const auto length = text::trim(id).size();
    if (length < 1 || length > 512) throw Failure(fmt::format("{} 非法", name));
}

std::string thread_token(const Store& store, std::string_view device_id,
                         std::string_view thread_id) {
    check_id("phoneDeviceId", device_id);
    check_id("threadId", thread_id);
    store.run("创建不透明会话令牌失败",
              "INSERT INTO zelvo_thread_tokens"
              "(device_id, thread_id, opaque_thread_token, created_at) VALUES (?1, ?2, ?3, ?4) "
              "ON CONFLICT(device_id, thread_id) DO NOTHING",
              {device_id, thread_id, crypto::new_uuid(), times::now_ms()});
    return store.get<std::string>(
        "读取不透明会话令牌失败",
        "SELECT opaque_thread_token FROM zelvo_thread_tokens WHERE device_id=?1 AND thread_id=?2",
        {device_id, thread_id});
}

std::int64_t newest_thread_time(const Store& store) {
    const auto newest = store.get<std::optional<std::int64_t>>(
        "读取会话更新时间失败", "SELECT max(updated_at) FROM zelvo_threads");
    return std::max(times::now_ms(), newest.value_or(0) + 1);
}

std::filesystem::path database_path(const App& app) {
    return app.folders().data / "zelvo" / "zelvo.sqlite";
}

std::filesystem::path artifact_directory(const App& app) {
    const auto folder = app.folders().data / "zelvo" / "artifacts";
    attempt("无法创建 Zelvo 产物目录", [&] { files::make_folders(folder); });
    return folder;
}

std::filesystem::path codex_state_db() {
    return codex::state_db_path(codex::codex_dir());
}

namespace store_detail {

const Store& Connection::store_of(const App& app) {
    const auto path = database_path(app);
    if (store_ && paths::same(path_, path)) return *store_;
    finish_replacing(path);
    // Don't open an empty file. SQLite would treat it as a new database and delete the "-wal" file,
    // which may still hold data of the old database.
    const auto info = files::info(path);
    if (info && info->size == 0) throw Damage("the database file is empty");
    try {
        store_.emplace(open(path));
    } catch (const Failure&) {
        // Remove a new file that is still empty, for example because the disk is full. Otherwise,
        // it would count as damaged the next time.
        const auto left = files::info(path);
        if (!info && left && left->size == 0) files::remove_file(path);
        throw;
    }
    path_ = path;
    return *store_;
}

bool Connection::replace_if_damaged(App& app, const Failure& failure) {
    if (!is_damage(failure)) return false;
    const auto path = database_path(app);
    store_.reset();
    replace_damaged(path);
    app.emit(damaged_event, files::last_set_aside(path).value());
    return true;
}

Guarded<Connection>& connection() {
    static Guarded<Connection> connection({}, "Zelvo 数据库锁已损坏");
    return connection;
}

}  // namespace store_detail

}  // namespace desktop_lib::commands::zelvo_store
