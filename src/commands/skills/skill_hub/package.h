#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"

// What the marketplace says about the package of one version, and how it is verified. The manifest
// contains a hash of each file. The marketplace signs a JSON text, which contains the skill's name,
// the version, and a hash over the manifest.
namespace desktop_lib::commands::skill_hub {

struct ApiRemoteFile {
    std::string path, sha256;
    std::uint64_t size = 0;

    static constexpr auto fields = std::tuple{
        json::required("path", &ApiRemoteFile::path),
        json::required("sha256", &ApiRemoteFile::sha256),
        json::required("size", &ApiRemoteFile::size),
    };
};

struct ApiFilesResponse {
    std::vector<ApiRemoteFile> files;
    std::uint64_t count = 0;

    static constexpr auto fields = std::tuple{
        json::required("files", &ApiFilesResponse::files),
        json::required("count", &ApiFilesResponse::count),
    };
};

struct ApiSignatureResponse {
    std::string content_hash, key_id;
    std::string payload;  // The signed text: a SignedSkillPayload as JSON.
    std::optional<std::string> signature;
    bool is_signed = false;

    static constexpr auto fields = std::tuple{
        json::required("content_hash", &ApiSignatureResponse::content_hash),
        json::required("key_id", &ApiSignatureResponse::key_id),
        json::required("payload", &ApiSignatureResponse::payload),
        json::optional("signature", &ApiSignatureResponse::signature),
        json::required("signed", &ApiSignatureResponse::is_signed),
    };
};

struct ApiPlatformKey {
    std::string key_id, algorithm, public_key, status, issuer;

    static constexpr auto fields = std::tuple{
        json::required("key_id", &ApiPlatformKey::key_id),
        json::required("algorithm", &ApiPlatformKey::algorithm),
        json::required("public_key_raw_b64", &ApiPlatformKey::public_key),
        json::required("status", &ApiPlatformKey::status),
        json::required("issuer", &ApiPlatformKey::issuer),
    };
};

struct ApiPlatformKeys {
    std::vector<ApiPlatformKey> keys;

    static constexpr auto fields = std::tuple{json::required("keys", &ApiPlatformKeys::keys)};
};

// These two functions throw a Failure with a sentence for the user.
void validate_remote_manifest(const ApiFilesResponse& manifest);
void verify_skill_hub_signature(const ApiSignatureResponse& signature, const ApiPlatformKeys& keys,
                                std::string_view slug, std::string_view version,
                                const std::vector<ApiRemoteFile>& files);

}  // namespace desktop_lib::commands::skill_hub
