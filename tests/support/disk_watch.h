#pragma once

#include <functional>
#include <string>

namespace korvel {

// While it lives, it sees each change on the disk before that happens, and may refuse it. One at a
// time; not for tests whose other threads use the disk.
//
//     const DiskWatch watch([](std::string_view call, const std::string& path) {
//         return call == "rename" && path.ends_with("/skills/a") ? EIO : 0;
//     });
//
// The calls: create, reserve, write, flush, chmod, mkdir, rename (with the new path), remove.
class DiskWatch {
 public:
    // Gives the error with which the call fails, or 0.
    using Decide = std::function<int(std::string_view call, const std::string& path)>;

    explicit DiskWatch(Decide decide);
    DiskWatch(const DiskWatch&) = delete;
    ~DiskWatch();
};

}  // namespace korvel
