#include "shell/gtk/page_window.h"

#include <gdk/gdkx.h>

#include "base/log.h"
#include "shell/grants.h"
#include "shell/gtk/monitors.h"
#include "shell/opener.h"

namespace korvel::shell {

namespace {

// Keeps WebKit from slowing down the timers of hidden pages. Even while the main window is closed,
// its page has to start the tasks that phones send.
void keep_hidden_pages_awake(WebKitSettings* settings) {
    const Reference<WebKitFeatureList, webkit_feature_list_unref> features(
        webkit_settings_get_all_features());
    for (gsize i = 0; i < webkit_feature_list_get_length(features.get()); ++i) {
        auto* feature = webkit_feature_list_get(features.get(), i);
        if (std::string_view(webkit_feature_get_identifier(feature)) ==
            "HiddenPageDOMTimerThrottling") {
            webkit_settings_set_feature_enabled(settings, feature, false);
        }
    }
}

// Returns whether text is entered through X's own input method. With it, a page that is drawn
// without the graphics driver freezes as soon as the user types.
bool types_through_x() {
    const Reference<GtkIMContext> context(gtk_im_multicontext_new());
    // Use the input method once, because GTK chooses it only then.
    char* text = nullptr;
    gtk_im_context_get_preedit_string(context.get(), &text, nullptr, nullptr);
    const GText unused(text);
    const auto* chosen = gtk_im_multicontext_get_context_id(GTK_IM_MULTICONTEXT(context.get()));
    return chosen && std::string_view(chosen) == "xim";
}

Reference<WebKitSettings> make_settings(const WindowOptions& options) {
    Reference<WebKitSettings> settings(webkit_settings_new());
    keep_hidden_pages_awake(settings.get());
    // Draw ordinary pages without the graphics driver, because loading the driver would take a
    // fifth of the program's start time. Transparent windows need the driver. Without it, they
    // would get a background, and moving pictures would leave traces.
    if (!options.transparent && !types_through_x()) {
        webkit_settings_set_hardware_acceleration_policy(settings.get(),
                                                         WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    }
    return settings;
}

// Keeps the window on the program's own pages. Links to other addresses open in another program.
gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                gpointer) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;

    auto* action = webkit_navigation_policy_decision_get_navigation_action(
        WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const std::string address =
        webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && address.starts_with(own_origin)) {
        webkit_policy_decision_use(decision);
        return true;
    }

    webkit_policy_decision_ignore(decision);
    const auto clicked =
        webkit_navigation_action_get_navigation_type(action) == WEBKIT_NAVIGATION_TYPE_LINK_CLICKED;
    if (clicked && may_open(address)) {
        try {
            open_address(address);
        } catch (const Failure&) {
            // `open_address` has already logged the reason.
        }
    }
    return true;
}

std::string_view window_manager() {
    auto* screen = gdk_screen_get_default();
    return GDK_IS_X11_SCREEN(screen) ? gdk_x11_screen_get_window_manager_name(screen) : "";
}

// Returns whether a window manager is running. Without one, windows can't be minimised.
bool has_window_manager() {
    return window_manager() != "unknown";
}

// Removes all but the text functions from the context menu. Going back or reloading would restart
// the page's work.
gboolean trim_menu(WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult*,
                   gpointer) {
    constexpr std::array offered = {
        WEBKIT_CONTEXT_MENU_ACTION_CUT,        WEBKIT_CONTEXT_MENU_ACTION_COPY,
        WEBKIT_CONTEXT_MENU_ACTION_PASTE,      WEBKIT_CONTEXT_MENU_ACTION_DELETE,
        WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL, WEBKIT_CONTEXT_MENU_ACTION_INPUT_METHODS,
    };
    for (auto position = webkit_context_menu_get_n_items(menu); position-- > 0;) {
        auto* item = webkit_context_menu_get_item_at_position(menu, position);
        const auto action = webkit_context_menu_item_get_stock_action(item);
        if (std::ranges::find(offered, action) == offered.end()) {
            webkit_context_menu_remove(menu, item);
        }
    }
    return webkit_context_menu_get_n_items(menu) == 0;  // An empty menu does not open.
}

void reload_later(WebKitWebView* view, WebKitWebProcessTerminationReason reason, gpointer) {
    log_line("[shell] a page's process ended ({}), the page is loaded again",
             static_cast<int>(reason));
    // Wait before loading the page again, because whatever has ended the page's process may still
    // be going on.
    g_timeout_add(
        500,
        [](gpointer view) -> gboolean {
            webkit_web_view_reload(WEBKIT_WEB_VIEW(view));
            return G_SOURCE_REMOVE;
        },
        view);
}

}  // namespace

