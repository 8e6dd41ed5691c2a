#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>

namespace korvel {

// Writes one line to standard error. Replaces control characters, so that texts from outside can't
// add lines or control the terminal. Never throws, unlike fmt::print: the terminal in which the
// program was started may have been closed since.
template <class... T>
void log_line(fmt::format_string<T...> text, T&&... values) {
    auto line = fmt::format(text, std::forward<T>(values)...);
    const auto is_control = [](unsigned char byte) { return byte < 0x20 || byte == 0x7F; };
    std::replace_if(line.begin(), line.end(), is_control, ' ');
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace korvel
