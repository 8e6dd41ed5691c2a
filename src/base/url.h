#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace korvel {

// An address, read as browsers read it (the WHATWG rules): "HTTPS:\\Example.com:443" is
// "https://example.com/". What decides about an address has to see the host that the connection
// will go to, so connect to `text()`, not to the text that was parsed.
struct Url {
    // Nothing when the text is no absolute address.
    static std::optional<Url> parse(std::string_view text);
    // What a reference on this page means, for example the target of a redirect.
    std::optional<Url> join(std::string_view reference) const;

    std::string scheme;  // lower case, without ":"
    std::string username, password;
    // As it goes to the network: lower case, Punycode, IPv6 in brackets. Empty in "file:///a",
    // absent in "mailto:a@b".
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;  // absent when it is the scheme's own
    std::string path;
    std::optional<std::string> query, fragment;  // without "?" and "#"

    bool is_http() const { return scheme == "http" || scheme == "https"; }
    bool has_credentials() const { return !username.empty() || !password.empty(); }
    // Scheme, host and port: "https://example.com:8443". Only for http and https.
    std::string origin() const;
    std::string text() const;
};

// The address as it may be shown and logged: some people write a key into theirs. Empty when it is
// no address.
std::string without_secrets(const std::string& address);

// The bytes that "%41" and the like stand for; a "%" without two digits behind it stays.
std::string percent_decoded(std::string_view text);

using FormFields = std::vector<std::pair<std::string, std::string>>;
// "a=1&b=x+y", for forms and for queries.
std::string form_encoded(const FormFields& fields);
// What such a text holds.
FormFields form_decoded(std::string_view text);

}  // namespace korvel
