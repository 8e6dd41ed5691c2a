#pragma once

#include <string>
#include <string_view>

// Checks signatures in the format of minisign, the program with which releases are signed.
namespace desktop_lib::commands::self_update {

// Throws a Failure that the user can read, unless the content was signed with this key and for this
// version. Releases are signed with `minisign -S -t "version:0.42.0"`. If the signature didn't
// contain the version, an attacker could offer an older release as a new one. `signature` and `key`
// are the texts of minisign's files.
void check_signature(std::string_view content, const std::string& version,
                     std::string_view signature, std::string_view key);

}  // namespace desktop_lib::commands::self_update
