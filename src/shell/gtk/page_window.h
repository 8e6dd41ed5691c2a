#pragma once

#include "shell/gtk/page_bridge.h"
#include "shell/gtk/web_context.h"

namespace korvel::shell {

// A GTK window that shows one page. When the user closes the window, it is only hidden, so that its
// page goes on working.
class PageWindow final : public Window {
 public:
    struct Events {
        std::function<void(Call)> call;
        std::function<void()> close_requested;
        std::function<void(Position)> moved;
        std::function<void(bool)> focus_changed;
    };

    PageWindow(const WindowOptions& options, WebKitWebContext* context, Automation automation,
               PageBridge::Poster post, Events events);
    ~PageWindow() override;

    GtkWindow* gtk_window() const { return window_; }
    WebKitWebView* view() const { return view_; }
    WebKitUserContentManager* content_manager() { return bridge_.content_manager(); }

    // Sets whether the desktop has a tray. Without one, a hidden window stays in the task bar, so
    // that the user can open it again.
    void set_has_tray(bool has_tray);
    // Tells the desktop where on D-Bus it finds the program's actions, such as "quit".
    void name_actions(const char* bus_name, const char* path);
    // Returns whether the window is neither hidden nor minimised.
    bool in_sight() const;
    // Hides the window, even if the desktop has no tray.
    void hide_completely();

    void send_event(std::string_view event, std::string_view json_payload) const {
        bridge_.send_event(view_, event, json_payload);
    }

    void show() override;
    // Only minimises the window if there is no tray from which the user could open it again.
    void hide() override;
    void unminimise() override;
    void focus() override;
    void center() override;
    void set_size(Size size) override;
    void set_position(Position position) override;
    void set_title(const std::string& title) override;
    void start_dragging() override;

    bool visible() const override;
    bool focused() const override;
    std::string title() const override;
    Position position() const override;
    Size size() const override;
    double scale_factor() const override;
    std::optional<Monitor> monitor() const override;

 private:
    void make_transparent();
    void take_page_colour();
    void connect_signals();
    void note_position();
    void note_unmaximised_frame();
    void move(Position place);
    bool centre_is_on_monitor() const;
    // Returns the factor by which WebKit enlarges pages for users who want large text. Windows grow
    // by the same factor.
    double page_zoom() const;
    void show_once_placed();

    PageBridge bridge_;
    const Events events_;
    GtkWindow* window_;
    WebKitWebView* view_;
    const Reference<GtkCssProvider> background_{gtk_css_provider_new()};
    // The window's position in GTK's pixels. Kept here because window managers forget where a
    // hidden window was.
    std::optional<GdkPoint> place_;
    // The position and size to which a maximised window returns. Kept here because window managers
    // forget them when a window is hidden. `resize_timer_` saves them as soon as the user has
    // finished moving or resizing the window.
    std::optional<GdkRectangle> unmaximised_frame_;
    guint resize_timer_ = 0;
    Position grip_;  // Where in the window the user has grabbed it.
    bool has_tray_ = true;
    bool put_away_ = false;
    // The timer that shows a new window if its page hasn't set the window's position within some
    // seconds.
    guint show_timer_ = 0;
    std::optional<Size> fixed_size_;  // Set only if the user can't resize the window.
    // The window's size before and after the last request to change it. The window takes the new
    // size only a moment later.
    struct {
        Size from, to;
    } resizing_;
};

}  // namespace korvel::shell
