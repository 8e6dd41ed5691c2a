#include "commands/zelvo/zelvo_scratch.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/times.h"

namespace desktop_lib::commands::zelvo_scratch {

using files::Path;

namespace {

void make(const Path& folder) {
    try {
        files::make_folders(folder);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("创建临时会话目录失败：{}", failure.message()));
    }
}

Path resolved(const Path& folder) {
    try {
        return paths::canonical(folder);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("临时会话目录无法访问：{}", failure.message()));
    }
}

std::string zelvo_scratch_root() {
    const auto home = paths::home_folder();
    if (!home) throw Failure("读取用户主目录失败");
    return paths::text_of(*home / "Documents/Codex");
}

}  // namespace

Path resolve_scratch_cwd(const Path& root, const std::string& thread_key) {
    make(root);
    const auto real_root = resolved(root);
    const auto name = "zelvo-" + crypto::sha256_hex(thread_key).substr(0, 12);

    // The thread's folder is inside a folder that is named after a day, such as "2026-03-07".
    // Search the folders of all days. If the thread has several folders, use the latest one.
    std::optional<Path> found;
    for (const auto& day : files::entries_or_none(real_root)) {
        auto folder = day / name;
        if (files::is_folder(folder) && (!found || *found < folder)) found = std::move(folder);
    }
    if (!found) {
        found = real_root / times::date_text(times::local_now().date()) / name;
        make(*found);
    }
    return resolved(*found);
}

void add_commands(Commands& commands) {
    commands.in_background("zelvo_scratch_root", zelvo_scratch_root);
}

}  // namespace desktop_lib::commands::zelvo_scratch
