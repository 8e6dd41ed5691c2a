#pragma once

#include "commands/transfer/codex_transfer/registry.h"

namespace desktop_lib::commands::codex_transfer {

struct ExportedPackage {
    std::uint64_t bytes = 0;
    std::uint64_t estimated_stored_bytes = 0;  // on the phone
};
// Packs one of Codex's threads into a file that the password protects, and remembers in the
// registry what it has sent. Blocks; after a failure there is no file.
ExportedPackage export_codex_chatpack_to(const App& app, const std::string& thread_id,
                                         const Path& output, std::string_view password,
                                         std::size_t account_id_bytes);

}  // namespace desktop_lib::commands::codex_transfer