PageWindow::PageWindow(const WindowOptions& options, WebKitWebContext* context,
                       Automation automation, PageBridge::Poster post, Events events)
    : bridge_(options.label, std::move(post), events.call),
      events_(std::move(events)),
      window_(GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL))),
      view_(WEBKIT_WEB_VIEW(
          g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager",
                       bridge_.content_manager(), "settings", make_settings(options).get(),
                       "is-controlled-by-automation", automation == Automation::on, nullptr))) {
    gtk_window_set_title(window_, options.title.c_str());
    gtk_window_set_default_size(window_, options.size.width, options.size.height);
    gtk_window_set_decorated(window_, options.decorated);
    // Give the window the type "dock", because docks stay above all other windows, on every
    // workspace. If a normal window were kept above the others, GNOME would open new windows behind
    // the existing ones.
    if (options.always_on_top) gtk_window_set_type_hint(window_, GDK_WINDOW_TYPE_HINT_DOCK);
    gtk_window_set_skip_taskbar_hint(window_, !options.in_taskbar);
    gtk_window_set_accept_focus(window_, options.focusable);
    // In a transparent window, X's own input method would leave visible traces. So turn it off if
    // the window can't get the focus: nobody types there anyway.
    if (!options.focusable) webkit_web_view_set_input_method_context(view_, nullptr);
    gtk_widget_set_size_request(GTK_WIDGET(view_), -1, options.minimum_height.value_or(-1));
    if (!options.resizable) {
        fixed_size_ = options.size;
        set_size(options.size);
    }
    if (options.transparent) make_transparent();
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window_)),
                                   GTK_STYLE_PROVIDER(background_.get()),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
    gtk_widget_show(GTK_WIDGET(view_));
    connect_signals();

    if (options.position) {
        set_position(*options.position);
    } else {
        gtk_window_set_position(window_, GTK_WIN_POS_CENTER);
    }
    webkit_web_view_load_uri(view_, (own_origin + options.page).c_str());
    if (options.visible) {
        if (options.position) {
            show();
        } else {
            show_once_placed();
        }
    }
}

PageWindow::~PageWindow() {
    if (show_timer_) g_source_remove(show_timer_);
    if (resize_timer_) g_source_remove(resize_timer_);
    gtk_widget_destroy(GTK_WIDGET(window_));
}

void PageWindow::make_transparent() {
    auto* widget = GTK_WIDGET(window_);
    if (auto* visual = gdk_screen_get_rgba_visual(gtk_widget_get_screen(widget))) {
        gtk_widget_set_visual(widget, visual);
    }
    gtk_widget_set_app_paintable(widget, true);
    // Cut one pixel out of a corner, because Xfce draws a shadow around windows that fill their
    // whole rectangle.
    const cairo_rectangle_int_t all = {0, 0, G_MAXINT16, G_MAXINT16}, corner = {0, 0, 1, 1};
    auto* shape = cairo_region_create_rectangle(&all);
    cairo_region_subtract_rectangle(shape, &corner);
    gtk_widget_shape_combine_region(widget, shape);
    cairo_region_destroy(shape);
    const GdkRGBA nothing = {0, 0, 0, 0};
    webkit_web_view_set_background_color(view_, &nothing);
}

