/*
 * Serves the calls that pages make to the shell itself. `Operations::run` first checks whether the
 * calling window may use the operation, then `run_granted` looks its name up in three tables,
 * which differ in how the answer gets back to the page. Functions of the first two tables return a
 * JSON value or throw, and `answer` turns that into the page's answer, on the window's thread or
 * on the calls' own thread. Functions of the third answer the call themselves once another program
 * or the user has replied. The small structs describe the JSON arguments that `arguments_of`
 * decodes.
 */
#include "shell/operations.h"

#include <gio/gio.h>

#include "base/json/records.h"
#include "shell/dbus.h"
#include "shell/grants.h"
#include "shell/launch_at_login.h"
#include "shell/opener.h"

namespace korvel::shell {

namespace {

// A call without arguments counts as one with an empty object, so a required field that is missing
// gives the usual message, such as "missing field `title`". If a field is repeated, its last value
// is used.
template <class Arguments>
Arguments arguments_of(const Call& call) {
    return json::decode<Arguments>(call.arguments.value_or(json::Object{}),
                                   json::Repeated::last_counts);
}

// Finds the window by the label in the call, so a page can only address its own window. The
// Failure reaches the page as a rejection.
Window& window_of(Operations& operations, const Call& call) {
    if (auto* window = operations.shell.window(call.window)) return *window;
    throw Failure("window not found");
}

json::Value to_json(Position position) {
    return json::Object{{"x", position.x}, {"y", position.y}};
}
json::Value to_json(Size size) {
    return json::Object{{"width", size.width}, {"height", size.height}};
}

// ---- Events

struct Emission {
    std::string event;
    json::Value payload;
    static constexpr auto fields = std::tuple{
        json::required("event", &Emission::event),
        json::defaulted("payload", &Emission::payload),
    };
};

// Native code gets the event before the pages do, and the caller gets its answer last. No window
// is named, so the event goes to all pages, including the one that sent it.
json::Value emit(Operations& operations, const Call& call) {
    const auto emission = arguments_of<Emission>(call);
    operations.on_event(emission.event, emission.payload);
    operations.shell.emit(emission.event, json::write(emission.payload));
    return {};
}

// ---- The calling window

struct SizeArguments {
    double width, height;
    static constexpr auto fields = std::tuple{
        json::required("width", &SizeArguments::width),
        json::required("height", &SizeArguments::height),
    };
};

json::Value set_size(Operations& operations, const Call& call) {
    const auto [width, height] = arguments_of<SizeArguments>(call);
    window_of(operations, call).set_size({width, height});
    return {};
}

json::Value center(Operations& operations, const Call& call) {
    window_of(operations, call).center();
    return {};
}

json::Value start_dragging(Operations& operations, const Call& call) {
    window_of(operations, call).start_dragging();
    return {};
}

struct Title {
    std::string title;
    static constexpr auto fields = std::tuple{json::required("title", &Title::title)};
};

json::Value set_title(Operations& operations, const Call& call) {
    window_of(operations, call).set_title(arguments_of<Title>(call).title);
    return {};
}

// ---- Settings

struct StoreFile {
    // Also decodes the arguments of `save`, which ignores `auto_save`.
    std::string file;
    bool auto_save = false;
    static constexpr auto fields = std::tuple{
        json::required("file", &StoreFile::file),
        json::defaulted("autoSave", &StoreFile::auto_save),
    };
};

// Shared by `get`, `set` and `erase`. The value may be left out because only `set` uses it.
struct StoreEntry {
    std::string file;
    std::string key;
    json::Value value;
    static constexpr auto fields = std::tuple{
        json::required("file", &StoreEntry::file),
        json::required("key", &StoreEntry::key),
        json::defaulted("value", &StoreEntry::value),
    };
};

json::Value load(Operations& operations, const Call& call) {
    const auto [file, auto_save] = arguments_of<StoreFile>(call);
    // Comes before the insertion below, so a name that is refused with an exception isn't
    // remembered.
    operations.shell.settings().file(file);
    // Names are only added: loading the file again without "autoSave" doesn't turn automatic
    // saving off. The set has no lock, so keep its use within operations of `answered_in_order`,
    // which all run on the calls' own thread.
    if (auto_save) operations.saved_at_once.insert(file);
    return {};
}

json::Value get(Operations& operations, const Call& call) {
    const auto entry = arguments_of<StoreEntry>(call);
    return operations.shell.settings().file(entry.file).get(entry.key);
}

json::Value set(Operations& operations, const Call& call) {
    const auto entry = arguments_of<StoreEntry>(call);
    auto& file = operations.shell.settings().file(entry.file);
    file.set(entry.key, entry.value);
    // For other files, the change isn't written here; a page asks for that with "store|save".
    if (operations.saved_at_once.contains(entry.file)) file.save();
    return {};
}

json::Value erase(Operations& operations, const Call& call) {
    const auto entry = arguments_of<StoreEntry>(call);
    auto& file = operations.shell.settings().file(entry.file);
    const auto existed = file.erase(entry.key);
    // If the key didn't exist, nothing has changed and the file needn't be written. The page
    // learns from the answer whether the key was there.
    if (existed && operations.saved_at_once.contains(entry.file)) file.save();
    return existed;
}

json::Value save(Operations& operations, const Call& call) {
    operations.shell.settings().file(arguments_of<StoreFile>(call).file).save();
    return {};
}

// ---- Other programs

struct Address {
    std::string url;
    std::optional<std::string> with;  // The name of an application.
    static constexpr auto fields = std::tuple{
        json::required("url", &Address::url),
        json::optional("with", &Address::with),
    };
};

struct File {
    std::string path;
    static constexpr auto fields = std::tuple{json::required("path", &File::path)};
};

json::Value open_url(Operations&, const Call& call) {
    const auto [url, with] = arguments_of<Address>(call);
    // A call that names an application is refused even if the address alone would be allowed, so a
    // page can't choose which program gets started.
    if (with || !may_open(url)) throw Failure(fmt::format("Not allowed to open {}", url));
    open_address(url);
    return {};
}

void reveal(Operations& operations, const Call& call) {
    const auto path = operations.shell.settings().path_of(arguments_of<File>(call).path);
    // The call is copied into the callback, because the file manager may reply after this function
    // has returned. Errors before this point, such as a missing path, are thrown and rejected in
    // `Operations::run`.
    reveal_file(path, [call, path](bool shown) {
        if (shown) return call.resolve("null");
        call.reject(fmt::format("无法打开文件所在的文件夹：{}", path.native()));
    });
}

// ---- Dialogs

struct Filter {
    std::string name;
    std::vector<std::string> extensions;
    static constexpr auto fields = std::tuple{
        json::required("name", &Filter::name),
        json::required("extensions", &Filter::extensions),
    };
};

struct PathDialog {
    bool directory = false;
    std::optional<std::string> title, default_path;
    std::vector<Filter> filters;
    static constexpr auto fields = std::tuple{
        json::defaulted("directory", &PathDialog::directory),
        json::optional("title", &PathDialog::title),
        json::optional("defaultPath", &PathDialog::default_path),
        json::defaulted("filters", &PathDialog::filters),
    };
};

// Asks for a file, a new file or a folder. "directory" wins over `kind`, so even "dialog|save"
// asks for a folder if it is set.
void ask_for_path(Operations& operations, const Call& call, PathQuestion::Kind kind) {
    const auto dialog = arguments_of<PathDialog>(call);
    PathQuestion question = {
        .kind = dialog.directory ? PathQuestion::Kind::folder : kind,
        .title = dialog.title.value_or(""),
        .default_path = dialog.default_path.value_or(""),
    };
    for (const auto& [name, extensions] : dialog.filters) {
        question.filters.push_back({name, extensions});
    }
    // `resolve` takes JSON text, so the path has to be quoted and escaped. A cancelled dialog
    // gives null, which is an answer and not a rejection.
    operations.shell.ask_for_path(std::move(question), [call](std::optional<std::string> path) {
        call.resolve(path ? json::quoted(*path) : "null");
    });
}

// ---- Notifications

// Answers `yes` if notifications can be shown. On Linux they need no permission, only a program
// that shows them.
void ask_for_notifications(const Call& call, std::string_view yes, std::string_view no) {
    // `yes` and `no` are JSON texts, which is why the table passes "granted" with its quotation
    // marks. The callback copies only the views, so they must point to text that outlives this
    // call, as the literals in the table do.
    find_session_service("org.freedesktop.Notifications",
                         [=](bool running) { call.resolve(std::string(running ? yes : no)); });
}

// ---- The program

struct Status {
    std::int32_t code = 0;
    static constexpr auto fields = std::tuple{json::defaulted("code", &Status::code)};
};

json::Value exit(Operations& operations, const Call& call) {
    operations.shell.exit(arguments_of<Status>(call).code);
    return {};
}

json::Value restart(Operations& operations, const Call&) {
    operations.shell.restart();
    return {};
}

json::Value enable_launch_at_login(Operations& operations, const Call&) {
    launch_at_login::enable(operations.application);
    return {};
}

json::Value disable_launch_at_login(Operations& operations, const Call&) {
    launch_at_login::disable(operations.application);
    return {};
}

// ---- All operations by their names

using Operation = json::Value (*)(Operations&, const Call&);
// The keys of the three tables are call names without `operation_start`. These operations run on
// the window's thread and hold it up, so only quick ones belong here.
const std::map<std::string_view, Operation> answered_at_once = {
    {"app|name", [](auto& on, auto&) -> json::Value { return on.application.name; }},
    {"app|identifier", [](auto& on, auto&) -> json::Value { return on.application.identifier; }},
    {"app|version", [](auto& on, auto&) -> json::Value { return on.application.version; }},
    {"event|emit", emit},
    {"window|title",
     [](auto& on, auto& call) -> json::Value { return window_of(on, call).title(); }},
    {"window|is_visible",
     [](auto& on, auto& call) -> json::Value { return window_of(on, call).visible(); }},
    {"window|is_focused",
     [](auto& on, auto& call) -> json::Value { return window_of(on, call).focused(); }},
    {"window|outer_position",
     [](auto& on, auto& call) { return to_json(window_of(on, call).position()); }},
    {"window|outer_size", [](auto& on, auto& call) { return to_json(window_of(on, call).size()); }},
    {"window|scale_factor",
     [](auto& on, auto& call) -> json::Value { return window_of(on, call).scale_factor(); }},
    {"window|cursor_position", [](auto& on, auto&) { return to_json(on.shell.cursor()); }},
    {"window|set_size", set_size},
    {"window|set_title", set_title},
    {"window|center", center},
    {"window|start_dragging", start_dragging},
    {"opener|open_url", open_url},
    {"process|exit", exit},
    {"process|restart", restart},
};

// These operations use files, so they run on a separate thread instead of the window's
// (call_order.h).
const std::map<std::string_view, Operation> answered_in_order = {
    {"store|load", load},
    {"store|get", get},
    {"store|set", set},
    {"store|delete", erase},
    {"store|save", save},
    {"autostart|is_enabled",
     [](auto& on, auto&) -> json::Value { return launch_at_login::is_enabled(on.application); }},
    {"autostart|enable", enable_launch_at_login},
    {"autostart|disable", disable_launch_at_login},
};

using SlowOperation = void (*)(Operations&, const Call&);
// These start on the window's thread and return before the answer may be known. Each must resolve
// or reject the call itself, because no one does it after a normal return.
const std::map<std::string_view, SlowOperation> answered_later = {
    {"opener|reveal_item_in_dir", reveal},
    {"dialog|open", [](auto& on, auto& call) { ask_for_path(on, call, PathQuestion::Kind::file); }},
    {"dialog|save",
     [](auto& on, auto& call) { ask_for_path(on, call, PathQuestion::Kind::new_file); }},
    {"notification|is_permission_granted",
     [](auto&, auto& call) { ask_for_notifications(call, "true", "false"); }},
    {"notification|request_permission",
     [](auto&, auto& call) { ask_for_notifications(call, R"("granted")", R"("denied")"); }},
};

// Catches exceptions here, because on the calls' own thread the handler in `Operations::run` is no
// longer on the stack.
void answer(Operation operation, Operations& operations, const Call& call) {
    try {
        call.resolve(json::write(operation(operations, call)));
    } catch (const std::exception& error) {
        call.reject(error.what());
    }
}

// The name must begin with `operation_start`: "plugin:store|get" becomes "store|get", which is
// then found in `answered_in_order`.
void run_granted(Operations& operations, const Call& call) {
    const auto name = std::string_view(call.name).substr(operation_start.size());
    if (const auto found = answered_at_once.find(name); found != answered_at_once.end()) {
        return answer(found->second, operations, call);
    }
    if (const auto found = answered_in_order.find(name); found != answered_in_order.end()) {
        // The job gets its own copy of the call, since the caller's may be gone when it runs.
        // `operations` is held by reference and must outlive all such jobs.
        return operations.shell.calls().on_own_thread(
            [&operations, call, run = found->second] { answer(run, operations, call); });
    }
    if (const auto found = answered_later.find(name); found != answered_later.end()) {
        return found->second(operations, call);
    }
    // Reached if the grants allow an operation that none of the tables has, as with
    // "updater|check".
    throw Failure(fmt::format("Korvel's window can't do {}", name));
}

}  // namespace

void Operations::run(const Call& call) {
    // Comes before any lookup, so a page without the right gets the same message whether or not
    // the operation exists.
    if (!may_call(call.window, call.name)) {
        return call.reject(fmt::format("Command {} not allowed by ACL", call.name));
    }
    try {
        // What can still throw here is the start of a slow operation or an unknown name.
        // Operations of the other two tables have their exceptions turned into rejections by
        // `answer`.
        run_granted(*this, call);
    } catch (const std::exception& error) {
        call.reject(error.what());
    }
}

}  // namespace korvel::shell
