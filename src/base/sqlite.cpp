#include "base/sqlite.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sqlite3.h>
#include <sys/vfs.h>

#include "base/blocking.h"
#include "base/descriptor.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace korvel::sqlite {

namespace {

using Step = Error::Step;

constexpr std::size_t most_statements = 200;

[[noreturn]] void fail(Step step, sqlite3* connection) {
    const auto code = sqlite3_extended_errcode(connection);
    // This code means that the disk can't read a block. Report it as damage, like a block with
    // wrong content.
    const auto primary = code == SQLITE_IOERR_CORRUPTFS ? SQLITE_CORRUPT : code & 0xFF;
    throw Error(step, primary, sqlite3_errmsg(connection));
}

[[noreturn]] void fail(Step step, sqlite3_stmt* statement) {
    fail(step, sqlite3_db_handle(statement));
}

// Returns the path as a "file:" URI. SQLite would take a path that begins with "file:" for a URI,
// so every path is turned into one.
std::string uri_of(const std::filesystem::path& path) {
    std::string address = "file://";
    for (const char c : std::filesystem::absolute(path).native()) {
        if (std::string_view("%?#").contains(c)) {
            address += fmt::format("%{:02X}", static_cast<unsigned>(c));
        } else {
            address += c;
        }
    }
    return address;
}

// Creates a missing file that only its owner can access. SQLite would let everybody read it, and
// gives its journal files the same rights. Doesn't open an existing file: closing it would release
// the locks of our other connections.
void create_private(const std::filesystem::path& path) {
    static std::mutex creating;
    const std::scoped_lock until_closed(creating);
    const Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file && errno != EEXIST) {
        throw Error(Step::open, SQLITE_CANTOPEN, SystemFailure(errno).message());
    }
}

// Throws if the disk is full. SQLite writes to a file that is mapped into memory, and the system
// kills this process if such a write needs a new block and none is free. SQLite itself reserves one
// block for every 4,096 bytes. That isn't enough if blocks are smaller, or on btrfs, which writes
// each change to a new block. The free space that the system reports ignores quotas, so this
// function tries to reserve some space instead.
void check_free_space(sqlite3* connection) {
    constexpr off_t enough = 1 << 20;
    const auto* path = sqlite3_db_filename(connection, "main");
    struct statfs system{};
    if (!path || statfs(path, &system) != 0) return;
    if (system.f_type != BTRFS_SUPER_MAGIC && system.f_bsize >= 4096) return;
    const auto folder = std::filesystem::path(path).parent_path();
    const Descriptor file(::open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (file && fallocate(file.number(), 0, 0, enough) == 0) return;
    if (errno == ENOSPC || errno == EDQUOT) {
        throw Error(Step::start, SQLITE_FULL, SystemFailure(errno).message());
    }
}

std::string_view type_name(int type) {
    switch (type) {
        case SQLITE_INTEGER:
            return "integer";
        case SQLITE_FLOAT:
            return "real";
        case SQLITE_TEXT:
            return "text";
        case SQLITE_BLOB:
            return "blob";
        default:
            return "null";
    }
}

}  // namespace

bool Error::is_damage() const {
    return code == SQLITE_CORRUPT || code == SQLITE_NOTADB;
}

// ---- Rows

bool Row::is_null(int column) const {
    return sqlite3_column_type(statement_, column) == SQLITE_NULL;
}

void Row::require(int column, int type) const {
    const auto stored = sqlite3_column_type(statement_, column);
    if (stored == type) return;
    const auto* name = sqlite3_column_name(statement_, column);
    throw Error(Step::read, SQLITE_MISMATCH,
                fmt::format("column {} holds {} instead of {}", name ? name : "?",
                            type_name(stored), type_name(type)));
}

void Row::read(int column, std::string& value) const {
    require(column, SQLITE_TEXT);
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    if (!bytes) fail(Step::read, statement_);
    value.assign(bytes, sqlite3_column_bytes(statement_, column));
    if (!text::is_valid_utf8(value)) {
        throw Error(Step::read, SQLITE_CORRUPT,
                    fmt::format("column {} is no UTF-8", sqlite3_column_name(statement_, column)));
    }
}

void Row::read(int column, std::int64_t& value) const {
    require(column, SQLITE_INTEGER);
    value = sqlite3_column_int64(statement_, column);
}

void Row::read(int column, double& value) const {
    require(column, SQLITE_FLOAT);
    value = sqlite3_column_double(statement_, column);
}

void Row::read(int column, bool& value) const {
    value = get<std::int64_t>(column) != 0;
}

Rows::~Rows() {
    if (!statement_) return;
    // End the query, so that writers don't have to wait for rows that nobody reads.
    sqlite3_reset(statement_.get());
    // Free the values, which may be large: the statement may be kept for a long time.
    sqlite3_clear_bindings(statement_.get());
}

void Rows::step() {
    const auto result = sqlite3_step(statement_.get());
    if (result != SQLITE_ROW && result != SQLITE_DONE) fail(Step::read, statement_.get());
    ended_ = result == SQLITE_DONE;
}

// ---- Statements

