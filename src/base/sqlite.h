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

// Access to SQLite databases, our own and those of other programs.
//
//     const auto database = sqlite::Database::open_read_only(path, 1500ms);
//     for (const auto& row : database.query("SELECT id, title FROM threads WHERE cwd = ?1", {cwd}))
//     {
//         threads.push_back({row.get<std::string>(0), row.get<std::optional<std::string>>(1)});
//     }
namespace korvel::sqlite {

// An error with SQLite's own message. Callers that tell the user what has failed use `step`.
class Error : public Failure {
 public:
    enum class Step {
        open,
        prepare,  // The statement doesn't fit this database: a column or table is missing.
        start,    // A value can't be bound, or the disk is full.
        read,     // Running the statement, or reading a row or a column of another type.
    };
    Error(Step step, int code, const std::string& message)
        : Failure(message), step(step), code(code) {}

    // Returns whether the file is damaged or isn't a database. Trying again never helps then.
    bool is_damage() const;

    const Step step;
    const int code;  // SQLite's primary result code.
};

// A value for a placeholder such as "?1" in a statement. Texts aren't copied, so don't store a
// Value: write `query(sql, {text})`.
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

// One row of a query's result, valid until the next one is read. Columns count from 0.
class Row {
 public:
    // Returns the column as std::string, std::int64_t, double or bool, or as an optional of these
    // if it may be NULL. Nothing is converted: throws if the stored value has another type, or is a
    // text that isn't UTF-8.
    template <class T>
    T get(int column) const {
        T value;
        read(column, value);
        return value;
    }
    // Returns the first columns, or nothing if one of them has another type, so that callers can
    // skip such rows.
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

// The result of a query. A `for` loop reads the rows one by one, and can go over them only once.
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

// A prepared statement that can run many times. Read all rows that you need before you run it
// again.
class Statement {
 public:
    Rows query(Values values = {}) const;
    // Runs the statement to its end. Returns how many rows it has changed.
    std::int64_t run(Values values = {}) const;

 private:
    friend class Database;
    explicit Statement(std::shared_ptr<sqlite3_stmt> statement)
        : statement_(std::move(statement)) {}

    std::shared_ptr<sqlite3_stmt> statement_;
};

// A connection to a database. Used by one thread at a time. It keeps prepared statements, and uses
// them again for the same SQL text.
class Database {
 public:
    // Creates a missing file, which only its owner can read. A statement waits for other writers at
    // most for `busy_limit`.
    static Database open(const std::filesystem::path& path, std::chrono::milliseconds busy_limit);
    // For databases of other programs. Never changes the data, but SQLite may create "-wal" and
    // "-shm" files beside the database.
    static Database open_read_only(const std::filesystem::path& path,
                                   std::chrono::milliseconds busy_limit);

    Statement prepare(std::string_view sql) const;
    Rows query(std::string_view sql, Values values = {}) const {
        return prepare(sql).query(values);
    }
    std::int64_t run(std::string_view sql, Values values = {}) const {
        return prepare(sql).run(values);
    }
    // Runs several statements, which are given in one text and have no values.
    void run_script(const std::string& sql) const;

    // Returns the columns of the first row, or nothing if there is no row. Further rows are not
    // read. `first<std::int64_t, std::string>(…)` returns a tuple, `first<std::string>(…)` the text
    // itself.
    template <class... Columns>
    auto first(std::string_view sql, Values values = {}) const;

    bool in_transaction() const;

 private:
    struct Connection;
    Database(const std::string& name, int flags, std::chrono::milliseconds busy_limit);
    std::shared_ptr<Connection> connection_;
};

// A transaction. The destructor undoes its changes unless they were committed.
class Transaction {
 public:
    // Takes the write lock at once, so that no later statement fails because of another writer.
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
