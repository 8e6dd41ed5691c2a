// Simulates the gateway in front of Korvel's model service. The gateway tells Korvel's proxy which
// features it supports. It also stores images and files, so that requests to models can contain
// links instead of whole files.
#include "base/times.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;

// The stored files, by the names in their addresses.
using Storage = Guarded<std::map<std::string, std::string, std::less<>>>;

// The answer is fixed and does not depend on the request.
Task<void> send_capabilities(const Request&, http::Exchange& exchange) {
    co_await respond_json(exchange, 200,
                          Object{{"encodings", Array{"zstd"}},
                                 {"imagePresign", true},
                                 {"filePresign", true},
                                 {"maxConcurrency", 8}});
}

// Only hands out an address and stores nothing. The client then sends the file there by PUT, and
// the handlers in add_gateway keep and return it.
Task<void> presign_upload(const Request& request, http::Exchange& exchange) {
    const auto wanted = request.json();
    const auto *md5 = wanted["md5"].string(), *type = wanted["ext"].string();
    // `md5` and `type` are null if the field is missing or not a string, so this check must come
    // before they are dereferenced below.
    if (!request.headers.get("authorization").starts_with("Bearer ") || !md5 || !type) {
        co_return co_await respond_json(exchange, 400, Object{{"error", "bad_request"}});
    }
    // Uses the host that the client itself named, so the address works with whatever port the
    // service got. With "ab12" and "png" at 1'700'000'000'000 ms, the file's name is
    // "ab12_1700000000000.png". The time gives a later upload of the same content another name.
    const auto address = fmt::format("http://{}/storage/{}_{}.{}", request.headers.get("host"),
                                     *md5, times::now_ms(), *type);
    // One address serves for both directions because the method selects the handler. The client
    // has to send `putHeaders` with its upload, or the PUT handler answers 403.
    co_await respond_json(exchange, 200,
                          Object{{"putUrl", address},
                                 {"getUrl", address},
                                 {"putHeaders", Object{{"x-storage-md5", *md5}}}});
}

}  // namespace

void add_gateway(StandIn& stand_in) {
    stand_in.on("GET", "/api/gateway-caps", send_capabilities);
    stand_in.on("POST", "/api/relay/presign-image", presign_upload);

    // Both handlers hold this pointer, so they see the same files, and the storage outlives this
    // function.
    const auto storage = std::make_shared<Storage>();
    stand_in.on(
        "PUT", "/storage/{name}",
        [storage](const Request& request, http::Exchange& exchange) -> Task<void> {
            // The header's presence marks an upload that was announced through presign_upload.
            // Without it, nothing is stored. A second upload to the same name replaces the first.
            const bool promised = request.headers.find("x-storage-md5");
            if (promised) {
                storage->with([&](auto& all) { all[request.parameters[0]] = request.body; });
            }
            co_await exchange.respond(promised ? 200 : 403);
        });
    stand_in.on("GET", "/storage/{name}",
                [storage](const Request& request, http::Exchange& exchange) -> Task<void> {
                    // Copies the file out, so the response is sent after `with` has returned. The
                    // optional keeps a stored empty file (200) distinct from an unknown name
                    // (404).
                    const auto stored = storage->with([&](const auto& all) {
                        const auto found = all.find(request.parameters[0]);
                        return found == all.end() ? std::nullopt : std::optional(found->second);
                    });
                    co_await exchange.respond(stored ? 200 : 404, {}, stored.value_or(""));
                });
}

}  // namespace korvel::service
