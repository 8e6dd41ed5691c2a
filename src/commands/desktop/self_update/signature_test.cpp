/*
 * Runs the real minisign program to make two key pairs and several signatures, then checks which
 * ones pass and with which message the others are refused. minisign must therefore be installed
 * where the test runs.
 */
#include "commands/desktop/self_update/signature.h"

#include <doctest/doctest.h>

#include "base/process.h"
#include "support/failure_of.h"
#include "support/test_home.h"

using namespace desktop_lib;

namespace {

void minisign(const TestHome& home, std::vector<std::string> arguments) {
    const process::Command command{
        .program = "minisign", .arguments = arguments, .folder = home.path()};
    const auto result = process::run(command, std::chrono::seconds(30));
    CAPTURE(result.errors);
    REQUIRE(result.exit.succeeded());
}

}  // namespace

TEST_CASE("only what the key's owner has signed as this version passes") {
    const TestHome home;
    home.write("package", "the program");
    home.write("other", "another program");
    for (const std::string owner : {"our", "foreign"}) {
        // With -W the secret key has no password, so minisign doesn't stop to ask for one.
        minisign(home, {"-G", "-W", "-p", owner + ".pub", "-s", owner + ".key"});
    }
    const auto sign = [&](std::vector<std::string> options) {
        // Each signature is written to the same file, so the text is read back before the next
        // call overwrites it.
        options.insert(options.begin(), {"-S", "-x", "signature"});
        minisign(home, options);
        return home.read("signature");
    };
    const std::string comment = "version:0.42.0 of today";
    const auto signature = sign({"-s", "our.key", "-m", "package", "-t", comment});
    const auto changed = [&](std::string_view part, std::string_view into) {
        return std::string(signature).replace(signature.find(part), part.size(), into);
    };

    struct Case {
        std::string signature, failure;
    };
    const std::string forged = "更新包不是 Korvel 发布的，或在途中被改动", damaged = "签名已损坏";
    // An empty failure means that the signature passes. The option -l signs the content itself
    // instead of its digest. Without -t, minisign writes a comment of its own, which doesn't name
    // the version.
    const Case cases[] = {
        {signature, ""},
        {sign({"-l", "-s", "our.key", "-m", "package", "-t", comment}), ""},
        {sign({"-s", "foreign.key", "-m", "package", "-t", comment}), forged},
        {sign({"-s", "our.key", "-m", "other", "-t", comment}), forged},
        {sign({"-s", "our.key", "-m", "package", "-t", "version:0.41.0"}), "更新包属于另一个版本"},
        {sign({"-s", "our.key", "-m", "package"}), "更新包属于另一个版本"},
        {changed("of today", "of later"), forged},
        {changed("trusted comment: version", "version"), damaged},
        {signature.substr(0, signature.size() / 2), damaged},
        {"", damaged},
    };
    for (const auto& [signature, failure] : cases) {
        CAPTURE(signature);
        CHECK(failure_of([&] {
                  commands::self_update::check_signature("the program", "0.42.0", signature,
                                                         home.read("our.pub"));
              }) == failure);
    }
}
