/*
 * Turns the text of a request head into a RequestHead, follows the framing of a chunked body, and
 * builds the text of a response head. Beast's callbacks copy the request line and fields during
 * `put`; what the head says about the body is read from the parser afterwards. `ChunkReader`
 * remembers its place between calls: the caller lets `skip_framing` strip framing, takes up to
 * `data_left` bytes, reports them with `data_taken` and calls again until `ended`.
 */
#include "net/http_head.h"

#include <ctime>

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/status.hpp>

#include "base/text.h"

namespace korvel::http {

namespace beast = boost::beast;

namespace {

// Uses Beast's parser to fill a RequestHead. Reads no bodies.
class HeadParser : public beast::http::basic_parser<true> {
 public:
    explicit HeadParser(RequestHead& head) : head_(head) {}

 private:
    using Error = beast::error_code;
    using Text = beast::string_view;

    void on_request_impl(beast::http::verb, Text method, Text target, int version,
                         Error&) override {
        head_.method.assign(method.data(), method.size());
        head_.target.assign(target.data(), target.size());
        // Beast gives the version as major times ten plus minor: HTTP/1.0 is 10, HTTP/1.1 is 11.
        head_.old_client = version < 11;
    }
    void on_field_impl(beast::http::field, Text name, Text value, Error&) override {
        head_.headers.add(std::string(name.data(), name.size()),
                          std::string(value.data(), value.size()));
    }
    void on_header_impl(Error&) override {}
    void on_finish_impl(Error&) override {}

    void on_response_impl(int, Text, int, Error&) override {}
    void on_body_init_impl(const boost::optional<std::uint64_t>&, Error&) override {}
    std::size_t on_body_impl(Text, Error&) override { return 0; }
    void on_chunk_header_impl(std::uint64_t, Text, Error&) override {}
    std::size_t on_chunk_body_impl(std::uint64_t, Text, Error&) override { return 0; }

