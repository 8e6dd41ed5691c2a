/*
 * Turns the byte streams of a QUIC connection into messages and files. accept_control takes a
 * two-way stream, splits it into a writer and a reader, and gets the greeting through that reader;
 * later lines use the same pair. Files stay out of it: send_artifact opens a one-way stream for
 * one file and writes an id line before the bytes, and recv_artifact reads the same layout.
 */
#include "p2p/session.h"

#include "base/text.h"

namespace korvel_p2p::session {

using namespace korvel;

namespace {

// Returns the result of `task`. If the connection is lost meanwhile, throws a Failure that begins
// with the step's name.
template <class T>
Task<T> step(std::string name, Task<T> task) {
    try {
        co_return co_await std::move(task);
    } catch (const quic::Lost& error) {
        // Only a lost connection is reworded. Other exceptions pass through unchanged.
        throw Failure(name + ": " + error.message());
    }
}

std::string checked_text(std::string bytes, const char* complaint) {
    if (!text::is_valid_utf8(bytes)) throw Failure(complaint);
    return bytes;
}

}  // namespace

Task<void> ControlWriter::send_line(std::string line) {
    // The line is sent as it is. No "\n" is added here, and one that the caller included counts
    // towards the limit.
    if (line.size() > proto::most_line_bytes) {
        throw Failure(
            fmt::format("控制消息超出上限：{} > {}", line.size(), proto::most_line_bytes));
    }
    co_await step("写控制流失败", stream_.write(std::move(line)));
}

Task<std::optional<std::string>> ControlReader::recv_line() {
    std::size_t searched = taken_;
    std::size_t end;
    bool last = false;
    while ((end = received_.find('\n', searched)) == std::string::npos) {
        // Without this, a peer that sends no "\n" could make the buffer grow without end. `end` is
        // npos here, so the check below throws.
        if (received_.size() - taken_ > proto::most_line_bytes) break;
        searched = received_.size();
        const auto bytes = co_await step("读控制流失败", stream_.read());
        if (!bytes) {
            last = true;
            end = received_.size();
            break;
        }
        // Remove the lines that were already returned. This happens only here, where more data is
        // needed, because removing each line at once would be slow if the phone sends many short
        // ones.
        received_.erase(0, taken_);
        // The search position moves with the erased bytes. With "a\nbc" and `taken_` 2, `searched`
        // goes from 4 to 2, so only new bytes are scanned.
        searched -= std::exchange(taken_, 0);
        received_ += *bytes;
    }
    // A last line without "\n" is still returned. Only when nothing is left does the caller learn
    // that the stream has ended.
    if (last && end == taken_) co_return std::nullopt;
    if (end == std::string::npos || end - taken_ > proto::most_line_bytes) {
        throw Failure("控制流单帧超出上限（对端可能没有按行分帧）");
    }
    auto line = received_.substr(taken_, end - taken_);
    // A last line without "\n" has nothing to skip. `end + 1` would then lie past the data, and
    // the next call's unsigned `size() - taken_` would wrap around.
    taken_ = std::min(end + 1, received_.size());
    if (line.ends_with('\r')) line.pop_back();
    co_return checked_text(std::move(line), "控制流内容不是合法 UTF-8");
}

Task<Handshake> accept_control(quic::Connection connection) {
    auto stream = co_await step("接受控制流失败", connection.accept_both_ways());
    ControlWriter writer(std::move(stream.send));
    ControlReader reader(std::move(stream.receive));
    const auto line = co_await reader.recv_line();
    if (!line) throw Failure("对端没有发送握手就关闭了控制流");

    auto message = proto::parse_transport_control(*line);
    if (auto* hello = std::get_if<proto::Hello>(&message)) {
        // The reader takes along what it has read past the first line, so messages from the same
        // chunk aren't lost.
        co_return Handshake{std::move(writer), std::move(reader), std::move(*hello)};
    }
    if (const auto* unknown = std::get_if<proto::Unknown>(&message)) {
        throw Failure(fmt::format("控制流第一条消息类型未知：{}", unknown->type));
    }
    if (const auto* malformed = std::get_if<proto::Malformed>(&message)) {
        throw Failure(fmt::format("控制流握手解析失败：{}", malformed->reason));
    }
    throw Failure(fmt::format("控制流第一条消息必须是握手，实际收到：{}",
                              std::holds_alternative<proto::Ping>(message) ? "Ping" : "Pong"));
}

Task<Artifact> recv_artifact(quic::ReceiveStream& stream, std::size_t most_bytes) {
    constexpr std::size_t most_id_bytes = 256;
    std::string received;
    std::size_t end;
    // One read may bring file bytes, too: "a7\nxyz" gives the id "a7" and leaves "xyz" as the
    // file's start.
    while ((end = received.find('\n')) == std::string::npos && received.size() <= most_id_bytes) {
        const auto bytes = co_await step("读文件流标识失败", stream.read());
        if (!bytes) throw Failure("文件流在标识结束前就关闭了");
        received += *bytes;
    }
    if (end == std::string::npos || end > most_id_bytes) throw Failure("文件流标识过长");
    auto id = checked_text(received.substr(0, end), "文件流标识不是合法 UTF-8");
    if (id.empty()) throw Failure("文件流没有带标识");

    received.erase(0, end + 1);
    while (true) {
        // Checked before each read, so it also covers bytes that came with the id. A file of
        // exactly `most_bytes` passes.
        if (received.size() > most_bytes) {
            stream.stop(1);
            throw Failure("文件超过上限");
        }
        const auto bytes = co_await step("读文件字节失败", stream.read());
        if (!bytes) co_return Artifact{std::move(id), std::move(received)};
        received += *bytes;
    }
}

Task<void> send_artifact(quic::Connection connection, std::string id, std::string bytes) {
    if (id.empty() || id.find_first_of("\r\n") != std::string::npos) {
        throw Failure("文件请求标识非法");
    }
    auto stream = co_await step("打开文件流失败", connection.open_one_way());
    co_await step("写文件流标识失败", stream.write(id + "\n"));
    co_await step("写文件字节失败", stream.write(std::move(bytes)));
    // No length is sent, so the stream's end is what tells the receiver that the file is complete.
    stream.finish();
    co_await step("收尾文件流失败", stream.delivered());
}

}  // namespace korvel_p2p::session
