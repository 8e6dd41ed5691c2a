/*
 * Tests the checks on a package's signature, manifest and paths, and the reading of its SKILL.md.
 * Most tests go through a table of inputs with the exact message expected for each, where an empty
 * message means that the input must be accepted. For signatures, a Signer makes a key pair, a
 * Release builds a genuine package description with it, and each case then spoils that description
 * before it is verified.
 */
#include "commands/skills/skill_hub/package.h"

#include <doctest/doctest.h>
#include <openssl/evp.h>

#include "base/crypto.h"
#include "commands/skills/skill_hub/front_matter.h"
#include "commands/skills/skill_hub/names.h"
#include "support/failure_of.h"

using namespace desktop_lib;
using namespace commands::skill_hub;

namespace {

// No file is hashed in these tests, so a checksum needs only the right form: 64 lower-case
// hexadecimal digits.
const std::string digest(64, 'a');

ApiFilesResponse manifest(std::vector<ApiRemoteFile> files) {
    // Has to be read before the move below, which empties the vector.
    const auto count = files.size();
    return {std::move(files), count};
}

// Signs as the marketplace does. The tested code verifies signatures with libsodium, so this uses
// another library, which wouldn't make the same mistakes.
class Signer {
 public:
    // Each Signer generates its own key pair, so two of them can't verify each other's signatures.
    Signer() : key_(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), EVP_PKEY_free) {}

    std::string public_key() const {
        std::string bytes(32, '\0');
        // OpenSSL reads the buffer's capacity from `size` and writes the length used back to it.
        std::size_t size = bytes.size();
        EVP_PKEY_get_raw_public_key(key_.get(), reinterpret_cast<unsigned char*>(bytes.data()),
                                    &size);
        return bytes;
    }
    std::string sign(const std::string& text) const {
        const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(),
                                                                         EVP_MD_CTX_free);
        // No digest is named, because Ed25519 does its own hashing and OpenSSL refuses one here.
        // For the same reason, the text is signed in a single call and not in parts.
        EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get());
        std::string bytes(64, '\0');
        std::size_t size = bytes.size();
        EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(bytes.data()), &size,
                       reinterpret_cast<const unsigned char*>(text.data()), text.size());
        return bytes;
    }

 private:
    std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key_;
};

// A genuine release with everything that the verification needs. The members are open so that a
// case can change one of them after the signing.
struct Release {
    // Listed against the sorted order, so verification succeeds only if the tested code sorts the
    // paths before hashing.
    std::vector<ApiRemoteFile> files = {{"scripts/run.sh", std::string(64, 'b'), 3},
                                        {"SKILL.md", digest, 5}};
    std::string payload;
    ApiSignatureResponse signature;
    ApiPlatformKeys keys;
    std::string slug = "review", version = "1.0.0";

    explicit Release(const Signer& signer) {
        // Spelled out instead of calling the tested code, so this pins the hashed format: sorted
        // lines, and a newline after the last one too.
        const auto hash = crypto::sha256_hex("SKILL.md:" + digest +
                                             "\nscripts/run.sh:" + std::string(64, 'b') + "\n");
        // The space after the brace and the field `later` are deliberate. Verification has to use
        // this text as it stands, and fields that it doesn't know must not make it fail.
        payload = R"({ "issuer":"skills.test","skill_slug":"review","skill_version":"1.0.0",)"
                  R"("file_count":2,"later":[],"content_hash":")" +
                  hash + "\"}";
        signature = {hash, "key-1", payload, crypto::to_base64(signer.sign(payload)), true};
        keys.keys = {
            {"key-1", "Ed25519", crypto::to_base64(signer.public_key()), "active", "skills.test"}};
    }
    std::string refusal() const {
        return failure_of(
            [&] { verify_skill_hub_signature(signature, keys, slug, version, files); });
    }
};

}  // namespace

