/*
 * Checks what the marketplace says about a package, without reading the package's files. One
 * function limits the manifest's size and refuses bad entries. The other recomputes a hash over
 * the manifest, compares it and the skill's name and version with the signed payload, then finds
 * the key by its id and verifies the Ed25519 signature. The signature is checked over the
 * payload's text exactly as received, so the JSON must not be written anew before that.
 */
#include "commands/skills/skill_hub/package.h"

#include <sodium.h>

#include <set>

#include "base/crypto.h"
#include "base/log.h"
#include "commands/skills/skill_hub/names.h"
#include "commands/skills/skill_hub/store.h"
#include "deployment.h"

namespace desktop_lib::commands::skill_hub {

void validate_remote_manifest(const ApiFilesResponse& manifest) {
    constexpr auto too_much = "该 Skill 安装包超出当前支持范围，暂时无法安装";
    const auto& files = manifest.files;
    // The manifest states its own length in `count`, so a list that was cut short is refused as
    // well.
    if (files.empty() || files.size() > most_package_files || files.size() != manifest.count) {
        throw Failure(too_much);
    }

    // These views point into `manifest.files`, which outlives the set. A failed insertion means
    // that the path is a duplicate.
    std::set<std::string_view> paths;
    std::uint64_t total = 0;
    for (const auto& [path, sha256, size] : files) {
        if (!safe_package_path(path) || !paths.insert(path).second) {
            throw Failure("该 Skill 安装包包含不安全或重复的文件路径，已停止安装");
        }
        // The manifest has only the digits, but valid_checksum expects the prefix too.
        if (!valid_checksum("sha256:" + sha256) || size > most_file_bytes) {
            throw Failure("该 Skill 安装包校验信息无效或文件过大，暂时无法安装");
        }
        // The sum can't overflow: each size was limited above, and the loop ends as soon as the
        // total exceeds its own limit.
        total += size;
        if (total > most_package_bytes) throw Failure(too_much);
    }
    // Only a SKILL.md at the top counts, so "docs/SKILL.md" alone isn't enough.
    if (!paths.contains("SKILL.md")) throw Failure("该 Skill 缺少 SKILL.md，暂时无法安装");
}

namespace {

constexpr auto not_genuine = "该版本内容签名校验未通过，已停止安装";
constexpr auto key_not_trusted = "无法确认 SkillHub 的内容签名，暂时无法安装";

struct SignedSkillPayload {
    std::string content_hash;
    std::uint64_t file_count = 0;
    std::string issuer, skill_slug, skill_version;

    static constexpr auto fields = std::tuple{
        json::required("content_hash", &SignedSkillPayload::content_hash),
        json::required("file_count", &SignedSkillPayload::file_count),
        json::required("issuer", &SignedSkillPayload::issuer),
        json::required("skill_slug", &SignedSkillPayload::skill_slug),
        json::required("skill_version", &SignedSkillPayload::skill_version),
    };
};

// An unreadable payload gives the user the same sentence as a wrong signature. Only the log has
// the reason.
SignedSkillPayload read_payload(const std::string& text) {
    try {
        return json::read<SignedSkillPayload>(text);
    } catch (const Failure& failure) {
        log_line("skill_hub signed payload decode failed: {}", failure.message());
        throw Failure(not_genuine);
    }
}

// Hashes one line "path:sha256" per file, each with a newline at its end, in byte order of the
// paths. "SKILL.md" thus comes before "scripts/run.sh", whatever the manifest's order is. Sorting
// pointers leaves the caller's list as it was.
std::string content_hash(const std::vector<ApiRemoteFile>& files) {
    std::vector<const ApiRemoteFile*> sorted;
    for (const auto& file : files) sorted.push_back(&file);
    std::ranges::sort(sorted, {}, &ApiRemoteFile::path);
    crypto::Sha256 hash;
    for (const auto* file : sorted) hash.add(fmt::format("{}:{}\n", file->path, file->sha256));
    return crypto::hex(hash.finish());
}

const unsigned char* raw(const std::string& bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

// Returns whether the key is a point on the curve. Tries to add the key to itself, which works only
// for such points. That accepts points of small order too, but no signature is valid for them.
bool is_curve_point(const std::string& key) {
    std::array<unsigned char, crypto_core_ed25519_BYTES> sum;
    return crypto_core_ed25519_add(sum.data(), raw(key), raw(key)) == 0;
}

// Returns the raw bytes of the first key with this id. If that one is revoked, a later active key
// with the same id doesn't help.
std::string trusted_key(const ApiPlatformKeys& keys, const std::string& id) {
    const auto key = std::ranges::find(keys.keys, id, &ApiPlatformKey::key_id);
    if (key == keys.keys.end()) throw Failure("无法识别 SkillHub 的内容签名，暂时无法安装");
    if (key->algorithm != "Ed25519" || key->issuer != deployment::skill_hub_issuer ||
        key->status != "active") {
        log_line("skill_hub signing key is not trusted: {}", id);
        throw Failure(key_not_trusted);
    }
    const auto bytes = crypto::from_base64(key->public_key);
    // The length has to be checked before the curve, because libsodium reads a fixed number of
    // bytes from the pointer and isn't told how many there are.
    if (!bytes) {
        log_line("skill_hub public key decode failed: no base64");
    } else if (bytes->size() != crypto_sign_PUBLICKEYBYTES) {
        log_line("skill_hub public key has invalid length");
    } else if (!is_curve_point(*bytes)) {
        log_line("skill_hub public key is invalid: no point of the curve");
    } else {
        return *bytes;
    }
    throw Failure(key_not_trusted);
}

}  // namespace

void verify_skill_hub_signature(const ApiSignatureResponse& signature, const ApiPlatformKeys& keys,
                                std::string_view slug, std::string_view version,
                                const std::vector<ApiRemoteFile>& files) {
    if (!signature.is_signed) {
        throw Failure("该版本尚未提供 SkillHub 内容签名，暂时无法安装");
    }
    const auto payload = read_payload(signature.payload);
    const auto hash = content_hash(files);
    // A valid signature alone would only show that the marketplace has signed some release. These
    // comparisons tie it to this one: without the version, for example, the signed payload of
    // 1.0.0 would also do for 1.0.1.
    if (payload.issuer != deployment::skill_hub_issuer || payload.skill_slug != slug ||
        payload.skill_version != version || payload.file_count != files.size() ||
        payload.content_hash != hash || signature.content_hash != hash) {
        log_line("skill_hub signed payload fields do not match {}@{}", slug, version);
        throw Failure(not_genuine);
    }

    const auto key = trusted_key(keys, signature.key_id);
    // A missing signature counts as an empty text, which can't yield crypto_sign_BYTES bytes, so
    // it is refused like a wrong one.
    const auto bytes = crypto::from_base64(signature.signature.value_or(""));
    if (!bytes) {
        log_line("skill_hub signature decode failed: no base64");
    } else if (bytes->size() != crypto_sign_BYTES) {
        log_line("skill_hub signature bytes invalid: {} bytes", bytes->size());
    } else if (!crypto::is_signed(signature.payload, *bytes, key)) {
        log_line("skill_hub signature verification failed: not signed with this key");
    } else {
        return;
    }
    throw Failure(not_genuine);
}

}  // namespace desktop_lib::commands::skill_hub
