#include "commands/zelvo/remote/origin_proxy.h"

#include <doctest/doctest.h>

using desktop_lib::commands::remote::admitted_head;

TEST_CASE("only our own pages with the token get through, and leave both behind") {
    struct Case {
        std::string request_line, origins, passes_as;  // Empty if refused.
    };
    const Case cases[] = {
        {"GET /token HTTP/1.1", "Origin: app://localhost", "GET / HTTP/1.1"},
        {"GET //token HTTP/1.1", "ORIGIN:  https://app.localhost ", "GET / HTTP/1.1"},
        {"GET /token", "Origin: http://app.localhost", "GET /token"},
        {"GET /token HTTP/1.1", "Origin: app://localhost\r\norigin: x", "GET / HTTP/1.1"},
        {"GET /token HTTP/1.1", "Origin: x\r\nOrigin: app://localhost", ""},
        {"GET /token HTTP/1.1", "Origin : app://localhost", ""},
        {"GET /token HTTP/1.1", "Origin: app://localhost/", ""},
        {"GET /token HTTP/1.1", "Origin: APP://localhost", ""},
        {"GET /token HTTP/1.1", "Referer: app://localhost", ""},
        {"GET /toke HTTP/1.1", "Origin: app://localhost", ""},
        {"GET /token/ HTTP/1.1", "Origin: app://localhost", ""},
        {"GET /token?a HTTP/1.1", "Origin: app://localhost", ""},
        {"GET / HTTP/1.1", "Origin: app://localhost", ""},
        {"GET", "Origin: app://localhost", ""},
    };
    for (const auto& [request_line, origins, passes_as] : cases) {
        CAPTURE(request_line);
        CAPTURE(origins);
        const auto head = request_line + "\r\nHost: a\r\n" + origins + "\r\nX: \xFF\r\n\r\n";
        const auto passed = admitted_head(head, "token");
        CHECK(passed.value_or("") ==
              (passes_as.empty() ? "" : passes_as + "\r\nHost: a\r\nX: \uFFFD\r\n\r\n"));
    }
}
