#include <X11/Xlib.h>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gdk/gdkx.h>
#include <glib-unix.h>
#include <linux/close_range.h>
#include <unistd.h>

#include "base/log.h"
#include "base/open_files.h"
#include "base/program.h"
#include "shell/common_shell.h"
#include "shell/desktop_entry.h"
#include "shell/embedded_files.h"
#include "shell/gtk/colour_scheme.h"
#include "shell/gtk/dialogs.h"
#include "shell/gtk/monitors.h"
#include "shell/gtk/page_window.h"
#include "shell/gtk/tray_icon.h"
#include "shell/launch_at_login.h"
#include "shell/opener.h"
#include "shell/single_instance.h"

namespace korvel::shell {

namespace {

bool started_with(std::string_view argument) {
    return std::ranges::count(program_arguments(), argument) > 0;
}

Automation asked_automation() {
#ifdef KORVEL_AUTOMATION
    if (started_with("--automation")) return Automation::on;
#endif
    return Automation::off;
}

Reference<GdkPixbuf> picture_of(std::string_view png) {
    const Reference<GdkPixbufLoader> loader(gdk_pixbuf_loader_new());
    gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<const guchar*>(png.data()), png.size(),
                            nullptr);
    gdk_pixbuf_loader_close(loader.get(), nullptr);
    return Reference<GdkPixbuf>(
        GDK_PIXBUF(g_object_ref(gdk_pixbuf_loader_get_pixbuf(loader.get()))));
}

// Sets the icons for title bars and task bars, and installs the desktop entry from which docks take
// theirs.
void show_pictures(const Application& application) {
    const auto large = embedded_page().read("/icon-256.png").value();
    const auto small_picture = picture_of(embedded_page().read("/favicon-32.png").value());
    const auto large_picture = picture_of(large);
    GList second = {.data = large_picture.get()};
    GList both = {.data = small_picture.get(), .next = &second};
    gtk_window_set_default_icon_list(&both);
    try {
        desktop_entry::install(application, large);
        launch_at_login::renew(application);
    } catch (const Failure& failure) {
        log_line("[shell] no entry for the desktop: {}", failure.message());
    }
}

// Some users turn off WebKit's renderer, because their graphics driver can't share images between
// programs. But without the renderer, transparent windows would never erase what they have drawn.
// So turn the renderer on again, and make it copy the images instead of sharing them.
void keep_renderer() {
    constexpr auto off = "WEBKIT_DISABLE_DMABUF_RENDERER";
    const auto* value = std::getenv(off);
    if (!value || std::string_view(value) == "0") return;
    g_unsetenv(off);
    g_setenv("WEBKIT_DMABUF_RENDERER_FORCE_SHM", "1", true);
}

class GtkShell final : public CommonShell {
 public:
    GtkShell(const Application& application, std::unique_ptr<SingleInstance> instance)
        : CommonShell(application, EventLoop::Context::common),
          instance_(std::move(instance)),
          automation_(asked_automation()),
          context_(make_web_context(application, automation_,
                                    [this] { return windows_.at("main")->view(); })) {
        show_pictures(application);
        const auto on_quit = +[](GtkShell* self) -> gboolean {
            self->exit(0);
            return true;
        };
        gtk_accel_group_connect(keys_.get(), GDK_KEY_q, GDK_CONTROL_MASK, GtkAccelFlags(0),
                                g_cclosure_new_swap(G_CALLBACK(on_quit), this, nullptr));
        watch_screen([this] {
            if (handlers().screen_changed) handlers().screen_changed();
        });
        instance_->on_started_again = [this] {
            if (handlers().started_again) handlers().started_again();
        };
        // End the program properly on these signals, because the desktop sends them when the user
        // logs out.
        for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
            const auto on_signal = [](gpointer self) -> gboolean {
                static_cast<GtkShell*>(self)->exit(0);
                return G_SOURCE_CONTINUE;
            };
            g_unix_signal_add(signal, on_signal, this);
        }
        auto* display = gdk_display_get_default();
        if (GDK_IS_X11_DISPLAY(display)) {
            // KWin recognises the windows of an earlier session by this property. Remove it,
            // because it is the same for all of our windows, so KWin would mix them up.
            gdk_property_delete(gdk_display_get_default_group(display),
                                gdk_atom_intern_static_string("WM_COMMAND"));
        }
        set_launch_context(G_APP_LAUNCH_CONTEXT(gdk_display_get_app_launch_context(display)));
        watch_tray();
        follow_colour_scheme();
        offer_quit();
        // At logout, the desktop may also just close the display. GTK would then end the program at
        // once, without calling our exit steps.
        static GtkShell* only = this;
        XSetIOErrorHandler([](::Display*) -> int { only->end_at_once(); });
    }

