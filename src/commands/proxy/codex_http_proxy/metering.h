#pragma once

#include "commands/proxy/codex_http_proxy/events.h"

namespace desktop_lib::commands::codex_http_proxy {

// Measures a response while it is forwarded: its size, its tokens, and whether the model is
// reasoning or writing. To be fast for responses of any length, it doesn't parse them, but searches
// the raw bytes for a few marks, such as `_tokens":`.
class Meter {
 public:
    explicit Meter(EndEventGuard& running);

    void take(std::string_view piece);
    // Call this when the response has arrived completely.
    void finish();

 private:
    // How many bytes are kept from the end of a piece. The next piece may continue a text that
    // begins there, such as `"output_tokens": 1234`.
    static constexpr std::size_t tail_size = 64;

    // A part of the response. The text before position `old` has already been searched.
    struct Window {
        std::string_view text;
        std::size_t old;
    };
    void search(Window window, std::size_t first, std::size_t last);
    void count_delta(Window window, std::size_t underscore);
    void read_usage(std::string_view text, std::size_t underscore, bool more_may_follow);
    void keep_tail(std::string_view piece);

    EndEventGuard& running_;

    std::array<char, tail_size> tail_;
    std::size_t tail_length_ = 0;

    std::optional<std::uint64_t> input_tokens_, cached_tokens_, output_tokens_;
    // How many events with text or reasoning have arrived. This serves as the number of tokens
    // until the service reports the real one. `waiting_deltas_` counts events whose line is still
    // incomplete.
    std::uint64_t deltas_ = 0, waiting_deltas_ = 0;
    std::size_t lines_end_ = 0;  // The end of the last complete line in the piece.

    std::optional<times::Steady> first_piece_at_;
    times::Steady last_progress_at_;
};

}  // namespace desktop_lib::commands::codex_http_proxy
