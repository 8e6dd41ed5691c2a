/*
 * Times the sealing of a folder that holds one random file of 384 MB, then the encryption of that
 * same file by the `age` program, for comparison. Both use the same password and write into one
 * temporary folder. `age` is driven through a pseudo-terminal, whose prompts this process answers.
 */
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/crypto.h"
#include "base/files.h"
#include "bench/bench.h"
#include "chat-transfer/package.h"

namespace korvel::bench {

namespace {

constexpr auto password = "correct horse";

// Runs `age` in a terminal, because it reads the password only from there. It asks for the password
// twice.
void encrypt_with_age(const files::Path& file, const files::Path& encrypted) {
    int terminal = 0;
    const auto child = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        execlp("age", "age", "-p", "-o", encrypted.c_str(), file.c_str(), nullptr);
        // Reached only if `age` can't be started. The parent then gets a status other than 0 and
        // throws.
        _exit(1);
    }
    const Descriptor end(terminal);
    std::string asked(1000, '\0');
    int questions = 0;
    // Ends when `age` has closed the terminal, because the read then fails on Linux. Output after
    // the second answer is still read, so that `age` can't block on it.
    for (ssize_t count; (count = read(terminal, asked.data(), asked.size())) > 0;) {
        if (!std::string_view(asked).substr(0, count).contains(':') || ++questions > 2) continue;
        files::write_all(end, fmt::format("{}\n", password));
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status != 0) throw Failure("age failed");
}

}  // namespace

void chat_packages() {
    const files::TemporaryFolder folder;
    const auto payload = folder.path() / "payload";
    files::make_folders(payload);
    files::write_atomic(payload / "picture", crypto::random_bytes(384 << 20));
    measure("sealing a package of 384 MB", [&] {
        korvel_chat_transfer::seal_directory(payload, folder.path() / "package", password);
    });
    measure("the same with age",
            [&] { encrypt_with_age(payload / "picture", folder.path() / "age"); });
}

}  // namespace korvel::bench
