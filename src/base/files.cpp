/*
 * Reads, replaces, locks and deletes files through Linux system calls, and turns their errors into
 * a SystemFailure. Reading checks on the open descriptor that it has a regular file. Replacing
 * goes through a Replacement: it creates a new file beside the target, writes and flushes it, and
 * then renames it, so other programs see either the old content or the new one. While its
 * descriptor is open, the destructor still deletes the temporary name. After a rename, the folder
 * is flushed too.
 */
#include "base/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include "base/blocking.h"
#include "base/crypto.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/times.h"

namespace korvel::files {

namespace {

// Our folders are never writable for other users: in a writable folder, they could replace even
// files that they can't write to.
constexpr mode_t private_file = 0600, private_folder = 0700, public_file = 0644,
                 public_folder = 0755;

// Reads errno, so call it directly after the failed call, before anything else can change errno.
[[noreturn]] void fail() {
    throw SystemFailure(errno);
}

// For the functions of std::filesystem, which report errors in an error_code instead of errno.
void check(const std::error_code& error) {
    if (error) throw SystemFailure(error.value());
}

// Repeats a system call that was interrupted by a signal.
template <class F>
auto retry(F call) {
    // `call` runs again from the start after an interruption, so it must compute its arguments
    // anew from the caller's variables.
    for (;;) {
        const auto result = call();
        if (result >= 0 || errno != EINTR) return result;
    }
}

// Returns the path for a system call. Throws if the path contains a zero byte: the system would
// ignore everything after that byte, and so use another file.
const char* name_for_system(const Path& path) {
    if (path.native().contains('\0')) throw SystemFailure(std::errc::invalid_argument);
    // The pointer belongs to `path` and is valid only as long as `path` exists and stays
    // unchanged.
    return path.c_str();
}

// On failure, returns an empty Descriptor and leaves the reason in errno, which callers examine to
// tell a missing file from other errors.
Descriptor open(const Path& path, int flags, Links links = Links::follow) {
    check_may_block(path.native());
    const auto* name = name_for_system(path);
    // Refuses a link only as the last part of the path. Links among the folders before it are
    // still followed.
    if (links == Links::refuse) flags |= O_NOFOLLOW;
    // O_CLOEXEC keeps programs that we start from inheriting the file. The rights matter only if
    // O_CREAT makes a new file.
    return Descriptor(retry([&] { return ::open(name, flags | O_CLOEXEC, private_file); }));
}

Descriptor open_or_fail(const Path& path, int flags, Links links = Links::follow) {
    auto file = open(path, flags, links);
    if (!file) fail();
    return file;
}

// Reads the file to its end, even if `size_hint` is wrong: the file may grow meanwhile, and files
// in /proc report a size of 0.
std::string read_all(const Descriptor& file, std::size_t size_hint, std::size_t limit) {
    constexpr std::size_t step = 64 * 1024;
    std::string content;
    std::size_t used = 0;
    // The extra byte leaves room for the read that finds the end. With a hint of 10, the buffer
    // has 11 bytes: the first read brings 10, and the second returns 0. A full buffer would ask
    // for 0 bytes, and the result would look like the end of the file.
    content.resize(std::min(size_hint, limit) + 1);
    for (;;) {
        const auto count = retry(
            [&] { return ::read(file.number(), content.data() + used, content.size() - used); });
        if (count < 0) fail();
        if (count == 0) break;
        used += count;
        // Checked again here, because the file may have grown beyond the limit since its size was
        // taken.
        if (used > limit) throw SystemFailure(std::errc::file_too_large);
        // Grows by at least 64 KiB, and by half of the content once that is more, so large files
        // need few copies. A hint of 0 starts with 1 byte and goes on with 65537.
        if (used == content.size()) content.resize(content.size() + std::max(step, used / 2));
    }
    content.resize(used);
    return content;
}

// Returns the size of a regular file. Throws for anything else, such as a folder or a pipe.
std::uint64_t size_of(const Descriptor& file) {
    struct stat status{};
    // Asks the open file and not its path, so the answer holds even if another file takes over the
    // path meanwhile.
    if (fstat(file.number(), &status) != 0) fail();
    if (S_ISDIR(status.st_mode)) throw SystemFailure(std::errc::is_a_directory);
    if (!S_ISREG(status.st_mode)) throw SystemFailure(std::errc::invalid_argument);
    return status.st_size;
}

std::string read_open_file(const Descriptor& file, std::size_t limit) {
    const auto size = size_of(file);
    // Refuses a file that is too large before any memory is allocated for it.
    if (size > limit) throw SystemFailure(std::errc::file_too_large);
    // Running out of memory becomes a SystemFailure, so that callers who handle a Failure handle
    // this too.
    try {
        return read_all(file, size, limit);
    } catch (const std::bad_alloc&) {
        throw SystemFailure(std::errc::not_enough_memory);
    } catch (const std::length_error&) {
        throw SystemFailure(std::errc::not_enough_memory);
    }
}

// Whatever matches none of the tests counts as a character device.
std::filesystem::file_type type_of(mode_t mode) {
    using enum std::filesystem::file_type;
    if (S_ISREG(mode)) return regular;
    if (S_ISDIR(mode)) return directory;
    if (S_ISLNK(mode)) return symlink;
    if (S_ISFIFO(mode)) return fifo;
    if (S_ISSOCK(mode)) return socket;
    return S_ISBLK(mode) ? block : character;
}

Path system_temporary_folder() {
    std::error_code error;
    auto folder = std::filesystem::temp_directory_path(error);
    check(error);
    return folder;
}

std::string random_name() {
    constexpr std::string_view letters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    std::string name = ".tmp";
    // There are 62 letters, so larger bytes wrap around: 62 gives "A" again, and 255 gives "H". A
    // name can already be taken, which the caller has to handle.
    for (const unsigned char byte : crypto::random_bytes(6)) name += letters[byte % letters.size()];
    return name;
}

// Returns an empty path if there is no parent. Joining a name to it gives the bare name, which is
// relative to the working folder.
Path folder_of(const Path& target) {
    const auto parent = paths::parent_of(target);
    return parent ? *parent : Path();
}

// Makes sure that renamed files keep their new names after a power cut. Does nothing on file
// systems that can't do that.
void flush_folder(const Path& folder) {
    const auto opened = open(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY);
    if (opened) fsync(opened.number());
}

}  // namespace

// ---- Reading

std::optional<std::string> read_if_exists(const Path& path, std::size_t limit, Links links) {
    // O_NONBLOCK, because opening a named pipe would otherwise wait until a program writes to it.
    const auto file = open(path, O_RDONLY | O_NONBLOCK, links);
    // ENOENT also stands for a missing folder on the way, or for a followed link whose target is
    // gone.
    if (!file && errno == ENOENT) return {};
    if (!file) fail();
    return read_open_file(file, limit);
}

std::string read(const Path& path, std::size_t limit, Links links) {
    auto content = read_if_exists(path, limit, links);
    if (!content) throw SystemFailure(std::errc::no_such_file_or_directory);
    return std::move(*content);
}

std::string read_text(const Path& path, std::size_t limit, Links links) {
    auto text = read(path, limit, links);
    // Throws a plain Failure, which handlers for SystemFailure don't catch.
    if (!text::is_valid_utf8(text)) throw Failure("文件不是 UTF-8 编码的文本");
    return text;
}

// O_NONBLOCK, because opening a named pipe would otherwise wait until a program writes to it.
// `size` then throws, because a pipe isn't a regular file.
Reader::Reader(const Path& path) : file_(open_or_fail(path, O_RDONLY | O_NONBLOCK)) {
    // Called only for its checks. If it throws, `file_` is already constructed and closes itself.
    size();
}

std::uint64_t Reader::size() const {
    return size_of(file_);
}

// Returns fewer than `count` bytes only if the file ends before that, and an empty string from its
// end on. pread leaves the file's position alone, so reads don't affect one another.
std::string Reader::read(std::uint64_t start, std::size_t count) const {
    std::string bytes(count, 0);
    std::size_t used = 0;
    while (used < count) {
        const auto size = retry([&] {
            return ::pread(file_.number(), bytes.data() + used, count - used,
                           static_cast<off_t>(start + used));
        });
        if (size < 0) fail();
        if (size == 0) break;
        used += size;
    }
    bytes.resize(used);
    return bytes;
}

std::optional<Info> info(const Path& path, Links links) {
    struct stat status{};
    // Throws for a path with a zero byte, unlike `is_file` and `is_folder`, which return false.
    const auto* name = name_for_system(path);
    const auto result = links == Links::follow ? stat(name, &status) : lstat(name, &status);
    // ENOTDIR means that a part of the path is a file, so nothing can exist below it.
    if (result != 0 && (errno == ENOENT || errno == ENOTDIR)) return {};
    if (result != 0) fail();
    // The time is in nanoseconds: 2 seconds and 5 nanoseconds become 2000000005.
    return Info{type_of(status.st_mode), static_cast<std::uint64_t>(status.st_size),
                status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

// Follows links. Errors such as missing rights also give false, so false doesn't prove that the
// file is missing.
bool is_file(const Path& path) {
    std::error_code ignored;
    return !path.native().contains('\0') && std::filesystem::is_regular_file(path, ignored);
}

bool is_folder(const Path& path) {
    std::error_code ignored;
    return !path.native().contains('\0') && std::filesystem::is_directory(path, ignored);
}

// Returns the paths in the order of the file system, which isn't sorted, without "." and "..".
std::vector<Path> entries(const Path& folder) {
    check_may_block(folder.native());
    std::vector<Path> result;
    std::error_code error;
    std::filesystem::directory_iterator entry(name_for_system(folder), error), end;
    for (; !error && entry != end; entry.increment(error)) result.push_back(entry->path());
    // Reports an error from opening the folder as well as one that ended the loop early, so a
    // partial list isn't returned.
    check(error);
    return result;
}

// A folder that is missing or can't be read counts as empty.
std::vector<Path> entries_or_none(const Path& folder) {
    try {
        return entries(folder);
    } catch (const SystemFailure&) {
        return {};
    }
}

// ---- Writing

void write_atomic(const Path& path, std::string_view bytes) {
    // The condition is constant, so the result would be true and can be dropped.
    write_atomic_if(path, bytes, [] { return true; });
}

namespace {

// Writes the bytes to a new file beside `path`, waits until they have reached the disk, and calls
// `commit`, which may replace the file at `path` with the new one.
bool replace_by(const Path& path, std::string_view bytes,
                const std::function<bool(Replacement&)>& commit) {
    if (!paths::parent_of(path)) throw Failure("目标路径缺少父目录");

    // Declared outside the first `try`, because the destructor would otherwise delete the
    // temporary file before `commit` gets it.
    std::optional<Replacement> replacement;
    try {
        replacement.emplace(path, Replacement::temporary_name_for(path));
        replacement->write(bytes);
        replacement->flush();
    } catch (const SystemFailure& failure) {
        // The user learns which of the two steps failed. These are plain Failures, so callers no
        // longer get the `reason`.
        throw Failure(fmt::format("写入临时文件失败: {}", failure.message()));
    }
    try {
        return commit(*replacement);
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("替换文件失败: {}", failure.message()));
    }
}

}  // namespace

bool write_atomic_if(const Path& path, std::string_view bytes,
                     const std::function<bool()>& may_replace) {
    return replace_by(path, bytes, [&](Replacement& replacement) {
        // Asked after the slow writing and flushing, so that the answer is still fresh when the
        // file is replaced. If it is false, the destructor deletes the new file.
        if (!may_replace()) return false;
        replacement.commit();
        return true;
    });
}

bool write_atomic_over(const Path& path, const std::optional<std::string>& old,
                       std::string_view bytes) {
    // Without an `old` content, the file at `path` must not exist yet.
    return replace_by(path, bytes,
                      [&](Replacement& replacement) { return replacement.commit_over(old); });
}

// Don't change the form of these names: `remove_leftovers` recognizes temporary files by it, even
// those that an older version has left.
std::string Replacement::temporary_name_for(const Path& target) {
    constexpr std::size_t most_of_name = 180;  // Of 255 bytes. The parts added below take 60.
    // Tells apart names that this process makes in the same nanosecond, even in several threads.
    // The process number does so between processes.
    static std::atomic<std::uint64_t> sequence = 0;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto ns = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
    // For "a.json", this gives a name such as ".a.json.korvel-tmp-4242-1700000000000000000-0".
    return fmt::format(
        ".{}.korvel-tmp-{}-{}-{}",
        paths::text_of(paths::name_of(target).value_or("file")).substr(0, most_of_name), getpid(),
        std::max<std::int64_t>(ns, 0), sequence++);
}

Replacement::Replacement(Path target) : target_(std::move(target)) {
    do {
        temporary_ = folder_of(target_) / random_name();
        // O_EXCL refuses a name that is taken, and the loop then tries another. Other errors end
        // it. The target will have this new file's rights, whatever rights the old one had.
        file_ = open(temporary_, O_WRONLY | O_CREAT | O_EXCL);
    } while (!file_ && errno == EEXIST);
    if (!file_) fail();
}

// Doesn't try other names: if this one is taken, it throws. The destructor doesn't run then, so
// the file that has the name stays. The members must be declared in this order, since each
// initializer uses the one before.
Replacement::Replacement(Path target, const std::string& temporary_name)
    : target_(std::move(target)),
      temporary_(folder_of(target_) / temporary_name),
      file_(open_or_fail(temporary_, O_WRONLY | O_CREAT | O_EXCL)) {}

Replacement::~Replacement() {
    // An open `file_` means that the temporary name is still ours to delete. `keep` and `commit`
    // close it to prevent that.
    if (file_) unlink(temporary_.c_str());
}

// Takes the space now, so that a full disk shows before anything is written. The file's visible
// size doesn't change. `size` must be above 0, because fallocate refuses a length of 0.
void Replacement::reserve(std::size_t size) {
    constexpr std::size_t spare_size = 512 << 10;
    const auto keep = [](const Descriptor& file, std::size_t size) {
        const auto allocate = [&] {
            return fallocate(file.number(), FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(size));
        };
        // Ignore EOPNOTSUPP, because not every file system can reserve space.
        if (retry(allocate) != 0 && errno != EOPNOTSUPP) fail();
    };
    keep(file_, size);
    // A file without a name that holds another 512 KiB until the first `write` gives them back. If
    // the file system can't make such files, there is no spare.
    spare_ = Descriptor(::open(folder_of(target_).c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (spare_) keep(spare_, spare_size);
}

void Replacement::write(std::string_view bytes) {
    // An earlier flush doesn't cover these bytes, so `commit` must flush again.
    flushed_ = false;
    spare_.close();
    write_all(file_, bytes);
}

void Replacement::write(const Reader& file, std::uint64_t start) {
    constexpr std::size_t block_size = 256 * 1024;
    // Goes on until a block comes back empty, so the size needn't be known. 300000 bytes take
    // blocks of 262144 and 37856, and then an empty one.
    for (auto block = file.read(start, block_size); !block.empty();
         block = file.read(start, block_size)) {
        write(block);
        start += block.size();
    }
}

void Replacement::flush() {
    // The content must reach the disk before the rename. Otherwise, a power cut could leave the
    // target's name on an incomplete file.
    if (fsync(file_.number()) != 0) fail();
    flushed_ = true;
}

// Leaves the finished file under its temporary name and the target as it is. With `file_` closed,
// the destructor doesn't delete it.
void Replacement::keep() {
    flush();
    file_.close();
}

void Replacement::commit() {
    if (!flushed_) flush();
    // Closing comes after the rename: if the rename throws, `file_` is still open and the
    // destructor deletes the temporary file.
    files::rename(temporary_, target_);
    file_.close();
}

// Replaces the target only if its content is still `old`, or if it is still missing when `old` is
// empty. Returns false if another program was faster.
bool Replacement::commit_over(const std::optional<std::string>& old) {
    const auto is_old = [&old](const Path& path) {
        try {
            return read_if_exists(path) == old;
        } catch (const SystemFailure&) {
            // A file that can't be read counts as changed, so it isn't replaced.
            return false;
        }
    };
    const auto rename_with = [&](unsigned flags) {
        return renameat2(AT_FDCWD, temporary_.c_str(), AT_FDCWD, target_.c_str(), flags) == 0;
    };
    if (!flushed_) flush();
    // Finds most changes before any name is touched. The steps below deal with those that come
    // after this check.
    if (!is_old(target_)) return false;
    // Swaps the two names in one step, so the target is never missing. What was really replaced
    // can then be examined under the temporary name.
    if (old && rename_with(RENAME_EXCHANGE)) {
        // The old file has the temporary name now, so the destructor deletes it.
        if (is_old(temporary_)) {
            flush_folder(folder_of(target_));
            return true;
        }
        // Another program has replaced the file at the last moment. Put its file back.
        if (!rename_with(RENAME_EXCHANGE)) fail();
        return false;
    }
    // Fails with EEXIST if a file has appeared since the check, instead of replacing it.
    if (!old && rename_with(RENAME_NOREPLACE)) {
        file_.close();
        flush_folder(folder_of(target_));
        return true;
    }
    // errno still comes from the one rename that was tried, because `old` rules out the other.
    // ENOENT means that the old file was deleted meanwhile, and EEXIST that a new one was created.
    if (errno == (old ? ENOENT : EEXIST)) return false;
    // This file system may not support RENAME_EXCHANGE and RENAME_NOREPLACE. Then replace the file
    // without checking again whether another program has changed it.
    commit();
    return true;
}

// Doesn't replace an existing file. The copy gets the rights of a private file and not those of
// `from`.
void copy(const Path& from, const Path& to) {
    const Reader source(from);
    Replacement replacement(to, Replacement::temporary_name_for(to));
    replacement.write(source, 0);
    if (!replacement.commit_over({})) throw SystemFailure(std::errc::file_exists);
}

// Calls the system directly, because `open` above creates files with private rights. An existing
// file is an error.
Descriptor create_public(const Path& path) {
    constexpr int flags = O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC;
    Descriptor file(retry([&] { return ::open(name_for_system(path), flags, public_file); }));
    if (!file) fail();
    return file;
}

Descriptor create_private(const Path& path, Existing existing) {
    // O_TRUNC empties an existing file but leaves its rights as they are.
    return open_or_fail(path,
                        O_WRONLY | O_CREAT | (existing == Existing::refuse ? O_EXCL : O_TRUNC));
}

void write_all(const Descriptor& file, std::string_view bytes) {
    while (!bytes.empty()) {
        const auto count =
            retry([&] { return ::write(file.number(), bytes.data(), bytes.size()); });
        if (count < 0) fail();
        // The system may accept only a part, for example when the disk is nearly full. The loop
        // goes on with the rest.
        bytes.remove_prefix(count);
    }
}

namespace {

// Collects the contents of a folder before the folder itself. Links are neither followed nor
// opened: flushing the folder covers their names. The files stay open together, so a large tree
// needs as many descriptors.
void open_all(const Path& folder, std::vector<Descriptor>& opened) {
    for (const auto& entry : entries(folder)) {
        const auto found = info(entry, Links::refuse);
        if (found && found->is_folder()) open_all(entry, opened);
        if (found && found->is_file()) opened.push_back(open_or_fail(entry, O_RDONLY));
    }
    opened.push_back(open_or_fail(folder, O_RDONLY | O_DIRECTORY));
}

}  // namespace

void flush_tree(const Path& folder) {
    std::vector<Descriptor> all;
    open_all(folder, all);
    // Start writing all files before waiting for the first one: this takes a quarter of the time.
    for (const auto& file : all) sync_file_range(file.number(), 0, 0, SYNC_FILE_RANGE_WRITE);
    // This is the step that waits and reports errors, so the result of the call above can be
    // ignored.
    for (const auto& file : all) {
        if (fsync(file.number()) != 0) fail();
    }
}

void flush_disk(const Path& path) {
    // Flushes the whole file system that contains `path`, including what other programs have
    // written to it.
    if (syncfs(open_or_fail(path, O_RDONLY).number()) != 0) fail();
}

// Changes bytes in place, without creating or shortening the file. Bytes beyond its end make it
// longer.
void overwrite(const Path& path, std::uint64_t start, std::string_view bytes) {
    const auto file = open_or_fail(path, O_WRONLY);
    struct stat before{};
    if (fstat(file.number(), &before) != 0) fail();
    while (!bytes.empty()) {
        const auto count = retry([&] {
            return pwrite(file.number(), bytes.data(), bytes.size(), static_cast<off_t>(start));
        });
        if (count < 0) fail();
        bytes.remove_prefix(count);
        // Both the bytes and the position must advance after a partial write, or the rest would
        // land in the wrong place.
        start += count;
    }
    // Puts back the times of access and modification, so the change doesn't show in them.
    const timespec times[] = {before.st_atim, before.st_mtim};
    if (futimens(file.number(), times) != 0) fail();
}

// Appends all the bytes or none: if writing fails, the file is cut back to its former size. Only
// one program may append at a time, because the cut would also remove what others have added
// since.
void append(const Path& path, std::string_view bytes) {
    const auto file = open_or_fail(path, O_WRONLY | O_CREAT | O_APPEND);
    struct stat before{};
    if (fstat(file.number(), &before) != 0) fail();
    try {
        write_all(file, bytes);
    } catch (const Failure&) {
        if (ftruncate(file.number(), before.st_size) != 0) fail();
        throw;
    }
}

// ---- Folders, moving and deleting

namespace {

void make_folder(const Path& folder, mode_t rights) {
    if (mkdir(name_for_system(folder), rights) == 0) return;
    if (errno != EEXIST) fail();
    // Another program may have created the folder first, which is fine. A file with this name
    // isn't.
    if (!is_folder(folder)) throw SystemFailure(ENOTDIR);
}

}  // namespace

void make_folders(const Path& folder) {
    if (folder.empty() || is_folder(folder)) return;  // An empty path is the working folder.
    // Works from the top down: if only /a exists, /a/b/c first makes /a/b and then itself.
    if (const auto parent = paths::parent_of(folder)) make_folders(*parent);
    make_folder(folder, public_folder);
}

void make_private_folder(const Path& folder) {
    // Only the last folder is private. Missing parents get the usual public rights.
    if (const auto parent = paths::parent_of(folder)) make_folders(*parent);
    make_folder(folder, private_folder);
    // mkdir leaves the rights of an existing folder unchanged, so they are set here.
    chmod(folder.c_str(), private_folder);
}

void make_private(const Path& path) {
    // A folder also needs the right to execute, without which its files couldn't be opened.
    chmod(path.c_str(), is_folder(path) ? private_folder : private_file);
}

// Replaces an existing file at `to`. Both paths must be on the same file system.
void rename(const Path& from, const Path& to) {
    if (::rename(name_for_system(from), name_for_system(to)) != 0) fail();
    flush_folder(folder_of(to));
}

Path set_aside(const Path& path, std::initializer_list<std::string_view> ends) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    auto number = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    // Builds the name anew at each call, because the loop below raises `number` until the name is
    // free.
    const auto new_name = [&] { return fmt::format("{}.broken-{}", path.native(), number); };
    while (info(new_name(), Links::refuse)) ++number;
    // The companions go first, so after a failure the main file is still in its place. All get the
    // same number: for "a.db" and the end "-x", the names are "a.db.broken-1700000000" and
    // "a.db.broken-1700000000-x".
    for (const auto end : ends) {
        const auto companion = fmt::format("{}{}", path.native(), end);
        if (is_file(companion)) files::rename(companion, fmt::format("{}{}", new_name(), end));
    }
    files::rename(path, new_name());
    return new_name();
}

std::optional<std::string> last_set_aside(const Path& path) {
    const auto start = fmt::format("{}.broken-", path.filename().native());
    // Sorted by number and not by text, in which 10 would come before 9. The last entry is the
    // newest.
    std::map<std::int64_t, std::string> found;
    for (const auto& entry : entries_or_none(folder_of(path))) {
        const std::string name = entry.filename();
        if (!name.starts_with(start)) continue;
        const auto number = text::to_number<std::int64_t>(name.substr(start.size()));
        if (number) found[*number] = name;
    }
    // Returns the name alone, without its folder.
    return found.empty() ? std::nullopt : std::optional(found.rbegin()->second);
}

// Returns whether there was a file to delete. A link is deleted itself, and its target stays.
bool remove_file(const Path& path) {
    if (unlink(name_for_system(path)) == 0) return true;
    if (errno != ENOENT) fail();
    return false;
}

// A missing path isn't an error. Links inside the tree are deleted without touching their targets.
void remove_tree(const Path& path) {
    std::error_code error;
    std::filesystem::remove_all(name_for_system(path), error);
    check(error);
}

TemporaryFolder::TemporaryFolder(const std::string& name_start)
    : TemporaryFolder(system_temporary_folder(), name_start) {}

TemporaryFolder::TemporaryFolder(const Path& parent, const std::string& name_start) {
    auto name = (parent / (name_start + "XXXXXX")).native();
    // mkdtemp replaces the six X in `name` itself, and creates a folder that only this user can
    // enter. `path_` is set after that, so it names a folder that exists.
    if (!mkdtemp(name.data())) fail();
    path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
    // A destructor can't report an error, so ignore it.
    std::error_code ignored;
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
}

// ---- Locks

std::optional<Lock> Lock::take(const Path& path, std::chrono::milliseconds patience, Links links) {
    constexpr std::chrono::milliseconds pause(20);
    const auto deadline = times::steady_now() + patience;

    // A folder can't be opened for writing, so it is opened to read. A missing file is created, to
    // have something to lock.
    auto file = is_folder(path) ? open(path, O_RDONLY | O_DIRECTORY, links)
                                : open(path, O_RDWR | O_CREAT, links);
    if (!file) fail();
    // Tries again every 20 ms, because a waiting flock has no time limit. A patience of 0 gives
    // one attempt. With 50 ms, the attempts come at about 0, 20, 40 and 60 ms, and the last one
    // gives up.
    while (flock(file.number(), LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK && errno != EINTR) fail();
        if (times::steady_now() >= deadline) return {};
        std::this_thread::sleep_for(pause);
    }
    // The lock belongs to the open file, so it lasts until the Lock's descriptor is closed, even
    // if the process crashes.
    return Lock(std::move(file));
}

}  // namespace korvel::files
