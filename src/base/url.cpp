/*
 * Parses web and other addresses into their parts, resolves relative ones against a base, and
 * writes them back as text. A parser cleans its input first, then its read functions each take a
 * piece from the front of the same remaining text and fill in one result; a false return makes the
 * whole parse fail. The scheme must be read first, because it decides how slashes, hosts and
 * encoding are treated. Every successful parse ends with the query and fragment. The form
 * functions at the end share only the character helpers and the percent decoding.
 */
#include "base/url.h"

#include <arpa/inet.h>
#include <unicode/idna.h>

#include "base/text.h"

namespace korvel {

namespace {

// ---- Characters

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
bool is_letter(char c) {
    // Setting bit 0x20 turns an ASCII capital into its small letter: 'A' (0x41) becomes 'a'
    // (0x61). The neighbours '@' and '[' become 0x60 and 0x7B, just outside the range.
    return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}

// Encodes control characters, everything beyond ASCII, and the characters in `also`.
std::string percent_encoded(std::string_view text, std::string_view also) {
    // A '%' is encoded only if `also` contains it, so codes that are already in the text aren't
    // encoded twice. Characters beyond ASCII get one code per byte: "é" in UTF-8 becomes "%C3%A9".
    std::string result;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 0x20 || byte > 0x7E || also.contains(c)) {
            result += fmt::format("%{:02X}", byte);
        } else {
            result += c;
        }
    }
    return result;
}

}  // namespace

std::string percent_decoded(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // A code needs two more characters after the '%'. Incomplete or invalid codes such as "%4"
        // or "%zz" are copied unchanged.
        const bool may_be_code = text[i] == '%' && i + 2 < text.size();
        const auto high = may_be_code ? text::hex_value(text[i + 1]) : -1;
        const auto low = may_be_code ? text::hex_value(text[i + 2]) : -1;
        if (high < 0 || low < 0) {
            result += text[i];
        } else {
            result += static_cast<char>(high * 16 + low);
            // Together with the loop's own step, this skips the whole code. The decoded character
            // isn't looked at again, so "%2541" becomes "%41" and not "A".
            i += 2;
        }
    }
    return result;
}

namespace {

constexpr std::string_view encoded_in_fragments = " \"<>`";
constexpr std::string_view encoded_in_queries = " \"#<>";
constexpr std::string_view encoded_in_http_queries = " \"#<>'";
constexpr std::string_view encoded_in_paths = " \"#<>?`{}";
// Contains the separators of the part before the host. A user name "a@b" is stored as "a%40b", so
// it can't be mistaken for a separator when the address is written and parsed again.
constexpr std::string_view encoded_in_credentials = " \"#<>?`{}/:;=@[\\]^|";

// ---- Hosts

// Reads a part of an IPv4 address. After "0x" it is hexadecimal, after "0" octal.
std::optional<std::uint64_t> ipv4_number(std::string_view text) {
    if (text.empty()) return {};
    unsigned base = 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        base = 16;
        text.remove_prefix(2);
    } else if (text.size() > 1 && text[0] == '0') {
        base = 8;
        text.remove_prefix(1);
    }
    std::uint64_t value = 0;
    for (const char c : text) {
        const auto digit = text::hex_value(c);
        if (digit < 0 || digit >= static_cast<int>(base)) return {};
        // The cap prevents an overflow with any number of digits, as 2^32 * 16 + 15 easily fits
        // into 64 bits. It's still too large for every limit in `ipv4_host`, so capped numbers are
        // rejected there.
        value = std::min<std::uint64_t>(value * base + digit, 1ULL << 32);
    }
    return value;
}

std::vector<std::string_view> ipv4_parts(std::string_view host) {
    auto parts = text::split(host, ".");
    if (parts.size() > 1 && parts.back().empty()) parts.pop_back();
    return parts;
}

bool ends_in_number(std::string_view host) {
    const auto last = ipv4_parts(host).back();
    return (!last.empty() && std::ranges::all_of(last, is_digit)) ||
           ((last.starts_with("0x") || last.starts_with("0X")) && ipv4_number(last));
}

