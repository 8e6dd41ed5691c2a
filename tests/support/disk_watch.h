#pragma once

#include <functional>
#include <string>

namespace korvel {

// While this object lives, `decide` is called before each change on the disk and can make it fail.
// There may be only one at a time, and no other thread may use the disk meanwhile.
//
//     const DiskWatch watch([](std::string_view call, const std::string& path) {
//         return call == "rename" && path.ends_with("/skills/a") ? EIO : 0;
//     });
//
// The calls: create, reserve, write, flush, chmod, mkdir, rename (with the new path), remove.
class DiskWatch {
 public:
    // Returns the error number with which the call fails, or 0 to let it happen.
    using Decide = std::function<int(std::string_view call, const std::string& path)>;

    explicit DiskWatch(Decide decide);
    DiskWatch(const DiskWatch&) = delete;
    ~DiskWatch();
};

}  // namespace korvel
