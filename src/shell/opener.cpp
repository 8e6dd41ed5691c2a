#include "shell/opener.h"

#include <gio/gio.h>

#include "base/failure.h"
#include "base/log.h"
#include "shell/dbus.h"

namespace korvel::shell {

namespace {

std::string address_of(const std::filesystem::path& path) {
    const std::unique_ptr<char, decltype(&g_free)> address(
        g_filename_to_uri(path.c_str(), nullptr, nullptr), g_free);
    if (!address) throw Failure("文件路径无效");
    return address.get();
}

}  // namespace

void open_address(const std::string& address) {
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(address.c_str(), nullptr, &error)) return;

    log_line("[opener] {}", error->message);
    g_error_free(error);
    throw Failure("没有可以打开该地址的应用");
}

void reveal_file(const std::filesystem::path& path, std::function<void(bool)> done) {
    const BusMethod show_items = {"org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                  "org.freedesktop.FileManager1", "ShowItems"};
    const auto address = address_of(path);
    const char* addresses[] = {address.c_str()};

    const auto open_folder = [folder = path.parent_path(), done](bool shown) {
        if (shown) return done(true);
        try {
            open_address(address_of(folder));
            done(true);
        } catch (const Failure&) {
            done(false);
        }
    };
    call_session_bus(show_items, g_variant_new("(@ass)", g_variant_new_strv(addresses, 1), ""),
                     open_folder);
}

}  // namespace korvel::shell
