#include "net/http_connection.h"

#include <poll.h>
#include <sys/mman.h>
#include <sys/socket.h>

#include "base/log.h"
#include "net/asio_wait.h"
#include "net/listen.h"

namespace korvel::http {

namespace asio = boost::asio;
using namespace std::chrono_literals;
using boost::asio::ip::tcp;

namespace {

constexpr std::size_t most_head = 256 << 10;
constexpr std::size_t piece_size = 64 << 10;

// Resizes `text` to `size` bytes that are about to be overwritten. For a large body, huge pages
// save most of the time that allocating its memory takes.
void make_room(std::string& text, std::size_t size) {
    constexpr std::size_t large_page = 2 << 20;
    text.resize_and_overwrite(size, [](char* start, std::size_t all) {
        if (all >= 2 * large_page) {
            void* place = start;
            auto left = all;
            if (std::align(large_page, large_page, place, left)) {
                ::madvise(place, left & ~(large_page - 1), MADV_HUGEPAGE);
            }
        }
        return all;
    });
}

void print_failure(const std::string& method, std::string_view reason) {
    log_line("[http-server] a {} request was cut: {}", method, reason);
}

}  // namespace

// Waits until more input has arrived, or until the client has finished sending.
class Connection::Arrival : public Wait {
 public:
    explicit Arrival(Connection& connection) : connection_(connection) {}
    void await_resume() const { check_stopped(); }
    // Doesn't cancel the socket's read, because the read also detects that the client disconnects.
    void cancel() override {
        if (connection_.reader_ != this) return;
        connection_.reader_ = nullptr;
        context_->worker.post([this] { resume(); });
    }
    void notify() { resume(); }

 private:
    bool begin() override {
        connection_.reader_ = this;
        connection_.receive();
        return true;
    }

    Connection& connection_;
};

// Several texts that are sent in order, with as few system calls as possible.
class Connection::Pieces {
 public:
    Pieces(std::initializer_list<std::string_view> texts) {
        for (const auto text : texts) {
            if (text.empty()) continue;
            parts_[count_++] = {const_cast<char*>(text.data()), text.size()};
        }
    }
    msghdr message() { return {.msg_iov = parts_.data() + first_, .msg_iovlen = count_ - first_}; }
    bool empty() const { return first_ == count_; }
    void sent(std::size_t size) {
        while (first_ < count_ && size >= parts_[first_].iov_len) size -= parts_[first_++].iov_len;
        if (size == 0) return;
        parts_[first_].iov_base = static_cast<char*>(parts_[first_].iov_base) + size;
        parts_[first_].iov_len -= size;
    }

