#include "commands/desktop/self_update/self_update.h"

#include "base/program.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/desktop/client_profile.h"
#include "commands/desktop/self_update/package.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/network_route.h"
#include "deployment.h"

namespace desktop_lib::commands::self_update {

using namespace std::chrono_literals;

namespace {

// A release that the update service offers.
struct Release {
    std::string version;
    std::optional<std::string> notes;
    std::string url;
    std::string signature;

    static constexpr auto fields = std::tuple{
        json::required("version", &Release::version),
        json::optional("notes", &Release::notes),
        json::required("url", &Release::url),
        json::required("signature", &Release::signature),
    };
};

struct UpdateStatus {
    std::optional<std::string> version, notes;
    bool ready = false;  // The package is in the cache.

    static constexpr auto fields = std::tuple{
        json::optional("version", &UpdateStatus::version),
        json::optional("notes", &UpdateStatus::notes),
        json::required("ready", &UpdateStatus::ready),
    };
};

struct UpdateInstallation {
    bool installed = false;
    // Set if nothing was installed, because the update service no longer offers the release that
    // the user has accepted.
    bool superseded = false;
    std::optional<std::string> available_version;

    static constexpr auto fields = std::tuple{
        json::required("installed", &UpdateInstallation::installed),
        json::required("superseded", &UpdateInstallation::superseded),
        json::optional("availableVersion", &UpdateInstallation::available_version),
    };
};

struct DownloadProgress {
    std::string version;
    std::uint8_t percent = 0;

