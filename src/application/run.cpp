#include <pthread.h>
#include <unistd.h>

#include <cstdio>

#include "application/application.h"

#include "base/log.h"

namespace desktop_lib {

namespace {

constexpr std::size_t context_stack = 8 << 20;

// Describes the application for the code that creates its windows. Does this on a separate thread
// with a large stack, because the user's limits may make the main thread's stack too small.
shell::Application build_context(const Folders& folders) {
    struct Work {
        const Folders& folders;
        std::optional<shell::Application> context;
    } work{folders, {}};
    const auto build = [](void* data) -> void* {
        auto& work = *static_cast<Work*>(data);
        try {
            work.context = application_context(work.folders);
        } catch (const std::exception& error) {
            log_line("the generated application context failed during its creation: {}",
                     error.what());
        }
        return nullptr;
    };

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, context_stack);
    pthread_t thread;
    const bool started = pthread_create(&thread, &attributes, build, &work) == 0;
    pthread_attr_destroy(&attributes);
    if (!started) {
        log_line("unable to create thread with 8MiB stack");
        std::abort();
    }
    pthread_join(thread, nullptr);
    if (!work.context) std::_Exit(101);
    return std::move(*work.context);
}

}  // namespace

int run(std::vector<std::string> arguments) {
    try {
        const auto folders = application_folders();
        const auto shell = shell::make_gtk_shell(build_context(folders));
        if (!shell) return 0;
        App app(*shell, folders);
        const int status = shell->run(application_handlers(app, std::move(arguments)));
        // Skip the destructors, because background tasks may still use what those would destroy.
        std::fflush(nullptr);
        _exit(status);
    } catch (const std::exception& error) {
        log_line("error while running the application: {}", error.what());
        std::fflush(nullptr);
        _exit(1);
    }
}

}  // namespace desktop_lib
