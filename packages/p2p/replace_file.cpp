#include "p2p/replace_file.h"

#include "base/files.h"

namespace korvel_p2p {

using namespace korvel;

void replace_file(const std::filesystem::path& path, std::string_view extension,
                  std::string_view text, const WriteFailures& failures) {
    const auto temporary = std::filesystem::path(path).replace_extension(extension);
    auto failure = failures.folder;
    auto place = path.parent_path();
    try {
        files::make_folders(place);
        failure = failures.file;
        place = temporary;
        // Remove a temporary file that an earlier attempt has left, because other users may be able
        // to read that file. The new one is private from its first byte on.
        files::remove_file(temporary);
        files::Replacement replacement(path, temporary.filename().native());
        replacement.write(text);
        replacement.flush();
        failure = failures.place;
        place = path;
        replacement.commit();
    } catch (const SystemFailure& error) {
        throw Failure(fmt::format("{}: {}", fmt::format(fmt::runtime(failure), place.native()),
                                  error.message()));
    }
}

}  // namespace korvel_p2p
