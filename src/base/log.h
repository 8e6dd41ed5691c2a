#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>

namespace korvel {

// One line of diagnostics on standard error, whatever the values hold: some come from outside.
// Never fails, unlike fmt::print: whoever started the program may have closed its terminal since.
template <class... T>
void log_line(fmt::format_string<T...> text, T&&... values) {
    auto line = fmt::format(text, std::forward<T>(values)...);
    const auto is_control = [](unsigned char byte) { return byte < 0x20 || byte == 0x7F; };
    std::replace_if(line.begin(), line.end(), is_control, ' ');
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace korvel
