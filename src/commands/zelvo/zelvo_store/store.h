#pragma once

#include <filesystem>

#include "base/guarded.h"
#include "base/json/records.h"
#include "base/sqlite.h"
#include "bridge/app.h"

// The Zelvo database "zelvo/zelvo.sqlite": workspaces, threads, operations, timelines, approvals,
// artifacts and notifications. The process has one connection to it, and every use of it is one
// call:
//
//     const auto cwd = with_store(app, [&](const Store& store) {
//         check_id("threadId", thread_id);
//         return store.get<std::string>("读取会话目录失败",
//                                       "SELECT runtime_cwd FROM zelvo_threads WHERE thread_id=?1",
//                                       {thread_id});
//     });
namespace desktop_lib::commands::zelvo_store {

// Does one step. When it fails, its reason stands behind what was being done: "绑定 Codex thread
// 失败：database is locked".
template <class F>
decltype(auto) attempt(std::string_view step, F&& work);

// JSON that the store holds. Anything else is damage.
json::Value parse_stored(std::string_view step, std::string_view text);

// What a list of rows says when it fails: before the first row, with its values, with a row.
struct ListSteps {
    std::string_view prepare, start, read;
};

// A row as a record whose fields stand in the order of the columns, a single value, or a tuple.
template <class... Columns>
auto read_row(const sqlite::Row& row);

// The open database, lent for the length of a call. Each statement comes with the text of its step,
// for when it fails: `attempt` around every one of them.
class Store {
 public:
    explicit Store(sqlite::Database database) : database_(std::move(database)) {}

    // Gives how many rows were changed.
    std::int64_t run(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;

    // The first row, or nothing without one.
    template <class... Columns>
    auto find(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;
    // The same where there has to be one.
    template <class... Columns>
    auto get(std::string_view step, std::string_view sql, sqlite::Values values = {}) const;

    // All rows, or as many as `use` wants: it may return false. It must not use the store itself.
    template <class F>
    void each(const ListSteps& steps, std::string_view sql, sqlite::Values values, F use) const;
    template <class... Columns>
    auto list(const ListSteps& steps, std::string_view sql, sqlite::Values values = {}) const;

    const sqlite::Database& database() const { return database_; }

 private:
    sqlite::Database database_;
};

// Changes that count together or not at all: undone unless committed. It takes the right to write
// at once.
class Change {
 public:
    Change(const Store& store, std::string_view step);
    void commit(std::string_view step);

 private:
    std::optional<sqlite::Transaction> transaction_;
};

// Looks for damage that nobody would meet: it hides a thread, or refuses its messages.
void check_integrity(const Store& store);

// Fails with "{} 非法" unless the text has 1 to 512 bytes without the white space at its ends. What
// is stored and looked up is the text as it came.
void check_id(std::string_view name, std::string_view id);

// The name under which a device knows a thread; made with its first use.
std::string thread_token(const Store& store, std::string_view device_id,
                         std::string_view thread_id);

// The `updated_at` of a thread in which something was just done: after that of all others, however
// the clock is set. Cleaning up takes the oldest.
std::int64_t newest_thread_time(const Store& store);

std::filesystem::path database_path(const App& app);
// Tells the name that a damaged database has now.
inline constexpr Event<std::string> damaged_event{"zelvo-store-damaged"};
// Where the files of artifacts lie. Created when missing.
std::filesystem::path artifact_directory(const App& app);
// Codex's own database, which is only read.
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

// Opened with the first use, and anew when the data folder has moved.
class Connection {
 public:
    template <class F>
    decltype(auto) lend(App& app, F&& use) {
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

// Lends the database to `use` and gives its result. Everybody else waits meanwhile, so `use` must
// not call this again. When it meets damage, it is called once more with what could be rescued.
template <class F>
decltype(auto) with_store(App& app, F&& use) {
    return store_detail::connection().with(
        [&](auto& connection) -> decltype(auto) { return connection.lend(app, use); });
}

// The same as a command whose work is a function of the store and the arguments.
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
