/*
 * Connects the transfer commands to the session, export and import code, and cleans up around
 * them. Both directions give open_session a callback that fills the new session's state: sending
 * checks the selection and appends one encrypted package per thread, receiving installs an inbox
 * for uploads. Progress and arrivals reach the app as events, which add_commands registers along
 * with the commands. From on_start onwards, a loop removes pictures of deleted threads, and
 * on_exit ends what is still open.
 */
#include "commands/transfer/codex_transfer/codex_transfer.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/transfer/codex_transfer/attachments.h"
#include "commands/transfer/codex_transfer/export.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/import.h"
#include "commands/transfer/codex_transfer/session.h"
#include "commands/transfer/codex_transfer/staging.h"
#include "commands/transfer/codex_transfer/thread_list.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

// The limits of 50 threads and 8 GB also appear as text in the messages below, so change both
// together.
constexpr std::size_t most_threads = 50;
constexpr std::size_t longest_account_id = 128;
// The shift needs the 64-bit type, because 8 << 30 is 8,589,934,592 and doesn't fit into 32 bits.
constexpr std::uint64_t most_bytes = std::uint64_t{8} << 30;

// The progress of packing the selected threads.
struct Prepared {
    std::uint64_t done = 0, total = 0;

    static constexpr auto fields = std::tuple{
        json::required("done", &Prepared::done),
        json::required("total", &Prepared::total),
    };
};
constexpr Event<Prepared> prepared{"codex-chat-transfer-prepare"};
constexpr Event<ReceivedPackage> received{"codex-chat-transfer-received"};

// ---- To the phone

LanPackageFile pack(const App& app, const LanTransferRuntime& session, std::size_t number,
                    const std::string& thread_id, std::size_t account_id_bytes) {
    // The id is used both in the file name and in the download path. The first package gets "p01-"
    // and then the UUID's digits without dashes. Two places for the number are enough for 50
    // packages.
    auto digits = crypto::new_uuid();
    std::erase(digits, '-');
    const auto id = fmt::format("p{:02}-{}", number, digits);
    const auto file = session.folder.path() / (id + ".korvel-chatpack");
    // The export must finish before the result is built, because the hash is computed from the
    // finished file.
    const auto package =
        export_codex_chatpack_to(app, thread_id, file, session.state.password, account_id_bytes);
    return {.id = id,
            .bytes = package.bytes,
            .estimated_stored_bytes = package.estimated_stored_bytes,
            .sha256 = friendly("lan_package_hash", "聊天记录校验失败。",
                               [&] { return crypto::sha256_hex_of_file(file); }),
            .download_path = "/v1/chat-transfer/package/" + id,
            .file = file};
}

// Adds the thread's title to the failure, so that the user knows which thread can't be sent.
[[noreturn]] void fail_for(const std::string& thread_id, const Failure& failure) {
    const auto thread = query_thread(codex::codex_dir(), thread_id);
    throw Failure(fmt::format("“{}”：{}", text::clamp_text(thread.title, 40), failure.message()));
}