    RequestHead& head_;
};

// Blanks out line breaks and NUL bytes in both name and value. The scan begins at `start`, so the
// line breaks that end earlier lines stay. In "a\r\nb", two blanks replace the break.
void append_line(std::string& text, std::string_view name, std::string_view value) {
    const auto append = [&](std::string_view part) {
        const auto start = text.size();
        text += part;
        for (auto i = start; i < text.size(); ++i) {
            if (text[i] == '\r' || text[i] == '\n' || text[i] == '\0') text[i] = ' ';
        }
    };
    append(name);
    text += ": ";
    append(value);
    text += "\r\n";
}

// Returns the current time as "Tue, 15 Nov 1994 08:12:31 GMT". Formats it only once a second.
std::string_view date_now() {
    // Kept per thread, so no lock is needed. The returned view points into this buffer, which a
    // later call may overwrite, so copy the text before calling again.
    thread_local std::time_t made_at = 0;
    thread_local std::array<char, 32> text;
    timespec now;
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
    if (now.tv_sec != made_at) {
        made_at = now.tv_sec;
        static constexpr auto days = "SunMonTueWedThuFriSat";
        static constexpr auto months = "JanFebMarAprMayJunJulAugSepOctNovDec";
        std::tm parts;
        ::gmtime_r(&now.tv_sec, &parts);
        // `{:.3}` takes three characters from the offset: weekday 2 starts at 6 and gives "Tue".
        // No NUL is written, hence the explicit length below.
        fmt::format_to(text.data(), "{:.3}, {:02} {:.3} {:04} {:02}:{:02}:{:02} GMT",
                       days + parts.tm_wday * 3, parts.tm_mday, months + parts.tm_mon * 3,
                       parts.tm_year + 1900, parts.tm_hour, parts.tm_min, parts.tm_sec);
    }
    return {text.data(), 29};
}

}  // namespace

std::optional<RequestHead> parse_head(std::string_view text) {
    std::optional<RequestHead> head(std::in_place);
    HeadParser parser(*head);
    // Beast's default limits would turn a long head or a large Content-Length into a parse error.
    // Without them, limiting the sizes is up to the caller.
    parser.header_limit(std::numeric_limits<std::uint32_t>::max());
    parser.body_limit(boost::none);
    beast::error_code error;
    parser.put({text.data(), text.size()}, error);
    if (error || !parser.is_header_done()) return std::nullopt;

    head->keep_alive = parser.keep_alive();
    head->chunked = parser.chunked();
    // A request with neither Content-Length nor chunked coding has no body, hence 0.
    head->length = parser.content_length().value_or(0);
    // Refuse every coding except "chunked", because nothing says where such a body ends.
    if (!head->chunked && head->headers.find("transfer-encoding")) return std::nullopt;
    return head;
}

// Takes one byte per turn, so a call may stop anywhere, even between '\r' and '\n'. For
// "5\r\nhello\r\n0\r\n\r\n", the first call removes "5\r\n"; once the 5 bytes are taken, the next
// call removes the rest and reaches `ended`. True can also mean that the input ran out within the
// framing.
bool ChunkReader::skip_framing(std::string_view& input) {
    // `data_taken` only counts down, so the end of a chunk's data is noticed here.
    if (place_ == Place::data && data_left_ == 0) place_ = Place::data_end;
    while (!input.empty() && place_ != Place::data && place_ != Place::ended) {
        const char c = input.front();
        input.remove_prefix(1);
        switch (place_) {
            case Place::size:
                if (const auto digit = text::hex_value(c); digit >= 0) {
                    // Fifteen hex digits, leading zeros included, are at most 60 bits, so the size
                    // can't overflow. "1a" gives 1, then 1 * 16 + 10 = 26.
                    if (++digits_ > 15) return false;
                    data_left_ = data_left_ * 16 + digit;
                    break;
                }
                if (digits_ == 0) return false;
                if (c == '\r') {
                    place_ = Place::size_end;
                } else if (c == ';' || c == ' ' || c == '\t') {
                    place_ = Place::extension;
                } else {
                    return false;
                }
                break;
            case Place::extension:
                if (c == '\n') return false;
                if (c == '\r') place_ = Place::size_end;
                break;
            case Place::size_end:
                if (c != '\n') return false;
                // Size 0 marks the last chunk. `data_left_` needs no reset for the next size,
                // because the data has to be used up first.
                place_ = data_left_ > 0 ? Place::data : Place::trailer_start;
                digits_ = 0;
                break;
            case Place::data_end:
                if (c != '\r') return false;
                place_ = Place::data_line_end;
                break;
            case Place::data_line_end:
                if (c != '\n') return false;
                place_ = Place::size;
                break;
            case Place::trailer_start:
                // An empty line ends the body. Trailer fields are skipped, not stored.
                place_ = c == '\r' ? Place::last_end : Place::trailer;
                break;
            case Place::trailer:
                if (c == '\r') place_ = Place::trailer_end;
                break;
            case Place::trailer_end:
                if (c != '\n') return false;
                place_ = Place::trailer_start;
                break;
            case Place::last_end:
                if (c != '\n') return false;
                place_ = Place::ended;
                break;
            case Place::data:
            case Place::ended:
                break;
        }
    }
    return true;
}

std::string response_head(int status, const Headers& headers) {
    std::string text;
    text.reserve(512);
    text += "HTTP/1.1 ";
    text += std::to_string(status);
    text += ' ';
    // A status that Beast doesn't know gets no reason, but the blank after the number stays,
    // because the status line requires it.
    const auto known = beast::http::int_to_status(status);
    if (known != beast::http::status::unknown) {
        const auto reason = beast::http::obsolete_reason(known);
        text.append(reason.data(), reason.size());
    }
    text += "\r\n";
    for (const auto& [name, value] : headers) {
        // Skip these: the server sets them itself, because they say where the response ends.
        if (same_name(name, "content-length") || same_name(name, "transfer-encoding") ||
            same_name(name, "connection")) {
            continue;
        }
        append_line(text, name, value);
    }
    if (!headers.find("date")) append_line(text, "date", date_now());
    return text;
}

}  // namespace korvel::http
