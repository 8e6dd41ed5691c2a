#include "commands/zelvo/zelvo_store/rescue.h"

#include <sqlite3.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/json/json.h"
#include "base/log.h"
#include "base/sqlite.h"
#include "commands/zelvo/zelvo_store/schema.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

using sqlite::Database;

// Calls `use` with each readable row of a damaged table, as a JSON array of its columns.
template <class F>
void read_rows(const Database& database, std::string_view table, std::string_view columns, F use) {
    const auto rows_from = database.prepare(
        fmt::format("SELECT rowid, json_array({}) FROM {} NOT INDEXED WHERE rowid >= ?1"
                    " ORDER BY rowid",
                    columns, table));
    // Reads rows until `take` returns false. Returns false if a row can't be read.
    const auto read = [&](std::int64_t start, auto take) {
        try {
            for (const auto& row : rows_from.query({start})) {
                if (!take(row.get<std::int64_t>(0), row.get<std::string>(1))) break;
            }
            return true;
        } catch (const sqlite::Error&) {
            return false;
        }
    };
    const auto is_readable = [&](std::int64_t start) {
        return read(start, [](auto&&...) { return false; });
    };

    std::int64_t next = 1;
    const auto take = [&](std::int64_t number, const std::string& row) {
        // Never decrease `next`, or the search might not end. Row numbers can get smaller, because
        // a damaged page may contain rows from another part of the table.
        next = std::max(next, number + 1);
        use(row);
        return true;
    };
    while (!read(next, take)) {
        // A damaged page hides a range of rows. Search for the next readable row behind it.
        constexpr std::int64_t most_hidden = 1'000'000'000;
        auto unreadable = next, readable = next + 1;
        while (!is_readable(readable)) {
            if (readable - next > most_hidden) return;  // No readable rows follow.
            unreadable = std::exchange(readable, readable + (readable - next));
        }
        while (readable - unreadable > 1) {
            const auto middle = unreadable + (readable - unreadable) / 2;
            (is_readable(middle) ? readable : unreadable) = middle;
        }
        next = readable;
    }
}

struct Column {
    std::string name, type;
};

// Returns whether the values have the types of their columns, and JSON columns contain JSON. SQLite
// itself doesn't notice such damage.
bool fits_columns(const std::vector<Column>& columns, const json::Array& row) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const auto& [name, type] = columns[i];
        const auto& value = row[i];
        if (value.is_null()) continue;
        const auto* text = value.string();
        if (type == "TEXT" ? !text : !value.integer()) return false;
        const bool is_json = name.ends_with("_json") || name.ends_with("_payload");
        if (is_json && !json::try_parse(*text)) return false;
    }
    return true;
}

void copy_rows(const Database& from, const Database& to, const std::string& table) {
    std::vector<Column> columns;
    std::vector<std::string> names, values;
    for (const auto& row : to.query("SELECT name, type FROM pragma_table_info(?1)", {table})) {
        values.push_back(fmt::format("?1->>{}", columns.size()));
        columns.push_back({row.get<std::string>(0), row.get<std::string>(1)});
        names.push_back(columns.back().name);
    }
    const auto all = fmt::format("{}", fmt::join(names, ", "));
    const auto insert = to.prepare(fmt::format("INSERT OR IGNORE INTO {} ({}) VALUES ({})", table,
                                               all, fmt::join(values, ", ")));
    read_rows(from, table, all, [&](const std::string& text) {
        const auto row = json::try_parse(text);
        if (!row || !fits_columns(columns, *row->array())) return;
        try {
            insert.run({text});
        } catch (const sqlite::Error& error) {
            // Skip a row that violates a constraint of its table.
            if (error.code != SQLITE_CONSTRAINT) throw Failure(error.message());
        }
    });
}

