#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/json/records.h"

// The package of a release: how it is kept in the cache, and how it replaces the program.
namespace desktop_lib::commands::self_update {

inline constexpr std::size_t largest_package = 512 << 20;

bool is_newer_than_this(const std::string& version);

// ---- The cache: one package with its "manifest.json"

struct Manifest {
    std::string version;
    std::optional<std::string> notes;
    std::string signature;  // The content of the signature's file, in Base64.
    std::string sha256;
    std::uint64_t size = 0;

    static constexpr auto fields = std::tuple{
        json::required("version", &Manifest::version),
        json::optional("notes", &Manifest::notes),
        json::required("signature", &Manifest::signature),
        json::required("sha256", &Manifest::sha256),
        json::required("size", &Manifest::size),
    };
};

struct CachedPackage {
    Manifest manifest;
    std::string content;
};

// Begins a new package in the cache, which the caller has to write. Deletes an unfinished download.
std::unique_ptr<files::Replacement> begin_package(const files::Path& cache);
// Keeps the finished package if its signature is right, and sets `sha256` and `size` of the
// manifest. Otherwise throws a Failure "更新包签名校验失败: …".
void keep_package(const files::Path& cache, files::Replacement& package, Manifest manifest);

// Returns the package if it is complete, genuine and newer than this program. Otherwise deletes it.
std::optional<CachedPackage> read_cache(const files::Path& cache);

// ---- Installing

// Replaces the program with the file "korvel" from the package, a gzipped tar archive. Runs the new
// program once before, so the package must be genuine. Throws a Failure if the new program can't
// start on this computer. Even if the installation fails or the process is killed, either the old
// or the new program is complete.
void install_program(std::string_view package, const files::Path& program);

}  // namespace desktop_lib::commands::self_update
