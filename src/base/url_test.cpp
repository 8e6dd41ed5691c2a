#include "base/url.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("addresses are read as browsers read them") {
    struct Case {
        std::string text, page, expected;  // `expected` is empty if `text` is no address.
    };
    // `expected` is the result of `new URL(text, page).href` in Node.js.
    const Case cases[] = {
        {"https://Example.COM:443/v1/", "", "https://example.com/v1/"},
        {"HTTPS:\\\\Example.com\\a\\b?x\\y", "", "https://example.com/a/b?x\\y"},
        {"https:example.com", "", "https://example.com/"},
        {"https:////example.com//a", "", "https://example.com//a"},
        {"http://evil.com\\@127.0.0.1/v1", "", "http://evil.com/@127.0.0.1/v1"},
        {"http://a:b@c:d@127.0.0.1:80/", "", "http://a:b%40c%3Ad@127.0.0.1/"},
        {"http://user@host:8080", "", "http://user@host:8080/"},
        {"http://:secret@host/", "", "http://:secret@host/"},
        {"http://@/x", "", ""},
        {"http://a@/x", "", ""},
        {"  \001 http://ex\011am\012ple.com/ a b \015\012", "", "http://example.com/%20a%20b"},
        {"http://example.com:65536/", "", ""},
        {"http://example.com:0080/", "", "http://example.com/"},
        {"http://example.com:/", "", "http://example.com/"},
        {"http://example.com:8a/", "", ""},
        {"http://example.com:99999999999999999999/", "", ""},
        {"http://0x7f.1/", "", "http://127.0.0.1/"},
        {"http://2130706433/", "", "http://127.0.0.1/"},
        {"http://127.0.0.1./", "", "http://127.0.0.1/"},
        {"http://0177.0.0.01/", "", "http://127.0.0.1/"},
        {"http://256.1.1.1/", "", ""},
        {"http://1.2.3.4.5/", "", ""},
        {"http://1.2.3.08/", "", ""},
        {"http://a.0x/", "", ""},
        {"http://4294967296/", "", ""},
        {"http://a.b.1e3/", "", "http://a.b.1e3/"},
        {"http://0x.0x/", "", "http://0.0.0.0/"},
        {"http://１２７.０.０.１/", "", "http://127.0.0.1/"},
        {"http://%31%32%37.0.0.1/", "", "http://127.0.0.1/"},
        {"http://例え.テスト/パス?キー=値#片", "",
         "http://xn--r8jz45g.xn--zckzah/%E3%83%91%E3%82%B9?%E3%82%AD%E3%83%BC=%E5%80%A4#%E7%89%87"},
        {"http://faß.de/", "", "http://xn--fa-hia.de/"},
        {"http://xn--a/", "", ""},
        {"http://XN--MGBA3GCH31F/", "", "http://xn--mgba3gch31f/"},
        {"http://a_b.c-.d/", "", "http://a_b.c-.d/"},
        {"http://ab--c.d/", "", "http://ab--c.d/"},
        {"http://a..b/", "", "http://a..b/"},
        {"http://a%00b/", "", ""},
        {"http://a b/", "", ""},
        {"http://a%20b/", "", ""},
        {"http://a<b/", "", ""},
        {"http://%zz/", "", ""},
        {"http://\u00AD/", "", ""},
        {"http://a|b/", "", ""},
        {"http://[::1]:80/", "", "http://[::1]/"},
        {"http://[1:0:0:2:0:0:0:3]/", "", "http://[1:0:0:2::3]/"},
        {"http://[0:0:1:0:0:1:0:0]/", "", "http://[::1:0:0:1:0:0]/"},
        {"http://[::ffff:127.0.0.1]/", "", "http://[::ffff:7f00:1]/"},
        {"http://[::1", "", ""},
        {"http://[::1]x/", "", ""},
        {"http://[fe80::1%25eth0]/", "", ""},
        {"http://[1:2:3:4:5:6:7::]/", "", "http://[1:2:3:4:5:6:7:0]/"},
        {"http://[::]/", "", "http://[::]/"},
        {"http://::1/", "", ""},
        {"http://[1:2:3:4:5:0:7:8]/", "", "http://[1:2:3:4:5:0:7:8]/"},
        {"http://a/b/../../c/./%2e%2E/d/.", "", "http://a/d/"},
        {"http://a/b/..", "", "http://a/"},
        {"http://a/...", "", "http://a/..."},
        {"http://a/^`{}|[]\"<>'é%zz", "", "http://a/^%60%7B%7D|[]%22%3C%3E'%C3%A9%zz"},
        {"http://a?q='\"<>#`'", "", "http://a/?q=%27%22%3C%3E#%60'"},
        {"http://a#", "", "http://a/#"},
        {"http://a?", "", "http://a/?"},
        {"http://a/?#", "", "http://a/?#"},
        {"mailto:a@b c?x#y", "", "mailto:a@b c?x#y"},
        {"data:text/plain,a/../b", "", "data:text/plain,a/../b"},
        {"foo://Host%41/a/../b", "", "foo://Host%41/b"},
        {"foo:/a/b", "", "foo:/a/b"},
        {"foo://", "", "foo://"},
        {"foo:/.//a", "", "foo:/.//a"},
        {"foo://h:443", "", "foo://h:443"},
        {"foo://a b/", "", ""},
        {"foo://h?x", "", "foo://h?x"},
        {"foo:\\\\h\\a", "", "foo:\\\\h\\a"},
        {"file:///etc/../passwd", "", "file:///passwd"},
        {"file://localhost/a", "", "file:///a"},
        {"file://host/a", "", "file://host/a"},
        {"ws://h:80", "", "ws://h/"},
        {"wss://h:80/", "", "wss://h:80/"},
        {"javascript:alert(1)", "", "javascript:alert(1)"},
        {"", "", ""},
        {"//example.com", "", ""},
        {"/a", "", ""},
        {"example.com", "", ""},
        {"1http://a", "", ""},
        {"http:", "", ""},
        {"http://", "", ""},
        {"http:/", "", ""},
        {"a:", "", "a:"},
        {"https://exam ple.com", "", ""},
        {"b", "http://u:p@h:8/x/y?q#f", "http://u:p@h:8/x/b"},
        {"/b", "http://h:8/x/y?q#f", "http://h:8/b"},
        {"//other/b", "http://u:p@h:8/x/y", "http://other/b"},
        {"\\\\other\\b", "https://h/", "https://other/b"},
        {"///other/b", "https://h/", "https://other/b"},
        {"?n", "http://h/x/y?q#f", "http://h/x/y?n"},
        {"#n", "http://h/x/y?q#f", "http://h/x/y?q#n"},
        {"", "http://h/x/y?q#f", "http://h/x/y?q"},
        {"../../../z", "http://h/x/y/w", "http://h/z"},
        {"..", "http://h/x/y/w", "http://h/x/"},
        {"http:z", "http://h/x/y", "http://h/x/z"},
        {"http:z", "https://h/x/y", "http://z/"},
        {"https://other:443/", "http://h/", "https://other/"},
        {"b", "mailto:a", ""},
        {"#b", "mailto:a", "mailto:a#b"},
        {"b", "foo://h", "foo://h/b"},
        {"/b", "foo://h/a/c", "foo://h/b"},
        {"./b:c", "http://h/a", "http://h/b:c"},
        {"b?c/d", "http://h/a/", "http://h/a/b?c/d"},
        {"//", "http://h/", ""},
    };
    for (const auto& [text, page, expected] : cases) {
        CAPTURE(text);
        CAPTURE(page);
        const auto url = page.empty() ? Url::parse(text) : Url::parse(page)->join(text);
        CHECK((url ? url->text() : "") == expected);
    }
}

TEST_CASE("an address is split into its parts") {
    const auto url = Url::parse("https://me:pass@Example.com:8443/v1?a=1#top");
    REQUIRE(url);
    CHECK(url->host == "example.com");
    CHECK(url->port == 8443);
    CHECK(url->path == "/v1");
    CHECK(url->query == "a=1");
    CHECK(url->fragment == "top");
    CHECK(url->has_credentials());
    CHECK(url->origin() == "https://example.com:8443");
    CHECK_FALSE(Url::parse("https://example.com:443")->port);
}

TEST_CASE("form fields are encoded as browsers do it") {
    CHECK(form_encoded({{"a b", "1+1=2&"}, {"名", "~*"}}) == "a+b=1%2B1%3D2%26&%E5%90%8D=%7E*");
}
