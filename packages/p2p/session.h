#pragma once

#include "p2p/proto.h"
#include "p2p/quic/quic.h"

// The streams of one phone's connection: one that carries lines both ways, and one for each file.
namespace korvel_p2p::session {

using korvel::Task;

// Every step that fails here does so with a sentence and its cause, joined by ": ".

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

    // The next line without its end; nothing when the phone has closed the stream.
    Task<std::optional<std::string>> recv_line();

 private:
    quic::ReceiveStream stream_;
    // Received, from `taken_` on not yet given out.
    std::string received_;
    std::size_t taken_ = 0;
};

struct Handshake {
    ControlWriter writer;
    ControlReader reader;
    proto::Hello hello;
};
// Takes the phone's first stream and its first line, however long they take.
Task<Handshake> accept_control(quic::Connection connection);

// ---- Files: a line that names one, then its bytes until the stream ends

struct Artifact {
    std::string id;
    std::string bytes;
};
// Stops a phone that sends more than this. It may send another file when the stream is let go of.
Task<Artifact> recv_artifact(quic::ReceiveStream& stream, std::size_t most_bytes);
// Returns when the phone has everything.
Task<void> send_artifact(quic::Connection connection, std::string id, std::string bytes);

}  // namespace korvel_p2p::session
