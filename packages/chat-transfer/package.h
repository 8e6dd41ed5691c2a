#pragma once

#include <filesystem>
#include <string_view>

#include "chat-transfer/conversation.h"
#include "chat-transfer/manifest.h"

// Packages: one conversation with its attachments in one file that a password protects.
//
// Who sends fills a folder and seals it:
//
//     write_portable_conversation(folder, conversation);
//     … the attachments, as "blobs/<digest>" …
//     … "manifest.json", as build_manifest gives it …
//     seal_directory(folder, file, password);
//
// Who receives opens it into an empty folder, and uses nothing of it before it has been validated:
//
//     open_archive(file, folder, password);
//     const auto [manifest, conversation] = validate_payload(folder);
//
// Everything here blocks and fails with short English texts, made for logs.
namespace korvel_chat_transfer {

using Path = std::filesystem::path;

// "portable/conversation.json" and "portable/events.jsonl".
void write_portable_conversation(const Path& folder, const PortableConversation& conversation);

PackageManifest build_manifest(const Path& folder, const PortableConversation& conversation,
                               std::optional<std::string> native_archive_id = {});

// What stays after a failure is no package: write to a temporary name.
void seal_directory(const Path& folder, const Path& package, std::string_view password);

// After a failure the folder is empty. Files that lay in it before are never touched.
void open_archive(const Path& package, const Path& folder, std::string_view password);

struct ValidatedPackage {
    PackageManifest manifest;
    PortableConversation conversation;
};
ValidatedPackage validate_payload(const Path& folder);

}  // namespace korvel_chat_transfer
