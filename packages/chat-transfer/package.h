#pragma once

#include <filesystem>
#include <string_view>

#include "chat-transfer/conversation.h"
#include "chat-transfer/manifest.h"

// Chat packages: one conversation with its attachments, in one file that a password protects.
//
// The sender fills a folder and seals it:
//
//     write_portable_conversation(folder, conversation);
//     … the attachments, as "blobs/<digest>" …
//     … "manifest.json", as build_manifest gives it …
//     seal_directory(folder, file, password);
//
// The receiver opens the file into an empty folder, and validates it before using any of it:
//
//     open_archive(file, folder, password);
//     const auto [manifest, conversation] = validate_payload(folder);
//
// All functions here block. They throw Failures with short English texts, which are meant for logs.
namespace korvel_chat_transfer {

using Path = std::filesystem::path;

// Writes "portable/conversation.json" and "portable/events.jsonl" into the folder.
void write_portable_conversation(const Path& folder, const PortableConversation& conversation);

PackageManifest build_manifest(const Path& folder, const PortableConversation& conversation,
                               std::optional<std::string> native_archive_id = {});

// Packs the folder into the file `package`. A failure leaves an unusable file, so use a temporary
// name for it.
void seal_directory(const Path& folder, const Path& package, std::string_view password);

// Unpacks the file `package` into the folder, which must be empty. After a failure, it is empty
// again.
void open_archive(const Path& package, const Path& folder, std::string_view password);

struct ValidatedPackage {
    PackageManifest manifest;
    PortableConversation conversation;
};
ValidatedPackage validate_payload(const Path& folder);

}  // namespace korvel_chat_transfer