    void emit(std::string_view event, std::string payload,
              std::optional<std::string> window) override {
        post([this, event = std::string(event), payload = std::move(payload),
              only = std::move(window)] {
            for (const auto& [label, window] : windows_) {
                if (only && *only != label) continue;
                window->send_event(event, payload);
            }
        });
    }

    Window* window(std::string_view label) override {
        const auto found = windows_.find(label);
        return found == windows_.end() ? nullptr : found->second.get();
    }

    Window& create_window(const WindowOptions& options) override {
        const auto& label = options.label;
        PageWindow::Events events = {
            .call =
                [this](Call call) {
                    post([this, call = std::move(call)]() mutable { serve(std::move(call)); });
                },
            .close_requested =
                [this, label] {
                    if (handlers().close_requested) handlers().close_requested(label);
                },
            .moved =
                [this, label](Position position) {
                    if (handlers().moved) handlers().moved(label, position);
                },
            .focus_changed =
                [this, label](bool focused) {
                    emit("window-focus-changed", focused ? "true" : "false", label);
                },
        };
        auto& window = windows_[label];
        window = std::make_unique<PageWindow>(
            options, context_.get(), automation_,
            [this](std::move_only_function<void()> job) { post(std::move(job)); },
            std::move(events));
        refuse_local_http(window->content_manager(), application());
        gtk_window_add_accel_group(window->gtk_window(), keys_.get());
        return *window;
    }

    std::vector<Monitor> monitors() const override { return all_monitors(); }
    Position cursor() const override { return pointer().position; }
    bool mouse_button_pressed() const override { return pointer().pressed; }

    void set_tray(const Tray& tray) override {
        auto& icon = trays_[tray.id];
        if (!icon) {
            const auto on_chosen = [this](std::string item) {
                // Call the handler later, because it may replace the menu that has just been used.
                post([this, item = std::move(item)] {
                    if (handlers().tray_item_chosen) handlers().tray_item_chosen(item);
                });
            };
            icon = std::make_unique<TrayIcon>(tray.id, on_chosen);
        }
        icon->update(tray);
    }

    void ask(Question question, std::function<void(std::optional<std::size_t>)> answer) override {
        post([this, question = std::move(question), answer = std::move(answer)] {
            show_question(dialog_parent(), question, answer);
        });
    }

    void ask_for_path(PathQuestion question,
                      std::function<void(std::optional<std::string>)> answer) override {
        post([this, question = std::move(question), answer = std::move(answer)] {
            show_path_question(dialog_parent(), question, answer);
        });
    }

 private:
    // Returns the window above which dialogs open, or null while the main window is hidden, because
    // the dialog would be hidden as well.
    GtkWindow* dialog_parent() const {
        const auto& main = *windows_.at("main");
        return main.in_sight() ? main.gtk_window() : nullptr;
    }

