#pragma once

#include <string>
#include <string_view>

// Signatures in the form of minisign, the program with which releases are signed.
namespace desktop_lib::commands::self_update {

// Fails with the reason, in the user's words, unless the content was signed with this key and as
// this version: `minisign -S -t "version:0.42.0"`. Without the version any older release would pass
// for a new one. The key is the text of its file, and so is the signature.
void check_signature(std::string_view content, const std::string& version,
                     std::string_view signature, std::string_view key);

}  // namespace desktop_lib::commands::self_update
