#pragma once

#include <optional>

#include "net/http.h"

namespace korvel::http {

// The request line and the headers of a request.
struct RequestHead {
    std::string method;
    std::string target;
    Headers headers;

    bool keep_alive = false;
    bool old_client = false;  // HTTP/1.0: doesn't understand chunked bodies.
    bool chunked = false;
    std::uint64_t length = 0;
};

// Parses a request's head, including the empty line at its end. Returns nothing if the head is
// malformed or doesn't say where the body ends.
std::optional<RequestHead> parse_head(std::string_view text);

// Separates the framing of a chunked body from its data. The body may arrive in pieces of any size.
class ChunkReader {
 public:
    // Removes framing from the start of `input`, up to the next data or the end of the body.
    // Returns false if the framing is malformed.
    bool skip_framing(std::string_view& input);

    // Returns how much data of the current chunk is left, or 0 while its size is being read.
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

// Returns the status line and the headers of a response, without the empty line after them. Line
// breaks inside values become blanks, so that no value can add a line.
std::string response_head(int status, const Headers& headers);

}  // namespace korvel::http
