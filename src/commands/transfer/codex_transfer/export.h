#pragma once

#include "commands/transfer/codex_transfer/registry.h"

namespace desktop_lib::commands::codex_transfer {

struct ExportedPackage {
    std::uint64_t bytes = 0;
    std::uint64_t estimated_stored_bytes = 0;  // estimated space on the phone
};
// Exports a thread to a chat package that is encrypted with the password. Also saves the exported
// events, to recognize the conversation when it comes back from a phone. Blocks.
ExportedPackage export_codex_chatpack_to(const App& app, const std::string& thread_id,
                                         const Path& output, std::string_view password,
                                         std::size_t account_id_bytes);

}  // namespace desktop_lib::commands::codex_transfer
