#include "commands/proxy/codex_http_proxy/metering.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view delta_end = "_text.delta";
constexpr std::string_view usage_end = "_tokens\":";

// Returns the number at the beginning of the text, after any blanks. If more of the response may
// follow, digits at the end of the text may be incomplete, so they aren't a number yet.
std::optional<std::uint64_t> leading_number(std::string_view text, bool more_may_follow) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    std::uint64_t number = 0;
    const auto* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || (more_may_follow && read.ptr == end)) return std::nullopt;
    return number;
}

}  // namespace

Meter::Meter(EndEventGuard& running) : running_(running), last_progress_at_(times::steady_now()) {}

void Meter::take(std::string_view piece) {
    auto& known = running_.known;
    const auto now = times::steady_now();
    if (!first_piece_at_) first_piece_at_ = now;
    *known.bytes_out += piece.size();

    const void* line_feed = ::memrchr(piece.data(), '\n', piece.size());
    lines_end_ = line_feed ? static_cast<const char*>(line_feed) - piece.data() + 1 : 0;
    if (lines_end_ > 0) deltas_ += std::exchange(waiting_deltas_, 0);

    // A text such as `_tokens":` may be spread over two pieces. So first search the end of the
    // previous piece together with the beginning of this one. Then search the rest.
    const auto phase_before = known.phase;
    constexpr std::size_t seam_size = 48;
    const auto early = std::min(seam_size, piece.size());
    std::array<char, tail_size + 3 * seam_size> seam;
    const auto old = tail_length_;
    const auto added = piece.copy(seam.data() + old, seam.size() - old);
    std::memcpy(seam.data(), tail_.data(), old);
    search({{seam.data(), old + added}, old}, 0, old + early);
    search({piece, 0}, early, piece.size());
    keep_tail(piece);

    known.tokens_out = output_tokens_.value_or(0) > 0 ? *output_tokens_ : deltas_;
    if (input_tokens_.value_or(0) > 0) known.input_tokens = input_tokens_;
    if (cached_tokens_) known.cached_tokens = cached_tokens_;

    if (known.phase == phase_before && now - last_progress_at_ < 350ms) return;
    last_progress_at_ = now;
    running_.show_progress(ms_since(*first_piece_at_));
}

void Meter::finish() {
    const std::string_view rest(tail_.data(), tail_length_);
    for (auto at = rest.find('_'); at != rest.npos; at = rest.find('_', at + 1)) {
        if (rest.substr(at).starts_with(usage_end)) read_usage(rest, at, false);
    }
    if (output_tokens_) running_.known.tokens_out = output_tokens_;
    running_.known.input_tokens = input_tokens_;
    running_.known.cached_tokens = cached_tokens_;
}

// Searches for `_text.delta` and `_tokens":`. Looks for the underscore first, because underscores
// are rare in a response.
void Meter::search(Window window, std::size_t first, std::size_t last) {
    const auto text = window.text;
    while (first < last) {
        const void* found = std::memchr(text.data() + first, '_', last - first);
        if (!found) return;
        const std::size_t underscore = static_cast<const char*>(found) - text.data();
        const auto rest = text.substr(underscore);
        if (rest.starts_with(delta_end)) count_delta(window, underscore);
        if (rest.starts_with(usage_end)) read_usage(text, underscore, true);
        first = underscore + 1;
    }
}

void Meter::count_delta(Window window, std::size_t underscore) {
    const auto end = underscore + delta_end.size();
    if (end <= window.old) return;
    const auto before = window.text.substr(0, underscore);
    // The name of an event appears twice: in its "event:" line, and in its data, where it follows a
    // quote. Count only the name in the data.
    const bool writes = before.ends_with("\"response.output");
    if (!writes && !before.ends_with("\"response.reasoning") &&
        !before.ends_with("\"response.reasoning_summary")) {
        return;
    }
    running_.known.phase = writes ? ProxyPhase::writing : ProxyPhase::reasoning;
    ++(end - window.old <= lines_end_ ? deltas_ : waiting_deltas_);
}

void Meter::read_usage(std::string_view text, std::size_t underscore, bool more_may_follow) {
    const auto number = leading_number(text.substr(underscore + usage_end.size()), more_may_follow);
    if (!number) return;
    const auto before = text.substr(0, underscore);
    if (before.ends_with("\"input")) input_tokens_ = number;
    if (before.ends_with("\"cached")) cached_tokens_ = number;
    if (before.ends_with("\"output")) output_tokens_ = number;
}

void Meter::keep_tail(std::string_view piece) {
    const auto added = std::min(piece.size(), tail_size);
    const auto kept = std::min(tail_length_, tail_size - added);
    std::memmove(tail_.data(), tail_.data() + tail_length_ - kept, kept);
    std::memcpy(tail_.data() + kept, piece.data() + piece.size() - added, added);
    tail_length_ = kept + added;
}

}  // namespace desktop_lib::commands::codex_http_proxy
