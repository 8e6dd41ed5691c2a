#include "commands/transfer/codex_transfer/attachments.h"

#include "base/files.h"
#include "commands/codex/rollout/conversation.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

using Attachments = std::map<std::string, BlobDescriptor>;  // by their digests, without "sha256:"

// Collects the attachments that a value refers to. Recognizes them by their digests, because phones
// use different fields for them.
void find_attachments(const json::Value& value, Attachments& found) {
    if (const auto* array = value.array()) {
        for (const auto& item : *array) find_attachments(item, found);
    }
    if (!value.object()) return;
    const auto if_filled = [&](std::string_view key) {
        const auto& text = value[key].text();
        return text.empty() ? std::nullopt : std::optional(text);
    };
    for (const auto& [key, member] : *value.object()) {
        // Skip texts: a digest in them may just be a part of what the user has written.
        if (key == "text" || key == zelvo_codex::unknown_item) continue;
        constexpr std::string_view scheme = "sha256:";
        const auto& text = member.text();
        const auto is_digit = [](unsigned char c) { return std::isxdigit(c) != 0; };
        if (text.size() == scheme.size() + 64 && text.starts_with(scheme) &&
            std::all_of(text.begin() + scheme.size(), text.end(), is_digit)) {
            found.try_emplace(text.substr(scheme.size()), text, 0, if_filled("mime"),
                              if_filled("name"));
        }
        find_attachments(member, found);
    }
}

Path kept_folder() {
    return codex::codex_dir() / ".korvel-attachments";
}

// Returns our copy of an attachment, no matter for which thread we kept it. Returns nothing if
// there is no copy.
std::optional<std::string> read_kept(const std::string& digest) {
    for (const auto& thread : files::entries_or_none(kept_folder())) {
        if (auto bytes = files::read_if_exists(thread / digest)) return bytes;
    }
    return {};
}

}  // namespace

WrittenAttachments write_attachments(const Path& folder, const std::vector<PortableEvent>& events,
                                     std::vector<zelvo_codex::ProjectedBlob> read) {
    Attachments named;
    for (const auto& event : events) find_attachments(event.payload, named);

    WrittenAttachments written;
    for (auto& [digest, attachment] : named) {
        const auto fresh = std::ranges::find(read, digest, &zelvo_codex::ProjectedBlob::sha256);
        const auto bytes =
            fresh == read.end() ? read_kept(digest) : std::optional(std::move(fresh->bytes));
        if (!bytes) {
            written.some_missing = true;
            continue;
        }
        files::make_folders(folder);
        files::write_all(files::create_private(folder / digest, files::Existing::replace), *bytes);
        attachment.bytes = bytes->size();
        written.attachments.push_back(std::move(attachment));
    }
    return written;
}

void keep_attachments(const std::string& thread_id, const Path& folder) {
    const auto kept = kept_folder() / thread_id;
    const auto attachments = files::entries_or_none(folder);
    if (attachments.empty()) return files::remove_tree(kept);
    files::make_private_folder(kept_folder());
    files::make_folders(kept);
    for (const auto& file : files::entries(kept)) {
        if (!files::is_file(folder / file.filename())) files::remove_file(file);
    }
    for (const auto& file : attachments) {
        const auto target = kept / file.filename();
        if (!files::is_file(target)) files::write_atomic(target, files::read(file));
    }
}

void delete_unneeded_attachments() {
    const auto all_kept = files::entries_or_none(kept_folder());
    if (all_kept.empty()) return;
    const auto codex_home = codex::codex_dir();
    // While Codex rebuilds its database, existing threads may be missing there. So also look for
    // the files in which Codex stores its threads.
    const auto stored = codex_rollout::stored_threads(codex_home);
    for (const auto& kept : all_kept) {
        const auto thread_id = kept.filename().native();
        const bool is_needed = stored.contains(thread_id) || has_thread(codex_home, thread_id) ||
                               codex_rollout::forked_threads(codex_home).contains(thread_id);
        if (!is_needed) files::remove_tree(kept);
    }
}

}  // namespace desktop_lib::commands::codex_transfer
