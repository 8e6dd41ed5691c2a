/*
 * Packs a folder into one encrypted tar file, unpacks such a file, and checks the result. Both
 * directions stream: `seal_directory` sends blocks through a tar writer into the encrypted writer,
 * and `unpack` pulls them back through a tar reader that sits on the decrypting reader. Opening
 * enforces the limits on paths, counts and sizes, and `validate_payload` then checks that folder,
 * manifest and conversation agree. The two sides share the file names, the listing and the way in
 * which the package id is computed, so a change to one of these affects both.
 */
#include "chat-transfer/package.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/tar.h"
#include "base/text.h"
#include "chat-transfer/encryption.h"
#include "chat-transfer/identity.h"
#include "chat-transfer/validation.h"

namespace korvel_chat_transfer {

using korvel::Failure;
using korvel::SystemFailure;
namespace crypto = korvel::crypto;
namespace files = korvel::files;
namespace paths = korvel::paths;
namespace tar = korvel::tar;
namespace text = korvel::text;

namespace {

// Applies to both sides: `payload_files` enforces it for a folder, and `unpack` for an archive.
// The manifest counts as one of the files.
constexpr std::size_t most_files = 20'000;
// `largest_package` limits the sum of the unpacked sizes, not the size of the encrypted file.
constexpr std::uint64_t gib = 1 << 30, largest_file = 2 * gib, largest_package = 8 * gib;
constexpr std::size_t longest_event_line = 64 * 1024 * 1024;
constexpr std::size_t block_size = 256 * 1024;

constexpr auto manifest_name = "manifest.json";
constexpr auto conversation_name = "portable/conversation.json";
constexpr auto events_name = "portable/events.jsonl";

void check_password(std::string_view password) {
    if (text::length(password) < 8) {
        throw Failure("chat transfer password must contain at least 8 characters");
    }
}

struct PayloadFile {
    Path relative, path;

