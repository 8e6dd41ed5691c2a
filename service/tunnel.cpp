// Simulates the tunnel of Korvel's service, through which other programs reach ChatGPT (see
// codex_forward_proxy). The simulated tunnel leads nowhere: it sends back what it receives.
#include "net/websocket.h"
#include "service/stand_in.h"

namespace korvel::service {

void add_tunnel(StandIn& stand_in) {
    stand_in.on("GET", "/remote-ws/tunnel",
                [](const Request& request, http::Exchange& exchange) -> Task<void> {
                    if (!request.headers.get("authorization").starts_with("Bearer ")) {
                        co_return co_await exchange.respond(401);
                    }
                    const auto socket = co_await http::accept_websocket(exchange, 1 << 20);
                    while (const auto message = socket ? co_await socket->read() : std::nullopt) {
                        co_await socket->write(message->data, message->binary);
                    }
                });
}

}  // namespace korvel::service
