#pragma once

#include "shell/gtk/page_bridge.h"
#include "shell/gtk/web_context.h"

namespace korvel::shell {

// A GTK window that shows one page. It lives as long as the shell.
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

    // Without a tray, what is put away stays in the task bar.
    void set_has_tray(bool has_tray);
    // Where the desktop finds what can be done with the program.
    void name_actions(const char* bus_name, const char* path);
    // Neither hidden nor minimised.
    bool in_sight() const;
    // Hides it for good.
    void withdraw();

    void send_event(std::string_view event, std::string_view json_payload) const {
        bridge_.send_event(view_, event, json_payload);
    }

    void show() override;
    // Where the desktop has no tray to bring it back from, a window of the task bar is minimised.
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
    void note_normal_frame();
    void move(Position place);
    bool centre_is_on_monitor() const;
    // WebKit draws pages larger where the user wants large text. Windows grow with them.
    double page_zoom() const;
    void show_once_placed();

    PageBridge bridge_;
    const Events events_;
    GtkWindow* window_;
    WebKitWebView* view_;
    const Reference<GtkCssProvider> background_{gtk_css_provider_new()};
    // Window managers forget where a hidden window was. In GTK's pixels.
    std::optional<GdkPoint> place_;
    // What it goes back to from being maximised, which window managers forget as well. The timer
    // waits until a change is complete.
    std::optional<GdkRectangle> normal_;
    guint changing_ = 0;
    Position grip_;  // Where the user holds it.
    bool has_tray_ = true;
    bool put_away_ = false;
    // The timer that shows a window whose page does not place it.
    guint unplaced_ = 0;
    std::optional<Size> fixed_size_;  // Of a window that can't be resized.
    // A window takes its new size only a moment after it was asked to.
    struct {
        Size from, to;
    } resizing_;
};

}  // namespace korvel::shell
