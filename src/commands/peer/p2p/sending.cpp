#include "commands/peer/p2p/sending.h"

#include "base/files.h"
#include "commands/codex/home.h"
#include "commands/peer/p2p/state.h"
#include "commands/peer/p2p/uploads.h"
#include "commands/zelvo/zelvo_media/registry.h"
#include "commands/zelvo/zelvo_store/artifacts.h"
#include "p2p/session.h"

namespace desktop_lib::commands::p2p {

namespace {

void check_request_id(const std::string& id) {
    if (!is_file_id(id)) throw Failure("Zelvo 文件请求标识非法");
}

Task<void> send(Connection connection, std::string request_id, std::string bytes,
                std::string complaint) {
    try {
        co_await korvel_p2p::quic::on_thread(korvel_p2p::session::send_artifact(
            std::move(connection), std::move(request_id), std::move(bytes)));
    } catch (const Failure& error) {
        throw Failure(complaint + error.message());
    }
}

Task<void> send_artifact(App& app, std::string peer, std::string artifact_id,
                         std::string request_id) {
    check_request_id(request_id);
    const auto artifact =
        co_await blocking([&] { return zelvo_store::artifact_transfer(app, artifact_id); });
    const auto session = session_of(peer);
    const auto slot = co_await session.file_slots->take();
    auto bytes = co_await blocking([&] {
        std::string bytes;
        try {
            // One byte more than expected is enough to see that the file has grown.
            bytes = files::read(artifact.path, artifact.size + 1);
        } catch (const SystemFailure& error) {
            if (error.reason != std::errc::file_too_large) {
                throw Failure(fmt::format("无法读取 Zelvo 产物：{}", error.message()));
            }
        }
        if (bytes.size() != artifact.size) throw Failure("Zelvo 产物大小与登记信息不一致");
        if (digest_of(bytes) != artifact.digest) throw Failure("Zelvo 产物校验失败");
        return bytes;
    });
    co_await send(session.connection, std::move(request_id), std::move(bytes),
                  "发送 Zelvo 产物失败：");
}

Task<void> send_codex_media(App&, std::string peer, std::string handle, std::string request_id,
                            zelvo_codex::Projects projects) {
    check_request_id(request_id);
    const auto delivery = co_await blocking([&] {
        const auto home = codex::codex_dir();
        return zelvo_media::resolve_for_delivery(handle, projects, codex::state_db_path(home),
                                                 home);
    });
    const auto session = session_of(peer);
    const auto slot = co_await session.file_slots->take();
    auto bytes = co_await blocking([&] {
        std::string bytes;
        try {
            bytes = files::read(delivery.path, delivery.media.size + 1, files::Links::refuse);
        } catch (const SystemFailure& error) {
            if (error.reason != std::errc::file_too_large) throw Failure("这个文件已经不可用");
        }
        if (bytes.size() != delivery.media.size) {
            throw Failure("这个文件刚刚被改动过，请重新打开这条会话");
        }
        return bytes;
    });
    co_await send(session.connection, std::move(request_id), std::move(bytes),
                  "发送 Zelvo 媒体失败：");
}

}  // namespace

void add_sending_commands(Commands& commands) {
    commands.in_background("p2p_send_zelvo_artifact", send_artifact, "peer", "artifactId",
                           "requestId");
    commands.in_background("p2p_send_zelvo_codex_media", send_codex_media, "peer", "handle",
                           "requestId", "projects");
}

}  // namespace desktop_lib::commands::p2p
