#pragma once

#include <optional>

#include "net/http.h"

namespace korvel::http {

// What stands before a request's body.
struct RequestHead {
    std::string method;
    std::string target;
    Headers headers;

    bool keep_alive = false;
    bool old_client = false;  // HTTP/1.0: understands no chunks.
    bool chunked = false;
    std::uint64_t length = 0;
};

// Reads the head, its last empty line included. Nothing when it is malformed, or when it leaves
// open where the body ends.
std::optional<RequestHead> parse_head(std::string_view text);

// Takes the framing of a chunked body apart from its data, in pieces of any size.
class ChunkReader {
 public:
    // Removes framing from the start of `input`, up to the next data or the end of the body. False
    // when it is malformed.
    bool skip_framing(std::string_view& input);

    // Of the present chunk; none while its size is still being read.
    std::uint64_t data_left() const { return place_ == Place::data ? data_left_ : 0; }
    void data_taken(std::uint64_t size) { data_left_ -= size; }
    bool ended() const { return place_ == Place::ended; }

 private:
    enum class Place {
        size,
        extension,
        size_end,
        data,
        data_end,
        data_line_end,
        trailer_start,
        trailer,
        trailer_end,
        last_end,
        ended,
    };

    Place place_ = Place::size;
    std::uint64_t data_left_ = 0;
    int digits_ = 0;
};

// The first line and the lines of an answer, without the empty line. Line breaks inside values
// become blanks, so that no value can add a line.
std::string answer_head(int status, const Headers& headers);

}  // namespace korvel::http
