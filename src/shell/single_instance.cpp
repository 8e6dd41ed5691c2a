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
// The other one may still wait for an answer that must not be lost.
constexpr auto patience = 60s;
constexpr int patience_for_answer = 10'000;  // In milliseconds.

// A running program that hangs must not hold up who starts it again.
Descriptor new_socket() {
    return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

// A socket's path holds 107 bytes, a home folder may be longer: name the folder by its descriptor.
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

// The connection alone is the message, one byte the answer. A process that was killed or crashed
// can still be connected to until the system has cleared it away, but never answers.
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
    // The pages keep their storage in it, with files that everybody may read.
    files::make_private_folder(folder);
    // The other one may have begun just now, or be about to end: then its place becomes free.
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
