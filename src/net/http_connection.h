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
    bool closing = false;  // Requests that run may end; no other begins.
    int cut = 0;           // Requests that had to be ended early.
};

// One client's connection, and the exchange of the request that it carries just now. Bytes move by
// system calls that never block; Asio only tells when a socket is ready again.
class Connection final : public Exchange, public std::enable_shared_from_this<Connection> {
 public:
    Connection(Worker& worker, int accepted_socket, ConnectionGroup& group);

    void end_if_idle();

    const std::string& method() const override { return head_.method; }
    const std::string& target() const override { return head_.target; }
    const Headers& headers() const override { return head_.headers; }

    Task<ReceivedBody> read_body(std::size_t limit) override;
    Task<std::optional<std::string>> read_piece() override;

    Task<void> answer(int status, Headers headers, std::string body) override;
    Task<void> begin_answer(int status, Headers headers,
                            std::optional<std::uint64_t> length) override;
    Task<void> write(std::string_view piece) override;
    Task<void> finish() override;
    void cut() override;

 private:
    friend Task<void> serve(std::shared_ptr<Connection> connection);

    class Arrival;
    class Pieces;

    Task<void> serve_requests();
    Task<bool> read_head();
    Task<bool> refuse(int status);
    Task<void> handle();
    Task<void> let_client_read();
    Task<void> discard_input();

    std::string_view buffered() const { return std::string_view(input_).substr(input_start_); }
    void consume(std::size_t size);
    std::optional<std::size_t> receive(char* into, std::size_t size);
    std::optional<std::size_t> receive_more();

    bool body_ended() const;
    std::uint64_t body_data_left() const;
    std::optional<std::size_t> take_body(char* into, std::size_t size);
    Task<void> invite_body();

    std::string start_answer(int status, const Headers& headers,
                             std::optional<std::uint64_t> length);
    bool send(Pieces& pieces);
    Task<void> send_all(Pieces pieces);
    void send_waiting_head();

    void watch();
    void input_arrived();
    void client_left();
    void close();

    boost::asio::ip::tcp::socket socket_;
    boost::asio::steady_timer look_again_;
    ConnectionGroup& group_;
    TaskContext* context_ = nullptr;  // Of the task that serves, while it does.

    // Received and not yet used.
    std::string input_;
    std::size_t input_start_ = 0;
    bool input_ended_ = false;
    bool watching_ = false;      // A notice of input is on its way.
    Arrival* reader_ = nullptr;  // Waits for it.

    RequestHead head_;
    bool busy_ = false;
    std::uint64_t length_left_ = 0;
    ChunkReader chunks_;
    bool invites_body_ = false;  // The client waits for "100 Continue".
    bool malformed_ = false;

    enum class Answer { none, begun, complete, cut };
    enum class Framing { length, chunked, until_close, no_body };
    Answer answer_ = Answer::none;
    Framing framing_ = Framing::length;
    std::uint64_t answer_left_ = 0;
    std::string waiting_head_;  // Leaves with the first piece, or when the handler begins to wait.
    bool keep_ = false;         // The connection takes another request afterwards.
};

// Serves requests until the connection ends.
Task<void> serve(std::shared_ptr<Connection> connection);

}  // namespace korvel::http
