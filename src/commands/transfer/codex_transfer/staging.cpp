#include "commands/transfer/codex_transfer/staging.h"

#include <unistd.h>

namespace desktop_lib::commands::codex_transfer {

using namespace std::chrono_literals;
using std::filesystem::path;

namespace {

constexpr std::string_view name_start = "korvel-transfer-";
std::atomic<bool> closed = false;

std::string own_name_start() {
    return fmt::format("{}{}-", name_start, getpid());
}

std::vector<path> stagings_named(std::string_view start) {
    std::vector<path> stagings;
    try {
        for (auto& entry : files::entries(std::filesystem::temp_directory_path())) {
            if (entry.filename().native().starts_with(start)) stagings.push_back(std::move(entry));
        }
    } catch (const std::exception&) {
        // The folder for temporary files can't be read, so we can't delete anything in it.
    }
    return stagings;
}

}  // namespace

Staging::Staging() : folder_(own_name_start()), lock_(files::Lock::take(folder_.path(), 0ms)) {
    if (closed) throw Failure("the program ends");
}

void close_stagings() {
    closed = true;
    for (const auto& staging : stagings_named(own_name_start())) {
        // This may fail if another task still writes into the folder. Then Korvel deletes the
        // folder the next time it starts.
        std::error_code ignored;
        std::filesystem::remove_all(staging, ignored);
    }
}

void delete_abandoned_stagings() {
    for (const auto& staging : stagings_named(name_start)) {
        try {
            if (files::Lock::take(staging, 0ms, files::Links::refuse)) files::remove_tree(staging);
        } catch (const Failure&) {
            // Skip the folder: it belongs to another user.
        }
    }
}

}  // namespace desktop_lib::commands::codex_transfer
