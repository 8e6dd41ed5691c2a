#pragma once

#include <sys/uio.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <unordered_set>

#include "net/http_head.h"
#include "net/http_server.h"

namespace korvel::http {

class Connection;

// The connections that one worker serves. Touched on that worker only.
struct ConnectionGroup {
    const Handler& handler;
    std::unordered_set<Connection*> open = {};
    bool closing = false;  // Running requests may end, but no new ones begin.
    int cut = 0;           // Number of requests that had to be ended early.
};

// Received bytes that nobody has used yet.
class InputBuffer {
 public:
    std::string_view unused() const { return {space_.get() + start_, end_ - start_}; }
    void use(std::size_t size) { start_ += size; }

    bool full() const { return end_ - start_ == capacity_; }
    void grow() { move_to(capacity_ * 2); }

    // Returns the space for the next bytes. It stays valid until `received` says how many came.
    std::span<char> free_space();
    void received(std::size_t size) { end_ += size; }

 private:
    void move_to(std::size_t capacity);

    static constexpr std::size_t usual = 4 << 10;
    std::size_t capacity_ = usual, start_ = 0, end_ = 0;
    std::unique_ptr<char[]> space_ = std::make_unique_for_overwrite<char[]>(usual);
};

// A client's connection. For a handler, it is the Exchange, which gives access to the current
// request and its response.
class Connection final : public Exchange, public std::enable_shared_from_this<Connection> {
 public:
    Connection(Worker& worker, int accepted_socket, ConnectionGroup& group);

    // Ends the connection and returns true if no request is running. With `makes_room`, does the
    // same if the connection is only kept so that the client can read its response.
    bool end_if_idle(bool makes_room);

    // Hands the socket over to the caller, for another protocol that the request asks for.
    Task<boost::asio::ip::tcp::socket> release_socket();

    const std::string& method() const override { return head_.method; }
    const std::string& target() const override { return head_.target; }
    const Headers& headers() const override { return head_.headers; }

    Task<ReceivedBody> read_body(std::size_t limit) override;
    Task<std::optional<std::string>> read_piece() override;

    Task<void> respond(int status, Headers headers, std::string body) override;
    Task<void> begin_response(int status, Headers headers,
                              std::optional<std::uint64_t> length) override;
    Task<void> write(std::string_view piece) override { return send_piece(piece, false); }
    Task<void> finish(std::string_view last_piece) override { return send_piece(last_piece, true); }
    void cut() override;

 private:
    friend Task<void> serve(std::shared_ptr<Connection> connection);

    class Arrival;
    class Pieces;

    Task<void> serve_requests();
    Task<bool> read_head();
    Task<bool> refuse(int status, std::string reason = {});
    Task<void> handle();
    Task<void> let_client_read();
    Task<void> discard_input();

    bool body_ended() const;
    std::uint64_t body_data_left() const;
    std::optional<std::size_t> take_body(char* into, std::size_t size);
    Task<void> send_continue();

    std::string start_response(int status, const Headers& headers,
                               std::optional<std::uint64_t> length);
    Task<void> send_piece(std::string_view piece, bool is_last);
    bool send(Pieces& pieces);
    Task<void> send_rest(Pieces& pieces);
    void send_waiting_head();

    void receive();
    void received(const boost::system::error_code& error, std::size_t size);
    void check_for_hangup();
    bool owes_response() const;
    void client_left();
    void close();

    boost::asio::ip::tcp::socket socket_;
    boost::asio::steady_timer hangup_timer_;
    ConnectionGroup& group_;
    TaskContext* context_ = nullptr;  // Of the task that serves this connection, while it runs.

    InputBuffer input_;
    bool lingering_ = false;  // The last request has its response, but the client still sends.
    bool receiving_ = false;  // A read into `input_` is under way.
    bool input_ended_ = false;
    Arrival* reader_ = nullptr;  // Waits for more input.

    RequestHead head_;
    bool busy_ = false;
    bool client_gone_ = false;  // The client left before it had its response.
    std::uint64_t length_left_ = 0;
    ChunkReader chunks_;
    bool expects_continue_ = false;  // The client waits for "100 Continue".
    bool malformed_ = false;

    enum class ResponseState { none, begun, complete, cut, other_protocol };
    enum class Framing { length, chunked, until_close, no_body };
    ResponseState response_state_ = ResponseState::none;
    Framing framing_ = Framing::length;
    std::uint64_t response_left_ = 0;
    std::size_t sent_in_turn_ = 0;
    std::string waiting_head_;  // Sent with the first piece, or when the handler begins to wait.
    bool keep_ = false;         // The connection stays open for another request.
};

// Serves requests until the connection ends.
Task<void> serve(std::shared_ptr<Connection> connection);

}  // namespace korvel::http
