/*
 * Opens addresses through GIO and shows files through the file manager on the session bus. Each
 * has a fallback: an address without a default application goes to any application that supports
 * it, and a file that can't be shown has its folder opened instead. The launches and the startup
 * ids share one launch context, which has to be set before they can use it.
 */
#include "shell/opener.h"

#include <gio/gio.h>

#include "base/failure.h"
#include "base/log.h"
#include "shell/dbus.h"
#include "shell/gobject.h"

namespace korvel::shell {

namespace {

// Null until `set_launch_context` is called. No reference is taken here, so the caller must keep
// the context alive.
GAppLaunchContext* context = nullptr;

std::string address_of(const std::filesystem::path& path) {
    const GText address(g_filename_to_uri(path.c_str(), nullptr, nullptr));
    if (!address) throw Failure("文件路径无效");
    return address.get();
}

// Opens the address with any application that says it supports such addresses. GLib looks only in
// the desktop's list of default applications, which not every desktop has.
bool open_with_any_application(const std::string& address) {
    const auto scheme = address.substr(0, address.find(':'));
    const auto type = scheme == "file" ? "inode/directory" : "x-scheme-handler/" + scheme;
    constexpr auto free_all = [](GList* list) { g_list_free_full(list, g_object_unref); };
    const Reference<GList, free_all> all(g_app_info_get_all());
    for (auto* entry = all.get(); entry; entry = entry->next) {
        auto* application = G_APP_INFO(entry->data);
        const auto** types = g_app_info_get_supported_types(application);
        if (!types || !g_strv_contains(types, type.c_str())) continue;
        // A list of one element on the stack. The cast is needed because GList holds pointers to
        // non-const data.
        GList addresses = {.data = const_cast<char*>(address.c_str())};
        // If this application fails to start, the loop goes on to the next one.
        if (g_app_info_launch_uris(application, &addresses, context, nullptr)) return true;
    }
    return false;
}

}  // namespace

std::string startup_id() {
    if (!context) return {};
    // Pass an application, because older versions of GLib return no startup id without one.
    static const Reference<GAppInfo> program(g_app_info_create_from_commandline(
        "korvel", nullptr, G_APP_INFO_CREATE_SUPPORTS_STARTUP_NOTIFICATION, nullptr));
    const GText id(g_app_launch_context_get_startup_notify_id(context, program.get(), nullptr));
    return id ? id.get() : "";
}

void open_address(const std::string& address) {
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(address.c_str(), context, &error)) return;

    // Frees the error on every way out. It is the reason of the first attempt that gets logged
    // below.
    const GErrorOwner reason(error);
    if (open_with_any_application(address)) return;
    log_line("[opener] {}", reason->message);
    throw Failure("没有可以打开该地址的应用");
}

void reveal_file(const std::filesystem::path& path, std::function<void(bool)> done) {
    const BusMethod show_items = {"org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                  "org.freedesktop.FileManager1", "ShowItems"};
    const auto address = address_of(path);
    const char* addresses[] = {address.c_str()};

    // Holds copies of the folder and `done`, because the answer from the bus may come after
    // `reveal_file` has returned. A Failure is caught here and becomes false, since the caller can
    // no longer catch it.
    const auto open_folder = [folder = path.parent_path(), done](bool shown) {
        if (shown) return done(true);
        try {
            open_address(address_of(folder));
            done(true);
        } catch (const Failure&) {
            done(false);
        }
    };
    call_session_bus(
        show_items, g_variant_new("(@ass)", g_variant_new_strv(addresses, 1), startup_id().c_str()),
        open_folder);
}

std::map<std::string, std::optional<std::string>> launch_environment() {
    const auto id = startup_id();
    if (id.empty()) return {};
    // The first variable is for X11, the second for Wayland.
    return {{"DESKTOP_STARTUP_ID", id}, {"XDG_ACTIVATION_TOKEN", id}};
}

void set_launch_context(GAppLaunchContext* given) {
    context = given;
}

}  // namespace korvel::shell
