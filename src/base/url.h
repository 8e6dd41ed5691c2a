#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace korvel {

// An address, parsed as browsers do it (WHATWG rules): "HTTPS:\\Example.com:443" is
// "https://example.com/". Other libraries may read a different host from the original text. So
// after a check of the host, connect to `text()`, not to the original text.
struct Url {
    // Returns nothing if the text isn't an absolute address.
    static std::optional<Url> parse(std::string_view text);
    // Resolves a reference, such as the target of a redirect, against this address.
    std::optional<Url> join(std::string_view reference) const;

    std::string scheme;  // Lower case, without ":".
    std::string username, password;
    // As it is sent over the network: lower case, Punycode, IPv6 in brackets. Empty in "file:///a",
    // missing in "mailto:a@b".
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;  // Missing if it is the scheme's default.
    std::string path;
    std::optional<std::string> query, fragment;  // Without "?" and "#".

    bool is_http() const { return scheme == "http" || scheme == "https"; }
    bool has_credentials() const { return !username.empty() || !password.empty(); }
    // Scheme, host and port: "https://example.com:8443". Only for http and https.
    std::string origin() const;
    std::string text() const;
};

// Returns the address as it can be shown and logged: without credentials, query and fragment, which
// may contain an API key. Returns an empty text if `address` isn't a valid address.
std::string without_secrets(const std::string& address);

// Decodes "%41" and the like. A "%" that isn't followed by two hexadecimal digits stays.
std::string percent_decoded(std::string_view text);

using FormFields = std::vector<std::pair<std::string, std::string>>;
// Writes fields as "a=1&b=x+y", for forms and for queries.
std::string form_encoded(const FormFields& fields);
// Reads the fields from a text such as "a=1&b=x+y".
FormFields form_decoded(std::string_view text);

}  // namespace korvel
