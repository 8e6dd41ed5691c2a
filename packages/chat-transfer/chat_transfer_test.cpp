/*
 * Checks how a conversation is turned into a password-protected package and back: canonical JSON,
 * ids and hashes, the event graph, the encrypted archive, the manifest and the choice of a local
 * project. The tests of refusals start from a valid conversation or from the folder that Staged
 * creates, change something, and compare the failure's message with the expected one; an empty
 * message means that nothing failed. This makes them depend on the order of the checks, so a
 * change that would trip an earlier check is followed by a new hash or a new manifest.
 */
#include <doctest/doctest.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/tar.h"
#include "chat-transfer/encryption.h"
#include "chat-transfer/identity.h"
#include "chat-transfer/package.h"
#include "chat-transfer/projects.h"
#include "chat-transfer/validation.h"
#include "support/failure_of.h"

namespace korvel_chat_transfer {

namespace crypto = korvel::crypto;
namespace files = korvel::files;
namespace tar = korvel::tar;
using korvel::failure_of;

namespace {

// Each of these characters takes three bytes in UTF-8. A test below expects the first seven of
// them to be refused although they have 21 bytes, so the minimum length counts characters.
constexpr auto password = "密码一二三四五六";  // eight characters

// A conversation in which each event follows the one before it.
PortableConversation conversation_of(const std::vector<json::Value>& payloads,
                                     std::vector<BlobDescriptor> blobs = {}) {
    PortableConversation conversation{
        .conversation_id = "conv_1",
        .title = "一起写的",
        .compatibility = Compatibility::lossless_converted,
        .source = {.device_id = "desktop_1", .kind = "desktop", .platform = "macos"},
        .blobs = std::move(blobs),
        .created_at = "2026-03-07T14:05:09+00:00",
    };
    // The first event gets no parents, since heads is still empty. After the second one, heads is
    // {evt_2} and that event's parents are {evt_1}.
    for (const auto& payload : payloads) {
        const auto number = conversation.events.size() + 1;
        // Replaces the heads before the event is built, because the event takes its id from the
        // new head.
        auto parents = std::exchange(conversation.heads, {fmt::format("evt_{}", number)});
        conversation.events.push_back({
            .event_id = conversation.heads[0],
            .conversation_id = "conv_1",
            .branch_id = "branch_1",
            .parent_event_ids = std::move(parents),
            .sequence = number,
            .created_at = "2026-03-07T14:05:09+00:00",
            .kind = "user.message",
            .payload = payload,
            .origin = {.device_id = "desktop_1"},
            .content_hash = content_hash(payload),
        });
    }
    // Has to come last, because the id is calculated from the finished events and blobs.
    conversation.snapshot_id = snapshot_id("conv_1", conversation.events, conversation.blobs);
    return conversation;
}

// The payload has no "native" field, which fits the compatibility that conversation_of declares.
// With that field it wouldn't fit, even if the value were null.
json::Value message(std::string_view text) {
    return json::Object{{"text", text}};
}

// Creates the files for a chat package in a temporary folder: two messages and a picture. The tests
// then pack and encrypt them.
struct Staged {
    // The manifest is written last, because it is built from the files that are already in the
    // folder. A test that changes a file afterwards has to write a new manifest, unless it wants
    // the mismatch.
    Staged() {
        // These are 100,004 bytes, more than the 65,536 of one encrypted chunk, so the sealed
        // folder needs several chunks.
        const std::string picture = "\x89PNG" + std::string(100'000, '\7');
        const auto digest = crypto::sha256_hex(picture);
        files::make_folders(payload / "blobs");
        files::write_all(files::create_private(payload / "blobs" / digest, files::Existing::refuse),
                         picture);
        const auto conversation =
            conversation_of({message("你好"), message("再见")},
                            {{.sha256 = "sha256:" + digest, .bytes = picture.size()}});
        write_portable_conversation(payload, conversation);
        write("manifest.json", json::to_text(build_manifest(payload, conversation)));
    }

    // Replaces a file that already exists, so tests can overwrite the manifest and the event
    // index.
    void write(const Path& name, std::string_view content) const {
        files::write_all(files::create_private(payload / name, files::Existing::replace), content);
    }
    // Creates an encrypted package with the files that `fill` adds. Its key is cheap to derive from
    // the password, so the tests can open many packages quickly.
    void pack(const std::function<void(tar::Writer&)>& fill) const {
        EncryptedWriter encrypted(package, password, 10);
        tar::Writer archive([&](std::string_view bytes) { encrypted.write(bytes); });
        try {
            fill(archive);
            archive.finish();
        } catch (const korvel::Failure&) {
            // Some tests announce a larger file than they write. The tar writer then throws, but
            // the archive already contains the header with the wrong size, which these tests need.
        }
        // This is outside the try block so that an incomplete archive is still encrypted
        // correctly. Opening it then fails because of the archive and not because of the
        // encryption.
        encrypted.finish();
    }

    // Has to be declared before the paths: members are initialised in the order of their
    // declaration, and the paths are made from this folder.
    files::TemporaryFolder folder;
    Path payload = folder.path() / "payload", package = folder.path() / "package",
         opened = folder.path() / "opened";
};

}  // namespace

// Keys are sorted by their bytes (B, a, é), and the last of two equal keys wins. Whole numbers
// keep all their digits, but a number with an exponent becomes a floating-point number, so 1e2
// turns into 100.0 and differs from 100. The pairs around 1e-5 and 1e15 show where the notation
// switches to an exponent. Hashes are only comparable between devices if this text never varies.
TEST_CASE("a value has one canonical text") {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"b":1,"a":{"d":[3,{"z":null,"y":true}],"c":"x"}})",
         R"({"a":{"c":"x","d":[3,{"y":true,"z":null}]},"b":1})"},
        {R"({"a":1,"é":2,"B":3,"a":4})", R"({"B":3,"a":4,"é":2})"},
        {R"([100,1e2,0.00001,0.000001,1e15,1e16,-0,1.50,18446744073709551615])",
         R"([100,100.0,0.00001,1e-6,1000000000000000.0,1e+16,-0.0,1.5,18446744073709551615])"},
        {R"("\u000a\"\u0001\/ü\u001f")", R"("\n\"\u0001/ü\u001f")"},
    };
    for (const auto& [text, canonical] : cases)
        CHECK(canonical_json(json::parse(text)) == canonical);
}