// Gives the window the background colour of its page. The user sees it until the page is drawn, and
// at the window's edges while the window grows. WebKit sets that colour itself only if it draws
// with the graphics driver.
void PageWindow::take_page_colour() {
    const auto on_answer = +[](GObject* view, GAsyncResult* answer, gpointer self) {
        auto& window = *static_cast<PageWindow*>(self);
        const Reference<JSCValue> value(
            webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(view), answer, nullptr));
        const GText colour(value ? jsc_value_to_string(value.get()) : nullptr);
        GdkRGBA parsed;
        if (colour && gdk_rgba_parse(&parsed, colour.get())) {
            webkit_web_view_set_background_color(window.view_, &parsed);
            const auto style = fmt::format("window {{ background: {}; }}", colour.get());
            gtk_css_provider_load_from_data(window.background_.get(), style.c_str(), -1, nullptr);
        }
        if (window.show_timer_) window.show();
    };
    webkit_web_view_evaluate_javascript(view_,
                                        "document.querySelector('meta[name=theme-color]')?.content",
                                        -1, nullptr, nullptr, nullptr, on_answer, this);
}

// Shows the window only when its page has set the size and position, so that the user doesn't see
// the window grow and move. After eight seconds, shows it in any case.
void PageWindow::show_once_placed() {
    constexpr guint longest_ms = 8000;
    show_timer_ = g_timeout_add(
        longest_ms,
        [](gpointer self) -> gboolean {
            auto& window = *static_cast<PageWindow*>(self);
            window.show_timer_ = 0;
            window.show();
            return G_SOURCE_REMOVE;
        },
        this);
}

void PageWindow::connect_signals() {
    g_signal_connect(view_, "decide-policy", G_CALLBACK(decide), nullptr);
    g_signal_connect(view_, "context-menu", G_CALLBACK(trim_menu), nullptr);
    g_signal_connect(view_, "web-process-terminated", G_CALLBACK(reload_later), nullptr);

    const auto on_delete = +[](GtkWidget*, GdkEvent*, gpointer self) -> gboolean {
        static_cast<PageWindow*>(self)->events_.close_requested();
        return true;  // Keep the window: the application decides whether to hide it.
    };
    g_signal_connect(window_, "delete-event", G_CALLBACK(on_delete), this);

    const auto on_configure = +[](GtkWidget*, GdkEvent*, gpointer self) -> gboolean {
        auto& window = *static_cast<PageWindow*>(self);
        window.note_position();
        window.note_unmaximised_frame();
        return false;
    };
    g_signal_connect(window_, "configure-event", G_CALLBACK(on_configure), this);

    const auto on_active = +[](GObject*, GParamSpec*, gpointer self) {
        auto& window = *static_cast<PageWindow*>(self);
        window.events_.focus_changed(window.focused());
        // The page may have changed its colour in the meantime, so read it again. Transparent
        // windows have none.
        if (!gtk_widget_get_app_paintable(GTK_WIDGET(window.window_))) window.take_page_colour();
    };
    g_signal_connect(window_, "notify::is-active", G_CALLBACK(on_active), this);

    const auto on_scale = +[](GObject*, GParamSpec*, gpointer self) {
        auto& window = *static_cast<PageWindow*>(self);
        if (window.fixed_size_) window.set_size(*window.fixed_size_);
    };
    g_signal_connect(window_, "notify::scale-factor", G_CALLBACK(on_scale), this);
    g_signal_connect(gtk_settings_get_default(), "notify::gtk-xft-dpi", G_CALLBACK(on_scale), this);
}

void PageWindow::note_position() {
    if (!visible()) return;
    GdkPoint place;
    gtk_window_get_position(window_, &place.x, &place.y);
    if (place_ && place_->x == place.x && place_->y == place.y) return;
    place_ = place;
    events_.moved(position());
}

void PageWindow::note_unmaximised_frame() {
    constexpr guint change_ms = 300;
    if (fixed_size_) return;
    if (resize_timer_) g_source_remove(resize_timer_);
    const auto on_changed = [](gpointer self) -> gboolean {
        auto& window = *static_cast<PageWindow*>(self);
        window.resize_timer_ = 0;
        if (!window.in_sight() || gtk_window_is_maximized(window.window_)) return G_SOURCE_REMOVE;
        auto& frame = window.unmaximised_frame_.emplace();
        gtk_window_get_position(window.window_, &frame.x, &frame.y);
        gtk_window_get_size(window.window_, &frame.width, &frame.height);
        return G_SOURCE_REMOVE;
    };
    resize_timer_ = g_timeout_add(change_ms, on_changed, this);
}

