/*
 * Compares what the program serves with the folder of the built page. The first test checks the
 * embedded files themselves, the second how paths, types and policies are chosen, the third where
 * the script hashes end up in the policy.
 */
#include "shell/page_server.h"

#include <doctest/doctest.h>

#include "base/files.h"

using namespace korvel;
using shell::embedded_page, shell::page_file;

namespace {

// The folder into which the page was built.
const files::Path built = KORVEL_PAGE_FOLDER;

}  // namespace

TEST_CASE("the program holds every file of the built page") {
    int count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(built)) {
        if (!entry.is_regular_file()) continue;
        const auto path = "/" + entry.path().lexically_relative(built).string();
        CAPTURE(path);
        // `read` gives an optional, so a missing file differs even from an empty one. The inner
        // parentheses keep doctest from taking the comparison apart and printing whole files.
        CHECK((embedded_page().read(path) == files::read(entry.path())));
        ++count;
    }
    // An empty folder would pass the loop without a single check.
    CHECK(count > 10);
}

TEST_CASE("a request's path leads to a file, else to the entry document") {
    struct Case {
        std::string_view path, file, type;
    };
    // The type belongs to the file that is served: "/assets/missing.js" gets HTML, not JavaScript.
    // Names are compared with their case, and a lone percent sign must not break the decoding.
    const Case cases[] = {
        {"/", "index.html", "text/html"},
        {"", "index.html", "text/html"},
        {"/index", "index.html", "text/html"},
        {"/settings/relays", "index.html", "text/html"},
        {"/assets/missing.js", "index.html", "text/html"},
        {"/favicon-16.png", "favicon-16.png", "image/png"},
        {"/favicon%2d16.png", "favicon-16.png", "image/png"},
        {"/favicon-16.png/", "favicon-16.png", "image/png"},
        {"/favicon.svg", "favicon.svg", "image/svg+xml"},
        {"/FAVICON.svg", "index.html", "text/html"},
        {"/%", "index.html", "text/html"},
    };
    for (const auto& [path, file, type] : cases) {
        CAPTURE(path);
        // This policy has no script-src, so it comes back unchanged for HTML.
        const auto answer = page_file(embedded_page(), path, "default-src 'self'");
        CHECK(answer.type == type);
        CHECK((answer.content == files::read(built / file)));
        CHECK(answer.policy.empty() == (type != "text/html"));
    }
}

TEST_CASE("the policy of a document allows the embedded scripts") {
    const auto policy =
        page_file(embedded_page(), "/", "script-src 'self'; object-src 'none'").policy;
    CHECK(policy.starts_with("script-src 'self' 'sha256-"));
    // A SHA-256 hash has 32 bytes, so its Base64 form ends with one equals sign.
    CHECK(policy.ends_with("='; object-src 'none'"));
}
