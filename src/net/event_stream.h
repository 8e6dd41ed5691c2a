#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::http {

// One server-sent event.
struct Event {
    std::optional<std::string> name;
    std::string data;  // The event's "data" lines, joined by line feeds.
};

// Reads a stream of server-sent events ("text/event-stream") from pieces of any size. Used by one
// task.
class EventDecoder {
 public:
    // An event may have at most `limit` bytes.
    explicit EventDecoder(std::size_t limit) : limit_(limit) {}

    // Returns the events that the piece completes; an unfinished one waits for the next call.
    // Throws a Failure for an event over the limit and for invalid UTF-8. The decoder can't be used
    // after that.
    std::vector<Event> push(std::string_view piece);

 private:
    void take_line(std::string_view line, std::vector<Event>& events);

    std::size_t limit_;
    std::string line_;  // The start of an unfinished line.
    Event event_;
    bool has_data_ = false;
    std::size_t data_size_ = 0;
};

}  // namespace korvel::http
