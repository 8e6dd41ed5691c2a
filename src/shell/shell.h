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
    std::string page = "index.html";  // With its query: "index.html?window=pet".
    Size size;                        // Logical pixels, like all sizes here.
    std::optional<double> minimum_height;
    bool visible = true;
    bool focusable = true;
    bool decorated = true;
    bool resizable = true;
    bool transparent = false;
    bool always_on_top = false;
    bool in_taskbar = true;
    std::optional<Position> position;  // Else centred.
};

// In physical pixels of the screen that all monitors form; y grows downwards.
struct Rectangle {
    std::int32_t x = 0, y = 0;
    std::uint32_t width = 0, height = 0;
    bool operator==(const Rectangle&) const = default;

    bool holds(std::int64_t at_x, std::int64_t at_y) const {
        return at_x >= x && at_x - x < width && at_y >= y && at_y - y < height;
    }
};
struct Monitor {
    Rectangle bounds;
    Rectangle work_area;  // Without panels and docks.
    double scale_factor = 1;
    bool operator==(const Monitor&) const = default;
};

// What a shell is made from.
struct Application {
    std::string name;        // "Korvel"
    std::string version;     // "0.41.50"
    std::string identifier;  // "com.brellan.desktop"
    std::filesystem::path data_folder;
    std::filesystem::path cache_folder;
    // The Content-Security-Policy of every page; the shell adds the hashes of the embedded scripts.
    std::string content_policy;
    WindowOptions main_window;
};

// One window. On the window's thread only.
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
    virtual std::optional<Monitor> monitor() const = 0;  // On which most of it lies.
};

struct MenuItem {
    enum class Kind { action, check, submenu, separator };
    Kind kind = Kind::action;
    std::string id;
    std::string label;
    bool enabled = true;
    bool checked = false;
    std::vector<MenuItem> items;  // Of a submenu.
};

struct Tray {
    std::string id;
    std::filesystem::path icon;  // A PNG file.
    std::string tooltip;
    std::vector<MenuItem> menu;
};

// A page's call of a command, and its one answer.
struct Call {
    std::string window;
    std::string name;
    // The arguments by name. Nothing when the call carried raw bytes instead of JSON.
    std::optional<json::Value> arguments;
    // Answers with a JSON text, or with the value that rejects the page's call. Exactly once, from
    // any thread.
    std::function<void(std::string json_text)> resolve;
    std::function<void(const json::Value& reason)> reject;
};

// What the application does when something happens. All are called on the window's thread.
struct Handlers {
    // The event loop runs and "main" exists; no call of a page has been served. A Failure ends the
    // program.
    std::function<void()> set_up;
    // One of the application's own commands. False when there is none of that name.
    std::function<bool(Call)> command;
    // A page emitted an event. The pages get it too.
    std::function<void(const std::string& event, const json::Value& payload)> page_event;
    std::function<void(const std::string& window)> close_requested;
    std::function<void(const std::string& window, Position)> moved;
    // Monitors or panels have come or gone, or the size of text and with it that of windows.
    std::function<void()> rearranged;
    std::function<void(const std::string& item)> tray_item_chosen;
    // The user started the program once more.
    std::function<void()> started_again;
    // The event loop has ended; the process ends when this returns.
    std::function<void()> exiting;
};

struct Question {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;  // The first is the one that does it.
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

// Callable from any thread where nothing else is said.
class Shell {
 public:
    virtual ~Shell() = default;

    // Creates the main window and runs the event loop on the calling thread, which is the
    // window's from then on. Gives the exit status that was asked for. What `set_up` throws comes
    // out here.
    virtual int run(Handlers handlers) = 0;
    virtual void exit(int status) = 0;
    // Ends as `exit(0)` does and starts the program anew.
    virtual void restart() = 0;

    // Runs the job on the window's thread, later.
    virtual void post(std::move_only_function<void()> job) = 0;

    // In which the calls of the pages are answered. On the window's thread.
    virtual CallOrder& calls() = 0;

    // Sends an event to the page of one window or of all. Never waits.
    virtual void emit(std::string_view event, std::string json_payload,
                      std::optional<std::string> window = std::nullopt) = 0;

    // On the window's thread. Null when there is no such window.
    virtual Window* window(std::string_view label) = 0;
    virtual Window& create_window(const WindowOptions& options) = 0;

    // On the window's thread. The primary monitor comes first.
    virtual std::vector<Monitor> monitors() const = 0;
    virtual Position cursor() const = 0;
    virtual bool mouse_button_pressed() const = 0;  // The left one.

    // On the window's thread. Shows the tray, or changes the one with the same id.
    virtual void set_tray(const Tray& tray) = 0;

    // Asks the user; the answer is the index of a button, nothing when the question was closed. It
    // comes on the window's thread.
    virtual void ask(Question question, std::function<void(std::optional<std::size_t>)> answer) = 0;
    // Lets the user choose a path; nothing when the user cancels. The answer comes on the
    // window's thread.
    virtual void ask_for_path(PathQuestion question,
                              std::function<void(std::optional<std::string>)> answer) = 0;

    // The settings that native code and pages share.
    virtual SettingsStore& settings() = 0;
};

// The real windows. The page comes from the files embedded into the program. Nothing when the
// program runs already: that one has been told to come forward.
std::unique_ptr<Shell> make_gtk_shell(const Application& application);

}  // namespace korvel::shell
