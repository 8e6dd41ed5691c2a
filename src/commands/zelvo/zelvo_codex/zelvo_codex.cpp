#include "commands/zelvo/zelvo_codex/zelvo_codex.h"

#include "commands/codex/app/codex_app.h"
#include "commands/codex/app/codex_app_restart.h"
#include "commands/codex/home.h"
#include "commands/zelvo/zelvo_media/registry.h"
#include "commands/zelvo/zelvo_store/adoption.h"
#include "commands/zelvo/zelvo_store/artifacts.h"
#include "commands/zelvo/zelvo_store/codex_threads.h"
#include "commands/zelvo/zelvo_store/directory.h"

namespace desktop_lib::commands::zelvo_codex {

namespace {

// What a phone may know of the file behind a handle: not where it lies.
zelvo_media::CodexMediaRef codex_media(const std::string& handle, const Projects& projects) {
    const auto codex_home = codex::codex_dir();
    return zelvo_media::resolve_for_delivery(handle, projects, codex::state_db_path(codex_home),
                                             codex_home)
        .media;
}

codex_app_restart::RestartOutcome restart_app_server() {
    return codex_app_restart::restart_codex_app(codex_app::require_app());
}

}  // namespace

void add_commands(Commands& commands) {
    using namespace zelvo_store;
    commands.in_order("zelvo_directory_threads", in_store(directory_threads), "phoneDeviceId");

    // Conversations that were begun at this computer.
    commands.in_order("zelvo_codex_threads", in_store(free_codex_threads), "projects");
    // Reads a file that may be long.
    commands.in_background("zelvo_codex_thread_history", codex_thread_history, "codexThreadId",
                           "projects");
    commands.in_order("zelvo_codex_thread_running", zelvo_store::codex_thread_running,
                      "codexThreadId");
    commands.in_order("zelvo_running_codex_threads", zelvo_store::running_codex_threads);
    commands.in_order("zelvo_codex_writer_state", zelvo_store::codex_writer_state, "threadId",
                      "codexThreadId");
    commands.in_background("zelvo_restart_codex_app_server", restart_app_server);

    // Which Codex thread a Zelvo thread works in.
    commands.in_order("zelvo_adopt_codex_thread", in_store(adopt_codex_thread), "input");
    commands.in_order("zelvo_release_adopted_codex_thread", in_store(release_adopted_codex_thread),
                      "threadId");
    commands.in_order("zelvo_bind_codex_thread", in_store(bind_codex_thread), "threadId",
                      "codexThreadId");
    commands.in_order("zelvo_rebind_codex_thread_after_fork",
                      in_store(rebind_codex_thread_after_fork), "threadId", "codexThreadId");
    commands.in_order("zelvo_thread_for_codex_thread", in_store(thread_for_codex_thread),
                      "codexThreadId");

    // Files for phones.
    commands.in_order("zelvo_register_generated_artifact", register_generated_artifact, "input");
    commands.in_order("zelvo_list_artifacts", in_store(list_artifacts), "threadId", "operationId");
    commands.in_order("zelvo_artifact_by_id", in_store(artifact_by_id), "artifactId");
    commands.in_order("zelvo_codex_media", codex_media, "handle", "projects");
}

}  // namespace desktop_lib::commands::zelvo_codex