std::optional<std::string> ipv4_host(std::string_view host) {
    const auto parts = ipv4_parts(host);
    // This has to precede the loop, whose shifts are only valid for up to four parts.
    if (parts.size() > 4) return {};
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto number = ipv4_number(parts[i]);
        const bool last = i + 1 == parts.size();
        // The last number fills all remaining bytes: "127.1" is "127.0.0.1".
        const auto limit = last ? 1ULL << (8 * (4 - i)) : 256;
        if (!number || *number >= limit) return {};
        address += last ? *number : *number << (8 * (3 - i));
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255,
                       address & 255);
}

std::optional<std::string> ipv6_host(std::string_view address) {
    std::array<std::uint8_t, 16> bytes;
    // `inet_pton` stops at a zero byte, so it would accept an address that has anything else after
    // one.
    if (address.contains('\0') ||
        inet_pton(AF_INET6, std::string(address).c_str(), bytes.data()) != 1) {
        return {};
    }
    std::array<unsigned, 8> pieces;
    for (std::size_t i = 0; i < 8; ++i) pieces[i] = bytes[2 * i] << 8 | bytes[2 * i + 1];

    // Find the longest run of two or more zeros, which is written as "::". Of several equally long
    // ones, take the first.
    std::size_t gap = 8, gap_size = 1;
    // Until a run is found, `gap` is 8, which the output loop never reaches. `gap_size` starts at
    // 1, so a single zero isn't shortened.
    for (std::size_t i = 0; i < 8; ++i) {
        std::size_t size = 0;
        while (i + size < 8 && pieces[i + size] == 0) ++size;
        if (size > gap_size) gap = i, gap_size = size;
    }
    std::string text = "[";
    for (std::size_t i = 0; i < 8;) {
        if (i == gap) {
            // A piece before the gap has already written one colon. For 1, six zeros and 1, the
            // output grows from "1:" to "1::" and then "1::1".
            text += i == 0 ? "::" : ":";
            i += gap_size;
        } else {
            text += fmt::format("{:x}{}", pieces[i], i < 7 ? ":" : "");
            ++i;
        }
    }
    return text + "]";
}

std::optional<std::string> to_ascii(const std::string& domain) {
    // Created on the first call and then shared by all later ones.
    static const auto idna = [] {
        UErrorCode error = U_ZERO_ERROR;
        return std::unique_ptr<icu::IDNA>(icu::IDNA::createUTS46Instance(
            UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, error));
    }();
    // Accept names with wrong lengths or hyphens: the name server decides whether they exist.
    constexpr uint32_t tolerated = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                   UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                   UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    icu::IDNAInfo info;
    UErrorCode error = U_ZERO_ERROR;
    idna->nameToASCII_UTF8(domain, sink, info, error);
    // ICU reports problems with the name itself in `info`, and `error` only tells whether the
    // conversion could run. Both have to be checked.
    if (U_FAILURE(error) || (info.getErrors() & ~tolerated) != 0) return {};
    return result;
}

bool has_forbidden_character(std::string_view host, bool is_domain) {
    return std::ranges::any_of(host, [&](char c) {
        const auto byte = static_cast<unsigned char>(c);
        // The length is given because the list begins with a zero byte, which would otherwise end
        // it.
        return std::string_view("\0\t\n\r #/:<>?@[\\]^|", 17).contains(c) ||
               (is_domain && (byte <= 0x1F || byte == 0x7F || c == '%'));
    });
}

std::optional<std::string> parse_host(std::string_view text, bool special) {
    if (text.starts_with('[')) {
        if (!text.ends_with(']')) return {};
        return ipv6_host(text.substr(1, text.size() - 2));
    }
    // Hosts of other schemes aren't decoded, converted or read as IPv4 addresses. Percent codes in
    // them stay as they are.
    if (!special) {
        if (has_forbidden_character(text, false)) return {};
        return percent_encoded(text, "");
    }
    const auto domain = to_ascii(text::to_valid_utf8(percent_decoded(text)));
    if (!domain || domain->empty() || has_forbidden_character(*domain, true)) return {};
    return ends_in_number(*domain) ? ipv4_host(*domain) : domain;
}

// ---- The parser

struct Scheme {
    std::string_view name;
    // The default port, or nothing if the scheme has none.
    std::optional<std::uint16_t> port;
};
// The schemes for which a backslash counts as a slash, and every address has a path.
constexpr Scheme special_schemes[] = {{"http", 80}, {"https", 443}, {"ws", 80},
                                      {"wss", 443}, {"ftp", 21},    {"file", std::nullopt}};