void PageWindow::name_actions(const char* bus_name, const char* path) {
    gtk_widget_realize(GTK_WIDGET(window_));
    auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
    if (!GDK_IS_X11_WINDOW(surface)) return;
    gdk_x11_window_set_utf8_property(surface, "_GTK_UNIQUE_BUS_NAME", bus_name);
    gdk_x11_window_set_utf8_property(surface, "_GTK_APPLICATION_OBJECT_PATH", path);
}

void PageWindow::show() {
    put_away_ = false;
    if (show_timer_) g_source_remove(std::exchange(show_timer_, 0));
    if (!visible() && unmaximised_frame_) {
        place_ = GdkPoint{unmaximised_frame_->x, unmaximised_frame_->y};
        gtk_window_resize(window_, unmaximised_frame_->width, unmaximised_frame_->height);
        // Move the window with GDK. GTK would ignore a position that the program has already asked
        // for, even if the window has been somewhere else since.
        gdk_window_move(gtk_widget_get_window(GTK_WIDGET(window_)), unmaximised_frame_->x,
                        unmaximised_frame_->y);
    }
    if (!visible() && place_) {
        gtk_window_set_position(window_, GTK_WIN_POS_NONE);
        gtk_window_move(window_, place_->x, place_->y);
    }
    gtk_widget_show(GTK_WIDGET(window_));
}

void PageWindow::hide() {
    put_away_ = true;
    if (show_timer_) g_source_remove(std::exchange(show_timer_, 0));
    if (has_tray_ || gtk_window_get_skip_taskbar_hint(window_) || !has_window_manager()) {
        return hide_completely();
    }
    gtk_window_iconify(window_);
    gtk_widget_show(GTK_WIDGET(window_));
}

void PageWindow::hide_completely() {
    gtk_widget_hide(GTK_WIDGET(window_));
}

void PageWindow::set_has_tray(bool has_tray) {
    has_tray_ = has_tray;
    if (put_away_ && !in_sight()) hide();
}

void PageWindow::unminimise() {
    gtk_window_deiconify(window_);
}

void PageWindow::focus() {
    // Xfce leaves a window outside of the screen when its monitor has been removed.
    if (!centre_is_on_monitor()) center();
    auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
    if (surface && GDK_IS_X11_WINDOW(surface)) {
        // If the window is on another workspace, MATE's window manager wouldn't show it, but only
        // let the task bar blink. So bring the window to the current workspace.
        if (window_manager().starts_with("Metacity")) {
            gdk_x11_window_move_to_current_desktop(surface);
        }
        // Window managers ignore a request for the focus that is older than the user's last action.
        // So give the request the current time.
        gdk_x11_window_set_user_time(surface, gdk_x11_get_server_time(surface));
    }
    gtk_window_present(window_);
    // While GNOME's list of notifications is open, GNOME gives the focus only to programs that have
    // just started. So pass a startup id, as such a program would.
    gtk_window_set_startup_id(window_, startup_id().c_str());
}

void PageWindow::center() {
    // While `show_timer_` runs, the new window is still hidden, and GTK will centre it on the
    // monitor that the user is working on. So only call `take_page_colour`, which also shows the
    // window.
    if (show_timer_) return take_page_colour();
    const auto screen = monitor();
    if (!screen) return;
    const auto& area = screen->work_area;
    const auto now = size();
    const auto frame = now == resizing_.from ? resizing_.to : now;
    set_position({area.x + static_cast<std::int32_t>((area.width - frame.width) / 2),
                  area.y + static_cast<std::int32_t>((area.height - frame.height) / 2)});
}

