#include "net/curl_loop.h"

#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include "net/silence.h"

namespace korvel {

namespace asio = boost::asio;
using Clock = std::chrono::steady_clock;

namespace {

// A socket that libcurl has asked us to watch. This record is kept while the connection is idle,
// because the next request may use the connection.
struct Watched {
    asio::posix::stream_descriptor descriptor;
    int wanted = 0;                         // CURL_POLL_IN and CURL_POLL_OUT.
    bool reading = false, writing = false;  // An asynchronous wait is under way.
    bool idle = false;                      // Kept for the next request.
    bool reports_writable = false;
};

bool is_loopback(const curl_sockaddr& address) {
    asio::ip::tcp::endpoint place;
    place.resize(address.addrlen);
    std::memcpy(place.data(), &address.addr, address.addrlen);
    return place.address().is_loopback();
}

// How long the machine has slept since it was started.
std::chrono::nanoseconds time_asleep() {
    const auto time = [](clockid_t clock) {
        timespec now;
        ::clock_gettime(clock, &now);
        return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
    };
    return time(CLOCK_BOOTTIME) - time(CLOCK_MONOTONIC);
}

constexpr std::size_t most_idle_handles = 32;
// If there are more connections than this, libcurl closes idle ones. Its default limit depends on
// the number of running requests, so libcurl would close connections whenever requests end.
constexpr long most_connections = 256;

}  // namespace

struct CurlLoop::State {
    explicit State(asio::io_context& io) : io(io), timer(io), silence_timer(io) {}

    void act(curl_socket_t socket, int events);
    void collect_ended();
    void call_woken();
    curl_socket_t open_socket(const curl_sockaddr& address);
    void forget(curl_socket_t socket);
    void end_dead_idle_connections();
    void start_silence_check();
    void watch(CURL* handle, curl_socket_t socket, int what);
    void start_watching(curl_socket_t socket, int wanted);
    void wait(const std::shared_ptr<Watched>& watched);
    void set_timer(long milliseconds);
    void start_timer();
    void timer_fired();

    asio::io_context& io;
    CURLM* multi = curl_multi_init();
    std::unordered_map<curl_socket_t, std::shared_ptr<Watched>> sockets;
    std::vector<CURL*> idle_handles;
    std::deque<CurlTransfer*> woken;
    bool calling_woken = false;
    bool address_given_up = false;

    asio::steady_timer timer;
    Clock::time_point due = Clock::time_point::max();     // When libcurl wants to be called.
    Clock::time_point expiry = Clock::time_point::max();  // When the timer fires.
    bool due_now = false;
    bool starting = false;  // `start` calls libcurl in a moment, so no timer is needed.
    std::chrono::nanoseconds asleep = time_asleep();