// Expects the name in lower case. Returns null for all other schemes.
const Scheme* special_scheme(std::string_view name) {
    const auto* found = std::ranges::find(special_schemes, name, &Scheme::name);
    return found == std::end(special_schemes) ? nullptr : found;
}

bool has_opaque_path(const Url& url) {
    return !url.host && !url.path.starts_with('/');
}

// Parses one address. `rest_` points into `input_`, so a parser must not be copied or moved, and
// the base has to outlive it. `parse` moves the result out and can be called only once.
class Parser {
 public:
    Parser(std::string_view text, const Url* base) : base_(base) {
        while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
        while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
        input_ = text::to_valid_utf8(text);
        // Tabs and line ends are removed everywhere, even inside the scheme or host. `rest_` may
        // be set only after this, because it refers to the final text.
        std::erase_if(input_, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
        rest_ = input_;
    }

    std::optional<Url> parse() {
        // If there is no scheme, `read_scheme` has changed nothing, so the same text can be read
        // as a relative address.
        if (!(read_scheme() ? read_after_scheme() : read_relative())) return {};
        return std::move(url_);
    }

 private:
    static bool is_blank(char c) { return static_cast<unsigned char>(c) <= 0x20; }

    bool is_slash(char c) const { return c == '/' || (special_ && c == '\\'); }
    bool at_slash() const { return !rest_.empty() && is_slash(rest_.front()); }
    bool take_slash() {
        if (!at_slash()) return false;
        rest_.remove_prefix(1);
        return true;
    }

    bool read_scheme() {
        const auto end = rest_.find(':');
        // The colon may belong to a later part. "/a:b" fails here, and "a/b:c" fails below because
        // a scheme can't contain a slash.
        if (end == rest_.npos || !is_letter(rest_.front())) return false;
        const auto name = rest_.substr(0, end);
        const auto allowed = [](char c) {
            return is_letter(c) || is_digit(c) || c == '+' || c == '-' || c == '.';
        };
        if (!std::ranges::all_of(name, allowed)) return false;
        url_.scheme = text::lower_ascii(name);
        special_ = special_scheme(url_.scheme);
        rest_.remove_prefix(end + 1);
        return true;
    }

    bool read_after_scheme() {
        // "file" is also a special scheme, but has to be handled first: its host may be empty, and
        // its slashes are counted rather than skipped.
        if (url_.scheme == "file") return read_file();
        if (special_) {
            // If the base address has the same scheme, "https:a" is an old way to write the
            // relative address "a".
            if (base_ && base_->scheme == url_.scheme && !rest_.starts_with("//")) {
                return read_relative();
            }
            while (take_slash());
            return read_authority();
        }
        if (rest_.starts_with("//")) {
            rest_.remove_prefix(2);
            return read_authority();
        }
        if (take_slash()) return read_path_and_rest();
        // Without a slash, the path is kept as one piece: dots and slashes in it have no meaning.
        const auto end = std::min(rest_.find_first_of("?#"), rest_.size());
        url_.path = percent_encoded(rest_.substr(0, end), "");
        rest_.remove_prefix(end);
        return read_query_and_fragment();
    }

    // Reads the rest of a "file" address. Unlike in browsers, drive letters such as "C:" have no
    // special meaning.
    bool read_file() {
        url_.host = "";
        // With fewer than two slashes there is no host: "file:a" and "file:/a" both have the path
        // "/a".
        if (!take_slash()) return read_path_and_rest();
        if (!take_slash()) return read_path_and_rest();
        const auto host = take_until_path();
        if (!host.empty()) url_.host = parse_host(host, true);
        if (url_.host == "localhost") url_.host = "";
        // The slash after the host is optional, so its result is ignored. If `parse_host` has
        // failed, the host is missing and so the address is invalid.
        return url_.host && (take_slash(), read_path_and_rest());
    }

    bool read_relative() {
        if (!base_) return false;
        if (has_opaque_path(*base_) && !rest_.starts_with('#')) return false;
        // Starts with all parts of the base, then drops those that the reference replaces. An
        // empty reference yields the base without its fragment.
        url_ = *base_;
        url_.fragment.reset();
        special_ = special_scheme(url_.scheme);
        if (at_slash()) {
            url_.path.clear();
            url_.query.reset();
        }
        if (take_slash()) {
            // After a single slash, the host, port and credentials of the base remain, and only
            // the path and what follows are replaced.
            if (!take_slash()) return read_path_and_rest();
            while (special_ && take_slash());
            // `read_authority` sets these only if they occur in the text. Without the reset,
            // credentials and port of the base would be used for the new host.
            url_.username = url_.password = "";
            url_.port.reset();
            return read_authority();
        }
        if (rest_.empty() || rest_.starts_with('#')) return read_query_and_fragment();
        url_.query.reset();
        if (rest_.starts_with('?')) return read_query_and_fragment();
        // Removes the last segment with its slash, as `read_path_and_rest` adds a slash before
        // each segment. With the base path "/a/b", "c" leads to "/a" and then "/a/c".
        url_.path.resize(std::min(url_.path.rfind('/'), url_.path.size()));
        return read_path_and_rest();
    }

    std::string_view take_until_path() {
        // The character that ends the part stays in `rest_`, so the caller can tell what follows.
        const auto end = std::min(rest_.find_first_of(special_ ? "/\\?#" : "/?#"), rest_.size());
        const auto taken = rest_.substr(0, end);
        rest_.remove_prefix(end);
        return taken;
    }

    bool read_authority() {
        auto authority = take_until_path();
        // The last '@' counts, and the first colon before it: "u:p@q@h" has the user name "u", the
        // password "p%40q" and the host "h".
        const auto at = authority.rfind('@');
        if (at != authority.npos) {
            const auto credentials = authority.substr(0, at);
            const auto colon = std::min(credentials.find(':'), credentials.size());
            url_.username = percent_encoded(credentials.substr(0, colon), encoded_in_credentials);
            url_.password =
                percent_encoded(credentials.substr(std::min(colon + 1, credentials.size())),
                                encoded_in_credentials);
            authority.remove_prefix(at + 1);
        }

        // Look for the port after the brackets, because an IPv6 address contains colons, too.
        const auto bracket = authority.find(']');
        const auto colon = authority.find(':', bracket == authority.npos ? 0 : bracket);
        const auto host = authority.substr(0, colon);
        if (host.empty() && (special_ || at != authority.npos || colon != authority.npos)) {
            return false;
        }
        url_.host = host.empty() ? "" : parse_host(host, special_);
        if (!url_.host) return false;
        if (colon != authority.npos && !read_port(authority.substr(colon + 1))) return false;

        if (take_slash() || special_) return read_path_and_rest();
        url_.path.clear();
        return read_query_and_fragment();
    }

    bool read_port(std::string_view digits) {
        unsigned port = 0;
        for (const char c : digits) {
            if (!is_digit(c)) return false;
            port = port * 10 + (c - '0');
            // Checking after each digit also keeps `port` from overflowing.
            if (port > 65535) return false;
        }
        const auto* scheme = special_scheme(url_.scheme);
        if (!digits.empty() && !(scheme && scheme->port == port)) {
            url_.port = static_cast<std::uint16_t>(port);
        }
        return true;
    }

    // Appends the segments that follow to `url_.path`. The slash before the first one has already
    // been read.
    bool read_path_and_rest() {
        const auto end = std::min(rest_.find_first_of("?#"), rest_.size());
        auto path = rest_.substr(0, end);
        rest_.remove_prefix(end);
        // Runs at least once, so an empty rest still adds "/".
        for (bool last = false; !last;) {
            const auto slash = std::ranges::find_if(path, [&](char c) { return is_slash(c); });
            last = slash == path.end();
            const std::string_view segment(path.begin(), slash);
            // Skips the slash as well, unless this was the last segment.
            path.remove_prefix(segment.size() + !last);

            const auto dots = dots_in(segment);
            // In "a/../b", the path becomes "/a", then empty, then "/b". At the top there is
            // nothing left to remove, so further ".." segments have no effect.
            if (dots == 2) url_.path.resize(std::min(url_.path.rfind('/'), url_.path.size()));
            if (dots == 0) url_.path += "/" + percent_encoded(segment, encoded_in_paths);
            // A final "." or ".." stands for a directory, so the path keeps a slash at its end:
            // "a/b/.." becomes "/a/".
            if (dots != 0 && last) url_.path += "/";
        }
        return read_query_and_fragment();
    }

    // Returns 1 for ".", 2 for ".." and 0 for any other segment. "%2e" counts as a dot.
    static int dots_in(std::string_view segment) {
        int dots = 0;
        while (!segment.empty()) {
            const bool encoded = text::lower_ascii(segment.substr(0, 3)) == "%2e";
            // A third dot makes it an ordinary name. An empty segment also returns 0, so "a//b"
            // keeps both slashes.
            if ((!encoded && segment[0] != '.') || ++dots > 2) return 0;
            segment.remove_prefix(encoded ? 3 : 1);
        }
        return dots;
    }

    bool read_query_and_fragment() {
        // Expects `rest_` to be empty or to begin with '?' or '#'; other text before the '#' would
        // be lost. A lone "?" gives an empty query, which unlike a missing one is written back.
        const auto hash = std::min(rest_.find('#'), rest_.size());
        if (rest_.starts_with('?')) {
            url_.query = percent_encoded(rest_.substr(1, hash - 1),
                                         special_ ? encoded_in_http_queries : encoded_in_queries);
        }
        if (hash < rest_.size()) {
            url_.fragment = percent_encoded(rest_.substr(hash + 1), encoded_in_fragments);
        }
        return true;
    }

    const Url* base_;
    std::string input_;
    std::string_view rest_;
    // Whether the scheme is in `special_schemes`. Has to be set before any slash is read.
    bool special_ = false;
    Url url_;
};

}  // namespace