    static constexpr std::string_view contract_name = "UpdateDownload";
    static constexpr auto fields = std::tuple{
        json::required("version", &DownloadProgress::version),
        json::required("percent", &DownloadProgress::percent),
    };
};
constexpr Event<DownloadProgress> progress_event{"desktop-update-download-progress"};

using Token = std::optional<std::string>;

files::Path cache_of(const App& app) {
    return app.folders().cache / "desktop-updates";
}

std::optional<CachedPackage> cached_package(const App& app) {
    try {
        return read_cache(cache_of(app));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取更新缓存失败: {}", failure.message()));
    }
}

// Held during a download or an installation.
TaskMutex& update_lock() {
    static TaskMutex mutex;
    return mutex;
}

const http::Client& client() {
    static const http::Client client([] {
        auto options = network_proxy::builder();
        options.connect_timeout = 10s;
        return options;
    }());
    return client;
}

// ---- Checking for a release

std::vector<std::string> endpoints() {
    const auto path =
        fmt::format("/api/update/linux/{}/{}", client_profile::processor(), deployment::version);
    if (const auto origin = network_route::origin()) return {*origin + path};
    std::vector<std::string> all;
    for (const auto host : deployment::update_hosts) {
        all.push_back(deployment::outside(std::string(host) + path));
    }
    return all;
}

// Asks for the newest release at this address, and returns it if it is newer than this program.
// Doesn't follow redirects, because no other server may get the user's access token.
Task<std::optional<Release>> fetch_release(std::string endpoint, Token auth_token) {
    http::Request request{
        .url = endpoint, .headers = network_route::client_headers(), .timeout = 30s};
    if (auth_token) request.headers.add("authorization", "Bearer " + *auth_token);
    const auto response = co_await client().fetch(std::move(request), 1 << 20);
    if (response.status == 204) co_return std::nullopt;
    if (!response.ok()) throw Failure(fmt::format("HTTP {}", response.status));
    auto release = json::read<Release>(response.body);
    if (!is_newer_than_this(release.version)) co_return std::nullopt;
    co_return release;
}

// Returns the release that the first endpoint to respond offers, if it is newer than this program.
// If no endpoint responds, throws a Failure with the reason of the last one.
Task<std::optional<Release>> find_release(Token auth_token, std::string failure_text) {
    std::string reason;
    for (const auto& endpoint : endpoints()) {
        try {
            co_return co_await fetch_release(endpoint, auth_token);
        } catch (const Failure& failure) {
            reason = failure.message();
        }
    }
    throw Failure(fmt::format("{}: {}", failure_text, reason));
}

UpdateStatus status_of(const std::optional<Release>& release,
                       const std::optional<CachedPackage>& cached) {
    if (!release) return {};
    // Compare the signature too, because the same version may have been packaged again.
    return {release->version, release->notes,
            cached && cached->manifest.version == release->version &&
                cached->manifest.signature == release->signature};
}

Task<UpdateStatus> check_cached_update(App& app, Token auth_token) {
    const auto release = co_await find_release(auth_token, "检查更新失败");
    co_return co_await blocking([&] { return status_of(release, cached_package(app)); });
}

UpdateStatus cached_update_status(App& app) {
    const auto cached = cached_package(app);
    if (!cached) return {};
    return {cached->manifest.version, cached->manifest.notes, true};
}

// ---- The download

// Returns what the server sends next. Throws a Failure if nothing arrives for a minute.
template <class T>
Task<T> next_from_server(Task<T> next) {
    auto received = co_await within(60s, std::move(next));
    if (!received) throw Failure("下载更新失败: 网络长时间没有响应");
    co_return std::move(*received);
}

// Starts the download of an update package. The package may be on any server, so the request
// doesn't contain the user's access token.
Task<std::unique_ptr<http::Stream>> open_package(std::string address) {
    const auto checked = [](const Url& url) {
        if (!deployment::is_private(url)) throw Failure("下载更新失败: 地址无效");
        return deployment::outside(url.text());
    };
    auto response = co_await next_from_server(
        client().open({.url = checked(Url::parse(address).value_or(Url())),
                       .follow = [=](auto&, auto& to) { return checked(to); }}));
    if (response->status != 200) {
        throw Failure(fmt::format("下载更新失败: HTTP {}", response->status));
    }
    co_return response;
}

Task<void> receive(App& app, http::Stream& response, files::Replacement& package,
                   std::string version) {
    const auto too_large = [] { return Failure("更新包超过允许的最大大小"); };
    const auto size = text::to_number<std::uint64_t>(response.headers.get("content-length"));
    if (size > largest_package) throw too_large();

    std::uint64_t received = 0;
    std::optional<std::uint8_t> shown;
    while (true) {
        const auto piece = co_await next_from_server(response.read());
        if (!piece) co_return;
        received += piece->size();
        if (received > largest_package) throw too_large();
        co_await blocking([&] { package.write(*piece); });
        const std::uint8_t percent = size ? received * 100 / *size : 0;
        if (shown != percent) app.emit(progress_event, {version, percent});
        shown = percent;
    }
}

Task<void> download(App& app, Release release) {
    const auto cache = cache_of(app);
    try {
        const auto response = co_await open_package(release.url);
        auto package = co_await blocking([&] { return begin_package(cache); });
        co_await receive(app, *response, *package, release.version);
        co_await blocking([&] {
            keep_package(cache, *package, {release.version, release.notes, release.signature});
        });
    } catch (const http::RequestError& error) {
        throw Failure(fmt::format("下载更新失败: {}", error.message()));
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("下载更新失败: {}", failure.message()));
    }
}

Task<UpdateStatus> prepare_cached_update(App& app, Token auth_token) {
    constexpr int most_downloads = 3;
    const auto held = co_await update_lock().lock();
    for (int downloads = 0;; ++downloads) {
        // Check again after each download, because the release may have been withdrawn or replaced.
        const auto release = co_await find_release(auth_token, "检查更新失败");
        const auto status =
            co_await blocking([&] { return status_of(release, cached_package(app)); });
        if (!release || status.ready) co_return status;
        if (downloads == most_downloads) throw Failure("发布版本变化过于频繁，请稍后重试");
        co_await download(app, *release);
    }
}

// ---- The installation

void install_from_cache(const App& app, const Release& release) {
    const auto cached = cached_package(app);
    if (!status_of(release, cached).ready) throw Failure("更新缓存不完整，请重新下载");
    try {
        install_program(cached->content, program_path());
    } catch (const Failure& failure) {
        throw Failure(fmt::format("安装更新失败: {}", failure.message()));
    }
    try {
        files::remove_tree(cache_of(app));
    } catch (const Failure&) {
        // Ignore the failure: the new version deletes packages that aren't newer than itself.
    }
}

Task<UpdateInstallation> install_cached_update(App& app, Token auth_token,
                                               std::string expected_version) {
    const auto held = co_await update_lock().lock();
    const auto release = co_await find_release(auth_token, "安装前检查更新失败");
    if (!release || release->version != expected_version) {
        co_return {.superseded = true,
                   .available_version = release ? std::optional(release->version) : std::nullopt};
    }
    co_await blocking([&] { install_from_cache(app, *release); });
    co_return {.installed = true};
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("check_cached_update", check_cached_update, "authToken");
    commands.in_background("cached_update_status", cached_update_status);
    commands.in_background("prepare_cached_update", prepare_cached_update, "authToken");
    commands.in_background("install_cached_update", install_cached_update, "authToken",
                           "expectedVersion");
    commands.event(progress_event);
}

}  // namespace desktop_lib::commands::self_update
