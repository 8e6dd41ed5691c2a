#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::http {

// One server-sent event.
struct Event {
    std::optional<std::string> name;
    std::string data;  // Its lines, joined by line feeds.
};

// Reads a stream of server-sent events ("text/event-stream") from pieces of any size. Used by one
// task.
class EventDecoder {
 public:
    // The limit holds for what one event takes while it arrives.
    explicit EventDecoder(std::size_t limit) : limit_(limit) {}

    // The events that the piece completes; an unfinished one waits for the next. Throws a Failure
    // at an event over the limit and at invalid UTF-8: the stream is of no use then.
    std::vector<Event> push(std::string_view piece);

 private:
    void take_line(std::string_view line, std::vector<Event>& events);

    std::size_t limit_;
    std::string line_;  // Its start, while the rest is to come.
    Event event_;
    bool has_data_ = false;
    std::size_t data_size_ = 0;
};

}  // namespace korvel::http
