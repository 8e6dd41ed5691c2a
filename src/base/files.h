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
// Like `write_atomic`, but calls `may_replace` just before the new file replaces the old one. If
// `may_replace` returns false, keeps the old file and returns false.
bool write_atomic_if(const Path& path, std::string_view bytes,
                     const std::function<bool()>& may_replace);
// Like `write_atomic`, for files that other programs change too. `old` is the content that the
// caller has read, or nothing if there was no file. If the file has changed since, leaves it as it
// is and returns false.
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

    // Reserves disk space, or throws if there isn't enough. Call this before fetching content that
    // would be lost if it couldn't be written, such as a new access token.
    void reserve(std::size_t size);
    void write(std::string_view bytes);
    // Appends the content of another file, from `start` to its end.
    void write(const Reader& file, std::uint64_t start);
    // Waits until the content has reached the disk. `commit` does that too. Call `flush` before it
    // if you need to know what has failed: writing the new file, or replacing the target.
    void flush();
    // Like `flush`, but the destructor then keeps the new file, even if `commit` fails.
    // `finish_replacement` (leftovers.h) can replace the target with this file later.
    void keep();
    // Replaces the target with the new file. Once this returns, the change survives a power cut.
    void commit();
    // Like `commit`, but replaces nothing and returns false if another program has changed the
    // target. `old` is the content that the target should have, or nothing if it shouldn't exist.
    bool commit_over(const std::optional<std::string>& old);

    // Returns a name for the new file. If this program is killed before the new file replaces the
    // target, `remove_leftovers` recognizes the file by this name and deletes it.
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

// Waits until the folder and everything in it has reached the disk, and so survives a power cut.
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

// Renames a file or folder. Replaces a file or an empty folder that already has the new name. Once
// this returns, the change survives a power cut.
void rename(const Path& from, const Path& to);
// Renames a damaged file to "NAME.broken-TIME", so that a new one can be created, and returns the
// new path. Also renames the files that belong to it: their names are `path` followed by one of
// `ends`, such as "-wal".
Path set_aside(const Path& path, std::initializer_list<std::string_view> ends = {});
// Returns the name of the newest file "NAME.broken-TIME" beside `path`, or nothing if there is
// none.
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