TEST_CASE("only what the marketplace has signed with a key that it still uses is genuine") {
    const Signer signer, stranger;
    // The unchanged release has to pass; otherwise the refusals below would prove nothing.
    CHECK(Release(signer).refusal() == "");

    constexpr auto forged = "该版本内容签名校验未通过，已停止安装";
    constexpr auto untrusted = "无法确认 SkillHub 的内容签名，暂时无法安装";
    struct Case {
        std::string what;
        std::function<void(Release&)> change;
        std::string message;
    };
    const Case cases[] = {
        {"not signed", [](Release& release) { release.signature.is_signed = false; },
         "该版本尚未提供 SkillHub 内容签名，暂时无法安装"},
        {"no signature", [](Release& release) { release.signature.signature = {}; }, forged},
        {"other signer",
         [&](Release& release) {
             // This signature is well formed and covers the right text, but its key isn't the one
             // listed as "key-1".
             release.signature.signature = crypto::to_base64(stranger.sign(release.payload));
         },
         forged},
        {"other spacing of the signed text",
         [](Release& release) { release.signature.payload += " "; }, forged},
        {"another skill's package", [](Release& release) { release.slug = "other"; }, forged},
        {"an older version's package", [](Release& release) { release.version = "1.0.1"; }, forged},
        {"a file changed", [](Release& release) { release.files[1].sha256[0] = 'c'; }, forged},
        {"a file renamed", [](Release& release) { release.files[0].path = "run.sh"; }, forged},
        {"a file more", [](Release& release) { release.files.push_back({"x", digest, 1}); },
         forged},
        {"unknown key", [](Release& release) { release.keys.keys[0].key_id = "key-2"; },
         "无法识别 SkillHub 的内容签名，暂时无法安装"},
        {"withdrawn key, though a later one has its name",
         [](Release& release) {
             // Puts an active copy behind the key and then revokes the first, so a search that
             // went on to the next match would wrongly accept the release.
             release.keys.keys.push_back(release.keys.keys[0]);
             release.keys.keys[0].status = "revoked";
         },
         untrusted},
        {"somebody else's key",
         [](Release& release) { release.keys.keys[0].issuer = "skills.example"; }, untrusted},
        {"a short key",
         [](Release& release) { release.keys.keys[0].public_key = crypto::to_base64("short"); },
         untrusted},
        {"a key that is no point of the curve",
         [](Release& release) {
             // Keys are little-endian, so this one encodes the y coordinate 2, which no point of
             // the curve has.
             release.keys.keys[0].public_key = crypto::to_base64("\2" + std::string(31, '\0'));
         },
         untrusted},
        {"a key under which this signature fits every text",
         [](Release& release) {
             // This encodes the curve's neutral element, y = 1. With it as the key and as the
             // signature's first half, and zero as the second half, the equation S*B = R + h*A
             // becomes neutral = neutral for any text. The key passes the curve check, so the
             // refusal has to come from the signature check, as the expected message shows.
             const auto neutral = "\1" + std::string(31, '\0');
             release.keys.keys[0].public_key = crypto::to_base64(neutral);
             release.signature.signature = crypto::to_base64(neutral + std::string(32, '\0'));
         },
         forged},
    };
    for (const auto& [what, change, message] : cases) {
        CAPTURE(what);
        // Built anew for each case, so that changes don't add up and each refusal has a single
        // cause.
        Release release(signer);
        change(release);
        CHECK(release.refusal() == message);
    }
}

TEST_CASE("a manifest that promises too much or leads elsewhere is refused before any download") {
    constexpr auto too_much = "该 Skill 安装包超出当前支持范围，暂时无法安装";
    constexpr auto unsafe = "该 Skill 安装包包含不安全或重复的文件路径，已停止安装";
    constexpr auto bad_entry = "该 Skill 安装包校验信息无效或文件过大，暂时无法安装";
    const ApiRemoteFile skill{"SKILL.md", digest, 1};
    // Keeps SKILL.md as the first file and names the others "1", "2" and so on. No path is missing
    // or repeated, so only the number and the sizes can cause a refusal.
    const auto many = [&](std::size_t count, std::uint64_t size) {
        std::vector files(count, skill);
        for (std::size_t i = 1; i < count; ++i) files[i] = {std::to_string(i), digest, size};
        return manifest(files);
    };
    struct Case {
        ApiFilesResponse manifest;
        std::string message;
    };
    // 2048 files are the most that pass. With nine files, eight have 32 MiB, which is allowed for
    // one file, and SKILL.md has 1 byte; the sum of 268,435,457 bytes is what gets refused.
    // `{{skill}, 2}` lists one file but claims two.
    const Case cases[] = {
        {manifest({skill}), ""},
        {many(2048, 0), ""},
        {many(2049, 0), too_much},
        {many(9, 32 << 20), too_much},
        {manifest({}), too_much},
        {{{skill}, 2}, too_much},
        {manifest({skill, {"a", digest, (32 << 20) + 1}}), bad_entry},
        {manifest({skill, {"a", std::string(64, 'A'), 1}}), bad_entry},
        {manifest({skill, skill}), unsafe},
        {manifest({{"docs/SKILL.md", digest, 1}}), "该 Skill 缺少 SKILL.md，暂时无法安装"},
    };
    for (const auto& [manifest, message] : cases) {
        CAPTURE(manifest.files.size());
        CHECK(failure_of([&] { validate_remote_manifest(manifest); }) == message);
    }
}