// Deletes rows that refer to a lost row. Events stay, but without their reference to a lost
// operation.
void remove_orphans(const Database& database) {
    database.run(
        "UPDATE zelvo_timeline_events SET operation_id=NULL"
        " WHERE operation_id NOT IN (SELECT operation_id FROM zelvo_operations)");
    std::vector<std::pair<std::string, std::int64_t>> orphans;
    do {
        orphans.clear();
        for (const auto& row :
             database.query("SELECT \"table\", \"rowid\" FROM pragma_foreign_key_check")) {
            orphans.emplace_back(row.get<std::string>(0), row.get<std::int64_t>(1));
        }
        for (const auto& [table, row] : orphans) {
            database.run(fmt::format("DELETE FROM {} WHERE rowid=?1", table), {row});
        }
    } while (!orphans.empty());
}

// Phones expect a thread's events to be numbered without gaps. So if a thread has lost events,
// renumbers the others, and gives the thread a new epoch. A new epoch makes phones request all
// events of the thread again.
void renumber_events(const Database& database) {
    std::vector<std::string> threads;
    for (const auto& row : database.query(
             "SELECT thread_id FROM zelvo_threads t WHERE last_seq <>"
             " (SELECT count(*) FROM zelvo_timeline_events e WHERE e.thread_id=t.thread_id)")) {
        threads.push_back(row.get<std::string>(0));
    }
    for (const auto& thread : threads) {
        const auto epoch = crypto::new_uuid();
        const auto events = database.run(
            "UPDATE zelvo_timeline_events SET epoch=?2, seq=ranked.place FROM ("
            "SELECT rowid AS event, row_number() OVER (ORDER BY seq) AS place"
            " FROM zelvo_timeline_events WHERE thread_id=?1) AS ranked"
            " WHERE zelvo_timeline_events.rowid=ranked.event",
            {thread, epoch});
        database.run("UPDATE zelvo_threads SET epoch=?2, last_seq=?3 WHERE thread_id=?1",
                     {thread, epoch, events});
    }
}

// Returns nothing if the database is too damaged or has another version.
std::optional<Database> open_damaged(const std::filesystem::path& path) {
    // Don't open an empty file. SQLite would treat it as a new database and delete the "-wal" file,
    // which may still hold data of the old database.
    if (files::info(path)->size == 0) return {};
    try {
        auto database = Database::open_read_only(path, std::chrono::seconds(5));
        const auto version = database.first<std::int64_t>("PRAGMA user_version");
        database.run("SELECT count(*) FROM sqlite_schema");
        // Skip an older database, because it would have to be upgraded first.
        return version == schema_version ? std::optional(database) : std::nullopt;
    } catch (const sqlite::Error&) {
        return {};
    }
}

void rescue(const Database& from, const Database& to) {
    from.run("BEGIN");  // One read transaction for all queries is faster.
    to.run_script("PRAGMA foreign_keys = OFF");
    sqlite::Transaction transaction(to);
    for (const auto* table : {"zelvo_workspaces", "zelvo_threads", "zelvo_thread_tokens",
                              "zelvo_operations", "zelvo_queue_barriers", "zelvo_timeline_events",
                              "zelvo_approvals", "zelvo_artifacts", "zelvo_notification_outbox"}) {
        copy_rows(from, to, table);
    }
    remove_orphans(to);
    renumber_events(to);
    transaction.commit();
}

std::filesystem::path replacement_of(const std::filesystem::path& path) {
    return path.native() + ".new";
}

}  // namespace

void replace_damaged(const std::filesystem::path& path) {
    const auto replacement = replacement_of(path);
    for (const auto* end : {"", "-wal", "-shm"}) files::remove_file(replacement.native() + end);
    {
        const auto database = open(replacement);
        if (const auto damaged = open_damaged(path)) rescue(*damaged, database);
        // Move the content of the "-wal" file into the main file, because only the main file is
        // kept.
        database.run_script("PRAGMA journal_mode = DELETE");
    }
    const auto aside = files::set_aside(path, {"-wal", "-shm"});
    log_line("[zelvo] the database is damaged, it is now {}", aside.filename().native());
    finish_replacing(path);
}

void finish_replacing(const std::filesystem::path& path) {
    const auto replacement = replacement_of(path);
    // The damaged file is moved away only after the new one is complete. So if the damaged file is
    // gone, the new one can take its place.
    if (!files::info(path) && files::is_file(replacement)) files::rename(replacement, path);
}

}  // namespace desktop_lib::commands::zelvo_store