TEST_CASE("a version's id depends only on its events and attachments") {
    const auto original =
        conversation_of({message("a"), message("b")}, {{"sha256:1", 1}, {"2", 2}});
    const auto id = [](const PortableConversation& version) {
        return snapshot_id(version.conversation_id, version.events, version.blobs);
    };
    // The kind, the sequence number, the file name and the order of the blobs don't count, so the
    // id stays the same after all four changes.
    auto version = original;
    version.events[0].kind = "another";
    version.events[0].sequence = 7;
    version.blobs[0].file_name = "picture.png";
    std::ranges::reverse(version.blobs);
    CHECK(id(version) == original.snapshot_id);
    // The order of the events does count. Nothing else has changed since the previous check, so
    // the new id comes from this alone.
    std::ranges::reverse(version.events);
    CHECK(id(version) != original.snapshot_id);
}

TEST_CASE("an inconsistent conversation is refused") {
    using Change = std::function<void(PortableConversation&)>;
    // The same id with other content is a collision, while a complete copy of an event is a
    // duplicate. The two cycles are evt_1 following itself, and evt_1 following evt_3, which leads
    // back through evt_2. With evt_2 as the only head, evt_3 can't be reached. Swapping two events
    // leaves each of them valid, so only the snapshot id can reveal it.
    const std::pair<std::string_view, Change> cases[] = {
        {"", [](auto&) {}},
        {"unsupported chat transfer format", [](auto& it) { it.version = 2; }},
        {"conversation id is missing", [](auto& it) { it.conversation_id = "\u3000"; }},
        {"conversation has no events or heads", [](auto& it) { it.heads.clear(); }},
        {"conversation contains an unsupported event kind",
         [](auto& it) { it.events[1].kind = " "; }},
        {"event belongs to another conversation",
         [](auto& it) { it.events[1].conversation_id += ' '; }},
        {"event content hash mismatch",
         [](auto& it) { it.events[1].payload = message("changed"); }},
        {"event id collision", [](auto& it) { it.events[1].event_id = "evt_1"; }},
        {"duplicate event id", [](auto& it) { it.events[1] = it.events[0]; }},
        {"event graph contains a cycle",
         [](auto& it) { it.events[0].parent_event_ids = {"evt_1"}; }},
        {"event graph contains a cycle",
         [](auto& it) { it.events[0].parent_event_ids = {"evt_3"}; }},
        {"invalid event parent", [](auto& it) { it.events[0].parent_event_ids = {"evt_9"}; }},
        {"conversation head does not exist", [](auto& it) { it.heads = {"evt_9"}; }},
        {"conversation contains events outside its declared heads",
         [](auto& it) { it.heads = {"evt_2"}; }},
        {"conversation compatibility is inconsistent with its events",
         [](auto& it) {
             it.events[1].payload = json::Object{{"native", nullptr}};
             // Without the new hash, the check of the content hash would fail first and the
             // compatibility would never be examined.
             it.events[1].content_hash = content_hash(it.events[1].payload);
         }},
        {"snapshot hash mismatch", [](auto& it) { std::swap(it.events[0], it.events[1]); }},
    };
    for (const auto& [problem, change] : cases) {
        CAPTURE(problem);
        // Each case gets a conversation of its own, so changes don't add up. The snapshot id isn't
        // calculated again after the change, so a case that alters the id but expects another
        // message also needs that check to run before the comparison of snapshots.
        auto conversation = conversation_of({message("a"), message("b"), message("c")});
        change(conversation);
        CHECK(failure_of([&] { validate_conversation(conversation); }) == problem);
    }
}