    asio::steady_timer silence_timer;  // Runs while there are requests.
    bool checks_silence = false;
};

void CurlLoop::State::act(curl_socket_t socket, int events) {
    int running;
    curl_multi_socket_action(multi, socket, events, &running);
    // If one of a server's addresses doesn't work, libcurl waits before it connects to the next
    // one, often for seconds. Calling libcurl again makes it connect at once.
    if (std::exchange(address_given_up, false)) curl_multi_socket_all(multi, &running);
}

CurlTransfer* transfer_of(CURL* handle) {
    CurlTransfer* transfer = nullptr;
    curl_easy_getinfo(handle, CURLINFO_PRIVATE, &transfer);
    return transfer;
}

void CurlLoop::State::collect_ended() {
    int left;
    while (const auto* message = curl_multi_info_read(multi, &left)) {
        if (message->msg != CURLMSG_DONE) continue;
        auto* handle = message->easy_handle;
        auto* transfer = transfer_of(handle);
        transfer->ended(message->data.result);
        curl_socket_t socket = CURL_SOCKET_BAD;
        curl_easy_getinfo(handle, CURLINFO_ACTIVESOCKET, &socket);
        if (const auto kept = sockets.find(socket); kept != sockets.end())
            kept->second->idle = true;
        // Frees the connection for the next request.
        curl_multi_remove_handle(multi, handle);
        woken.push_back(transfer);
    }
}

// Calls `go_on` of all transfers that have ended or were woken.
void CurlLoop::State::call_woken() {
    collect_ended();
    calling_woken = true;
    while (!woken.empty()) {
        auto* transfer = woken.front();
        woken.pop_front();
        transfer->go_on();
    }
    calling_woken = false;
}

curl_socket_t CurlLoop::State::open_socket(const curl_sockaddr& address) {
    // Use SOCK_CLOEXEC. Otherwise, programs that we start would inherit the connection and keep it
    // open.
    const auto socket = ::socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
    if (!is_loopback(address)) silence::enable_keep_alive(socket);
    // If a socket can't connect, libcurl closes it without telling us. If the new socket gets the
    // same number, libcurl believes that we already watch it, so start watching it here.
    if (const auto known = sockets.find(socket); known != sockets.end()) {
        const auto wanted = known->second->wanted;
        forget(socket);
        start_watching(socket, wanted);
    }
    return socket;
}

void CurlLoop::State::forget(curl_socket_t socket) {
    const auto found = sockets.find(socket);
    if (found == sockets.end()) return;
    found->second->wanted = 0;
    found->second->descriptor.release();
    sockets.erase(found);
}

// Ends idle connections on which the next request might fail: after the machine has slept or
// changed its network, or if the server has sent data that no request asked for. Over TLS, a server
// announces in this way that it closes the connection, but libcurl takes any data for a sign that
// the connection still works.
void CurlLoop::State::end_dead_idle_connections() {
    const auto asleep_before = std::exchange(asleep, time_asleep());
    const bool slept = asleep - asleep_before > std::chrono::seconds(1);
    std::vector<pollfd> idle;
    for (const auto& [socket, watched] : sockets) {
        if (watched->idle) idle.push_back({.fd = socket, .events = POLLIN, .revents = 0});
    }
    if (idle.empty()) return;
    poll(idle.data(), idle.size(), 0);
    for (const auto& [socket, events, spoken] : idle) {
        if (!spoken && !slept && silence::is_reusable(socket)) continue;
        std::array<char, 4096> unasked;
        ssize_t size;
        while ((size = recv(socket, unasked.data(), unasked.size(), MSG_DONTWAIT)) > 0) {
        }
        // If the server has closed the connection (`size` is 0), libcurl notices that itself, and
        // still sends TLS's closing message. After a `shutdown` here, sending it would fail, and
        // libcurl would report that as an error of the next request.
        if (size != 0) shutdown(socket, SHUT_RDWR);
    }
}

// Breaks dead connections. Otherwise, their requests would wait for minutes.
void CurlLoop::State::start_silence_check() {
    using namespace std::chrono_literals;
    if (std::exchange(checks_silence, true)) return;
    silence_timer.expires_after(5s);
    silence_timer.async_wait([this](const boost::system::error_code& error) {
        if (error) return;
        checks_silence = false;
        bool busy = false;
        for (const auto& [socket, watched] : sockets) {
            if (watched->idle) continue;
            busy = true;
            if (silence::length(socket) > silence::longest) silence::break_off(socket);
        }
        if (busy) start_silence_check();
    });
}

void CurlLoop::State::watch(CURL* handle, curl_socket_t socket, int what) {
    auto* transfer = transfer_of(handle);
    if (what != CURL_POLL_REMOVE) {
        start_watching(socket, what);
        if (transfer) transfer->waits_for(what);
    } else if (transfer && transfer->has_response_head() && sockets.contains(socket)) {
        // Don't forget the socket yet, because the next request may use the connection. `forget` is
        // called when libcurl closes the socket.
        sockets[socket]->wanted = 0;
    } else {
        forget(socket);
        address_given_up = true;
    }
}

void CurlLoop::State::start_watching(curl_socket_t socket, int wanted) {
    // Once Asio has waited for a socket to become writable, it goes on watching for that and wakes
    // this thread for nothing. So register the socket anew.
    const auto known = sockets.find(socket);
    if (known != sockets.end() && known->second->reports_writable && !(wanted & CURL_POLL_OUT)) {
        forget(socket);
    }
    auto& watched = sockets[socket];
    if (!watched) {
        watched = std::make_shared<Watched>(asio::posix::stream_descriptor(io, socket));
    }
    watched->wanted = wanted;
    watched->idle = false;
    wait(watched);
}

void CurlLoop::State::wait(const std::shared_ptr<Watched>& watched) {
    if ((watched->wanted & CURL_POLL_IN) && !watched->reading) {
        watched->reading = true;
        watched->descriptor.async_wait(
            asio::posix::descriptor_base::wait_read, [this, watched](const auto& error) {
                watched->reading = false;
                if (error || !(watched->wanted & CURL_POLL_IN)) return;
                act(watched->descriptor.native_handle(), CURL_CSELECT_IN);
                wait(watched);
                call_woken();
            });
    }
    if ((watched->wanted & CURL_POLL_OUT) && !watched->writing) {
        watched->writing = watched->reports_writable = true;
        watched->descriptor.async_wait(
            asio::posix::descriptor_base::wait_write, [this, watched](const auto& error) {
                watched->writing = false;
                if (error || !(watched->wanted & CURL_POLL_OUT)) return;
                const auto socket = watched->descriptor.native_handle();
                // A server may respond and close before it has read the whole request. Then read
                // the response first, since sending would fail.
                pollfd readable{.fd = socket, .events = POLLIN};
                const bool has_input =
                    (watched->wanted & CURL_POLL_IN) && poll(&readable, 1, 0) > 0;
                act(socket, has_input ? CURL_CSELECT_IN : CURL_CSELECT_OUT);
                wait(watched);
                call_woken();
            });
    }
}

void CurlLoop::State::set_timer(long milliseconds) {
    if (milliseconds < 0 || starting) {
        due = Clock::time_point::max();
        return;
    }
    due = Clock::now() + std::chrono::milliseconds(milliseconds);
    if (milliseconds > 0) {
        // Restart the timer only if it would fire too late. If it fires too early, it restarts
        // itself, which costs less than a restart at each change of `due`.
        if (due < expiry) start_timer();
    } else if (!due_now) {
        due_now = true;
        asio::post(io, [this] {
            due_now = false;
            timer_fired();
        });
    }
}

void CurlLoop::State::start_timer() {
    expiry = due;
    timer.expires_at(due);
    timer.async_wait([this](const boost::system::error_code& error) {
        if (error) return;
        expiry = Clock::time_point::max();
        if (due == Clock::time_point::max()) return;
        if (Clock::now() < due) return start_timer();
        timer_fired();
    });
}

void CurlLoop::State::timer_fired() {
    due = Clock::time_point::max();
    act(CURL_SOCKET_TIMEOUT, 0);
    call_woken();
}

CurlLoop::CurlLoop(asio::io_context& io) : state_(std::make_unique<State>(io)) {
    // Block SIGPIPE, because OpenSSL writes to connections that the server may have closed.
    sigset_t broken_pipe;
    sigemptyset(&broken_pipe);
    sigaddset(&broken_pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

    auto* multi = state_->multi;
    curl_multi_setopt(multi, CURLMOPT_MAXCONNECTS, most_connections);
    curl_multi_setopt(multi, CURLMOPT_SOCKETDATA, state_.get());
    curl_multi_setopt(
        multi, CURLMOPT_SOCKETFUNCTION,
        +[](CURL* handle, curl_socket_t socket, int what, void* state, void*) {
            static_cast<State*>(state)->watch(handle, socket, what);
            return 0;
        });
    curl_multi_setopt(multi, CURLMOPT_TIMERDATA, state_.get());
    curl_multi_setopt(
        multi, CURLMOPT_TIMERFUNCTION, +[](CURLM*, long milliseconds, void* state) {
            static_cast<State*>(state)->set_timer(milliseconds);
            return 0;
        });
}

CurlLoop::~CurlLoop() {
    for (auto* handle : state_->idle_handles) curl_easy_cleanup(handle);
    curl_multi_cleanup(state_->multi);
}

CURL* CurlLoop::take_handle() {
    auto& idle = state_->idle_handles;
    if (idle.empty()) return curl_easy_init();
    auto* handle = idle.back();
    idle.pop_back();
    return handle;
}

void CurlLoop::start(CURL* handle, CurlTransfer& transfer) {
    auto* state = state_.get();
    curl_easy_setopt(handle, CURLOPT_PRIVATE, &transfer);
    // Don't cache addresses: they depend on the network, and only the system knows their lifetime.
    curl_easy_setopt(handle, CURLOPT_DNS_CACHE_TIMEOUT, 0L);
    curl_easy_setopt(handle, CURLOPT_OPENSOCKETDATA, state);
    curl_easy_setopt(
        handle, CURLOPT_OPENSOCKETFUNCTION, +[](void* state, curlsocktype, curl_sockaddr* address) {
            return static_cast<State*>(state)->open_socket(*address);
        });
    curl_easy_setopt(handle, CURLOPT_CLOSESOCKETDATA, state);
    curl_easy_setopt(
        handle, CURLOPT_CLOSESOCKETFUNCTION, +[](void* state, curl_socket_t socket) {
            static_cast<State*>(state)->forget(socket);
            return close(socket);
        });

    state->end_dead_idle_connections();
    state->start_silence_check();
    // Send the request at once. If it ends immediately, call the transfer's `go_on` only later,
    // because the caller may still be creating the transfer.
    state->starting = true;
    curl_multi_add_handle(state->multi, handle);
    state->starting = false;
    state->act(CURL_SOCKET_TIMEOUT, 0);
    state->collect_ended();
    if (!state->woken.empty() && !state->calling_woken) {
        asio::post(state->io, [state] { state->call_woken(); });
    }
}

void CurlLoop::wake(CurlTransfer& transfer) {
    state_->woken.push_back(&transfer);
}

void CurlLoop::give_back(CURL* handle, CurlTransfer& transfer) {
    curl_multi_remove_handle(state_->multi, handle);
    std::erase(state_->woken, &transfer);
    if (state_->idle_handles.size() == most_idle_handles) return curl_easy_cleanup(handle);
    curl_easy_reset(handle);
    state_->idle_handles.push_back(handle);
}

// ---- One loop for each worker

namespace {

// Attaches a CurlLoop to the worker's event loop, so that both are destroyed together.
struct CurlService : asio::execution_context::service {
    explicit CurlService(asio::io_context& io)
        : service(io), loop(std::make_unique<CurlLoop>(io)) {}
    void shutdown() override { loop.reset(); }

    static asio::execution_context::id id;
    std::unique_ptr<CurlLoop> loop;
};
asio::execution_context::id CurlService::id;

}  // namespace

CurlLoop& CurlLoop::of(Worker& worker) {
    static const auto libcurl = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)libcurl;
    return *asio::use_service<CurlService>(worker.io()).loop;
}

}  // namespace korvel