    // Returns the path in the form in which the package's manifest lists it, with "/" on all
    // systems.
    std::string name() const {
        auto name = paths::text_of(relative);
        std::ranges::replace(name, '\\', '/');
        return name;
    }
};

// Returns all files in a package's folder, in the order in which the manifest lists them and the
// archive stores them.
std::vector<PayloadFile> payload_files(const Path& folder) {
    std::vector<PayloadFile> result;
    std::error_code error;
    std::filesystem::recursive_directory_iterator entry(folder, error), end;
    // A failed increment also turns `entry` into the end iterator, so the loop stops, and the
    // error is thrown below instead of returning an incomplete list.
    for (; !error && entry != end; entry.increment(error)) {
        // This check must come first, because `is_regular_file` follows links: a link to a file
        // outside the folder would pass as a regular file.
        if (entry->is_symlink()) throw Failure("chat transfer payload contains a symbolic link");
        if (!entry->is_regular_file()) continue;
        result.push_back({entry->path().lexically_relative(folder), entry->path()});
    }
    if (error) throw SystemFailure(error.value());
    // The order in which a folder is iterated is unspecified, but the package id depends on the
    // order of the manifest's list. Paths compare part by part, so "a/b" comes before "a-b",
    // although '-' is the smaller character.
    std::ranges::sort(result, {}, &PayloadFile::relative);
    if (result.size() > most_files) throw Failure("chat transfer payload contains too many files");
    return result;
}

std::uint64_t size_of(const Path& path) {
    const auto info = files::info(path);
    if (!info) throw SystemFailure(std::errc::no_such_file_or_directory);
    return info->size;
}

// Stops at the first block that isn't full, so `use` must accept an empty block: a file of 512 KiB
// gives two full blocks and then an empty one, and an empty file gives a single empty block.
void for_each_block(const files::Reader& file, const auto& use) {
    for (std::uint64_t place = 0;; place += block_size) {
        const auto block = file.read(place, block_size);
        use(std::string_view(block));
        if (block.size() < block_size) return;
    }
}

// Takes a copy, because the id can't be part of the text from which it is computed.
// `build_manifest` and `validate_payload` both call this, so they hash the same form.
std::string package_id_of(PackageManifest manifest) {
    manifest.package_id.clear();
    return content_hash(json::encode(manifest));
}

// Returns the path of a packed file in its shortest form, or nothing if the path could lead out of
// the folder into which the package is unpacked.
std::optional<std::string> safe_path(const std::string& path) {
    const auto parts = paths::components(path);
    // System calls end a path at a zero byte, so a name that contains one would create another
    // file than the name that was checked.
    const auto is_plain = [](const std::string& part) {
        return part != "/" && part != "." && part != ".." && !part.contains('\0');
    };
    // `all_of` is true for an empty list, so a path without parts needs its own check.
    if (parts.empty() || !std::ranges::all_of(parts, is_plain)) return {};
    return fmt::format("{}", fmt::join(parts, "/"));
}

// ---- Opening

void unpack(const Path& package, const Path& folder, std::string_view password) {
    EncryptedReader decrypted(package, password);
    tar::Reader archive([&](std::span<char> block) { return decrypted.read(block); });
    std::string block(block_size, '\0');
    std::set<std::string> names;
    std::uint64_t all_bytes = 0;
    while (const auto member = archive.next()) {
        // Checked before the name is added, so 20,000 files pass and the next one fails.
        if (names.size() == most_files) {
            throw Failure("chat transfer payload contains too many files");
        }
        if (!member->is_file) throw Failure("chat transfer payload contains a non-file entry");
        const auto name = safe_path(member->path);
        // Compares the shortest forms, so two spellings of one path count as duplicates.
        if (!name || !names.insert(*name).second) {
            throw Failure("chat transfer payload contains an unsafe or duplicate path");
        }
        if (member->size > largest_file) {
            throw Failure("chat transfer payload contains an oversized file");
        }
        // Counts the size that the archive declares, before anything is written. Four files of 2
        // GiB reach the limit of 8 GiB exactly and pass; one more byte fails. The sum can't
        // overflow, because each size was limited above.
        all_bytes += member->size;
        if (all_bytes > largest_package) {
            throw Failure("chat transfer payload expands beyond the safety limit");
        }

        const auto path = folder / *name;
        files::make_folders(path.parent_path());
        const auto file = files::create_private(path, files::Existing::refuse);
        auto left = member->size;
        while (const auto count = archive.read(block)) {
            files::write_all(file, std::string_view(block).substr(0, count));
            left -= count;
        }
        // The reads stopped before they had delivered the declared size.
        if (left > 0) throw Failure("chat transfer payload ended unexpectedly");
    }
    // Read the encrypted file to its end, even if the archive ends earlier, because only the file's
    // last chunk proves that nothing was cut off.
    while (decrypted.read(block) > 0) {
    }
}

void empty(const Path& folder) {
    try {
        files::remove_tree(folder);
        files::make_folders(folder);
    } catch (const Failure&) {
        // Ignore this failure: the error that has made this clean-up necessary says more.
    }
}

// ---- Validating

void check_files(const Path& folder, const std::vector<PackageFile>& declared) {
    // Comparing the sets finds files that the manifest doesn't list as well as listed files that
    // don't exist.
    std::set<std::string> declared_names, names;
    for (const auto& file : declared) declared_names.insert(file.path);
    for (const auto& file : payload_files(folder)) names.insert(file.name());
    // The manifest can't contain its own hash, so it isn't listed. A manifest that does list
    // itself fails the comparison.
    names.erase(manifest_name);
    if (names != declared_names) throw Failure("chat transfer payload contains undeclared files");

    for (const auto& [name, sha256, bytes] : declared) {
        // Must come before the path is joined: joining an absolute path to `folder` would drop
        // `folder`.
        if (!safe_path(name)) throw Failure("chat transfer manifest contains an unsafe path");
        const auto path = folder / name;
        // Compares the size first, so that a file of the wrong length is refused without hashing
        // it.
        if (size_of(path) != bytes || !files::is_file(path) ||
            crypto::sha256_hex_of_file(path) != sha256) {
            throw Failure("chat transfer file hash mismatch");
        }
    }
}

// Checks that the file contains exactly these events, one in each line. Reads the file in pieces,
// because it can be large.
void check_event_index(const Path& path, const std::vector<PortableEvent>& events) {
    const files::Reader file(path);
    // Keeps the beginning of a line whose end lies in a later block; only `end_line` clears it.
    std::string line;
    std::size_t count = 0;
    const auto end_line = [&] {
        if (line.ends_with('\r')) line.pop_back();
        if (line.empty()) throw Failure("chat transfer event line is empty");
        const auto event = json::read<PortableEvent>(line);
        // The first condition guards the index: a line after the last event must not read beyond
        // the vector.
        if (count == events.size() || event != events[count++]) {
            throw Failure("chat transfer event index does not match the conversation");
        }
        line.clear();
    };

    for_each_block(file, [&](std::string_view rest) {
        while (!rest.empty()) {
            const auto end = rest.find('\n');
            line += rest.substr(0, end);
            // The line break counts too: a line of exactly 64 MiB passes if the file ends there,
            // but not if a line break follows. Checking after each piece keeps `line` from growing
            // by more than one block beyond the limit.
            if (line.size() + (end != std::string_view::npos) > longest_event_line) {
                throw Failure("chat transfer event line is oversized");
            }
            if (end == std::string_view::npos) break;
            rest.remove_prefix(end + 1);
            end_line();
        }
    });
    // The last line may lack its line break.
    if (!line.empty()) end_line();
    if (count != events.size()) {
        throw Failure("chat transfer event index does not match the conversation");
    }
}

}  // namespace

void write_portable_conversation(const Path& folder, const PortableConversation& conversation) {
    validate_conversation(conversation);
    files::make_folders(folder / "portable");
    files::write_all(files::create_private(folder / conversation_name, files::Existing::replace),
                     json::to_text(conversation));
    const auto events = files::create_private(folder / events_name, files::Existing::replace);
    std::string lines;
    for (const auto& event : conversation.events) {
        // `check_event_index` splits the file at line breaks and compares by position, so each
        // event must stay on one line, in the conversation's order.
        lines += json::to_text(event) + '\n';
        if (lines.size() < block_size) continue;
        files::write_all(events, lines);
        lines.clear();
    }
    files::write_all(events, lines);
}

// Call this when the folder is otherwise complete, because it hashes the files as they are now. A
// file that is added or changed later makes `check_files` fail for the receiver. The manifest is
// only returned; the caller has to write it into the folder.
PackageManifest build_manifest(const Path& folder, const PortableConversation& conversation,
                               std::optional<std::string> native_archive_id) {
    validate_conversation(conversation);
    validate_blobs(folder, conversation.blobs);
    PackageManifest manifest{
        .conversation_id = conversation.conversation_id,
        .snapshot_id = conversation.snapshot_id,
        .native_archive_id = std::move(native_archive_id),
        .compatibility = conversation.compatibility,
        .created_at = conversation.created_at,
    };
    for (const auto& file : payload_files(folder)) {
        // Skips a manifest that is already in the folder. Only the one at the top is meant; a file
        // of the same name in a subfolder is listed.
        if (file.relative == manifest_name) continue;
        manifest.files.push_back(
            {file.name(), crypto::sha256_hex_of_file(file.path), size_of(file.path)});
    }
    // Must come last, because the id covers all other fields, including the list of files.
    manifest.package_id = package_id_of(manifest);
    return manifest;
}

void seal_directory(const Path& folder, const Path& package, std::string_view password) {
    check_password(password);
    const auto payload = payload_files(folder);
    for (const auto& file : payload) {
        if (size_of(file.path) > largest_file) {
            throw Failure("chat transfer payload contains an oversized file");
        }
    }

    // Creating the writer starts the output, so the checks of the password and the sizes come
    // before it.
    EncryptedWriter encrypted(package, password);
    tar::Writer archive([&](std::string_view bytes) { encrypted.write(bytes); });
    for (const auto& [relative, path] : payload) {
        const files::Reader file(path);
        archive.begin(relative.native(), file.size());
        for_each_block(file, [&](std::string_view block) { archive.write(block); });
    }
    // The order matters: the end of the archive still passes through `encrypted`, which must not
    // write its last chunk before that.
    archive.finish();
    encrypted.finish();
}

void open_archive(const Path& package, const Path& folder, std::string_view password) {
    check_password(password);
    files::make_folders(folder);
    if (!files::entries(folder).empty()) {
        throw Failure("chat transfer staging directory is not empty");
    }
    // The checks above stay outside of this block, because the clean-up deletes everything in the
    // folder: a folder that wasn't empty at the start must keep its files.
    try {
        unpack(package, folder, password);
    } catch (...) {
        empty(folder);
        throw;
    }
}

// Goes from the outside to the inside: first the manifest by itself, then the files against the
// manifest, and only then the content of the conversation, whose files have matching hashes by
// that time.
ValidatedPackage validate_payload(const Path& folder) {
    auto manifest = json::read<PackageManifest>(files::read(folder / manifest_name));
    if (manifest.format != format_name || manifest.version != format_version) {
        throw Failure("unsupported chat transfer package");
    }
    if (package_id_of(manifest) != manifest.package_id) {
        throw Failure("chat transfer package id mismatch");
    }
    check_files(folder, manifest.files);

    auto conversation = json::read<PortableConversation>(files::read(folder / conversation_name));
    validate_conversation(conversation);
    // Needs the validated conversation, because it compares the lines with its events.
    check_event_index(folder / events_name, conversation.events);
    validate_blobs(folder, conversation.blobs);
    // Both have been checked only by themselves so far; this ties them together.
    if (manifest.conversation_id != conversation.conversation_id ||
        manifest.snapshot_id != conversation.snapshot_id ||
        manifest.compatibility != conversation.compatibility) {
        throw Failure("chat transfer manifest does not match the conversation");
    }
    return {std::move(manifest), std::move(conversation)};
}

}  // namespace korvel_chat_transfer
