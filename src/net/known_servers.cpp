#include "net/known_servers.h"

#include "base/files.h"
#include "base/guarded.h"
#include "base/json/records.h"
#include "net/runtime.h"

namespace korvel::known_servers {

namespace {

struct Known {
    std::vector<std::string> origins;
    std::filesystem::path file;  // Empty: the list is not saved.
};
Guarded<Known> all;

Task<void> save() {
    co_await blocking([] {
        static std::mutex in_turn;
        const std::scoped_lock lock(in_turn);
        const auto known = all.copy();
        files::write_atomic(known.file, json::to_text(known.origins));
    });
}

}  // namespace

void keep_in(const std::filesystem::path& file) {
    std::vector<std::string> origins;
    try {
        const auto text = files::read_if_exists(file);
        if (text) origins = json::read<std::vector<std::string>>(*text);
    } catch (const Failure&) {
        // If the file can't be read, start with an empty list of servers. Each server is added
        // again when it answers.
    }
    all.with([&](Known& known) { known = {std::move(origins), file}; });
}

void add(const std::string& origin) {
    const bool has_to_be_saved = all.with([&](Known& known) {
        if (std::ranges::find(known.origins, origin) != known.origins.end()) return false;
        known.origins.push_back(origin);
        return !known.file.empty();
    });
    if (has_to_be_saved) Runtime::shared().start(save()).detach();
}

bool contain(const std::string& origin) {
    return all.with([&](const Known& known) {
        return std::ranges::find(known.origins, origin) != known.origins.end();
    });
}

}  // namespace korvel::known_servers
