/*
 * Looks up a built-in file by its exact path in a linear search and unpacks its Brotli data into a
 * new string at each read, keeping no unpacked copy.
 */
#include "shell/embedded_files.h"

#include <brotli/decode.h>

namespace korvel::shell {

const EmbeddedFiles::File* EmbeddedFiles::find(std::string_view path) const {
    const auto file = std::ranges::find(files_, path, &File::path);
    return file == files_.end() ? nullptr : &*file;
}

std::optional<std::string> EmbeddedFiles::read(std::string_view path) const {
    const auto* file = find(path);
    if (!file) return std::nullopt;

    std::string content(file->size, '\0');
    // The decoder takes the room in the buffer from `size` and stores the number of bytes written
    // there. A result shorter than the recorded size counts as a failure, like damaged data.
    auto size = content.size();
    const auto result = BrotliDecoderDecompress(
        file->compressed_size, reinterpret_cast<const std::uint8_t*>(bytes_ + file->start), &size,
        reinterpret_cast<std::uint8_t*>(content.data()));
    if (result != BROTLI_DECODER_RESULT_SUCCESS || size != file->size) return std::nullopt;
    return content;
}

}  // namespace korvel::shell
