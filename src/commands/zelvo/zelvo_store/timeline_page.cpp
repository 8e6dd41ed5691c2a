#include "commands/zelvo/zelvo_store/timeline_page.h"

#include "base/text.h"
#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_media/registry.h"

namespace desktop_lib::commands::zelvo_store {

namespace {

constexpr std::uint64_t most_bytes = 2 * 1024 * 1024;
constexpr std::uint64_t least_bytes = 1024;
constexpr std::size_t bytes_around_event = 128;

// Removes the paths of files on this computer from a thread's events. Phones get handles instead,
// by which they can request the files.
class LocalMedia {
 public:
    LocalMedia(std::optional<std::string> codex_thread_id, const zelvo_codex::Projects& projects)
        : codex_thread_id_(std::move(codex_thread_id)), projects_(projects) {}

    void replace_in(json::Value& payload) {
        const auto local = payload["mediaLocal"];
        if (!payload.object() || !payload.object()->erase("mediaLocal") || !local.array()) return;
        if (!looked_up_) look_up();
        json::Array media;
        for (const auto& path : *local.array()) {
            if (auto reference = registered(path)) media.push_back(std::move(*reference));
        }
        payload = zelvo_media::with_media(std::move(*payload.object()), "media", std::move(media));
    }

 private:
    // Finds the thread's working folder in Codex's database. Called only if an event contains
    // media, and only once for all events of a page.
    void look_up() {
        looked_up_ = true;
        if (!codex_thread_id_) return;
        try {
            codex_home_ = codex::codex_dir();
            const auto scope = zelvo_codex::codex_thread_scope(codex::state_db_path(*codex_home_),
                                                               projects_, *codex_thread_id_);
            if (scope) root_ = text::trim(scope->cwd);
        } catch (const Failure&) {
            // Codex's home folder is unknown, so leave the media out.
        }
    }

    std::optional<json::Value> registered(const json::Value& path) const {
        if (!root_ || !path.string()) return std::nullopt;
        const auto media =
            zelvo_media::register_media(*path.string(), *root_, codex_home_, *codex_thread_id_);
        return media ? std::optional(json::encode(*media)) : std::nullopt;
    }

    const std::optional<std::string> codex_thread_id_;
    const zelvo_codex::Projects& projects_;
    bool looked_up_ = false;
    std::optional<std::filesystem::path> codex_home_;
    std::optional<std::string> root_;
};

}  // namespace

TimelinePage timeline_page(const Store& store, const TimelinePageInput& input,
                           const zelvo_codex::Projects& projects) {
    check_id("threadId", input.thread_id);
    if (input.after_seq < 0) throw Failure("afterSeq 不能小于 0");
    const auto limit = std::clamp(input.limit.value_or(100), 1u, 500u);
    const auto budget = std::clamp(input.max_bytes.value_or(most_bytes), least_bytes, most_bytes);

    auto [epoch, last_seq, codex_thread_id] =
        store.get<std::string, std::int64_t, std::optional<std::string>>(
            "读取 timeline cursor 失败",
            "SELECT epoch, last_seq, codex_thread_id FROM zelvo_threads WHERE thread_id=?1",
            {input.thread_id});
    TimelinePage page{.thread_id = input.thread_id, .epoch = std::move(epoch)};
    if (input.epoch && *input.epoch != page.epoch) {
        page.verdict = TimelineVerdict::epoch_changed;
    } else if (input.after_seq > last_seq) {
        page.verdict = TimelineVerdict::gap;
    }
    page.start_seq = page.verdict == TimelineVerdict::ok ? input.after_seq : 0;

    LocalMedia media(std::move(codex_thread_id), projects);
    std::uint64_t bytes = 0;
    bool full = false;
    // Read one event more than fits on the page, to know whether there are more.
    store.each(
        {"准备 timeline page 查询失败", "读取 timeline page 失败", "解码 timeline event 失败"},
        "SELECT thread_id, epoch, seq, operation_id, kind, payload_json, created_at"
        " FROM zelvo_timeline_events WHERE thread_id=?1 AND epoch=?2 AND seq>?3"
        " ORDER BY seq ASC LIMIT ?4",
        {input.thread_id, page.epoch, page.start_seq, limit + 1}, [&](const sqlite::Row& row) {
            bytes += row.get<std::string>(4).size() + row.get<std::string>(5).size() +
                     bytes_around_event;
            full = page.events.size() == limit || (!page.events.empty() && bytes > budget);
            if (full) return false;
            page.events.push_back(timeline_from_row(row, "timeline payload 已损坏"));
            media.replace_in(page.events.back().payload);
            return true;
        });
    page.end_seq = page.start_seq;
    if (!page.events.empty()) {
        page.start_seq = page.events.front().seq;
        page.end_seq = page.events.back().seq;
    }
    page.has_newer = full || page.end_seq < last_seq;
    return page;
}

}  // namespace desktop_lib::commands::zelvo_store
