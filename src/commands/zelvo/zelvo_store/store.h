#pragma once

#include <filesystem>

#include "base/guarded.h"
#include "base/json/records.h"
#include "base/sqlite.h"
#include "bridge/app.h"

// The database in which Korvel stores everything for phones, "zelvo/zelvo.sqlite": workspaces,
// threads, operations, timelines, approvals, artifacts and notifications. The process has a single
// connection to the database. Use the connection only through `with_store`:
//
//     const auto cwd = with_store(app, [&](const Store& store) {
//         check_id("threadId", thread_id);
//         return store.get<std::string>("读取会话目录失败",
//                                       "SELECT runtime_cwd FROM zelvo_threads WHERE thread_id=?1",
//                                       {thread_id});
//     });
namespace desktop_lib::commands::zelvo_store {

// Calls `work`. If it throws a Failure, puts `step` before the message: "绑定 Codex thread
// 失败：database is locked".
template <class F>
decltype(auto) attempt(std::string_view step, F&& work);

// Parses JSON from the database. If the JSON is invalid, throws, and `with_store` treats the whole
// database as damaged.
json::Value parse_stored(std::string_view step, std::string_view text);

// The texts that name a failed step of a query: preparing it, passing its values, or reading a row.
struct ListSteps {
    std::string_view prepare, start, read;
};

// Reads a row as a record, a single value, or a tuple. The fields of a record have to be in the
// order of the columns.
template <class... Columns>
auto read_row(const sqlite::Row& row);

// The open database. Use it only inside the function that gets it from `with_store`. If a method
// fails, the message begins with the method's argument `step`.
class Store {
 public:
    explicit Store(sqlite::Database database) : database_(std::move(database)) {}

