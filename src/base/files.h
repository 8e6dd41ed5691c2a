#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/failure.h"

// Reads, replaces, locks and deletes files. Everything here blocks, and throws a SystemFailure
// unless its comment says otherwise.
namespace korvel::files {

using Path = std::filesystem::path;

enum class Links { follow, refuse };

// ---- Reading

inline constexpr std::size_t any_size = -1;

// Returns the whole content of a regular file. Throws "File too large" if it exceeds `limit`.
std::string read(const Path& path, std::size_t limit = any_size, Links links = Links::follow);
// Like `read`, but returns nothing if the file doesn't exist.
std::optional<std::string> read_if_exists(const Path& path, std::size_t limit = any_size,
                                          Links links = Links::follow);
// Like `read`, but throws a Failure if the content isn't UTF-8.
std::string read_text(const Path& path, std::size_t limit = any_size, Links links = Links::follow);

struct Info {
    std::filesystem::file_type type;
    std::uint64_t size;
    std::int64_t modified_ns;  // Since 1970.

    bool is_file() const { return type == std::filesystem::file_type::regular; }
    bool is_folder() const { return type == std::filesystem::file_type::directory; }
};
// Returns nothing if the path doesn't exist. With Links::refuse, describes a link itself instead of
// what it points to.
std::optional<Info> info(const Path& path, Links links = Links::follow);

// Reads a regular file in pieces, while other programs may append to it.
class Reader {
 public:
    explicit Reader(const Path& path);

    std::uint64_t size() const;
    // Returns `count` bytes from `start` on, or fewer if the file ends before.
    std::string read(std::uint64_t start, std::size_t count) const;

 private:
    Descriptor file_;
};

// These two follow links and never throw: if the path can't be examined, they return false.
bool is_file(const Path& path);
bool is_folder(const Path& path);

// Returns the paths of everything directly in the folder, in no particular order.
std::vector<Path> entries(const Path& folder);
// Like `entries`, but returns an empty list if the folder can't be read.
std::vector<Path> entries_or_none(const Path& folder);

// ---- Writing

// Replaces the whole file: readers see either the old or the new content, also after a crash. Only
// the owner can read the new file. The message of a Failure is a full sentence for the user.
void write_atomic(const Path& path, std::string_view bytes);
// Like `write_atomic`, but calls `may_replace` when the new content is already on the disk. If that
// returns false, keeps the old file and returns false.
bool write_atomic_if(const Path& path, std::string_view bytes,
                     const std::function<bool()>& may_replace);
// Like `write_atomic`, for files that other programs change too. Replaces the file only if it still
// contains `old`, or doesn't exist if `old` is nothing. Otherwise returns false and leaves it
// alone.
bool write_atomic_over(const Path& path, const std::optional<std::string>& old,
                       std::string_view bytes);

// The single steps of `write_atomic`, for content that arrives in pieces and for callers with their
// own error messages. Creates a new private file, which replaces the target in the end. The
// destructor deletes the new file if that hasn't happened.
class Replacement {
 public:
    // Creates the new file beside the target, named ".tmp" and six letters or digits.
    explicit Replacement(Path target);
    Replacement(Path target, const std::string& temporary_name);
    Replacement(const Replacement&) = delete;
    ~Replacement();

    // Reserves disk space, or throws. For content that can't be obtained a second time.
    void reserve(std::size_t size);
    void write(std::string_view bytes);
    // Appends the content of another file, from `start` to its end.
    void write(const Reader& file, std::uint64_t start);
    // Waits until the content has reached the disk. `commit` does that too, but can also fail
    // because the target can't be replaced.
    void flush();
    // Like `flush`, but also keeps the new file if it never replaces the target.
    // `finish_replacement` (leftovers.h) can do that later.
    void keep();
    // Replaces the target by the new file. Once this returns, the change survives a power cut.
    void commit();
    // Like `commit`, but only if the target still contains `old`, or doesn't exist if `old` is
    // nothing. Otherwise returns false.
    bool commit_over(const std::optional<std::string>& old);

