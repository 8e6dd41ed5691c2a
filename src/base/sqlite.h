#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

#include "base/failure.h"

struct sqlite3;
struct sqlite3_stmt;

// SQLite databases, our own and other programs'.
//
//     const auto database = sqlite::Database::open_read_only(path, 1500ms);
//     for (const auto& row : database.query("SELECT id, title FROM threads WHERE cwd = ?1", {cwd}))
//     {
//         threads.push_back({row.get<std::string>(0), row.get<std::optional<std::string>>(1)});
//     }
namespace korvel::sqlite {

// Carries SQLite's own words; callers that tell the user which step failed look at `step`.
class Error : public Failure {
 public:
    enum class Step {
        open,
        prepare,  // the statement doesn't fit this database: a column or table is missing
        start,    // a value can't be bound
        read,     // running it, reading the next row, or a column that holds another type
    };
    Error(Step step, int code, const std::string& message)
        : Failure(message), step(step), code(code) {}

    // The file is no database, or a damaged one: trying again never helps.
    bool is_damage() const;

    const Step step;
    const int code;  // SQLite's primary result code
};

// A value for a "?1" in a statement. It only refers to texts: make it in the call.
class Value {
 public:
    Value(std::nullptr_t) {}
    Value(std::integral auto number) : value_(static_cast<std::int64_t>(number)) {}
    Value(double number) : value_(number) {}
    Value(std::string_view text) : value_(text) {}
    Value(const std::string& text) : value_(std::string_view(text)) {}
    Value(const char* text) : value_(std::string_view(text)) {}
    template <class T>
    Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value(nullptr)) {}

 private:
    friend class Statement;
    std::variant<std::monostate, std::int64_t, double, std::string_view> value_;
};
using Values = std::initializer_list<Value>;

// One row of an answer, valid until the next one is read. Columns count from 0.
class Row {
 public:
    // The column as std::string, std::int64_t, double or bool, or an optional of these for columns
    // that may be NULL. Nothing is converted: another stored type, or a text that is no UTF-8,
    // fails.
    template <class T>
    T get(int column) const {
        T value;
        read(column, value);
        return value;
    }
    // All columns from the first on, or nothing when one holds another type: to skip such rows.
    template <class... Columns>
    std::optional<std::tuple<Columns...>> read_if_fits() const;

 private:
    friend class Rows;
    explicit Row(sqlite3_stmt* statement) : statement_(statement) {}

    void read(int column, std::string& value) const;
    void read(int column, std::int64_t& value) const;
    void read(int column, double& value) const;
    void read(int column, bool& value) const;
    template <class T>
    void read(int column, std::optional<T>& value) const {
        if (!is_null(column)) read(column, value.emplace());
    }
    bool is_null(int column) const;
    void require(int column, int type) const;

    sqlite3_stmt* statement_;
};

// The answer to a query. Rows are read one by one while a `for` goes over them, once.
class Rows {
 public:
    class Iterator {
     public:
        const Row& operator*() const { return rows_->row_; }
        Iterator& operator++() { return rows_->step(), *this; }
        bool operator==(std::default_sentinel_t) const { return rows_->ended_; }

     private:
        friend class Rows;
        explicit Iterator(Rows* rows) : rows_(rows) {}
        Rows* rows_;
    };
    Iterator begin() { return step(), Iterator(this); }
    std::default_sentinel_t end() const { return {}; }

    Rows(Rows&&) = default;
    ~Rows();

 private:
    friend class Statement;
    explicit Rows(std::shared_ptr<sqlite3_stmt> statement)
        : statement_(std::move(statement)), row_(statement_.get()) {}
    void step();

    std::shared_ptr<sqlite3_stmt> statement_;
    Row row_;
    bool ended_ = false;
};

// A prepared statement, for running it many times. One answer at a time.
class Statement {
 public:
    Rows query(Values values = {}) const;
    // Runs it to its end. Gives how many rows it has changed.
    std::int64_t run(Values values = {}) const;

 private:
    friend class Database;
    explicit Statement(std::shared_ptr<sqlite3_stmt> statement)
        : statement_(std::move(statement)) {}

    std::shared_ptr<sqlite3_stmt> statement_;
};

// A connection. One thread at a time. Statements are prepared once and kept for the next time that
// their text is asked for.
class Database {
 public:
    // Creates a missing file, for its owner only. The limit says how long a statement waits for
    // other writers.
    static Database open(const std::filesystem::path& path, std::chrono::milliseconds busy_limit);
    // For other programs' databases: changes and creates nothing. Any path is taken literally.
    static Database open_read_only(const std::filesystem::path& path,
                                   std::chrono::milliseconds busy_limit);

    Statement prepare(std::string_view sql) const;
    Rows query(std::string_view sql, Values values = {}) const {
        return prepare(sql).query(values);
    }
    std::int64_t run(std::string_view sql, Values values = {}) const {
        return prepare(sql).run(values);
    }
    // Several statements in one text, without values.
    void run_script(const std::string& sql) const;

    // The first row's columns, or nothing without a row: `first<std::int64_t, std::string>(…)`
    // gives a tuple, `first<std::string>(…)` the text itself. Further rows are not read.
    template <class... Columns>
    auto first(std::string_view sql, Values values = {}) const;

    bool in_transaction() const;

 private:
    struct Connection;
    Database(const std::string& name, int flags, std::chrono::milliseconds busy_limit);
    std::shared_ptr<Connection> connection_;
};

// Changes that count together or not at all: undone unless committed.
class Transaction {
 public:
    // Takes the right to write at once, so that no step in the middle finds another writer.
    explicit Transaction(const Database& database);
    Transaction(const Transaction&) = delete;
    ~Transaction();
    void commit();

 private:
    const Database& database_;
};

template <class... Columns>
std::optional<std::tuple<Columns...>> Row::read_if_fits() const {
    try {
        int column = 0;
        return std::tuple<Columns...>{get<Columns>(column++)...};
    } catch (const Error&) {
        return {};
    }
}

template <class... Columns>
auto Database::first(std::string_view sql, Values values) const {
    using Result =
        std::conditional_t<sizeof...(Columns) == 1, std::tuple_element_t<0, std::tuple<Columns...>>,
                           std::tuple<Columns...>>;
    for (const auto& row : query(sql, values)) {
        int column = 0;
        return std::optional<Result>(Result{row.get<Columns>(column++)...});
    }
    return std::optional<Result>();
}

}  // namespace korvel::sqlite