 private:
    std::array<iovec, 4> parts_;
    std::size_t first_ = 0, count_ = 0;
};

Connection::Connection(Worker& worker, int accepted_socket, ConnectionGroup& group)
    : socket_(worker.io(), tcp::v4(), accepted_socket), hangup_timer_(worker.io()), group_(group) {}

// ---- Serving one request after another

Task<void> serve(std::shared_ptr<Connection> connection) {
    struct Open {
        explicit Open(Connection& connection) : connection(connection) {
            connection.group_.open.insert(&connection);
        }
        ~Open() {
            connection.group_.open.erase(&connection);
            connection.close();
            connection.context_ = nullptr;
        }
        Connection& connection;
    } const open(*connection);
    connection->context_ = &co_await this_task();
    try {
        co_await connection->serve_requests();
    } catch (const PeerGone&) {
    }
}

Task<void> Connection::serve_requests() {
    if (!co_await may_be_served(socket_.native_handle())) {
        // Codex shows this text to the user.
        co_await refuse(403,
                        "这里只接受当前用户的程序。如果连接经过了本机的代理，"
                        "请设置 NO_PROXY=127.0.0.1,localhost 后重试。");
        co_return;
    }
    while (!group_.closing && co_await read_head()) {
        busy_ = true;
        co_await handle();
        if (response_state_ == ResponseState::cut) break;
        if (!keep_) {
            co_await let_client_read();
            break;
        }
        input_.use(length_left_);
        busy_ = false;
    }
}

bool Connection::end_if_idle(bool makes_room) {
    const bool is_idle = !busy_ || (makes_room && lingering_);
    if (is_idle) context_->stop();
    return is_idle;
}

Task<bool> Connection::read_head() {
    std::size_t searched = 0;
    while (true) {
        while (input_.unused().starts_with("\r\n")) input_.use(2);
        const auto text = input_.unused();
        const auto end = text.find("\r\n\r\n", searched < 3 ? 0 : searched - 3);
        if (end > most_head && text.size() > most_head) co_return co_await refuse(431);
        // A control character means another protocol, such as TLS. The empty line that ends a head
        // would never come.
        if (!text.empty() && text.front() < ' ' && text.front() != '\r') {
            co_return co_await refuse(400);
        }
        if (end != text.npos) {
            auto head = parse_head(text.substr(0, end + 4));
            if (!head) co_return co_await refuse(400);
            head_ = std::move(*head);
            input_.use(end + 4);
            length_left_ = head_.length;
            chunks_ = {};
            expects_continue_ = same_name(head_.headers.get("expect"), "100-continue");
            response_state_ = ResponseState::none;
            co_return true;
        }
        searched = text.size();
        if (input_ended_) co_return false;
        if (input_.full()) input_.grow();
        co_await Arrival(*this);
    }
}

Task<tcp::socket> Connection::release_socket() {
    if (response_state_ != ResponseState::none)
        throw std::logic_error("another protocol after the answer");
    if (receiving_) {
        boost::system::error_code ignored;
        socket_.cancel(ignored);
        co_await Arrival(*this);
    }
    // The client must not send data of the new protocol before the server has agreed to it.
    if (input_ended_ || !input_.unused().empty()) throw ClientGone();
    response_state_ = ResponseState::other_protocol;
    co_return std::move(socket_);
}

Task<bool> Connection::refuse(int status, std::string reason) {
    malformed_ = true;
    head_ = {};
    response_state_ = ResponseState::none;
    co_await respond(status, {}, std::move(reason));
    co_await let_client_read();
    co_return false;
}

Task<void> Connection::handle() {
    receive();
    try {
        co_await group_.handler(*this);
        if (response_state_ == ResponseState::none || response_state_ == ResponseState::begun) {
            print_failure(head_.method, "its handler gave no whole answer");
        }
    } catch (const PeerGone&) {
    } catch (const std::exception& error) {
        print_failure(head_.method, error.what());
    } catch (const Cancelled&) {
        if (!client_gone_ && response_state_ != ResponseState::complete) ++group_.cut;
        throw;
    }
    if (malformed_ && response_state_ == ResponseState::none) co_await respond(400, {}, {});
    if (response_state_ != ResponseState::complete) cut();
}

// Gives the client time to read the response before the connection is closed. Closing it while the
// client still sends would reset it, and the response would be lost.
Task<void> Connection::let_client_read() {
    if (body_ended() && !malformed_) co_return;
    lingering_ = true;
    ::shutdown(socket_.native_handle(), SHUT_WR);
    co_await within(10s, discard_input());
}

Task<void> Connection::discard_input() {
    while (!input_ended_) {
        input_.use(input_.unused().size());
        co_await Arrival(*this);
    }
}

// ---- Input

std::span<char> InputBuffer::free_space() {
    if (start_ == end_) {
        start_ = end_ = 0;
        if (capacity_ > usual) move_to(usual);
    } else if (end_ == capacity_) {
        move_to(capacity_);
    }
    return {space_.get() + end_, capacity_ - end_};
}

void InputBuffer::move_to(std::size_t capacity) {
    auto space = std::make_unique_for_overwrite<char[]>(capacity);
    end_ = unused().copy(space.get(), capacity);
    start_ = 0;
    space_ = std::move(space);
    capacity_ = capacity;
}

// Reads from the socket at all times, even if nothing waits for input: otherwise the server
// wouldn't notice that the client has left.
void Connection::receive() {
    if (receiving_ || input_ended_ || !socket_.is_open()) return;
    if (input_.full()) return check_for_hangup();
    receiving_ = true;
    const auto space = input_.free_space();
    socket_.async_read_some(asio::buffer(space.data(), space.size()),
                            [self = shared_from_this()](const auto& error, std::size_t size) {
                                self->received(error, size);
                            });
}

void Connection::received(const boost::system::error_code& error, std::size_t size) {
    receiving_ = false;
    input_.received(size);
    if (size == 0 && error != asio::error::operation_aborted) input_ended_ = true;
    if (reader_) return std::exchange(reader_, nullptr)->notify();
    if (!owes_response()) return;
    size == 0 ? client_left() : receive();
}

// Checks whether the client has left, which reading can't show while the input buffer is full.
void Connection::check_for_hangup() {
    pollfd state{.fd = socket_.native_handle(), .events = POLLRDHUP};
    if (::poll(&state, 1, 0) > 0) return client_left();
    hangup_timer_.expires_after(100ms);
    hangup_timer_.async_wait([self = shared_from_this()](const auto& error) {
        if (!error && self->owes_response()) self->receive();
    });
}

bool Connection::owes_response() const {
    return context_ && busy_ && response_state_ != ResponseState::complete && socket_.is_open();
}

void Connection::client_left() {
    input_ended_ = true;
    client_gone_ = true;
    context_->stop();
}

void Connection::close() {
    boost::system::error_code ignored;
    socket_.close(ignored);
    hangup_timer_.cancel();
    input_ended_ = true;
}

// ---- The body

bool Connection::body_ended() const {
    return head_.chunked ? chunks_.ended() : length_left_ == 0;
}

std::uint64_t Connection::body_data_left() const {
    return head_.chunked ? chunks_.data_left() : length_left_;
}

// Moves received body data to `into`. Returns its size, 0 at the end, or nothing if none has
// arrived.
std::optional<std::size_t> Connection::take_body(char* into, std::size_t size) {
    while (!body_ended()) {
        auto text = input_.unused();
        if (const auto left = body_data_left(); left > 0 && (!text.empty() || !receiving_)) {
            size = std::min<std::uint64_t>(size, left);
            if (!text.empty()) {
                size = text.copy(into, size);
                input_.use(size);
            } else {
                const auto got = ::recv(socket_.native_handle(), into, size, MSG_DONTWAIT);
                if (got < 0 && (errno == EAGAIN || errno == EINTR)) return std::nullopt;
                if (got <= 0) input_ended_ = true;
                if (got <= 0) throw ClientGone();
                size = got;
            }
            head_.chunked ? chunks_.data_taken(size) : void(length_left_ -= size);
            return size;
        }
        if (text.empty() && input_ended_) throw ClientGone();
        if (text.empty()) return std::nullopt;
        if (!chunks_.skip_framing(text)) {
            malformed_ = true;
            throw ClientGone();
        }
        input_.use(input_.unused().size() - text.size());
    }
    return 0;
}

Task<void> Connection::send_continue() {
    expects_continue_ = false;
    // Send no "100 Continue" if the client is already sending the body or already has its response.
    if (!input_.unused().empty() || response_state_ != ResponseState::none) co_return;
    Pieces pieces{"HTTP/1.1 100 Continue\r\n\r\n"};
    if (!send(pieces)) co_await send_rest(pieces);
}

Task<ReceivedBody> Connection::read_body(std::size_t limit) {
    using enum ReceivedBody::End;
    if (!head_.chunked && length_left_ > limit) co_return {too_large, {}};
    std::string data;
    std::size_t size = 0;
    try {
        if (expects_continue_) co_await send_continue();
        while (!body_ended()) {
            if (size > limit) co_return {too_large, {}};
            // If the body's length is known, allocate memory for the whole body at once. Memory
            // that stays unused costs nothing.
            if (size == data.size()) {
                const auto more = head_.chunked ? std::max(piece_size, size) : length_left_;
                make_room(data, size + more);
            }
            const auto taken = take_body(data.data() + size, data.size() - size);
            if (taken) {
                size += *taken;
            } else {
                co_await Arrival(*this);
            }
        }
    } catch (const ClientGone&) {
        co_return {client_gone, {}};
    }
    receive();
    if (size > limit) co_return {too_large, {}};
    data.resize(size);
    co_return {complete, body_of(std::move(data))};
}

Task<std::optional<std::string>> Connection::read_piece() {
    if (expects_continue_) co_await send_continue();
    std::string piece;
    while (!body_ended()) {
        const auto size =
            head_.chunked ? piece_size : std::min<std::uint64_t>(piece_size, length_left_);
        make_room(piece, size);
        const auto taken = take_body(piece.data(), size);
        piece.resize(taken.value_or(0));
        if (taken > 0) co_return piece;
        if (!taken) co_await Arrival(*this);
    }
    receive();
    co_return std::nullopt;
}

// ---- The response

std::string Connection::start_response(int status, const Headers& headers,
                                       std::optional<std::uint64_t> length) {
    if (response_state_ == ResponseState::cut) throw ClientGone();
    if (response_state_ != ResponseState::none)
        throw std::logic_error("a request was answered twice");
    response_state_ = ResponseState::begun;
    keep_ = head_.keep_alive && !group_.closing && !input_ended_ &&
            !same_name(headers.get("connection"), "close") &&
            (body_ended() || (!head_.chunked && length_left_ <= input_.unused().size()));

    auto text = response_head(status, headers);
    response_left_ = length.value_or(0);
    if (status == 204 || status == 304 || head_.method == "HEAD") {
        framing_ = Framing::no_body;
    } else if (length) {
        framing_ = Framing::length;
    } else if (!head_.old_client) {
        framing_ = Framing::chunked;
        text += "transfer-encoding: chunked\r\n";
    } else {
        framing_ = Framing::until_close;
        keep_ = false;
    }
    if (length && status != 204 && status != 304) {
        fmt::format_to(std::back_inserter(text), "content-length: {}\r\n", *length);
    }
    if (!keep_) {
        text += "connection: close\r\n";
    } else if (head_.old_client) {
        text += "connection: keep-alive\r\n";
    }
    text += "\r\n";
    return text;
}

// Sends as much as the socket takes, and returns whether that was all. Also stops after a megabyte,
// even if a fast client would take more, so that the worker's other connections get their turn.
bool Connection::send(Pieces& pieces) {
    constexpr std::size_t turn = 1 << 20;
    while (!pieces.empty()) {
        if (sent_in_turn_ > turn) return false;
        const auto message = pieces.message();
        const auto sent = ::sendmsg(socket_.native_handle(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0 && errno == EAGAIN) return false;
        if (sent < 0) throw ClientGone();
        pieces.sent(sent);
        sent_in_turn_ += sent;
    }
    return true;
}

Task<void> Connection::send_rest(Pieces& pieces) {
    try {
        do {
            co_await asio_wait(
                [&](auto done) { socket_.async_wait(tcp::socket::wait_write, std::move(done)); });
            sent_in_turn_ = 0;
        } while (!send(pieces));
    } catch (const Cancelled&) {
        // A piece was sent only in part, so nothing else may follow it.
        cut();
        throw;
    }
}

Task<void> Connection::respond(int status, Headers headers, std::string body) {
    const auto head = start_response(status, headers, body.size());
    Pieces pieces{head, framing_ == Framing::no_body ? std::string_view() : body};
    if (!send(pieces)) co_await send_rest(pieces);
    response_state_ = ResponseState::complete;
}

Task<void> Connection::begin_response(int status, Headers headers,
                                      std::optional<std::uint64_t> length) {
    waiting_head_ = start_response(status, headers, length);
    context_->worker.post([self = shared_from_this()] { self->send_waiting_head(); });
    co_return;
}

// Sends the response's head if it is still waiting for the first piece of the body. What the socket
// doesn't take at once is sent with that piece.
void Connection::send_waiting_head() {
    if (waiting_head_.empty() || !socket_.is_open()) return;
    const auto sent = ::send(socket_.native_handle(), waiting_head_.data(), waiting_head_.size(),
                             MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent > 0) waiting_head_.erase(0, sent);
}

Task<void> Connection::send_piece(std::string_view piece, bool is_last) {
    if (response_state_ == ResponseState::cut) throw ClientGone();
    if (response_state_ != ResponseState::begun)
        throw std::logic_error("a piece outside an answer");
    if (piece.empty() && !is_last) co_return;
    std::array<char, 24> space;
    std::string_view size, end;
    if (framing_ == Framing::chunked) {
        // An empty chunk marks the end of the response, so send one only after the last piece.
        if (!piece.empty()) {
            size = {space.data(), fmt::format_to(space.data(), "{:x}\r\n", piece.size())};
            end = is_last ? "\r\n0\r\n\r\n" : "\r\n";
        } else {
            end = "0\r\n\r\n";
        }
    } else if (framing_ == Framing::length) {
        if (piece.size() > response_left_) throw std::logic_error("an answer over its length");
        response_left_ -= piece.size();
        if (is_last && response_left_ > 0) throw std::logic_error("an answer below its length");
    } else if (framing_ == Framing::no_body) {
        piece = {};
    }
    const auto head = std::exchange(waiting_head_, {});
    Pieces pieces{head, size, piece, end};
    if (!send(pieces)) co_await send_rest(pieces);
    if (is_last) response_state_ = ResponseState::complete;
}

void Connection::cut() {
    if (response_state_ == ResponseState::cut) return;
    // Send at least the head: clients repeat a request that gets no response at all.
    send_waiting_head();
    // If only the end of the connection marks the end of the response, the client would take an
    // incomplete response for a complete one. So reset the connection, which the client sees as an
    // error.
    if (response_state_ == ResponseState::begun && framing_ == Framing::until_close) {
        const linger reset{.l_onoff = 1, .l_linger = 0};
        ::setsockopt(socket_.native_handle(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    }
    response_state_ = ResponseState::cut;
    close();
}

}  // namespace korvel::http
