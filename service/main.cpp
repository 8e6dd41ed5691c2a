// korvel-service [--port N] [--memory FILE]: simulates all online services that Korvel uses (see
// stand_in.h). The program listens on 127.0.0.1 until it is stopped, and first prints its address.
// FILE keeps the users' data between two runs.
#include <csignal>
#include <cstdlib>

#include "service/stand_in.h"

using namespace korvel;

int main(int count, char** arguments) {
    http::ServerOptions options{.thread_name = "service"};
    std::filesystem::path memory;
    for (int i = 1; i + 1 < count; ++i) {
        if (std::string_view(arguments[i]) == "--port") {
            options.port = static_cast<std::uint16_t>(std::atoi(arguments[i + 1]));
        }
        if (std::string_view(arguments[i]) == "--memory") memory = arguments[i + 1];
    }
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGINT);
    sigaddset(&ending, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);

    service::StandIn stand_in(memory);
    service::add_all(stand_in);
    http::Server server(options,
                        [&](http::Exchange& exchange) { return stand_in.serve(exchange); });
    fmt::print("http://127.0.0.1:{}\n", server.port());
    std::fflush(stdout);

    int signal = 0;
    sigwait(&ending, &signal);
    server.stop(std::chrono::milliseconds(200));
    stand_in.save();
}
