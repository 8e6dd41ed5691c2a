// Replaces functions of the C library that change files, such as write() and rename(). The dynamic
// linker finds the functions in this program first, also for the libraries that the program loads.
#include "support/disk_watch.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>

namespace korvel {

namespace {

// Shared by all the replaced functions below. While it is empty, every call goes through to the C
// library.
DiskWatch::Decide decide;

// Returns true if the call must fail. It sets errno only after `decide` has returned, so nothing
// that `decide` does can overwrite the error that the caller reads.
bool refuses(std::string_view call, const std::string& path) {
    const int error = decide ? decide(call, path) : 0;
    if (error != 0) errno = error;
    return error != 0;
}

// Finds the path of an open file through its link in /proc. The early return spares each write
// this lookup while nobody watches. readlink() adds no null at the end, so the text is cut by
// `size`; if the lookup fails, the path is empty.
bool refuses(std::string_view call, int file) {
    if (!decide) return false;
    char path[4096];
    const auto link = "/proc/self/fd/" + std::to_string(file);
    const auto size = readlink(link.c_str(), path, sizeof path);
    return refuses(call, std::string(path, size > 0 ? size : 0));
}

// The first parameter only tells the compiler the type F. RTLD_NEXT skips the definition in this
// program; otherwise a replaced function would find and call itself forever.
template <class F>
F* next(F*, const char* name) {
    return reinterpret_cast<F*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

DiskWatch::DiskWatch(Decide decide) {
    // The qualified name is needed because the parameter hides the variable.
    korvel::decide = std::move(decide);
}
DiskWatch::~DiskWatch() {
    decide = nullptr;
}

}  // namespace korvel

using korvel::next;
using korvel::refuses;

extern "C" {

int open(const char* path, int flags, ...) {
    static const auto real = next(&open, "open");
    va_list rest;
    va_start(rest, flags);
    // Without O_CREAT the caller may have passed no mode, and reading a missing argument is
    // undefined.
    const auto mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    // Only opening with O_CREAT asks `decide`, even if the file exists already. Other opens go
    // straight through.
    return flags & O_CREAT && refuses("create", path) ? -1 : real(path, flags, mode);
}

ssize_t write(int file, const void* bytes, size_t size) {
    static const auto real = next(&write, "write");
    return refuses("write", file) ? -1 : real(file, bytes, size);
}

int fallocate(int file, int mode, off_t start, off_t size) {
    static const auto real = next(&fallocate, "fallocate");
    return refuses("reserve", file) ? -1 : real(file, mode, start, size);
}

// Never waits for the disk, because no test cuts the power.
int fsync(int file) {
    return refuses("flush", file) ? -1 : 0;
}

int fchmod(int file, mode_t mode) noexcept {
    static const auto real = next(&fchmod, "fchmod");
    return refuses("chmod", file) ? -1 : real(file, mode);
}

int mkdir(const char* path, mode_t mode) noexcept {
    static const auto real = next(&mkdir, "mkdir");
    return refuses("mkdir", path) ? -1 : real(path, mode);
}

int rename(const char* from, const char* to) noexcept {
    static const auto real = next(&rename, "rename");
    return refuses("rename", to) ? -1 : real(from, to);
}

int renameat2(int from_folder, const char* from, int to_folder, const char* to,
              unsigned flags) noexcept {
    static const auto real = next(&renameat2, "renameat2");
    // `to` is handed over as the caller wrote it, so a path relative to `to_folder` stays
    // relative.
    return refuses("rename", to) ? -1 : real(from_folder, from, to_folder, to, flags);
}

int unlink(const char* path) noexcept {
    static const auto real = next(&unlink, "unlink");
    return refuses("remove", path) ? -1 : real(path);
}

int remove(const char* path) noexcept {
    static const auto real = next(&remove, "remove");
    return refuses("remove", path) ? -1 : real(path);
}

int unlinkat(int folder, const char* name, int flags) noexcept {
    static const auto real = next(&unlinkat, "unlinkat");
    // `decide` sees only `name`, without its folder: removing "a" inside "/x/skills" through a
    // descriptor arrives as "a".
    return refuses("remove", name) ? -1 : real(folder, name, flags);
}

}  // extern "C"
