#pragma once

#include <fmt/format.h>

#include <cstdio>

namespace korvel {

// One line of diagnostics on standard error. Never fails, unlike fmt::print: whoever started the
// program may have closed its terminal since.
template <class... T>
void log_line(fmt::format_string<T...> text, T&&... values) {
    const auto line = fmt::format(text, std::forward<T>(values)...) + "\n";
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace korvel