    // Returns a temporary name for the second constructor. If this program is killed,
    // `remove_leftovers` recognizes the file by that name.
    static std::string temporary_name_for(const Path& target);

    const Path& temporary_path() const { return temporary_; }

 private:
    Path target_, temporary_;
    Descriptor file_;
    // A second file that only reserves space. It is closed before the first write, because btrfs
    // needs additional space for writing into the space that is reserved for `file_`.
    Descriptor spare_;
    bool flushed_ = false;
};

// Makes a private copy of the file. Once this returns, the copy has reached the disk, and the
// original can safely be changed. Throws if `to` already exists.
void copy(const Path& from, const Path& to);

enum class Existing { refuse, replace };
// Creates a private file, whose content is then written in pieces with `write_all`.
Descriptor create_private(const Path& path, Existing existing);
// Like `create_private`, but other users can read the file if the user's umask allows it. Throws if
// the file already exists.
Descriptor create_public(const Path& path);
void write_all(const Descriptor& file, std::string_view bytes);

// Waits until the folder and everything in it has reached the disk. Needed before other files refer
// to its content.
void flush_tree(const Path& folder);
// Waits until everything that was written to the file system of this path has reached the disk.
void flush_disk(const Path& path);

// Overwrites bytes inside a file that other programs may have open. The file keeps its modification
// time.
void overwrite(const Path& path, std::uint64_t start, std::string_view bytes);

// Appends to a private file, and creates it if it is missing. If the disk is full, nothing is
// appended.
void append(const Path& path, std::string_view bytes);

// ---- Folders, moving and deleting

// Creates the folder and all missing parents. Only the owner can change what is in them.
void make_folders(const Path& folder);
// Like `make_folders`, but only the owner can enter the last folder, even if it existed before.
void make_private_folder(const Path& folder);

// Takes away other users' access. Does nothing on file systems that can't do that.
void make_private(const Path& path);

// Renames a file or folder. Replaces an existing file of the new name, but no folder that contains
// something. Once this returns, the change survives a power cut.
void rename(const Path& from, const Path& to);
// Renames a damaged file to "NAME.broken-TIME", so that its owner can start with a new one, and
// returns the new path. Also renames the files beside it whose names are `path` followed by one of
// `ends`, such as "-wal".
Path set_aside(const Path& path, std::initializer_list<std::string_view> ends = {});
// Returns the name of the last file that `set_aside` has renamed, if it still exists.
std::optional<std::string> last_set_aside(const Path& path);
// Returns false if the file didn't exist. Removes a link itself, not what it points to.
bool remove_file(const Path& path);
// Removes a file, or a folder with everything in it, but nothing that links point to. Does nothing
// if the path doesn't exist.
void remove_tree(const Path& path);

// A new private folder. The destructor deletes it with everything in it.
class TemporaryFolder {
 public:
    // Creates the folder in the system's folder for temporary files, or in `parent`.
    explicit TemporaryFolder(const std::string& name_start = "korvel-");
    TemporaryFolder(const Path& parent, const std::string& name_start);
    TemporaryFolder(TemporaryFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    TemporaryFolder& operator=(TemporaryFolder&& other) noexcept {
        std::swap(path_, other.path_);
        return *this;
    }
    ~TemporaryFolder();

    const Path& path() const { return path_; }

 private:
    Path path_;
};

// ---- Locks

// An exclusive lock on a file or folder. It excludes other processes and other Locks in this
// process. It ends when this object is destroyed or the process ends; child processes don't inherit
// it.
class Lock {
 public:
    // Waits for the lock, at most for `patience`. Returns nothing if it is still taken then.
    // Creates a missing file, private and empty.
    static std::optional<Lock> take(const Path& path, std::chrono::milliseconds patience,
                                    Links links = Links::follow);

 private:
    explicit Lock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace korvel::files
