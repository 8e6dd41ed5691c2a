#include "commands/transfer/codex_transfer/staging.h"

namespace desktop_lib::commands::codex_transfer {

using namespace std::chrono_literals;

namespace {

constexpr auto name_start = "korvel-transfer-";

void delete_if_abandoned(const std::filesystem::path& path) {
    try {
        if (files::Lock::take(path, 0ms, files::Links::refuse)) files::remove_tree(path);
    } catch (const Failure&) {
        // It belongs to another user.
    }
}

}  // namespace

Staging::Staging() : folder_(name_start), lock_(files::Lock::take(folder_.path(), 0ms)) {}

void delete_abandoned_stagings() {
    try {
        for (const auto& path : files::entries(std::filesystem::temp_directory_path())) {
            if (path.filename().native().starts_with(name_start)) delete_if_abandoned(path);
        }
    } catch (const std::exception&) {
        // Without a folder for temporary files there is nothing in it.
    }
}

}  // namespace desktop_lib::commands::codex_transfer