TEST_CASE("a conversation may have any length") {
    // The events form a single chain, so the graph is 200,000 steps deep. A validation that called
    // itself for each parent could exhaust the stack. There is no CHECK because an exception
    // already fails the test.
    validate_conversation(conversation_of(std::vector(200'000, message("a"))));
}

TEST_CASE("a sealed package opens to the same conversation") {
    const Staged staged;
    // Too long for the name field of a tar header, so the archive has to store the name elsewhere.
    const std::string long_name(150, 'n');
    staged.write(long_name, "");
    // The manifest has to be built again, because the new file would otherwise be undeclared.
    staged.write("manifest.json",
                 json::to_text(build_manifest(
                     staged.payload, json::read<PortableConversation>(files::read(
                                         staged.payload / "portable/conversation.json")))));
    seal_directory(staged.payload, staged.package, password);
    open_archive(staged.package, staged.opened, password);
    const auto [manifest, conversation] = validate_payload(staged.opened);
    CHECK(conversation.title == "一起写的");
    CHECK(conversation.events.size() == 2);
    // The four files are the picture, the one with the long name, and conversation.json and
    // events.jsonl in the portable folder. The manifest doesn't list itself. In the order of the
    // paths, the long name comes second, between "blobs/" and "portable/".
    CHECK(manifest.files.size() == 4);
    CHECK(manifest.files[1].path == long_name);
}

TEST_CASE("a package that was changed on the way is refused and leaves nothing behind") {
    const Staged staged;
    // The archive is larger than one chunk, so the cases below can damage or remove the second
    // chunk while the first stays intact.
    staged.pack([](tar::Writer& archive) {
        archive.begin("a", 100'000);
        archive.write(std::string(100'000, 'a'));
    });
    const auto sealed = files::read(staged.package);
    // Returns a copy in which one bit of the byte at this place is flipped.
    const auto changed = [&](std::size_t place) {
        auto bytes = sealed;
        bytes[place] ^= 1;
        return bytes;
    };
    const auto wrong = "chat transfer password is incorrect or the file is damaged";
    struct Case {
        std::string problem, package, password;
    };
    // Byte 40 belongs to the salt, which starts at 22 + 10 = 32 and has 22 characters. The header
    // has 150 bytes, so cutting at 100 leaves it without an end. With the nonce of 16 bytes, the
    // first chunk covers bytes 166 to 65,717, so byte 70,000 is in the second one. The last byte
    // of the file belongs to the tag of the last chunk.
    const Case cases[] = {
        {wrong, sealed, "another password"},
        {wrong, changed(40), password},
        {"invalid encrypted chat transfer", "no package", password},
        {"invalid encrypted chat transfer", sealed.substr(0, 100), password},
        {"the encrypted content was changed or cut", changed(sealed.size() - 1), password},
        {"the encrypted content was changed or cut", changed(70'000), password},
        // Cut off after the first chunk. That chunk is valid, but isn't marked as the last one.
        {"the encrypted content was changed or cut",
         sealed.substr(0, sealed.find("\n--- ") + 5 + 43 + 1 + 16 + 65'536 + 16), password},
        {"chat transfer password must contain at least 8 characters", sealed, "密码一二三四五"},
    };
    for (const auto& [problem, package, used_password] : cases) {
        files::write_atomic(staged.package, package);
        CHECK(failure_of([&] { open_archive(staged.package, staged.opened, used_password); }) ==
              problem);
        // When only the second chunk is damaged, the first one still decrypts, and the file in the
        // archive can be read in part before the failure. Even then nothing may remain in the
        // folder.
        CHECK(files::entries(staged.opened).empty());
    }
}

TEST_CASE("an archive with unsafe paths or wrong sizes is refused") {
    const Staged staged;
    // Returns a function that adds an empty file. The path is captured by value because the
    // function is called after this lambda has returned.
    const auto file = [](std::string path) {
        return [path](tar::Writer& archive) { archive.begin(path, 0); };
    };
    const auto unsafe = "chat transfer payload contains an unsafe or duplicate path";
    const std::pair<std::string_view, std::function<void(tar::Writer&)>> cases[] = {
        {unsafe, file("../outside")},
        {unsafe, file("a/../../outside")},
        {unsafe, file("/tmp/outside")},
        {unsafe, file("./a")},
        {unsafe, file("")},
        {unsafe,
         [](tar::Writer& archive) {
             // Both names mean the same file once the dot and the doubled slash are removed, so
             // duplicates have to be looked for after normalising the paths.
             archive.begin("a/b", 0);
             archive.begin("a/.//b", 0);
         }},
        {"chat transfer payload contains an oversized file",
         [](tar::Writer& archive) { archive.begin("a", (std::uint64_t{2} << 30) + 1); }},
        {"chat transfer payload ended unexpectedly",
         [](tar::Writer& archive) { archive.begin("a", 1); }},
        {"chat transfer payload contains too many files",
         [](tar::Writer& archive) {
             // The loop includes its upper bound, so it adds 20,001 files, one more than the
             // 20,000 in the condition.
             for (int i = 0; i <= 20'000; ++i) archive.begin(std::to_string(i), 0);
         }},
    };
    for (const auto& [problem, fill] : cases) {
        staged.pack(fill);
        CAPTURE(problem);
        CHECK(failure_of([&] { open_archive(staged.package, staged.opened, password); }) ==
              problem);
        CHECK(files::entries(staged.opened).empty());
    }
}

TEST_CASE("a folder that differs from its manifest is refused") {
    using Change = std::function<void(const Staged&)>;
    // A missing file gives the same message as an extra one, since in both cases the list of files
    // differs from the manifest.
    const std::pair<std::string_view, Change> cases[] = {
        {"chat transfer payload contains undeclared files",
         [](const Staged& it) { it.write("more", ""); }},
        {"chat transfer payload contains undeclared files",
         [](const Staged& it) { files::remove_file(it.payload / "portable/events.jsonl"); }},
        {"chat transfer file hash mismatch",
         [](const Staged& it) { it.write("portable/events.jsonl", "{}"); }},
        {"chat transfer payload contains a symbolic link",
         [](const Staged& it) { std::filesystem::create_symlink("/", it.payload / "link"); }},
        {"chat transfer package id mismatch",
         [](const Staged& it) {
             auto manifest = json::read<PackageManifest>(files::read(it.payload / "manifest.json"));
             // The entries still have the right hashes, but their order is different. The package
             // id covers the order, so it no longer matches.
             std::swap(manifest.files[0], manifest.files[1]);
             it.write("manifest.json", json::to_text(manifest));
         }},
    };
    for (const auto& [problem, change] : cases) {
        // Each case needs a new folder, because the changes stay on the disk.
        const Staged staged;
        change(staged);
        CHECK(failure_of([&] { validate_payload(staged.payload); }) == problem);
    }
}

TEST_CASE("the event index must match the conversation") {
    const Staged staged;
    const auto conversation = json::read<PortableConversation>(
        files::read(staged.payload / "portable/conversation.json"));
    const auto first = json::to_text(conversation.events[0]),
               second = json::to_text(conversation.events[1]);
    const auto mismatch = "chat transfer event index does not match the conversation";
    // Lines may end with a carriage return, and the last one needs no line break. Events in
    // another order, a missing event and an extra one are mismatches, but an empty line is refused
    // with a message of its own.
    const std::pair<std::string, std::string> cases[] = {
        {first + "\r\n" + second, ""},
        {second + "\n" + first + "\n", mismatch},
        {first + "\n", mismatch},
        {first + "\n" + second + "\n" + second + "\n", mismatch},
        {first + "\n\n" + second + "\n", "chat transfer event line is empty"},
    };
    for (const auto& [index, problem] : cases) {
        staged.write("portable/events.jsonl", index);
        // Declares the new index in the manifest, so that its hash is right and the validation
        // gets as far as comparing the events.
        staged.write("manifest.json", json::to_text(build_manifest(staged.payload, conversation)));
        CHECK(failure_of([&] { validate_payload(staged.payload); }) == problem);
    }
}

TEST_CASE("a received project is found by its id, then a folder, then its name") {
    const std::vector<ProjectDescriptor> local = {
        {.id = "1", .name = "App", .roots = {"/work/other"}},
        {.id = "2", .name = "Site", .roots = {"/work/site", "C:\\work\\app\\"}},
        {.id = "", .name = "Empty"},
    };
    struct Case {
        ProjectDescriptor received;
        std::optional<std::string> id;
        ProjectMatchKind kind;
    };
    // The first three received projects have a name that also fits project 1, yet the id or the
    // folder decides for project 2. Folders are compared without outer spaces, without a slash at
    // the end and with either kind of slash. An empty id mustn't match the local project whose id
    // is empty, and a blank folder is ignored as well. Names are trimmed, but "app" isn't "App".
    const Case cases[] = {
        {{.id = "2", .name = "App"}, "2", ProjectMatchKind::by_id},
        {{.id = "9", .name = "App", .roots = {" /work/site/ "}}, "2", ProjectMatchKind::by_root},
        {{.name = "App", .roots = {"C:/work/app"}}, "2", ProjectMatchKind::by_root},
        {{.id = "", .name = " App\u3000", .roots = {" "}}, "1", ProjectMatchKind::by_name},
        {{.name = "app"}, {}, ProjectMatchKind::none},
    };
    for (const auto& [received, id, kind] : cases) {
        const auto match = match_project(received, local);
        CHECK(match.id == id);
        CHECK(match.kind == kind);
    }
}

}  // namespace korvel_chat_transfer
