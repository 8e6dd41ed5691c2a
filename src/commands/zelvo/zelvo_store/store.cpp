#include "commands/zelvo/zelvo_store/store.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_store/schema.h"

namespace desktop_lib::commands::zelvo_store {

void fail_step(std::string_view step, const Failure& cause) {
    throw Failure(fmt::format("{}：{}", step, cause.message()));
}

std::int64_t Store::run(std::string_view step, std::string_view sql, sqlite::Values values) const {
    return attempt(step, [&] { return database_.run(sql, values); });
}

Change::Change(const Store& store, std::string_view step) {
    attempt(step, [&] { transaction_.emplace(store.database()); });
}

void Change::commit(std::string_view step) {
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

const Store& Connection::at(const std::filesystem::path& path) {
    if (!store_ || !paths::same(path_, path)) {
        store_.emplace(open(path));
        path_ = path;
    }
    return *store_;
}

Guarded<Connection>& connection() {
    static Guarded<Connection> connection({}, "Zelvo 数据库锁已损坏");
    return connection;
}

}  // namespace store_detail

}  // namespace desktop_lib::commands::zelvo_store
