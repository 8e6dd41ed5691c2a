#pragma once

#include "chat-transfer/conversation.h"

namespace korvel_chat_transfer {

struct PackageFile {
    std::string path;    // below the package's folder, with "/"
    std::string sha256;  // digits only
    std::uint64_t bytes = 0;

    static constexpr auto fields = std::tuple{
        json::required("path", &PackageFile::path),
        json::required("sha256", &PackageFile::sha256),
        json::required("bytes", &PackageFile::bytes),
    };
};

// Lists what a chat package contains. The package stores this list as "manifest.json".
struct PackageManifest {
    std::string format = format_name;
    std::uint32_t version = format_version;
    std::string package_id;  // computed from all other fields
    std::string conversation_id, snapshot_id;
    std::optional<std::string> native_archive_id;
    Compatibility compatibility = Compatibility::lossless_converted;
    std::string created_at;
    std::vector<PackageFile> files;  // all but the manifest itself

    static constexpr auto fields = std::tuple{
        json::required("format", &PackageManifest::format),
        json::required("formatVersion", &PackageManifest::version),
        json::required("packageId", &PackageManifest::package_id),
        json::required("conversationId", &PackageManifest::conversation_id),
        json::required("snapshotId", &PackageManifest::snapshot_id),
        json::left_out("nativeArchiveId", &PackageManifest::native_archive_id),
        json::required("compatibility", &PackageManifest::compatibility),
        json::required("createdAt", &PackageManifest::created_at),
        json::required("files", &PackageManifest::files),
    };
};

}  // namespace korvel_chat_transfer