    // Exports a "quit" action over D-Bus for "Quit" in GNOME's dock. Without the action, the dock
    // would only close the windows.
    void offer_quit() {
        const auto on_quit = +[](GtkShell* self) { self->exit(0); };
        const Reference<GSimpleAction> quit(g_simple_action_new("quit", nullptr));
        g_signal_connect_swapped(quit.get(), "activate", G_CALLBACK(on_quit), this);
        g_action_map_add_action(G_ACTION_MAP(actions_.get()), G_ACTION(quit.get()));

        const auto on_bus = +[](GObject*, GAsyncResult* answer, gpointer data) {
            const Reference<GDBusConnection> bus(g_bus_get_finish(answer, nullptr));
            if (!bus) return;
            const auto& self = *static_cast<GtkShell*>(data);
            constexpr auto path = "/korvel/actions";
            g_dbus_connection_export_action_group(bus.get(), path,
                                                  G_ACTION_GROUP(self.actions_.get()), nullptr);
            const auto* name = g_dbus_connection_get_unique_name(bus.get());
            self.windows_.at("main")->name_actions(name, path);
        };
        g_bus_get(G_BUS_TYPE_SESSION, nullptr, on_bus, this);
    }

    void watch_tray() {
        const auto found = [](GDBusConnection*, const char*, const char*, gpointer self) {
            static_cast<GtkShell*>(self)->set_has_tray(true);
        };
        const auto lost = [](GDBusConnection* bus, const char*, gpointer self) {
            if (bus) static_cast<GtkShell*>(self)->set_has_tray(false);
        };
        g_bus_watch_name(G_BUS_TYPE_SESSION, "org.kde.StatusNotifierWatcher",
                         G_BUS_NAME_WATCHER_FLAGS_NONE, found, lost, this, nullptr);
    }
    void set_has_tray(bool has_tray) {
        for (const auto& [label, window] : windows_) window->set_has_tray(has_tray);
    }

    void leave_desktop() override {
        instance_->stop_listening();
        // Hide the windows. They don't react any more while the program ends, so the program would
        // seem to hang.
        for (const auto& [label, window] : windows_) window->hide_completely();
        gdk_display_flush(gdk_display_get_default());
    }

    void start_anew() override {
        std::vector<std::string> arguments = {program_path()};
        for (const auto& argument : program_arguments()) {
            // Leave out "--autostart", which hides the window: a user who restarts the program
            // wants to see it.
            if (argument != "--autostart") arguments.push_back(argument);
        }
        std::vector<char*> pointers;
        for (auto& argument : arguments) pointers.push_back(argument.data());
        pointers.push_back(nullptr);
        // Make `execv` close all files and connections. Otherwise, the new program would inherit
        // them, and find its own ports in use.
        close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
        open_files::lower_limit_again(0);
        execv(program_path().c_str(), pointers.data());
        log_line("[shell] the program can't start anew: {}", std::strerror(errno));
    }

    std::unique_ptr<SingleInstance> instance_;
    const Automation automation_;
    Reference<WebKitWebContext> context_;
    const Reference<GtkAccelGroup> keys_{gtk_accel_group_new()};
    const Reference<GSimpleActionGroup> actions_{g_simple_action_group_new()};
    std::map<std::string, std::unique_ptr<PageWindow>, std::less<>> windows_;
    std::map<std::string, std::unique_ptr<TrayIcon>> trays_;
};

}  // namespace

std::unique_ptr<Shell> make_gtk_shell(const Application& wanted) {
    auto application = wanted;
    // After a start at login, create the main window hidden. The handler `set_up` also hides it,
    // but so late that the user would see it for a moment.
    if (started_with("--autostart")) application.main_window.visible = false;

    auto instance = SingleInstance::take(application.data_folder);
    if (!instance) return nullptr;

    // Prefer X11, because Wayland doesn't let programs place their windows. The desktop pet, a
    // small figure in a window of its own, has to appear where the user has put it.
    gdk_set_allowed_backends("x11,*");
    keep_renderer();
    g_set_prgname("korvel");
    g_set_application_name(application.name.c_str());
    if (!gtk_init_check(nullptr, nullptr)) throw Failure("there is no display");
    return std::make_unique<GtkShell>(application, std::move(instance));
}

}  // namespace korvel::shell
