#include "commands/proxy/codex_proxy_log.h"

#include <condition_variable>
#include <thread>

#include "base/files.h"
#include "base/log.h"
#include "base/times.h"
#include "commands/proxy/daily_logs.h"
#include "commands/proxy/proxy_usage.h"

namespace desktop_lib::commands::codex_proxy_log {

using codex_http_proxy::ProxyEvent;

namespace {

constexpr std::size_t most_waiting = 1024;
constexpr std::chrono::milliseconds pause(20);  // The shortest time between two writes.
constexpr std::chrono::days kept_days(7);       // Besides today's log.

struct ProxyLogLine : ProxyEvent {
    times::ZonedTime ended_at;
    std::string ts;  // `ended_at` as text, made when the line is written.

    static constexpr auto fields = std::tuple{
        json::required("ts", &ProxyLogLine::ts),
        json::required("id", &ProxyEvent::id),
        json::required("method", &ProxyEvent::method),
        json::required("path", &ProxyEvent::path),
        json::optional("status", &ProxyEvent::status),
        json::required("bytesIn", &ProxyEvent::bytes_in),
        json::optional("bytesSent", &ProxyEvent::bytes_sent),
        json::optional("bytesOut", &ProxyEvent::bytes_out),
        json::optional("encoding", &ProxyEvent::encoding),
        json::optional("images", &ProxyEvent::images),
        json::optional("files", &ProxyEvent::files),
        json::optional("assetBytes", &ProxyEvent::asset_bytes),
        json::left_out("assetsMs", &ProxyEvent::assets_ms),
        json::left_out("gwMs", &ProxyEvent::gw_ms),
        json::left_out("upMs", &ProxyEvent::up_ms),
        json::left_out("readyMs", &ProxyEvent::ready_ms),
        json::optional("ttfbMs", &ProxyEvent::ttfb_ms),
        json::optional("durMs", &ProxyEvent::dur_ms),
        json::optional("uploadMs", &ProxyEvent::upload_ms),
        json::optional("tokensOut", &ProxyEvent::tokens_out),
        json::optional("inputTokens", &ProxyEvent::input_tokens),
        json::optional("cachedTokens", &ProxyEvent::cached_tokens),
        json::optional("threadHash", &ProxyEvent::thread_hash),
        json::left_out("requestKind", &ProxyEvent::request_kind),
        json::left_out("routingReason", &ProxyEvent::routing_reason),
        json::optional("requestId", &ProxyEvent::request_id),
        json::optional("upstreamRequestId", &ProxyEvent::upstream_request_id),
        json::optional("error", &ProxyEvent::error),
        json::optional("failure", &ProxyEvent::failure),
        json::left_out("upstreamId", &ProxyEvent::upstream_id),
        json::left_out("upstreamLabel", &ProxyEvent::upstream_label),
        json::left_out("model", &ProxyEvent::model),
        json::left_out("reasoningEffort", &ProxyEvent::reasoning_effort),
    };
};

// Deletes the logs that are more than a week old, if the statistics already include them.
void delete_old(const std::filesystem::path& folder, std::chrono::year_month_day today,
                const std::set<std::string>& counted) {
    const auto oldest = times::date_text(std::chrono::sys_days(today) - kept_days);
    for (const auto& [date, path] : daily_logs(folder)) {
        if (date < oldest && counted.contains(date)) files::remove_file(path);
    }
}

// Writes the log on its own thread. `add` can be called from any thread.
class Writer {
 public:
    explicit Writer(Folders folders)
        : folders_(std::move(folders)), thread_([this] { write_lines(); }) {}
    ~Writer() {
        {
            const std::scoped_lock lock(mutex_);
            closed_ = true;
        }
        changed_.notify_one();
        thread_.join();
    }

    void add(const ProxyEvent& end) {
        bool wake;
        {
            const std::scoped_lock lock(mutex_);
            if (waiting_.size() == most_waiting) return;
            waiting_.push_back({end, times::local_now()});
            wake = waiting_.size() == 1 || waiting_.size() == most_waiting / 2;
        }
        if (wake) changed_.notify_one();
    }

 private:
    using Lines = std::vector<ProxyLogLine>;

    // Waits for lines and returns them, or none once the writer is closed. After a quiet time, the
    // first line is returned at once. Lines that follow shortly after are returned together.
    Lines next() {
        std::unique_lock lock(mutex_);
        changed_.wait_until(lock, written_at_ + pause,
                            [&] { return closed_ || waiting_.size() >= most_waiting / 2; });
        changed_.wait(lock, [&] { return closed_ || !waiting_.empty(); });
        return std::exchange(waiting_, {});
    }

    void write_lines() {
        for (Lines lines; !(lines = next()).empty();) {
            for (auto& line : lines) line.ts = times::to_rfc3339(line.ended_at);
            const auto held = lock_log();
            const auto today = times::local_now().date();
            if (today != last_day_) begin_day(today);
            write(folders_.logs / fmt::format("proxy-{}.jsonl", times::date_text(today)), lines);
            written_at_ = std::chrono::steady_clock::now();
        }
    }

    static void write(const files::Path& file, std::span<const ProxyLogLine> lines) {
        std::string text;
        for (const auto& line : lines) text += json::to_text(line) + "\n";
        try {
            // The folder may be missing: users delete it to clear their logs.
            files::make_private_folder(file.parent_path());
            files::append(file, text);
            files::make_private(file);
        } catch (const Failure& failure) {
            if (lines.size() == 1) {
                return log_line("[codex-proxy] a line of the request log is lost: {}",
                                failure.what());
            }
            // Write the lines one by one, because the disk may have room for some of them.
            for (const auto& line : lines) write(file, {&line, 1});
        }
    }

    void begin_day(std::chrono::year_month_day today) {
        last_day_ = today;
        try {
            delete_old(folders_.logs, today, proxy_usage::refresh(folders_).sealed);
        } catch (const Failure& failure) {
            log_line("[codex-proxy] old request logs stay: {}", failure.what());
        }
    }

    const Folders folders_;
    std::optional<std::chrono::year_month_day> last_day_;
    std::chrono::steady_clock::time_point written_at_;

    std::mutex mutex_;  // Guards `waiting_` and `closed_`.
    Lines waiting_;
    bool closed_ = false;
    std::condition_variable changed_;

    std::thread thread_;
};

}  // namespace

codex_http_proxy::EventLog start(const Folders& folders) {
    try {
        files::make_private_folder(folders.logs);
    } catch (const Failure&) {
        // Ignore the failure: the proxy works without a log, too.
        return {};
    }
    return [writer = std::make_shared<Writer>(folders)](const auto& end) { writer->add(end); };
}

}  // namespace desktop_lib::commands::codex_proxy_log
