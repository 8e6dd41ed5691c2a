#include "net/event_stream.h"

#include "base/failure.h"
#include "base/text.h"

namespace korvel::http {

std::vector<Event> EventDecoder::push(std::string_view piece) {
    std::vector<Event> events;
    while (!piece.empty()) {
        const auto end = piece.find('\n');
        const auto part = piece.substr(0, end == piece.npos ? end : end + 1);
        piece.remove_prefix(part.size());
        if (line_.size() + part.size() + data_size_ > limit_) {
            throw Failure("单条流式响应过大。");
        }
        if (end == part.npos || !line_.empty()) line_ += part;
        if (end == part.npos) break;
        take_line(line_.empty() ? part : line_, events);
        line_.clear();
    }
    return events;
}

void EventDecoder::take_line(std::string_view line, std::vector<Event>& events) {
    if (!text::is_valid_utf8(line)) throw Failure("流式响应编码错误。");
    // Only a line feed ends a line. A carriage return inside the line is part of its text.
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);

    if (line.empty()) {
        if (has_data_) events.push_back(std::move(event_));
        event_ = {};
        has_data_ = false;
        data_size_ = 0;
    } else if (line.starts_with("event:")) {
        event_.name = text::trim(line.substr(6));
    } else if (line.starts_with("data:")) {
        line.remove_prefix(line.starts_with("data: ") ? 6 : 5);
        if (has_data_) event_.data += '\n';
        event_.data += line;
        has_data_ = true;
        data_size_ += line.size() + 1;
    }
}

}  // namespace korvel::http
