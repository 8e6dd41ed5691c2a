#include "commands/zelvo/zelvo_store/artifacts.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/media_type.h"
#include "base/paths.h"
#include "base/times.h"
#include "commands/zelvo/zelvo_media/probe.h"

namespace desktop_lib::commands::zelvo_store {

using std::filesystem::path;

namespace {

constexpr std::size_t largest_file = 64 << 20;
constexpr std::size_t longest_base64 = largest_file * 4 / 3 + 16;

constexpr auto columns =
    "SELECT artifact_id, thread_id, operation_id, kind, display_name, mime, size, digest"
    " FROM zelvo_artifacts";

std::string decode(const std::string& base64) {
    if (base64.size() > longest_base64) throw Failure("生成文件超过 Zelvo 允许的大小");
    auto bytes = crypto::from_base64(base64);
    if (!bytes) throw Failure("当前工具返回的生成图片格式无效");
    if (bytes->empty() || bytes->size() > largest_file) {
        throw Failure("生成文件为空或超过 Zelvo 允许的大小");
    }
    return std::move(*bytes);
}

std::string picture_type(std::string_view bytes) {
    const auto mime = mime_of_content(bytes);
    for (const auto* known : {"image/png", "image/jpeg", "image/webp", "image/gif"}) {
        if (mime == known) return known;
    }
    throw Failure("当前工具返回了不支持的生成图片格式");
}

void write_file(const path& target, const std::string& artifact_id, std::string_view bytes) {
    std::optional<files::Replacement> file;
    attempt("写入生成文件失败", [&] {
        file.emplace(target, fmt::format(".{}.tmp", artifact_id));
        file->write(bytes);
        file->flush();
    });
    attempt("提交生成文件失败", [&] { file->commit(); });
}

void add_row(const Store& store, const ArtifactRecord& artifact, const path& file) {
    store.run("登记生成文件失败",
              "INSERT INTO zelvo_artifacts (artifact_id, thread_id, operation_id, kind,"
              " local_locator, display_name, mime, size, digest, created_at)"
              " VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)",
              {artifact.artifact_id, artifact.thread_id, artifact.operation_id, artifact.kind,
               paths::text_of(file), artifact.name, artifact.mime, artifact.size, artifact.digest,
               times::now_ms()});
}

}  // namespace

ArtifactRecord register_generated_artifact(App& app, const RegisterGeneratedArtifactInput& input) {
    return with_store(app, [&](const Store& store) {
        check_id("operationId", input.operation_id);
        const auto bytes = decode(input.base64);
        const auto mime = picture_type(bytes);
        const auto extension = zelvo_media::extension_of(mime);

        ArtifactRecord artifact{
            .artifact_id = crypto::new_uuid(),
            .thread_id = store.get<std::string>(
                "生成文件对应的 operation 不存在",
                "SELECT thread_id FROM zelvo_operations WHERE operation_id=?1",
                {input.operation_id}),
            .operation_id = input.operation_id,
            .kind = "generated_image",
            .name = fmt::format("生成图片.{}", extension),
            .mime = mime,
            .size = std::ssize(bytes),
            .digest = "sha256:" + crypto::sha256_hex(bytes),
        };
        const auto file =
            artifact_directory(app) / fmt::format("{}.{}", artifact.artifact_id, extension);
        write_file(file, artifact.artifact_id, bytes);
        try {
            add_row(store, artifact, file);
        } catch (const Failure&) {
            std::error_code ignored;  // `clean_up` will delete the file.
            std::filesystem::remove(file, ignored);
            throw;
        }
        return artifact;
    });
}

std::vector<ArtifactRecord> list_artifacts(const Store& store, const std::string& thread_id,
                                           const std::optional<std::string>& operation_id) {
    check_id("threadId", thread_id);
    if (operation_id) check_id("operationId", *operation_id);
    return store.list<ArtifactRecord>(
        {"准备读取 Zelvo 产物失败", "读取 Zelvo 产物失败", "解码 Zelvo 产物失败"},
        fmt::format("{} WHERE thread_id=?1 AND (?2 IS NULL OR operation_id=?2)"
                    " ORDER BY created_at, artifact_id LIMIT 128",
                    columns),
        {thread_id, operation_id});
}

std::optional<ArtifactRecord> artifact_by_id(const Store& store, const std::string& artifact_id) {
    check_id("artifactId", artifact_id);
    return store.find<ArtifactRecord>(
        "读取 Zelvo 产物失败", fmt::format("{} WHERE artifact_id=?1", columns), {artifact_id});
}

ArtifactTransfer artifact_transfer(App& app, const std::string& artifact_id) {
    check_id("artifactId", artifact_id);
    return with_store(app, [&](const Store& store) {
        const auto [locator, size, digest] = store.get<std::string, std::int64_t, std::string>(
            "Zelvo 产物不存在",
            "SELECT local_locator, size, digest FROM zelvo_artifacts WHERE artifact_id=?1",
            {artifact_id});
        const auto directory = artifact_directory(app);
        const auto folder =
            attempt("无法校验 Zelvo 产物目录", [&] { return paths::canonical(directory); });
        // If the user's home folder was renamed, the stored path is outdated. Then look for the
        // file by its name in the current folder.
        const bool moved = !files::is_file(locator);
        const auto file = attempt("Zelvo 产物文件不可用", [&] {
            return paths::canonical(moved ? directory / path(locator).filename() : path(locator));
        });
        if (!paths::is_inside(file, folder)) throw Failure("Zelvo 产物定位超出受管目录");

        const auto info = attempt("无法读取 Zelvo 产物属性", [&] { return files::info(file); });
        if (!info || !std::cmp_equal(info->size, size) || info->size > largest_file) {
            throw Failure("Zelvo 产物大小与登记信息不一致");
        }
        return ArtifactTransfer{file, digest, info->size};
    });
}

}  // namespace desktop_lib::commands::zelvo_store