LanTransferOffer start_codex_chat_transfer(App& app, const std::vector<std::string>& thread_ids,
                                           const std::string& account_id) {
    if (thread_ids.empty() || thread_ids.size() > most_threads) {
        throw Failure("请选择 1 至 50 条聊天记录。");
    }
    if (account_id.size() > longest_account_id || text::trim(account_id).empty()) {
        throw Failure("请先登录后再迁移聊天记录。");
    }
    // The set holds views into `thread_ids`, so nothing is copied. Ids that differ only in
    // surrounding spaces count as duplicates: "a" and " a" leave one entry for two ids, and the
    // selection is refused. A blank id becomes "" and is refused too.
    std::set<std::string_view> different;
    for (const auto& id : thread_ids) different.insert(text::trim(id));
    if (different.size() != thread_ids.size() || different.contains("")) {
        throw Failure("所选聊天记录无效,请刷新后重新选择。");
    }

    return open_session(Direction::send, account_id, [&](LanTransferRuntime& session) {
        std::uint64_t bytes = 0;
        auto& packages = session.state.packages;
        // Announce 0 of the total first, because the next event comes only after a whole thread
        // has been exported.
        app.emit(prepared, {0, thread_ids.size()});
        for (const auto& given_id : thread_ids) {
            const std::string id(text::trim(given_id));
            try {
                // The number is taken before the package is appended, so numbering starts at 1.
                packages.push_back(pack(app, session, packages.size() + 1, id, account_id.size()));
            } catch (const Failure& failure) {
                // With a single thread, the user knows which one failed, so the message stays
                // without a title.
                if (thread_ids.size() == 1) throw;
                fail_for(id, failure);
            }
            bytes += packages.back().bytes;
            // The sum is checked after each package, so an oversized selection stops before the
            // next thread is exported. A total of exactly 8 GB still passes.
            if (bytes > most_bytes) {
                throw Failure("所选聊天记录总大小超过 8 GB,请分批迁移。");
            }
            app.emit(prepared, {packages.size(), thread_ids.size()});
        }
    });
}

// ---- From the phone

LanTransferOffer start_codex_chat_receive(App& app, const std::string& account_id) {
    const auto account = text::trim(account_id);
    if (account.empty() || text::length(account) > longest_account_id) {
        throw Failure("请先登录 Korvel 后再接收聊天记录。");
    }
    return open_session(Direction::receive, std::string(account), [&](LanTransferRuntime& session) {
        // The inbox gets its folder and callback before it moves into the session's state. The
        // callback keeps a reference to `app`, which must therefore outlive the inbox.
        auto inbox = std::make_unique<LanInbox>();
        inbox->folder = session.folder.path() / "inbox";
        inbox->on_received = [&app](const auto& package) { app.emit(received, package); };
        friendly("lan_inbox_dir", "暂时无法准备聊天接收。",
                 [&] { files::make_private_folder(inbox->folder); });
        session.state.inbox = std::move(inbox);
    });
}

// Deletes the pictures of deleted threads. Codex doesn't report deletions, so this looks for
// deleted threads every ten minutes.
Task<void> delete_unneeded() {
    // The first check runs at once, and the pause follows failed checks as well. Only a Failure is
    // swallowed; another exception would end the loop.
    while (true) {
        try {
            co_await blocking(delete_unneeded_attachments);
        } catch (const Failure&) {
            // Try again in ten minutes.
        }
        co_await sleep_for(std::chrono::minutes(10));
    }
}

}  // namespace

// The keys after each function name its arguments in the order of its parameters, without the App.
// Reordering parameters means reordering keys.
void add_commands(Commands& commands) {
    commands.in_background("list_codex_transfer_threads", list_codex_transfer_threads);
    commands.in_background("start_codex_chat_transfer", start_codex_chat_transfer, "threadIds",
                           "accountId");
    commands.set_unexpected_error_text("start_codex_chat_transfer", "暂时无法准备聊天传输。");
    commands.in_background("start_codex_chat_receive", start_codex_chat_receive, "accountId");
    commands.set_unexpected_error_text("start_codex_chat_receive", "暂时无法准备聊天接收。");
    commands.in_background("codex_chat_transfer_status", codex_chat_transfer_status, "sessionId");
    commands.in_background(
        "cancel_codex_chat_transfer",
        [](const std::string& session_id) {
            // This passes the session's id, whereas on_exit passes none because it ends whichever
            // transfer is running.
            return stop_lan_transfer(std::string(text::trim(session_id)));
        },
        "sessionId");
    commands.in_background("preview_received_chatpack", preview_received_chatpack, "uploadId");
    commands.in_background("import_received_chatpack", import_received_chatpack, "uploadId",
                           "workDir");
    commands.event(prepared);
    commands.event(received);
}

void on_start(App& app) {
    app.background().start_blocking(delete_abandoned_stagings);
    app.background().start(delete_unneeded());
}

void on_exit(App&) {
    stop_lan_transfer();
    close_stagings();
}

}  // namespace desktop_lib::commands::codex_transfer
