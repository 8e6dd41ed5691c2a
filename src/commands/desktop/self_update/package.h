#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/json/records.h"

// The package of a release: how it waits in the cache, and how it becomes the program.
namespace desktop_lib::commands::self_update {

inline constexpr std::size_t largest_package = 512 << 20;

bool is_newer_than_this(const std::string& version);

// ---- The cache: one package with its "manifest.json"

struct Manifest {
    std::string version;
    std::optional<std::string> notes;
    std::string signature;  // the signature's file in Base64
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

// A new package of the cache, to be filled. What a download that was ended has left goes.
std::unique_ptr<files::Replacement> begin_package(const files::Path& cache);
// Takes it over once it proves to be the release. `manifest` still lacks hash and size. Otherwise
// fails with "更新包签名校验失败: …".
void keep_package(const files::Path& cache, files::Replacement& package, Manifest manifest);

// The package if it is whole, genuine and newer than this program. Otherwise it is deleted.
std::optional<CachedPackage> read_cache(const files::Path& cache);

// ---- Installing

// Puts the file "korvel" from the package, a tar archive packed by gzip, in the program's place.
// Whatever goes wrong, at any moment, leaves the old program or the new one there, whole.
void install_program(std::string_view package, const files::Path& program);

}  // namespace desktop_lib::commands::self_update