std::optional<Url> Url::parse(std::string_view text) {
    return Parser(text, nullptr).parse();
}

// The reference may also be a complete address, which then replaces the base.
std::optional<Url> Url::join(std::string_view reference) const {
    return Parser(reference, this).parse();
}

std::string Url::origin() const {
    return scheme + "://" + host.value_or("") + (port ? fmt::format(":{}", *port) : "");
}

std::string Url::text() const {
    // For the path "//a" without a host, this gives "foo:/.//a". Parsing that drops the "."
    // segment and yields "//a" again.
    auto result = scheme + ":";
    if (host) {
        result += "//";
        if (has_credentials()) {
            result += username + (password.empty() ? "" : ":" + password) + "@";
        }
        result += *host;
        if (port) result += fmt::format(":{}", *port);
    } else if (path.starts_with("//")) {
        // Write "/." before the path: otherwise, its first segment would be read as a host.
        result += "/.";
    }
    result += path;
    if (query) result += "?" + *query;
    if (fragment) result += "#" + *fragment;
    return result;
}

std::string without_secrets(const std::string& address) {
    auto url = Url::parse(address);
    // If the address can't be parsed, its parts are unknown, so nothing of it is returned.
    if (!url) return "";
    // Returned exactly as given, while the text below is in the parser's normalized form.
    if (!url->has_credentials() && !url->query && !url->fragment) return address;
    url->username = url->password = "";
    url->query = url->fragment = std::nullopt;
    return url->text();
}