TEST_CASE("paths that could leave the skill's folder or fail on some system are unsafe") {
    // Has 32 components and 31 slashes, the most allowed. Below, one more "/a" makes it 32
    // slashes, and the path is refused.
    const std::string deepest = [] {
        std::string path = "a";
        for (int i = 1; i < 32; ++i) path += "/a";
        return path;
    }();
    // These come close to a limit or a forbidden name. The marker's name is allowed below the top
    // folder, and "com0" isn't a device name, since those end in 1 to 9.
    for (const auto& path : {std::string("SKILL.md"), std::string("docs/.korvel-skill.json"),
                             std::string(".hidden/说明.md"), deepest, std::string(1024, 'a'),
                             std::string("console/com0")}) {
        CAPTURE(path);
        CHECK(safe_package_path(path));
    }
    // The length 3 in the last path keeps what follows the NUL byte. Without it, the string would
    // be just "a", which is accepted.
    for (const auto& path :
         {std::string(), std::string("/a"), std::string("a//b"), std::string("a/"),
          std::string("./a"), std::string("a/../b"), std::string("a\\b"), std::string("c:a"),
          std::string("a\tb"), std::string("dir./f"), std::string("dir /f"), std::string("aux.md"),
          std::string("x/COM3"), std::string("Lpt9.tar.gz"), std::string(".korvel-skill.json"),
          deepest + "/a", std::string(1025, 'a'), std::string("a\0b", 3)}) {
        CAPTURE(path);
        CHECK_FALSE(safe_package_path(path));
    }
}

TEST_CASE("a SKILL.md tells its name and what it does") {
    struct Case {
        std::string text, name, failure;
    };
    // The opening line must be the very first thing, so a blank line or a byte order mark before
    // it counts as missing front matter. The closing line needs its newline. In the last case,
    // "--- " has a space at its end and doesn't close the block, so YAML sees a second document.
    const Case cases[] = {
        {"---\r\nname: a\r\ndescription: >\r\n  does\r\n  much\r\n---\r\nBody", "a", ""},
        {"---\nname: 42\ndescription: !x 'y'\nallowed-tools: [Read, Write]\nmeta: {a: {b: "
         "c}}\n---\n",
         "42", ""},
        {"---\ndescription: &d b\nname: *d\n---\n", "b", ""},
        {"\n---\nname: a\n---\n", "", "missing YAML frontmatter"},
        {"\xEF\xBB\xBF---\nname: a\n---\n", "", "missing YAML frontmatter"},
        {"---\nname: a\ndescription: b\n---", "", "unclosed YAML frontmatter"},
        {"---\nname: a\n---\n", "", "invalid YAML frontmatter: missing field `description`"},
        {"---\nname: a\nname: b\ndescription: c\n---\n", "",
         "invalid YAML frontmatter: duplicate field `name`"},
        {"---\nname: [a]\ndescription: c\n---\n", "",
         "invalid YAML frontmatter: name: expected a string"},
        {"---\n- name\n---\n", "", "invalid YAML frontmatter: expected a mapping"},
        {"---\n\n---\n", "", "invalid YAML frontmatter: an empty document"},
        {"---\nname: a\ndescription: b\n... \n--- \nc: d\n---\n", "",
         "invalid YAML frontmatter: more than one document"},
    };
    for (const auto& [text, name, failure] : cases) {
        CAPTURE(text);
        // Stays at its defaults if parsing throws, which is why the failing cases expect an empty
        // name.
        SkillFrontmatter about;
        CHECK(failure_of([&] { about = parse_frontmatter(text); }) == failure);
        CHECK(about.name == name);
    }
    // Deep nesting must neither overflow the stack nor take minutes.
    const auto deep = "---\nname: a\ndescription: b\nx: " + std::string(1 << 20, '[') + "\n---\n";
    CHECK(failure_of([&] { parse_frontmatter(deep); }).starts_with("invalid YAML frontmatter"));
    // YAML aliases of a long text must not copy the text. Here, the copies would take 100 GB.
    auto many = "---\nname: a\ndescription: &x " + std::string(1 << 20, 'b') + "\n";
    // `c` is repeated too, yet this text has to be accepted, unlike the one above with two `name`
    // fields.
    for (int i = 0; i < 100'000; ++i) many += "c: *x\n";
    CHECK(parse_frontmatter(many + "---\n").description.size() == 1 << 20);
}
