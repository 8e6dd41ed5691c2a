#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "shell/call_order.h"
#include "shell/settings_store.h"

// The window shell: everything that the application sees of the desktop it runs on. `gtk/` shows
// real windows, `headless/` has the same windows in memory only.
namespace korvel::shell {

struct Size {
    double width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Position {
    std::int32_t x = 0, y = 0;
    bool operator==(const Position&) const = default;
};

struct WindowOptions {
    std::string label;  // "main"
    std::string title;
    std::string page = "index.html";  // May have a query: "index.html?window=pet".
    Size size;                        // Logical pixels, like all sizes here.
    std::optional<double> minimum_height;
    bool visible = true;
    bool focusable = true;
    bool decorated = true;
    bool resizable = true;
    bool transparent = false;
    bool always_on_top = false;
    bool in_taskbar = true;
    std::optional<Position> position;  // Centred if empty.
};

// An area in physical pixels of the screen that all monitors form together; y grows downwards.
struct Rectangle {
    std::int32_t x = 0, y = 0;
    std::uint32_t width = 0, height = 0;
    bool operator==(const Rectangle&) const = default;

    bool contains(std::int64_t at_x, std::int64_t at_y) const {
        return at_x >= x && at_x - x < width && at_y >= y && at_y - y < height;
    }
};
struct Monitor {
    Rectangle bounds;
    Rectangle work_area;  // The bounds without panels and docks.
    double scale_factor = 1;
    bool operator==(const Monitor&) const = default;
};

// Describes the program to the window shell (src/shell), which shows the program's windows.
struct Application {
    std::string name;        // "Korvel"
    std::string version;     // "0.41.50"
    std::string identifier;  // "com.brellan.desktop"
    std::filesystem::path data_folder;
    std::filesystem::path cache_folder;
    // The Content-Security-Policy of every page, without the hashes of the embedded scripts. Those
    // are added when the page is loaded.
    std::string content_policy;
    WindowOptions main_window;
};

// One window. Used on the window's thread only.
class Window {
 public:
    virtual ~Window() = default;

    virtual void show() = 0;
    virtual void hide() = 0;
    virtual void unminimise() = 0;
    virtual void focus() = 0;
    virtual void center() = 0;
    virtual void set_size(Size size) = 0;
    virtual void set_position(Position position) = 0;  // Physical pixels.
    virtual void set_title(const std::string& title) = 0;
    virtual void start_dragging() = 0;

    virtual bool visible() const = 0;
    virtual bool focused() const = 0;
    virtual std::string title() const = 0;
    virtual Position position() const = 0;  // Of the frame, physical pixels.
    virtual Size size() const = 0;          // Of the frame, physical pixels.
    virtual double scale_factor() const = 0;
    virtual std::optional<Monitor> monitor() const = 0;  // The monitor at the window's centre.
};

struct MenuItem {
    enum class Kind { action, check, submenu, separator };
    Kind kind = Kind::action;
    std::string id;
    std::string label;
    bool enabled = true;
    bool checked = false;
    std::vector<MenuItem> items;  // Set only for a submenu.
};

struct Tray {
    std::string id;
    std::filesystem::path icon;  // A PNG file.
    std::string tooltip;
    std::vector<MenuItem> menu;
};

// A command that a page calls, with the functions that answer it.
struct Call {
    std::string window;
    std::string name;
    // The arguments by name. Empty if the call carries raw bytes instead of JSON.
    std::optional<json::Value> arguments;
    // These resolve the page's call with a JSON text, or reject it with a value. Call exactly one
    // of them, once, from any thread.
    std::function<void(std::string json_text)> resolve;
    std::function<void(const json::Value& reason)> reject;
};

// The functions with which the program reacts to its windows and the user, for example when a page
// makes a call or the user closes a window. All of them are called on the window's thread.
struct Handlers {
    // Called when the event loop runs and the main window exists, before any call of a page is
    // served. If it throws a Failure, the program ends.
    std::function<void()> set_up;
    // Runs one of the application's commands. Returns false if no command has that name.
    std::function<bool(Call)> command;
    // Called when a page emits an event. The event also goes to all pages.
    std::function<void(const std::string& event, const json::Value& payload)> page_event;
    std::function<void(const std::string& window)> close_requested;
    std::function<void(const std::string& window, Position)> moved;
    // Called when monitors or panels have been added or removed, or when the user has changed the
    // size of text on the desktop, which also changes the size of the windows.
    std::function<void()> screen_changed;
    std::function<void(const std::string& item)> tray_item_chosen;
    // Called when the user starts the program while it is already running.
    std::function<void()> started_again;
    // Called when the program is about to end or to restart, usually after the event loop has
    // ended.
    std::function<void()> exiting;
};

struct Question {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;  // The first one confirms.
};

struct PathQuestion {
    enum class Kind { file, folder, new_file };
    struct Filter {
        std::string name;
        std::vector<std::string> extensions;  // "png"
    };
    Kind kind = Kind::file;
    std::string title;
    std::string default_path;
    std::vector<Filter> filters;
};

// The interface of GtkShell, which shows real windows, and of HeadlessShell, which has them in
// memory only. Callable from any thread unless a comment says otherwise.
class Shell {
 public:
    virtual ~Shell() = default;

    // Creates the main window and runs the event loop on the calling thread, which becomes the
    // window's thread. Returns the status that was given to `exit`. Throws what `set_up` throws.
    virtual int run(Handlers handlers) = 0;
    virtual void exit(int status) = 0;
    // Ends the program like `exit(0)` and starts it again.
    virtual void restart() = 0;

    // Runs the job later on the window's thread.
    virtual void post(std::move_only_function<void()> job) = 0;

    // The order in which the pages' calls are answered. Use it on the window's thread.
    virtual CallOrder& calls() = 0;

    // Sends an event to the page of one window, or to all pages. Never waits.
    virtual void emit(std::string_view event, std::string json_payload,
                      std::optional<std::string> window = std::nullopt) = 0;

    // Returns the window with this label, or null. Call this and `create_window` on the window's
    // thread.
    virtual Window* window(std::string_view label) = 0;
    virtual Window& create_window(const WindowOptions& options) = 0;

    // Call these three on the window's thread. The primary monitor comes first.
    virtual std::vector<Monitor> monitors() const = 0;
    virtual Position cursor() const = 0;
    virtual bool mouse_button_pressed() const = 0;  // The left button.

    // Shows an icon in the tray, or changes the one with the same id. Call it on the window's
    // thread.
    virtual void set_tray(const Tray& tray) = 0;

    // Asks the user a question. `answer` is called on the window's thread with the index of the
    // chosen button, or with nothing if the user closes the question.
    virtual void ask(Question question, std::function<void(std::optional<std::size_t>)> answer) = 0;
    // Lets the user choose a path. `answer` is called on the window's thread with the path, or with
    // nothing if the user cancels.
    virtual void ask_for_path(PathQuestion question,
                              std::function<void(std::optional<std::string>)> answer) = 0;

    // The settings that native code and pages share.
    virtual SettingsStore& settings() = 0;
};

// Creates the shell with real windows, which show the page that is built into the program. Returns
// null if the program is already running; its window then comes to the front.
std::unique_ptr<Shell> make_gtk_shell(const Application& application);

}  // namespace korvel::shell
