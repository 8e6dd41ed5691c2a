#pragma once

#include "base/json/records.h"

namespace desktop_lib::automation_cli {

// How to reach the running application. It stores this in a file that only the user can read.
struct Endpoint {
    std::uint16_t port = 0;
    std::string token;

    static constexpr auto fields = std::tuple{
        json::required("port", &Endpoint::port),
        json::required("token", &Endpoint::token),
    };
};

}  // namespace desktop_lib::automation_cli
