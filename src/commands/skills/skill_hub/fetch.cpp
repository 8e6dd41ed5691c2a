/*
 * Asks the marketplace for a skill's file list and signature, then builds either a short summary
 * or a complete package held in memory. Both paths check the slug and version, run their first
 * requests together and validate the file list before using it. The summary opens at most one
 * file, to look for dependencies. The package path also verifies the signature, then downloads the
 * listed files, compares them with their listed sizes and hashes, sorts them, and computes the
 * skill's name and checksum.
 */
#include "commands/skills/skill_hub/fetch.h"

#include <ranges>

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/version.h"
#include "commands/skills/skill_hub/front_matter.h"
#include "commands/skills/skill_hub/marketplace.h"
#include "commands/skills/skill_hub/names.h"
#include "net/runtime.h"

namespace desktop_lib::commands::skill_hub {

namespace {

// Has to run before a request is built: the functions below put the slug, and in `signature_of`
// also the version, straight into a URL path.
void check(std::string_view slug, std::string_view version) {
    if (!valid_id(slug) || !Version::parse(version)) {
        throw Failure("Skill 标识或版本无效，请刷新目录后重试");
    }
}

MarketplaceRequest manifest_of(const std::string& slug, const std::string& version) {
    return {.path = fmt::format("/api/v1/skills/{}/files", slug), .query = {{"version", version}}};
}

MarketplaceRequest signature_of(const std::string& slug, const std::string& version) {
    return {.path = fmt::format("/api/v1/open/skills/{}/versions/{}/signature", slug, version)};
}

MarketplaceRequest file_of(const std::string& slug, const std::string& version,
                           const std::string& path) {
    // A path such as `agents/openai.yaml` travels as a query value, so its slashes don't become
    // part of the URL's path.
    return {.path = fmt::format("/api/v1/skills/{}/file", slug),
            .query = {{"path", path}, {"version", version}}};
}

// Like `client.json`, but writes the result to `response`: `all_of`, which runs several requests at
// once, accepts only tasks that return nothing.
template <class Record>
Task<void> load(const MarketplaceClient& client, std::string label, MarketplaceRequest request,
                Record& response) {
    // `client` and `response` are references, so the caller must keep both alive until the task
    // ends. The label and the request belong to the task itself.
    response = co_await client.json<Record>(std::move(label), std::move(request));
}

}  // namespace

// Compares whole components: `scripts/run.sh` and `tools/scripts/a.py` contain `scripts`, but
// `myscripts/a.py` doesn't.
bool has_component(std::string_view path, std::string_view name) {
    return std::ranges::any_of(path | std::views::split('/'), [&](const auto& component) {
        return std::string_view(component) == name;
    });
}

// ---- Information about a package

namespace {

// Looks at whether the key exists, not at its value: `dependencies: []` gives true, a mapping
// without the key gives false, and text that can't be read as a mapping gives nothing.
std::optional<bool> read_dependencies(std::string_view metadata) {
    try {
        return !read_yaml_mapping(metadata, {"dependencies"}).empty();
    } catch (const Failure&) {
        return {};
    }
}

Task<std::optional<bool>> declares_dependencies(const MarketplaceClient& client, std::string slug,
                                                std::string version, ApiRemoteFile file) {
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await client.open(file_of(slug, version, file.path));
    } catch (const http::RequestError& error) {
        log_line("skill_hub package metadata download failed: {}", error.message());
        throw Failure("暂时无法读取 Skill 包信息，请稍后重试");
    }
    const auto body = co_await skill_hub_response_bytes("load package metadata", *response,
                                                        skill_hub_file_max_bytes);
    // A file that differs from the manifest leaves the answer unknown, so the rest of the summary
    // can still be returned. A failed download, in contrast, throws and ends the summary.
    if (body.size() != file.size || crypto::sha256_hex(body) != file.sha256) co_return std::nullopt;
    co_return co_await blocking([&] { return read_dependencies(body); });
}

}  // namespace

Task<SkillPackageInfo> skill_hub_package_info(std::string slug, std::string version) {
    check(slug, version);
    const auto client = co_await skill_hub_client();

    ApiFilesResponse manifest;
    ApiSignatureResponse signature;
    // The tasks write into `manifest` and `signature`, so neither holds an answer until `all_of`
    // has returned.
    std::vector<Task<void>> requests;
    requests.push_back(
        load(client, "load package information", manifest_of(slug, version), manifest));
    requests.push_back(
        load(client, "load package signature", signature_of(slug, version), signature));
    co_await all_of(std::move(requests));
    validate_remote_manifest(manifest);

    // `has_dependencies` starts as false, not as nothing: a package without `agents/openai.yaml`
    // counts as having no dependencies.
    SkillPackageInfo info{.file_count = manifest.files.size(),
                          .has_dependencies = false,
                          .is_signed = signature.is_signed};
    // The numbers come from the manifest, without downloading the files. For example,
    // `scripts/a.py` with 100 bytes and `assets/b.png` with 200 give a total of 300 and set both
    // flags.
    for (const auto& file : manifest.files) {
        info.total_bytes += file.size;
        info.has_scripts |= has_component(file.path, "scripts");
        info.has_assets |= has_component(file.path, "assets");
    }
    const auto metadata =
        std::ranges::find(manifest.files, "agents/openai.yaml", &ApiRemoteFile::path);
    if (metadata != manifest.files.end()) {
        info.has_dependencies = co_await declares_dependencies(client, slug, version, *metadata);
    }
    co_return info;
}

