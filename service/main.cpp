// korvel-service [--port N]: answers on 127.0.0.1 until its standard input ends or it is stopped.
// Its first line is the address.
#include <csignal>
#include <cstdlib>

#include "service/stand.h"

using namespace korvel;

int main(int count, char** arguments) {
    http::ServerOptions options{.thread_name = "service"};
    for (int i = 1; i + 1 < count; ++i) {
        if (std::string_view(arguments[i]) == "--port") {
            options.port = static_cast<std::uint16_t>(std::atoi(arguments[i + 1]));
        }
    }
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGINT);
    sigaddset(&ending, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);

    service::Stand stand;
    service::add_all(stand);
    http::Server server(options, [&](http::Exchange& exchange) { return stand.serve(exchange); });
    fmt::print("http://127.0.0.1:{}\n", server.port());
    std::fflush(stdout);

    int signal = 0;
    sigwait(&ending, &signal);
    server.stop(std::chrono::milliseconds(200));
}