void PageWindow::set_size(Size size) {
    const auto zoom = page_zoom();
    auto width = static_cast<int>(std::ceil(size.width * zoom)),
         height = static_cast<int>(std::ceil(size.height * zoom));
    if (const auto screen = monitor(); screen && !fixed_size_) {
        constexpr int margin = 32;  // Also leaves room for the window's frame.
        const auto& area = screen->work_area;
        width = std::min(width, static_cast<int>(area.width / screen->scale_factor) - margin);
        const auto highest = static_cast<int>(area.height / screen->scale_factor) - margin;
        height = std::min(height, highest);
        // Reduce the minimum height too: if the window were higher than the screen, the page's
        // lower end would be hidden.
        int least;
        gtk_widget_get_size_request(GTK_WIDGET(view_), nullptr, &least);
        gtk_widget_set_size_request(GTK_WIDGET(view_), -1, std::min(least, highest));
    }
    int width_now, height_now;
    gtk_window_get_size(window_, &width_now, &height_now);
    const auto frame = this->size();
    const double scale = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    resizing_ = {
        frame,
        {frame.width + (width - width_now) * scale, frame.height + (height - height_now) * scale}};

    unmaximised_frame_.reset();
    if (fixed_size_) {
        fixed_size_ = size;
        // Set limits, because a window that GTK calls "not resizable" grows with its page and never
        // shrinks.
        GdkGeometry only{};
        only.min_width = only.max_width = width;
        only.min_height = only.max_height = height;
        gtk_window_set_geometry_hints(window_, nullptr, &only,
                                      GdkWindowHints(GDK_HINT_MIN_SIZE | GDK_HINT_MAX_SIZE));
    }
    gtk_window_resize(window_, width, height);
}

void PageWindow::set_position(Position position) {
    unmaximised_frame_.reset();
    const auto scale = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    place_ = GdkPoint{position.x / scale, position.y / scale};
    gtk_window_move(window_, place_->x, place_->y);
}

void PageWindow::set_title(const std::string& title) {
    gtk_window_set_title(window_, title.c_str());
}

void PageWindow::start_dragging() {
    const auto [start, pressed] = pointer();
    if (!pressed) return;
    const auto place = position();
    grip_ = {start.x - place.x, start.y - place.y};
    // Move the window with the mouse ourselves, because window managers don't move windows of the
    // type "dock", such as this one.
    const auto follow = [](GtkWidget*, GdkFrameClock*, gpointer self) -> gboolean {
        auto& window = *static_cast<PageWindow*>(self);
        const auto [now, pressed] = pointer();
        window.move({now.x - window.grip_.x, now.y - window.grip_.y});
        return pressed ? G_SOURCE_CONTINUE : G_SOURCE_REMOVE;
    };
    gtk_widget_add_tick_callback(GTK_WIDGET(window_), follow, this, nullptr);
}

void PageWindow::move(Position place) {
    if (place == position()) return;
    set_position(place);
    events_.moved(place);
}

bool PageWindow::visible() const {
    return gtk_widget_get_visible(GTK_WIDGET(window_));
}

bool PageWindow::in_sight() const {
    auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
    return visible() && surface && !(gdk_window_get_state(surface) & GDK_WINDOW_STATE_ICONIFIED);
}

bool PageWindow::focused() const {
    return visible() && gtk_window_is_active(window_);
}

std::string PageWindow::title() const {
    return gtk_window_get_title(window_);
}

Position PageWindow::position() const {
    const auto scale = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    const auto place = place_.value_or(GdkPoint{});
    return {place.x * scale, place.y * scale};
}

Size PageWindow::size() const {
    const double scale = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
    if (surface && visible()) {
        GdkRectangle frame;
        gdk_window_get_frame_extents(surface, &frame);
        return {frame.width * scale, frame.height * scale};
    }
    int width, height;
    gtk_window_get_size(window_, &width, &height);
    return {width * scale, height * scale};
}

double PageWindow::scale_factor() const {
    return gtk_widget_get_scale_factor(GTK_WIDGET(window_)) * page_zoom();
}

double PageWindow::page_zoom() const {
    int resolution = 0;
    g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &resolution, nullptr);
    return resolution > 0 ? resolution / 1024.0 / 96 : 1;
}

bool PageWindow::centre_is_on_monitor() const {
    const auto [x, y] = position();
    const auto [width, height] = size();
    const auto nearest = monitor();
    return !nearest || nearest->bounds.contains(x + width / 2, y + height / 2);
}

std::optional<Monitor> PageWindow::monitor() const {
    const auto [x, y] = place_.value_or(GdkPoint{});
    int width, height;
    gtk_window_get_size(window_, &width, &height);
    auto* monitor =
        gdk_display_get_monitor_at_point(gdk_display_get_default(), x + width / 2, y + height / 2);
    if (!monitor) return std::nullopt;
    return describe(monitor);
}

}  // namespace korvel::shell
