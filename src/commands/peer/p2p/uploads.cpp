#include "commands/peer/p2p/uploads.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/times.h"

namespace desktop_lib::commands::p2p {

using namespace std::chrono_literals;

namespace {

constexpr std::uint64_t most_bytes = 16 << 20;
constexpr auto timeout = 120s;

struct ReceivedUpload {
    Path path;
    std::string digest;
    std::uint64_t size = 0;
};

// The received files that the page hasn't taken yet. Lock this while saving a file, and while
// checking and taking it. So uploads with the same id can't mix, and no file changes between its
// check and its use. Lock it only on threads that may block.
struct Uploads {
    std::map<std::string, ReceivedUpload> by_id;
    Signal next;  // Set when the next upload arrives.
};
Guarded<Uploads>& uploads() {
    static Guarded<Uploads> uploads;
    return uploads;
}

void save_upload(const Path& folder, const std::string& id, const std::string& bytes) {
    uploads().with([&](Uploads& uploads) {
        const auto path = folder / id;
        const auto part_name = fmt::format(".{}.part", id);
        files::remove_file(folder / part_name);
        files::Replacement file(path, part_name);
        file.write(bytes);
        file.commit();
        uploads.by_id.insert_or_assign(id, ReceivedUpload{path, digest_of(bytes), bytes.size()});
        std::exchange(uploads.next, Signal()).give();
    });
}

std::string_view extension_of(std::string_view mime) {
    static constexpr std::pair<std::string_view, std::string_view> all[] = {
        {"image/png", "png"},   {"image/gif", "gif"},   {"image/jpeg", "jpg"},
        {"image/webp", "webp"}, {"image/heic", "heic"}, {"image/heif", "heif"},
    };
    const auto found = std::ranges::find(all, mime, [](const auto& entry) { return entry.first; });
    if (found == std::end(all)) throw Failure("不支持的图片格式");
    return found->second;
}

struct TakenUpload {
    std::string path;
    std::uint64_t size = 0;

    static constexpr auto fields = std::tuple{
        json::required("path", &TakenUpload::path),
        json::required("size", &TakenUpload::size),
    };
};

// Takes the upload with this id out of the list, and gives its file the extension. If the upload
// hasn't arrived yet, returns the signal for the next one. Throws if the file's size or digest
// differs from the announced one.
std::variant<TakenUpload, Signal> try_take(const std::string& id, std::string_view extension,
                                           std::uint64_t size, const std::string& digest) {
    return uploads().with([&](Uploads& uploads) -> std::variant<TakenUpload, Signal> {
        const auto entry = uploads.by_id.extract(id);
        if (!entry) return uploads.next;
        const auto& upload = entry.mapped();
        if (upload.size != size || upload.digest != digest) {
            try {
                files::remove_file(upload.path);
            } catch (const SystemFailure&) {
                // Ignore this failure: `sweep_uploads` deletes the file later.
            }
            log_line("p2p: 上行图片校验失败 upload_id={}", id);
            throw Failure("图片校验失败，请重新发送");
        }
        const auto path = Path(upload.path).replace_extension(extension);
        try {
            files::rename(upload.path, path);
        } catch (const SystemFailure& error) {
            log_line("p2p: 上行图片重命名失败: {}", error.message());
            throw Failure("无法保存手机传来的图片");
        }
        return TakenUpload{paths::text_of(path), upload.size};
    });
}

Task<TakenUpload> take_upload(std::string id, std::string mime, std::uint64_t size,
                              std::string digest) {
    if (!is_file_id(id)) throw Failure("上传标识非法");
    if (size < 1 || size > most_bytes) throw Failure("图片大小超出允许范围");
    const auto extension = extension_of(mime);

    const auto end = times::steady_now() + timeout;
    while (true) {
        auto outcome = co_await blocking([&] { return try_take(id, extension, size, digest); });
        if (auto* taken = std::get_if<TakenUpload>(&outcome)) co_return std::move(*taken);
        const auto left = end - times::steady_now();
        if (left <= 0s || !co_await within(left, std::get<Signal>(outcome).wait())) {
            throw Failure("等待手机传来的图片超时");
        }
    }
}

}  // namespace

bool is_file_id(std::string_view text) {
    return !text.empty() && text.size() <= 128 && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '-' || c == '_';
    });
}

std::string digest_of(std::string_view bytes) {
    return "sha256:" + crypto::sha256_hex(bytes);
}

Path upload_dir(const App& app) {
    auto folder = app.folders().data / "zelvo-uploads";
    try {
        files::make_folders(folder);
    } catch (const SystemFailure& error) {
        log_line("p2p: 创建上传暂存目录失败: {}", error.message());
        throw Failure("无法准备图片暂存目录");
    }
    return folder;
}

void sweep_uploads(const Path& folder) {
    constexpr std::int64_t most_age_ms = 30LL * 24 * 60 * 60 * 1000;
    const auto now = times::now_ms();
    for (const auto& path : files::entries(folder)) {
        try {
            const auto info = files::info(path, files::Links::refuse);
            if (!info || !info->is_file()) continue;
            if (now - info->modified_ns / 1'000'000 > most_age_ms) files::remove_file(path);
        } catch (const SystemFailure&) {
            // Ignore this failure: `sweep_uploads` runs again when the link to phones is next
            // switched on.
        }
    }
}

Task<void> receive_upload(korvel_p2p::quic::ReceiveStream stream, Path folder) {
    korvel_p2p::session::Artifact upload;
    try {
        upload = co_await korvel_p2p::session::recv_artifact(stream, most_bytes);
    } catch (const Failure&) {
        // Ignore this failure: the phone can send the file again.
        co_return;
    }
    if (!is_file_id(upload.id)) {
        log_line("p2p: 收到非法上传标识的文件流，已丢弃");
        co_return;
    }
    try {
        co_await blocking([&] { save_upload(folder, upload.id, upload.bytes); });
    } catch (const Failure&) {
        log_line("p2p: 上行图片落盘失败，已丢弃 {}", upload.id);
    }
}

void add_upload_commands(Commands& commands) {
    commands.in_background("p2p_take_zelvo_upload", take_upload, "uploadId", "mime", "size",
                           "digest");
}

}  // namespace desktop_lib::commands::p2p