// ---- Downloading a package

namespace {

constexpr std::size_t most_downloads_at_once = 6;

Task<SkillPackageFile> download(const MarketplaceClient& client, std::string slug,
                                std::string version, ApiRemoteFile file) {
    constexpr auto not_intact = "Skill 文件完整性校验未通过，已停止安装";
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await client.open(file_of(slug, version, file.path));
    } catch (const http::RequestError& error) {
        log_line("skill_hub download file failed ({}@{}/{}): {}", slug, version, file.path,
                 error.message());
        throw Failure("Skill 文件下载未完成，请检查网络后重试");
    }
    auto body =
        co_await skill_hub_response_bytes("download file", *response, skill_hub_file_max_bytes);
    // The size is compared before the hash because it is cheap and puts both numbers in the log.
    // The user gets the same message for either mismatch.
    if (body.size() != file.size) {
        log_line("skill_hub file size mismatch ({}@{}/{}): {} != {}", slug, version, file.path,
                 body.size(), file.size);
        throw Failure(not_intact);
    }
    // `fetch_skill_hub_package` passes the same list of hashes to the signature check before the
    // downloads start, so this comparison is what ties the received bytes to the signature.
    if (crypto::sha256_hex(body) != file.sha256) {
        log_line("skill_hub file hash mismatch ({}@{}/{})", slug, version, file.path);
        throw Failure(not_intact);
    }
    co_return SkillPackageFile{file.path, std::move(body)};
}

// Downloads all files, even if one fails. Then throws the first failure.
Task<std::vector<SkillPackageFile>> download_all(const MarketplaceClient& client, std::string slug,
                                                 std::string version,
                                                 const std::vector<ApiRemoteFile>& listed) {
    std::vector<SkillPackageFile> files;
    std::optional<Failure> failed;
    co_await run_some_at_once(
        most_downloads_at_once, listed.size(), [&](std::size_t i) -> Task<void> {
            try {
                files.push_back(co_await download(client, slug, version, listed[i]));
            } catch (const Failure& failure) {
                // Keeps the failure that happened first, which may belong to a later entry of
                // `listed`. Catching it here lets the other downloads go on.
                if (!failed) failed = failure;
            }
        });
    if (failed) throw Failure(*failed);
    // Files are added as their downloads end, so their order can vary between runs until they are
    // sorted.
    std::ranges::sort(files, {}, &SkillPackageFile::path);
    co_return files;
}

std::string read_skill_name(const SkillPackage& package) {
    constexpr auto unsupported = "该 Skill 的说明文件格式不受支持，暂时无法安装";
    // Matches the exact path, so a SKILL.md in a subfolder doesn't count.
    const auto file = std::ranges::find(package.files, "SKILL.md", &SkillPackageFile::path);
    if (file == package.files.end()) throw Failure("该 Skill 缺少 SKILL.md，暂时无法安装");
    if (!text::is_valid_utf8(file->bytes)) {
        log_line("skill_hub SKILL.md is not UTF-8 ({}@{}): invalid bytes", package.slug,
                 package.version);
        throw Failure(unsupported);
    }
    try {
        return parse_frontmatter(file->bytes).name;
    } catch (const Failure& failure) {
        log_line("skill_hub SKILL.md frontmatter invalid ({}@{}): {}", package.slug,
                 package.version, failure.message());
        throw Failure(unsupported);
    }
}

}  // namespace

Task<SkillPackage> fetch_skill_hub_package(SkillHubInstallRequest request) {
    // These names refer to parts of `request`, which the coroutine holds by value, so they stay
    // valid across each `co_await`.
    const auto& [slug, version, display_name, icon_url] = request;
    const auto client = co_await skill_hub_client();
    check(slug, version);

    ApiFilesResponse manifest;
    ApiSignatureResponse signature;
    ApiPlatformKeys keys;
    std::vector<Task<void>> requests;
    requests.push_back(load(client, "load package manifest", manifest_of(slug, version), manifest));
    requests.push_back(
        load(client, "load package signature", signature_of(slug, version), signature));
    requests.push_back(
        load(client, "load signing keys", {.path = "/api/v1/open/platform/keys"}, keys));
    co_await all_of(std::move(requests));
    // Both checks come before the first download, because `download` compares the files with the
    // sizes and hashes in this list.
    validate_remote_manifest(manifest);
    verify_skill_hub_signature(signature, keys, slug, version, manifest.files);

    // `skill_name` and `checksum` stay empty here, since both are computed from the downloaded
    // files. The display name and icon come from the caller's request, not from the marketplace's
    // answers.
    SkillPackage package{.slug = slug,
                         .version = version,
                         .files = co_await download_all(client, slug, version, manifest.files),
                         .display_name = safe_display_name(display_name),
                         .icon_url = safe_icon_url(icon_url)};
    // Don't do this on the worker thread: for a large package it takes a second, and other requests
    // on the same thread would have to wait.
    co_await blocking([&] {
        package.skill_name = read_skill_name(package);
        package.checksum = checksum_files(package.files);
    });
    co_return package;
}

}  // namespace desktop_lib::commands::skill_hub
