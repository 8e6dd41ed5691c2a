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

// Reading, replacing, locking and deleting files. Everything here blocks, and fails with a
// SystemFailure where nothing else is said.
namespace korvel::files {

using Path = std::filesystem::path;

enum class Links { follow, refuse };

// ---- Reading

inline constexpr std::size_t any_size = -1;

// The whole file. Only regular files count; one above the limit fails with "File too large".
std::string read(const Path& path, std::size_t limit = any_size, Links links = Links::follow);
// The same, or nothing when there is no such file.
std::optional<std::string> read_if_exists(const Path& path, std::size_t limit = any_size,
                                          Links links = Links::follow);
// The same as text: what is no UTF-8 is a Failure.
std::string read_text(const Path& path, std::size_t limit = any_size, Links links = Links::follow);

struct Info {
    std::filesystem::file_type type;
    std::uint64_t size;
    std::int64_t modified_ns;  // since 1970

    bool is_file() const { return type == std::filesystem::file_type::regular; }
    bool is_folder() const { return type == std::filesystem::file_type::directory; }
};
// Nothing when the path doesn't exist. With Links::refuse a link is described itself.
std::optional<Info> info(const Path& path, Links links = Links::follow);

// A regular file that is read in pieces, while others may add to it.
class Reader {
 public:
    explicit Reader(const Path& path);

    std::uint64_t size() const;
    // So many bytes from there on; fewer only where the file ends.
    std::string read(std::uint64_t start, std::size_t count) const;

 private:
    Descriptor file_;
};

// These never fail: what can't be looked at is neither. Links are followed.
bool is_file(const Path& path);
bool is_folder(const Path& path);

// The paths of what lies in the folder, in no order.
std::vector<Path> entries(const Path& folder);
// The same, or none when the folder can't be read.
std::vector<Path> entries_or_none(const Path& folder);

// ---- Writing

// Replaces the file as a whole: readers see the old content or the new one, also after a crash.
// The file ends up readable for its owner only. Fails in full sentences, ready for the user.
void write_atomic(const Path& path, std::string_view bytes);
// The same, if `may_replace` still allows it when only the exchange is left to do. False otherwise.
bool write_atomic_if(const Path& path, std::string_view bytes,
                     const std::function<bool()>& may_replace);
// The same for a file that other programs change too: only in place of that content, or of no file.
// False when somebody was faster; his file stays.
bool write_atomic_over(const Path& path, const std::optional<std::string>& old,
                       std::string_view bytes);

// What write_atomic does, step by step: for content that arrives in pieces and for owners with
// words of their own. A new private file that takes the target's place at the end; without that it
// vanishes with this object.
class Replacement {
 public:
    // Creates the file beside the target, named ".tmp" and six letters or digits.
    explicit Replacement(Path target);
    Replacement(Path target, const std::string& temporary_name);
    Replacement(const Replacement&) = delete;
    ~Replacement();

    // Keeps room for so many bytes, or fails: for content that can't be got a second time.
    void reserve(std::size_t size);
    void write(std::string_view bytes);
    // All of that file from there on.
    void write(const Reader& file, std::uint64_t start);
    // Waits until the content has reached the disk. take_place does it too; this tells a full disk
    // from a target that can't be replaced.
    void flush();
    // The same, and the file stays even where it can't take its place: `finish_replacement` finds
    // it then.
    void keep();
    // The new file is there to stay when this returns, also after a power cut.
    void take_place();
    // Only that of a file with this content, or of none. False when there is another.
    bool take_place_of(const std::optional<std::string>& old);

    // A name for the second form, by which `remove_leftovers` finds what a killed program has left.
    static std::string own_name(const Path& target);

    const Path& temporary_path() const { return temporary_; }

 private:
    Path target_, temporary_;
    Descriptor file_;
    // btrfs needs more room for writing into the room that it keeps. It gets this back for that.
    Descriptor spare_;
    bool flushed_ = false;
};

// A private copy of the file, which has reached the disk when this returns: only then may the
// original be changed. Fails when there is a file of the new name.
void copy(const Path& from, const Path& to);

// For content of any size: a new private file, and bytes that follow each other into it.
enum class Existing { refuse, replace };
Descriptor create(const Path& path, Existing existing);
// The same for all whom the user lets read his new files. Fails when there is one.
Descriptor create(const Path& path);
void write_all(const Descriptor& file, std::string_view bytes);

// Waits until the folder has reached the disk with everything in it. For what others refer to.
void flush_tree(const Path& folder);
// Waits until all that was written to the disk that holds the path is there to stay.
void flush_disk(const Path& path);

// Changes bytes inside a file that other programs may have open. Its time stays.
void overwrite(const Path& path, std::uint64_t start, std::string_view bytes);

// Adds to the end of a private file, creating it when missing. Where the disk is full, nothing of
// the bytes stays.
void append(const Path& path, std::string_view bytes);

// ---- Folders, moving and deleting

// With all missing parents. Only the owner may change what is in them.
void make_folders(const Path& folder);
// The same, and nobody but the owner may enter the last one.
void make_private_folder(const Path& folder);

// Takes other users' rights away; ignored where the file system can't.
void make_private(const Path& path);

// Replaces a file of the new name. Folders keep what they hold. Holds after a power cut.
void rename(const Path& from, const Path& to);
// Gives a damaged file a name of its own beside the old one, so that its owner can begin anew. What
// is named like it and one of the ends comes along.
Path set_aside(const Path& path, std::initializer_list<std::string_view> ends = {});
// The name of the last one, if it is still there.
std::optional<std::string> last_set_aside(const Path& path);
// False when there was none. Of a link, the link itself.
bool remove_file(const Path& path);
// A file, or a folder with everything in it. Never follows links. Fine when there is none.
void remove_tree(const Path& path);

// An empty private folder that is deleted together with this object.
class TemporaryFolder {
 public:
    // In the system's folder for temporary files, or in the one given.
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

// Keeps other processes, and other holders in this one, away from what a file or folder stands for.
// It ends with this object or with the process; no child process inherits it.
class Lock {
 public:
    // Waits at most so long; nothing when somebody else still holds it then. A missing file is
    // created, private and empty.
    static std::optional<Lock> take(const Path& path, std::chrono::milliseconds patience,
                                    Links links = Links::follow);

 private:
    explicit Lock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace korvel::files