Rows Statement::query(Values values) const {
    check_may_block("a database");
    auto* statement = statement_.get();
    sqlite3_reset(statement);
    auto* connection = sqlite3_db_handle(statement);
    if (sqlite3_get_autocommit(connection)) check_free_space(connection);
    if (sqlite3_bind_parameter_count(statement) != static_cast<int>(values.size())) {
        throw Error(Step::start, SQLITE_RANGE, "the statement needs another number of values");
    }
    int place = 0;
    for (const auto& value : values) {
        ++place;
        struct Bind {
            sqlite3_stmt* statement;
            int place;
            int operator()(std::monostate) const { return sqlite3_bind_null(statement, place); }
            int operator()(std::int64_t number) const {
                return sqlite3_bind_int64(statement, place, number);
            }
            int operator()(double number) const {
                return sqlite3_bind_double(statement, place, number);
            }
            int operator()(std::string_view text) const {
                // A null pointer would bind NULL instead of the empty text.
                return sqlite3_bind_text64(statement, place, text.empty() ? "" : text.data(),
                                           text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
            }
        };
        if (std::visit(Bind{statement, place}, value.value_) != SQLITE_OK) {
            fail(Step::start, statement);
        }
    }
    return Rows(statement_);
}

std::int64_t Statement::run(Values values) const {
    auto* connection = sqlite3_db_handle(statement_.get());
    const auto before = sqlite3_total_changes64(connection);
    auto rows = query(values);
    for (auto row = rows.begin(); row != rows.end(); ++row) {
    }
    return sqlite3_total_changes64(connection) == before ? 0 : sqlite3_changes64(connection);
}

// ---- Connections

struct Database::Connection {
    // Statements may outlive the connection. sqlite3_close_v2 keeps the file open until the last
    // statement is deleted.
    std::unique_ptr<sqlite3, decltype(&sqlite3_close_v2)> handle{nullptr, sqlite3_close_v2};
    std::map<std::string, std::shared_ptr<sqlite3_stmt>, std::less<>> statements;
};

Database::Database(const std::string& name, int flags, std::chrono::milliseconds busy_limit)
    : connection_(std::make_shared<Connection>()) {
    check_may_block("a database");
    sqlite3* handle = nullptr;
    const auto result = sqlite3_open_v2(name.c_str(), &handle,
                                        flags | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, nullptr);
    if (!handle) throw Error(Step::open, SQLITE_NOMEM, sqlite3_errstr(SQLITE_NOMEM));
    connection_->handle.reset(handle);
    if (result != SQLITE_OK) fail(Step::open, handle);
    sqlite3_busy_timeout(handle, static_cast<int>(busy_limit.count()));
}

Database Database::open(const std::filesystem::path& path, std::chrono::milliseconds busy_limit) {
    create_private(path);
    return Database(uri_of(path), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, busy_limit);
}

Database Database::open_read_only(const std::filesystem::path& path,
                                  std::chrono::milliseconds busy_limit) {
    if (!files::is_file(path)) throw Error(Step::open, SQLITE_CANTOPEN, "no such database file");
    return Database(uri_of(path), SQLITE_OPEN_READONLY, busy_limit);
}

Statement Database::prepare(std::string_view sql) const {
    auto& known = connection_->statements;
    const auto found = known.find(sql);
    // Reuse a prepared statement only if no one else is using it.
    if (found != known.end() && found->second.use_count() == 1) return Statement(found->second);

    auto* handle = connection_->handle.get();
    check_free_space(handle);
    sqlite3_stmt* prepared = nullptr;
    if (sqlite3_prepare_v3(handle, sql.data(), static_cast<int>(sql.size()),
                           SQLITE_PREPARE_PERSISTENT, &prepared, nullptr) != SQLITE_OK) {
        fail(Step::prepare, handle);
    }
    if (!prepared) throw Error(Step::prepare, SQLITE_MISUSE, "the statement is empty");
    const std::shared_ptr<sqlite3_stmt> statement(prepared, sqlite3_finalize);
    // Limit the number of kept statements: if SQL texts contain changing values, each text is new,
    // and its statement would stay in memory.
    if (known.size() >= most_statements) known.clear();
    known.insert_or_assign(std::string(sql), statement);
    return Statement(statement);
}

void Database::run_script(const std::string& sql) const {
    check_may_block("a database");
    auto* handle = connection_->handle.get();
    check_free_space(handle);
    if (sqlite3_exec(handle, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) {
        fail(Step::read, handle);
    }
}

bool Database::in_transaction() const {
    return !sqlite3_get_autocommit(connection_->handle.get());
}

Transaction::Transaction(const Database& database) : database_(database) {
    database.run("BEGIN IMMEDIATE");
}

Transaction::~Transaction() {
    // After some errors, such as a full disk, SQLite has already ended the transaction itself.
    if (!database_.in_transaction()) return;
    try {
        database_.run("ROLLBACK");
    } catch (const Error& error) {
        log_line("[sqlite] rollback: {}", error.message());
    }
}

void Transaction::commit() {
    database_.run("COMMIT");
}

}  // namespace korvel::sqlite
