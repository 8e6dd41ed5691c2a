#include "shell/single_instance.h"

#include <fcntl.h>
#include <glib-unix.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/failure.h"

namespace korvel::shell {

namespace {

using namespace std::chrono_literals;

constexpr auto socket_name = "instance.sock";
// How long to wait for an instance that is about to end. It may still be waiting for new tokens of
// a ChatGPT account, without which the user would have to sign in again.
constexpr auto patience = 60s;
constexpr int patience_for_answer = 10'000;  // In milliseconds.

// Creates a socket that doesn't block: if the running instance hangs, this one must not hang too.
Descriptor new_socket() {
    return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

// Returns the address of the socket in `folder`. A socket's path can't be longer than 107 bytes,
// but the path of a home folder can, so this names the folder by its descriptor.
sockaddr_un address_in(const Descriptor& folder) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    const auto path = fmt::format("/proc/self/fd/{}/{}", folder.number(), socket_name);
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

Descriptor open_folder(const files::Path& folder) {
    return Descriptor(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

Descriptor listen_in(const files::Path& path) {
    files::remove_file(path / socket_name);
    const auto folder = open_folder(path);
    const auto address = address_in(folder);
    auto socket = new_socket();
    if (::bind(socket.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(socket.number(), 8) != 0) {
        throw SystemFailure(errno);
    }
    return socket;
}

// Reports to the running instance that the user has started the program again, by connecting to its
// socket. Returns false if the instance doesn't answer with one byte. A connection alone proves
// nothing: the system may still accept it for a process that was killed.
bool tell_other(const files::Path& path) {
    const auto folder = open_folder(path);
    const auto address = address_in(folder);
    const auto socket = new_socket();
    if (::connect(socket.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) !=
        0) {
        return false;
    }
    pollfd answer{.fd = socket.number(), .events = POLLIN, .revents = 0};
    char heard;
    return ::poll(&answer, 1, patience_for_answer) == 1 &&
           ::recv(socket.number(), &heard, 1, 0) == 1;
}

}  // namespace

std::unique_ptr<SingleInstance> SingleInstance::take(const std::filesystem::path& folder) {
    // Make the folder private, because WebKit stores the pages' data there in files that other
    // users could read.
    files::make_private_folder(folder);
    // If another instance holds the lock but doesn't answer, try again. Either it has only just
    // started and will soon answer, or it is about to end and will release the lock.
    const auto end = std::chrono::steady_clock::now() + patience;
    while (std::chrono::steady_clock::now() < end) {
        if (auto lock = files::Lock::take(folder / "instance.lock", 50ms)) {
            return std::unique_ptr<SingleInstance>(
                new SingleInstance(std::move(*lock), listen_in(folder)));
        }
        if (tell_other(folder)) return nullptr;
    }
    throw Failure("the program runs already, but does not answer");
}

SingleInstance::SingleInstance(files::Lock lock, Descriptor socket)
    : lock_(std::move(lock)), socket_(std::move(socket)) {
    const auto accept = [](int socket, GIOCondition, gpointer self) -> gboolean {
        const Descriptor other(::accept4(socket, nullptr, nullptr, SOCK_CLOEXEC));
        ::send(other.number(), "", 1, MSG_NOSIGNAL);
        const auto& instance = *static_cast<SingleInstance*>(self);
        if (instance.on_started_again) instance.on_started_again();
        return G_SOURCE_CONTINUE;
    };
    watch_ = g_unix_fd_add(socket_.number(), G_IO_IN, accept, this);
}

SingleInstance::~SingleInstance() {
    stop_listening();
}

void SingleInstance::stop_listening() {
    if (!socket_) return;
    g_source_remove(watch_);
    socket_.close();
}

}  // namespace korvel::shell