std::string form_encoded(const FormFields& fields) {
    const auto encoded = [](std::string_view text) {
        std::string result;
        for (const char c : text) {
            // A space becomes '+', so a real plus has to be encoded: "1 + 1" becomes "1+%2B+1".
            if (c == ' ') {
                result += '+';
            } else if (is_letter(c) || is_digit(c) || std::string_view("*-._").contains(c)) {
                result += c;
            } else {
                result += fmt::format("%{:02X}", static_cast<unsigned char>(c));
            }
        }
        return result;
    };
    std::string result;
    for (const auto& [name, value] : fields) {
        // Each field adds at least "=", so the result is empty only before the first one.
        if (!result.empty()) result += '&';
        result += encoded(name) + "=" + encoded(value);
    }
    return result;
}

FormFields form_decoded(std::string_view text) {
    const auto decoded = [](std::string part) {
        // This has to happen before decoding, or a plus that was written as "%2B" would become a
        // space, too.
        std::ranges::replace(part, '+', ' ');
        return text::to_valid_utf8(percent_decoded(part));
    };
    FormFields fields;
    while (!text.empty()) {
        const auto field = text.substr(0, text.find('&'));
        text.remove_prefix(std::min(field.size() + 1, text.size()));
        if (field.empty()) continue;
        // Only the first '=' separates: "a=b=c" has the value "b=c". Without one, the value is
        // empty.
        const auto equals = std::min(field.find('='), field.size());
        fields.emplace_back(decoded(std::string(field.substr(0, equals))),
                            decoded(std::string(field.substr(std::min(equals + 1, field.size())))));
    }
    return fields;
}

}  // namespace korvel
