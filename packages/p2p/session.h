#pragma once

#include "p2p/proto.h"
#include "p2p/quic/quic.h"

// The streams of a phone's connection. One stream carries messages in both directions, as lines of
// JSON. Each file gets a stream of its own.
namespace korvel_p2p::session {

using korvel::Task;

// If a function below fails, it throws a Failure that says which step failed and why.

class ControlWriter {
 public:
    explicit ControlWriter(quic::SendStream stream) : stream_(std::move(stream)) {}

    Task<void> send_line(std::string line);

 private:
    quic::SendStream stream_;
};

class ControlReader {
 public:
    explicit ControlReader(quic::ReceiveStream stream) : stream_(std::move(stream)) {}

    // Returns the next line without its end, or nothing if the phone has closed the stream.
    Task<std::optional<std::string>> recv_line();

 private:
    quic::ReceiveStream stream_;
    // The received data. What is before `taken_` has already been returned.
    std::string received_;
    std::size_t taken_ = 0;
};

struct Handshake {
    ControlWriter writer;
    ControlReader reader;
    proto::Hello hello;
};
// Accepts the phone's first stream and reads the greeting in its first line. Waits for both without
// a time limit.
Task<Handshake> accept_control(quic::Connection connection);

// ---- Files: a line with the file's id, then its bytes until the stream ends

struct Artifact {
    std::string id;
    std::string bytes;
};
// Receives a file. If it has more than `most_bytes`, tells the phone to stop and throws a Failure.
// Destroy `stream` afterwards, because the phone can have only a few streams open at a time.
Task<Artifact> recv_artifact(quic::ReceiveStream& stream, std::size_t most_bytes);
// Sends a file. Returns when the phone has received all of it.
Task<void> send_artifact(quic::Connection connection, std::string id, std::string bytes);

}  // namespace korvel_p2p::session
