#pragma once

#include "commands/proxy/codex_http_proxy/events.h"

namespace desktop_lib::commands::codex_http_proxy {

// Measures an answer while it passes: its size, the tokens, whether the model reasons or writes. It
// looks for a few marks in the raw bytes and remembers only the last of them, so that an answer of
// any length and form costs nearly nothing.
class Meter {
 public:
    explicit Meter(EndEventGuard& running);

    void take(std::string_view piece);
    // The answer has come to its proper end.
    void finish();

 private:
    // Enough for every mark, and for a number behind it.
    static constexpr std::size_t tail_size = 64;

    // A stretch of the answer. What stands before `old` has been looked at with the pieces before.
    struct Window {
        std::string_view text;
        std::size_t old;
    };
    void look(Window window, std::size_t first, std::size_t last);
    void count_delta(Window window, std::size_t underscore);
    void read_usage(std::string_view text, std::size_t underscore, bool more_may_follow);
    void keep_tail(std::string_view piece);

    EndEventGuard& running_;

    std::array<char, tail_size> tail_;
    std::size_t tail_length_ = 0;

    std::optional<std::uint64_t> input_tokens_, cached_tokens_, output_tokens_;
    // Events that carry some text or reasoning stand for the tokens until the service reports their
    // number. They count when their line has ended.
    std::uint64_t deltas_ = 0, waiting_deltas_ = 0;
    std::size_t lines_end_ = 0;  // Of the piece just taken.

    std::optional<times::Steady> first_piece_at_;
    times::Steady last_progress_at_;
};

}  // namespace desktop_lib::commands::codex_http_proxy
