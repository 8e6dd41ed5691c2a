#include "commands/proxy/codex_http_proxy/assets.h"

#include "base/crypto.h"
#include "base/media_type.h"
#include "base/text.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/shared.h"
#include "commands/proxy/image_optimizer.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::uint64_t most_image_bytes = 20 << 20;
constexpr std::uint64_t most_file_bytes = 40 << 20;  // For all files of a request together.
constexpr std::chrono::milliseconds kept = 24h, reserve = 30min;
constexpr auto upload_pause = 5min;
constexpr std::size_t many_assets = 65;

// ---- Finding assets

struct Asset {
    enum class Kind { image, generated_image, file };
    Kind kind;
    json::Outline::Place place;  // What to replace: a picture's address, or the whole object.
    std::string type;            // Such as "png" or "pdf". Empty if it can't be uploaded.
    std::string_view base64;
};

constexpr std::string_view file_types[] = {
    "c",       "h",       "r",        "s",          "cc",    "hh",    "in",     "js",     "md",
    "pl",      "py",      "ts",       "go",         "rs",    "rb",    "sh",     "cs",     "kt",
    "jl",      "ex",      "hs",       "tf",         "pdf",   "xla",   "xlb",    "xlc",    "xlm",
    "xls",     "xlt",     "xlw",      "csv",        "tsv",   "iif",   "doc",    "dot",    "odt",
    "rtf",     "pot",     "ppa",      "pps",        "ppt",   "pwz",   "wiz",    "asm",    "bat",
    "cpp",     "css",     "cxx",      "def",        "dic",   "eml",   "htm",    "ics",    "ifb",
    "ksh",     "log",     "mht",      "mjs",        "nws",   "rst",   "sql",    "srt",    "txt",
    "vcf",     "vtt",     "xml",      "tsx",        "jsx",   "php",   "zsh",    "tex",    "kts",
    "lua",     "exs",     "clj",      "awk",        "ini",   "hcl",   "yml",    "key",    "xlsx",
    "docx",    "pptx",    "conf",     "html",       "json",  "list",  "mime",   "text",   "java",
    "bash",    "dart",    "diff",     "scss",       "sass",  "less",  "toml",   "yaml",   "mhtml",
    "swift",   "patch",   "proto",    "json5",      "astro", "pages", "groovy", "gradle", "ndjson",
    "graphql", "numbers", "markdown", "properties",
};

// The parts of an address such as "data:image/png;base64,…".
struct DataUrl {
    std::string_view type, base64;
};
std::optional<DataUrl> parse_data_url(std::string_view url, std::string_view start) {
    constexpr std::string_view mark = ";base64,";
    if (!url.starts_with(start)) return std::nullopt;
    url.remove_prefix(start.size());
    const auto end = url.find(mark);
    if (end == url.npos) return std::nullopt;
    return DataUrl{url.substr(0, end), url.substr(end + mark.size())};
}

constexpr std::string_view image_types[] = {"png", "jpeg", "gif", "webp"};

std::string image_type(std::string_view first_bytes) {
    for (const auto type : image_types) {
        if (mime_of_content(first_bytes) == fmt::format("image/{}", type)) return std::string(type);
    }
    return "";
}

// Finds the pictures and files in a request. `Asset::base64` points into the request's text,
// without a copy. Only data with escape sequences is copied, into `decoded_`.
class AssetFinder {
 public:
    explicit AssetFinder(const json::Outline& body) {
        look(body.root()["input"]);
        look(body.root()["messages"]);
    }

    std::vector<Asset> found;

 private:
    using Place = json::Outline::Place;

    void look(const Place& place) {
        for (const auto& item : place.items()) look(item);
        if (take(place)) return;
        for (const auto& [key, member] : place.members()) look(member);
    }

    bool take(const Place& object) {
        const auto type = object["type"].string();
        if (type == "image_url") return take_image(object["image_url"]["url"]);
        if (type == "input_image") return take_image(object["image_url"]);
        if (type == "input_file") return take_file(object);
        if (type == "image_generation_call") return take_generated_image(object);
        return false;
    }

    bool take_image(const Place& url) {
        const auto image = parse_data_url(string(url).value_or(""), "data:image/");
        if (!image) return false;
        const auto type = image->type == "jpg" ? "jpeg" : image->type;
        if (!std::ranges::count(image_types, type)) return false;
        found.push_back({Asset::Kind::image, url, std::string(type), image->base64});
        return true;
    }

    bool take_file(const Place& object) {
        const auto name = object["filename"].string().value_or("");
        const auto dot = name.rfind('.');
        if (dot == name.npos) return false;
        auto type = text::lower_ascii(name.substr(dot + 1));
        const auto data = parse_data_url(string(object["file_data"]).value_or(""), "data:");
        if (!data || data->type.empty() || data->base64.empty()) return false;
        if (std::ranges::find(file_types, type) == std::end(file_types)) return false;
        found.push_back({Asset::Kind::file, object, std::move(type), data->base64});
        return true;
    }

