#include "commands/desktop/self_update/package.h"

#include <sys/stat.h>
#include <zlib.h>

#include <span>

#include "base/crypto.h"
#include "base/log.h"
#include "base/process.h"
#include "base/tar.h"
#include "base/version.h"
#include "commands/desktop/self_update/signature.h"
#include "deployment.h"

namespace desktop_lib::commands::self_update {

using namespace std::chrono_literals;

namespace {

using files::Path;

Path manifest_path(const Path& cache) {
    return cache / "manifest.json";
}
Path package_path(const Path& cache) {
    return cache / "korvel.tar.gz";
}

// Locked while the cached update is read or replaced, so that the package and its manifest always
// belong together.
std::mutex& cache_lock() {
    static std::mutex lock;
    return lock;
}

void check_genuine(const Manifest& manifest, std::string_view content) {
    const auto signature = crypto::from_base64(manifest.signature);
    const auto key = crypto::from_base64(deployment::update_key());
    check_signature(content, manifest.version, signature.value_or(""), key.value_or(""));
}

// Unpacks gzip data piece by piece.
class Unpacked {
 public:
    explicit Unpacked(std::string_view packed) {
        constexpr int only_gzip = 15 + 16;
        if (inflateInit2(&stream_, only_gzip) != Z_OK) throw Failure("内存不足");
        stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
        stream_.avail_in = packed.size();
    }
    Unpacked(const Unpacked&) = delete;
    ~Unpacked() { inflateEnd(&stream_); }

    // Fills the block. Returns fewer bytes only at the end.
    std::size_t read(std::span<char> block) {
        stream_.next_out = reinterpret_cast<Bytef*>(block.data());
        stream_.avail_out = block.size();
        int state = Z_OK;
        while (state == Z_OK && stream_.avail_out > 0) state = inflate(&stream_, Z_NO_FLUSH);
        if (state != Z_OK && state != Z_STREAM_END) throw Failure("更新包不完整");
        return block.size() - stream_.avail_out;
    }

 private:
    z_stream stream_{};
};

// Returns whether two ELF files run on the same kind of computer. Their first bytes contain the
// format and the word length, bytes 18 and 19 the processor.
bool run_on_same_machine(std::string_view a, std::string_view b) {
    return a.size() >= 20 && b.size() >= 20 && a.substr(0, 5) == b.substr(0, 5) &&
           a.substr(18, 2) == b.substr(18, 2);
}

// Runs a program whose file has just been written. The system refuses that while a process has the
// file open for writing. A process that another thread is starting inherits our open files and
// closes them a moment later, so try again.
process::Result run_new_program(const process::Command& command) {
    for (int tries = 1;; ++tries) {
        try {
            return process::run(command, 30s);
        } catch (const SystemFailure& failure) {
            if (failure.reason != std::errc::text_file_busy || tries == 100) throw;
        }
        std::this_thread::sleep_for(10ms);
    }
}

// Throws a Failure if the new program can't start on this computer, for example because it needs
// other versions of libraries.
void check_starts(const Path& program) {
    // This command only prints a text, without using files, the display or a running Korvel. Later
    // versions have to keep it, because this version runs them with it.
    const std::vector<std::string> arguments{"--desktop-cli", "", "--help"};
    // Let the dynamic linker look for all functions now, not when they are first called.
    const auto result = run_new_program({program, arguments, {{"LD_BIND_NOW", "1"}}});
    if (result.exit.succeeded()) return;
    log_line("[self-update] the new program doesn't start: {}", result.errors);
    throw Failure("更新包不适用于这台电脑");
}

}  // namespace

bool is_newer_than_this(const std::string& version) {
    const auto offered = Version::parse(version);
    return offered && *offered > *Version::parse(deployment::version);
}

std::unique_ptr<files::Replacement> begin_package(const Path& cache) {
    files::make_private_folder(cache);
    const auto name = package_path(cache).filename().string() + ".part";
    files::remove_file(cache / name);
    return std::make_unique<files::Replacement>(package_path(cache), name);
}

void keep_package(const Path& cache, files::Replacement& package, Manifest manifest) {
    const auto content = files::read(package.temporary_path());
    try {
        check_genuine(manifest, content);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("更新包签名校验失败: {}", failure.message()));
    }
    manifest.sha256 = crypto::sha256_hex(content);
    manifest.size = content.size();
    const std::scoped_lock lock(cache_lock());
    package.commit();
    files::write_atomic(manifest_path(cache), json::to_text(manifest));
}

std::optional<CachedPackage> read_cache(const Path& cache) {
    const std::scoped_lock lock(cache_lock());
    const auto manifest_text = files::read_if_exists(manifest_path(cache));
    if (!manifest_text) return std::nullopt;
    try {
        const auto manifest = json::read<Manifest>(*manifest_text);
        auto content = files::read(package_path(cache), largest_package);
        check_genuine(manifest, content);
        if (is_newer_than_this(manifest.version) && manifest.size == content.size() &&
            manifest.sha256 == crypto::sha256_hex(content)) {
            return CachedPackage{manifest, std::move(content)};
        }
    } catch (const Failure& failure) {
        log_line("[self-update] the cached package is of no use: {}", failure.message());
    }
    files::remove_file(manifest_path(cache));
    files::remove_file(package_path(cache));
    return std::nullopt;
}

void install_program(std::string_view package, const Path& program) {
    Unpacked unpacked(package);
    tar::Reader archive([&](std::span<char> block) { return unpacked.read(block); });
    const auto member = archive.next();
    if (!member || member->path != "korvel" || !member->is_file) {
        throw Failure("更新包里没有 Korvel 程序");
    }
    auto left = member->size;
    const auto next_piece = [&] {
        constexpr std::uint64_t most_at_once = 1 << 20;
        std::string piece(std::min(left, most_at_once), '\0');
        if (archive.read(piece) != piece.size()) throw Failure("更新包不完整");
        left -= piece.size();
        return piece;
    };
    const auto start = next_piece();
    if (!run_on_same_machine(start, files::Reader(program).read(0, 20))) {
        throw Failure("更新包不适用于这台电脑");
    }

    // Use a fixed name, so that the next installation can delete this file if the program ends
    // here.
    const std::string temporary_name = ".korvel-update";
    files::remove_file(program.parent_path() / temporary_name);
    files::Replacement replacement(program, temporary_name);
    replacement.write(start);
    while (left > 0) replacement.write(next_piece());
    if (chmod(replacement.temporary_path().c_str(), 0755) != 0) throw SystemFailure(errno);
    replacement.keep();  // Closes the file, so that it can be run.
    try {
        check_starts(replacement.temporary_path());
        replacement.commit();
    } catch (const Failure&) {
        files::remove_file(replacement.temporary_path());
        throw;
    }
}

}  // namespace desktop_lib::commands::self_update
