/*
 * Loads this computer's secret key from a file of hexadecimal digits, or makes and stores a new
 * key if there is no file. Content that can't be read or decoded leads to a Failure that names the
 * path. Endpoint ids are read here, too, with the space around them ignored.
 */
#include "p2p/identity.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "p2p/replace_file.h"

namespace korvel_p2p::identity {

using namespace korvel;

namespace {

SecretKey parse_key(std::string_view text) {
    std::string bytes;
    try {
        // Trimming tolerates white space around the digits. The key itself must be 64 lower-case
        // digits, which make 32 bytes.
        bytes = from_hex(text::trim(text));
    } catch (const Failure& error) {
        throw Failure("不是合法的十六进制: " + error.message());
    }
    if (bytes.size() != 32) {
        throw Failure(fmt::format("密钥长度应为 32 字节，实际 {}", bytes.size()));
    }
    return SecretKey(std::move(bytes));
}

void write_key(const std::filesystem::path& path, const SecretKey& key) {
    replace_file(path, "key.tmp", crypto::hex(key.bytes()),
                 {.folder = "创建身份目录失败：{}",
                  .file = "写入临时身份文件失败：{}",
                  .place = "落盘身份文件失败：{}"});
}

}  // namespace

Identity Identity::load_or_create(const std::filesystem::path& path) {
    std::optional<std::string> text;
    try {
        text = files::read_if_exists(path);
        // This Failure is caught just below, so content that isn't text is reported like a file
        // that can't be read.
        if (text && !text::is_valid_utf8(*text)) throw Failure("no text");
    } catch (const Failure& error) {
        throw Failure(fmt::format(
            "身份文件存在但无法读取，拒绝生成新身份（重新生成会让已配对的设备全部失联）：{}: {}",
            path.native(), error.message()));
    }
    if (!text) {
        auto key = SecretKey::random();
        // Store the key before returning it. If this throws, no identity is handed out that the
        // next start couldn't load again.
        write_key(path, key);
        return {path, std::move(key)};
    }
    try {
        return {path, parse_key(*text)};
    } catch (const Failure& error) {
        throw Failure(fmt::format("身份文件内容非法：{}: {}", path.native(), error.message()));
    }
}

PublicKey parse_endpoint_id(std::string_view text) {
    const auto id = text::trim(text);
    if (id.empty()) throw Failure("EndpointId 为空");
    try {
        return PublicKey::parse(id);
    } catch (const Failure& error) {
        throw Failure(fmt::format("不是合法的 EndpointId：{}: {}", id, error.message()));
    }
}

}  // namespace korvel_p2p::identity