    bool take_generated_image(const Place& object) {
        const auto base64 = string(object["result"]);
        if (!base64) return false;
        const auto first_bytes = crypto::from_base64(base64->substr(0, 16)).value_or("");
        found.push_back({Asset::Kind::generated_image, object, image_type(first_bytes), *base64});
        return true;
    }

    std::optional<std::string_view> string(const Place& place) {
        return place.string_in(decoded_.emplace_back());
    }

    std::deque<std::string> decoded_;
};

bool may_hold_assets(std::string_view body) {
    return text::contains(body, "\"data:image/") || text::contains(body, "\"file_data\"") ||
           text::contains(body, "\"image_generation_call\"");
}

// ---- Replacing assets by their addresses

std::string earlier_image(const json::Outline::Place& object, const std::string& url) {
    const auto prompt = object["revised_prompt"].string().value_or("");
    std::string text = "Image generated earlier in this conversation.";
    if (const auto words = text::trim(prompt); !words.empty()) {
        text += " The image-generation tool's revised prompt was:\n" + std::string(words);
    }
    const json::Object image{{"type", "input_image"}, {"image_url", url}, {"detail", "auto"}};
    return json::write(
        json::Object{
            {"type", "message"},
            {"role", "user"},
            {"content", json::Array{json::Object{{"type", "input_text"}, {"text", text}}, image}}},
        json::Keys::sorted);
}

std::string stored_file(const json::Outline::Place& object, const std::string& url) {
    json::Object file{{"file_url", url}};
    for (const auto& [key, member] : object.members()) {
        if (key == "file_data" || key == "filename" || key == "file_url") continue;
        file.add(key, *member.value());
    }
    return json::write(file, json::Keys::sorted);
}

json::Outline::Change with_address(const Asset& asset, const std::string& url) {
    switch (asset.kind) {
        case Asset::Kind::image:
            return {asset.place, json::quoted(url)};
        case Asset::Kind::generated_image:
            return {asset.place, earlier_image(asset.place, url)};
        case Asset::Kind::file:
            return {asset.place, stored_file(asset.place, url)};
    }
}

// ---- Uploading assets

struct PresignResponse {
    std::string put_url, get_url;
    std::map<std::string, std::string> put_headers;

    static constexpr auto fields = std::tuple{
        json::required("putUrl", &PresignResponse::put_url),
        json::required("getUrl", &PresignResponse::get_url),
        json::defaulted("putHeaders", &PresignResponse::put_headers),
    };
};

// Returns the time in an address such as "…_1772863509120.png", or the present time if it has none.
std::uint64_t creation_ms(std::string_view url) {
    auto digits = url.substr(url.rfind('_') + 1);
    digits = digits.substr(0, digits.find('.'));
    return text::to_number<std::uint64_t>(digits).value_or(times::now_ms());
}

struct Upload {
    std::optional<StoredAsset> stored = std::nullopt;  // Nothing if the upload failed.
    bool rate_limited = false;  // The service accepts no more uploads for now.
};

Task<Upload> store(const http::Client& client, const ProxyUpstreamConfig& upstream,
                   const Asset& asset, std::string bytes, std::string md5) {
    auto type = asset.type;
    if (asset.kind != Asset::Kind::file) {
        auto smaller = co_await blocking([&] {
            auto image =
                image_optimizer::optimize_image_for_upload({std::move(bytes), std::move(type)});
            md5 = crypto::md5_hex(image.bytes);
            return image;
        });
        bytes = std::move(smaller.bytes);
        type = std::move(smaller.type);
    }
    const auto size = bytes.size();
    const json::Object wish{{"bytes", size},
                            {"ext", type},
                            {"kind", asset.kind == Asset::Kind::file ? "file" : "image"},
                            {"md5", md5}};
    http::Response response;
    try {
        response = co_await client.fetch(
            {.method = "POST",
             .url = fmt::format("{}/api/relay/presign-image", gateway_origin(upstream.base_url)),
             .headers = {{"authorization", "Bearer " + upstream.api_key},
                         {"content-type", "application/json"}},
             .body = http::body_of(json::write(wish)),
             .timeout = 10s});
    } catch (const http::RequestError& error) {
        // Without a connection to Korvel's service, the request itself can't be sent either. So
        // don't treat this as a failure of the storage.
        if (error.connecting) co_return Upload();
        throw;
    }
    if (!response.ok()) co_return Upload{.rate_limited = response.status == 429};
    const auto place = json::read<PresignResponse>(response.body);

    http::Request upload{.method = "PUT",
                         .url = place.put_url,
                         .body = http::body_of(std::move(bytes)),
                         .timeout = 60s};
    for (const auto& [name, value] : place.put_headers) upload.headers.add(name, value);
    const auto stored = co_await client.open(std::move(upload));
    if (stored->status < 200 || stored->status > 299) co_return Upload();
    co_return Upload{.stored = StoredAsset{place.get_url, size, creation_ms(place.get_url)}};
}