    // Returns how many rows were changed.
    std::int64_t run(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;

    // Returns the first row, or nothing if there is none.
    template <class... Columns>
    auto find(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;
    // Like `find`, but throws if there is no row.
    template <class... Columns>
    auto get(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;

    // Calls `use` with each row. `use` may return false to skip the remaining rows, and must not
    // access the store itself.
    template <class F>
    void each(const ListSteps& steps, std::string_view sql, sqlite::Values values, F use) const;
    template <class... Columns>
    auto list(const ListSteps& steps, std::string_view sql, sqlite::Values values = {}) const;

    const sqlite::Database& database() const { return database_; }

 private:
    sqlite::Database database_;
};

// A transaction: its changes are undone unless `commit` is called. Locks the database for writing
// at once.
class StoreTransaction {
 public:
    StoreTransaction(const Store& store, std::string_view step);
    void commit(std::string_view step);

 private:
    std::optional<sqlite::Transaction> transaction_;
};

// Checks the whole database, and throws if it is damaged. Without this check, damage that hides a
// thread or blocks its messages would go unnoticed.
void check_integrity(const Store& store);

// Throws if the id is empty or longer than 512 bytes. The message is `name`, followed by "非法"
// ("invalid"). White space at the ends of the id is allowed, but not counted.
void check_id(std::string_view name, std::string_view id);

// Returns the token that stands for a thread in notifications to this device. Creates the token
// when it is first needed.
std::string thread_token(const Store& store, std::string_view device_id,
                         std::string_view thread_id);

// Returns the time to store in `updated_at` when a thread has changed. The time is later than those
// of all other threads, even if the clock was set back. Otherwise, `clean_up` might delete the
// thread as one of the oldest.
std::int64_t newest_thread_time(const Store& store);

std::filesystem::path database_path(const App& app);
// Sent when a damaged database was replaced. Contains the damaged file's new name.
inline constexpr Event<std::string> damaged_event{"zelvo-store-damaged"};
// Returns the folder for pictures that Codex has drawn for phones. Creates the folder if it is
// missing.
std::filesystem::path artifact_directory(const App& app);
// Returns the path of Codex's own database. The code for phones only reads that database.
std::filesystem::path codex_state_db();

// ---- Templates

[[noreturn]] void fail_step(std::string_view step, const Failure& cause);

template <class F>
decltype(auto) attempt(std::string_view step, F&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        fail_step(step, failure);
    }
}

template <class... Columns>
auto read_row(const sqlite::Row& row) {
    using First = std::tuple_element_t<0, std::tuple<Columns...>>;
    int column = 0;
    if constexpr (sizeof...(Columns) > 1) {
        return std::tuple<Columns...>{row.get<Columns>(column++)...};
    } else if constexpr (json::IsRecord<First>) {
        First record;
        const auto read = [&]<class T>(T& member) { member = row.get<T>(column++); };
        std::apply([&](const auto&... field) { (read(record.*field.member), ...); }, First::fields);
        return record;
    } else {
        return row.get<First>(column);
    }
}

namespace store_detail {

// Opens the database when it is first used, and again if the data folder has moved.
class Connection {
 public:
    template <class F>
    decltype(auto) run(App& app, F&& use) {
        try {
            return use(store_of(app));
        } catch (const Failure& failure) {
            if (!replace_if_damaged(app, failure)) throw;
        }
        return use(store_of(app));
    }

 private:
    const Store& store_of(const App& app);
    bool replace_if_damaged(App& app, const Failure& failure);

    std::filesystem::path path_;
    std::optional<Store> store_;
};
Guarded<Connection>& connection();

template <class... Columns>
using Read = decltype(read_row<Columns...>(std::declval<sqlite::Row>()));

}  // namespace store_detail

// Calls `use` with the database and returns its result. All other callers wait until `use` returns,
// so `use` must not call `with_store` itself. If the database is damaged, replaces it with what can
// be rescued, and calls `use` again.
template <class F>
decltype(auto) with_store(App& app, F&& use) {
    return store_detail::connection().with(
        [&](auto& connection) -> decltype(auto) { return connection.run(app, use); });
}

// Makes a command from a function that takes the store and the command's arguments.
template <class Result, class... Arguments>
auto in_store(Result (*work)(const Store&, Arguments...)) {
    return [work](App& app, const std::remove_cvref_t<Arguments>&... arguments) {
        return with_store(app, [&](const Store& store) { return work(store, arguments...); });
    };
}

template <class... Columns>
auto Store::find(std::string_view step, std::string_view sql, sqlite::Values values) const {
    using Found = std::optional<store_detail::Read<Columns...>>;
    return attempt(step, [&] -> Found {
        for (const auto& row : database_.query(sql, values)) {
            return Found(std::in_place, read_row<Columns...>(row));
        }
        return std::nullopt;
    });
}

template <class... Columns>
auto Store::get(std::string_view step, std::string_view sql, sqlite::Values values) const {
    auto found = find<Columns...>(step, sql, values);
    if (!found) fail_step(step, Failure("no such row"));
    return std::move(*found);
}

template <class F>
void Store::each(const ListSteps& steps, std::string_view sql, sqlite::Values values, F use) const {
    try {
        for (const auto& row : database_.query(sql, values)) {
            if constexpr (std::same_as<decltype(use(row)), bool>) {
                if (!use(row)) return;
            } else {
                use(row);
            }
        }
    } catch (const sqlite::Error& error) {
        using Step = sqlite::Error::Step;
        fail_step(error.step == Step::prepare ? steps.prepare
                  : error.step == Step::start ? steps.start
                                              : steps.read,
                  error);
    }
}

template <class... Columns>
auto Store::list(const ListSteps& steps, std::string_view sql, sqlite::Values values) const {
    std::vector<store_detail::Read<Columns...>> rows;
    each(steps, sql, values,
         [&](const sqlite::Row& row) { rows.push_back(read_row<Columns...>(row)); });
    return rows;
}

}  // namespace desktop_lib::commands::zelvo_store