std::uint64_t decoded_size(std::string_view base64) {
    const auto padding = base64.ends_with("==") ? 2 : base64.ends_with('=') ? 1 : 0;
    return base64.empty() ? 0 : base64.size() / 4 * 3 - padding;
}

// Uploads the pictures and files of one request to Korvel's service, and counts them.
class AssetMover {
 public:
    AssetMover(ProxyShared& proxy, const ProxyUpstreamConfig& upstream, const GatewayCaps& caps)
        : proxy_(proxy), upstream_(upstream), caps_(caps) {}

    // Uploads the asset, unless that is impossible or was done before. Returns false if Korvel's
    // service accepts no more uploads for now.
    Task<bool> move(const Asset& asset) {
        const bool is_file = asset.kind == Asset::Kind::file;
        if (asset.type.empty() || !(is_file ? caps_.file_presign : caps_.image_presign)) {
            co_return true;
        }
        const auto size = decoded_size(asset.base64);
        if (size == 0 || size > (is_file ? file_room_ : most_image_bytes)) co_return true;

        const auto md5 = co_await work_on(size, [&] { return crypto::md5_hex(asset.base64); });
        const auto key = fmt::format("{}:{}:{}", is_file ? "file" : "image", asset.type, md5);
        auto upload = Upload{.stored = proxy_.stored_assets.with_even_broken(
                                 [&](const auto& assets) { return assets.find(key); })};
        std::optional<std::string> bytes;
        if (!upload.stored) {
            if (!proxy_.stored_assets.with_even_broken(
                    [](const auto& assets) { return assets.accepts_uploads(); })) {
                co_return true;
            }
            bytes = co_await work_on(size, [&] { return crypto::from_base64(asset.base64); });
            if (!bytes) co_return true;
        }
        if (is_file) file_room_ -= size;
        if (bytes) {
            try {
                upload = co_await store(proxy_.client, upstream_, asset, std::move(*bytes), md5);
            } catch (const http::RequestError& error) {
                if (error.timed_out || error.connecting) {
                    proxy_.stored_assets.with_even_broken(
                        [](auto& assets) { assets.pause_uploads(); });
                }
            } catch (const Failure&) {
                // The upload failed, so the asset stays in the request.
            }
            if (!upload.stored) co_return !upload.rate_limited;
            proxy_.stored_assets.with_even_broken(
                [&](auto& assets) { assets.add(key, *upload.stored); });
        }
        changes.push_back(with_address(asset, upload.stored->url));
        ++(is_file ? files : images);
        bytes_before += size;
        bytes_after += upload.stored->bytes;
        co_return true;
    }

    std::vector<json::Outline::Change> changes;
    std::uint32_t images = 0, files = 0;
    std::uint64_t bytes_before = 0, bytes_after = 0;

 private:
    ProxyShared& proxy_;
    const ProxyUpstreamConfig& upstream_;
    const GatewayCaps& caps_;
    std::uint64_t file_room_ = most_file_bytes;
};

}  // namespace

bool StoredAsset::is_usable() const {
    const std::uint64_t now = times::now_ms();
    const auto age = now > created_ms ? now - created_ms : 0;
    return std::chrono::milliseconds(age) + reserve < kept;
}

std::optional<StoredAsset> StoredAssets::find(const std::string& key) const {
    const auto asset = assets_.find(key);
    if (asset == assets_.end() || !asset->second.is_usable()) return std::nullopt;
    return asset->second;
}

void StoredAssets::add(const std::string& key, StoredAsset asset) {
    if (assets_.size() >= many_assets) {
        std::erase_if(assets_, [](const auto& entry) { return !entry.second.is_usable(); });
    }
    assets_[key] = std::move(asset);
}

void StoredAssets::pause_uploads() {
    paused_until_ = times::steady_now() + upload_pause;
}

bool StoredAssets::accepts_uploads() const {
    return times::steady_now() >= paused_until_;
}

Task<void> replace_assets_with_urls(ProxyShared& proxy, const ProxyUpstreamConfig& upstream,
                                    const GatewayCaps& caps, Content& content,
                                    EndEventGuard& running) {
    const auto start = times::steady_now();
    if (content.json && may_hold_assets(*content.bytes)) {
        running.show_phase(ProxyPhase::processing_assets);
        const auto size = content.bytes->size();
        const auto assets = co_await work_on(size, [&] { return AssetFinder(*content.json); });
        AssetMover mover(proxy, upstream, caps);
        for (const auto& asset : assets.found) {
            if (!co_await mover.move(asset)) break;
        }
        if (!mover.changes.empty()) {
            content = co_await work_on(size, [&] { return changed(content, mover.changes); });
            const auto known = [](auto number) {
                return number ? std::optional(number) : std::nullopt;
            };
            running.known.images = known(mover.images);
            running.known.files = known(mover.files);
            running.known.asset_bytes = known(mover.bytes_before);
            running.known.asset_bytes_after = known(mover.bytes_after);
        }
    }
    running.known.assets_ms = ms_since(start);
}

}  // namespace desktop_lib::commands::codex_http_proxy
