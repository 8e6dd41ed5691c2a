// Simulates the update service, which offers new versions of Korvel. It has none until a test
// describes one by POST to "/control/update":
//     {"program": "/path/to/korvel", "version": "0.41.51", "notes": "…"}
// The update then contains that program, with the new version number in place of its old one. Tests
// can add a fault:
//     "signed_as": "0.41.50"     the signature belongs to another version
//     "forged": true             one byte was changed after signing
//     "cut": true                the second half is missing
#include <sodium.h>
#include <zlib.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/tar.h"
#include "net/runtime.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Object;
using json::Value;

std::string text(const Value& value, std::string_view otherwise = "") {
    return std::string(value.string() ? *value.string() : otherwise);
}

unsigned char* raw(std::string& bytes) {
    return reinterpret_cast<unsigned char*>(bytes.data());
}

// ---- Signatures in minisign's format, with a test key that needn't be secret

constexpr std::string_view seed = "Anybody may know this test key..", key_id = "testonly";

std::string sign(std::string content) {
    std::string secret(crypto_sign_SECRETKEYBYTES, '\0'), key(crypto_sign_PUBLICKEYBYTES, '\0'),
        signature(crypto_sign_BYTES, '\0');
    crypto_sign_seed_keypair(raw(key), raw(secret),
                             reinterpret_cast<const unsigned char*>(seed.data()));
    crypto_sign_detached(raw(signature), nullptr, raw(content), content.size(), raw(secret));
    return signature;
}

std::string signature_file(std::string content, const std::string& version) {
    std::string digest(64, '\0');
    crypto_generichash(raw(digest), digest.size(), raw(content), content.size(), nullptr, 0);
    const auto signature = sign(digest), comment = "version:" + version;
    return fmt::format("untrusted comment: signature of a test\n{}\ntrusted comment: {}\n{}\n",
                       crypto::to_base64("ED" + std::string(key_id) + signature), comment,
                       crypto::to_base64(sign(signature + comment)));
}

// ---- Packing

std::string pack(const std::string& program) {
    std::string archive;
    tar::Writer writer([&](std::string_view bytes) { archive += bytes; });
    writer.begin("korvel", program.size());
    writer.write(program);
    writer.finish();

    // Don't compress the update, because the client has to wait until it is packed.
    constexpr int as_gzip = 15 + 16;
    z_stream stream{};
    deflateInit2(&stream, Z_NO_COMPRESSION, Z_DEFLATED, as_gzip, 8, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, archive.size()), '\0');
    stream.next_in = raw(archive);
    stream.avail_in = archive.size();
    stream.next_out = raw(packed);
    stream.avail_out = packed.size();
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

std::string with_version(std::string program, std::string_view old, const std::string& version) {
    for (std::size_t at = 0; (at = program.find(old, at)) != program.npos; at += old.size()) {
        program.replace(at, old.size(), version);
    }
    return program;
}

struct Offer {
    Value wanted;
    // Created at the first request for an update, because only the request says which version
    // number the program contains.
    std::string package, signature;

    std::string version() const { return text(wanted["version"]); }

    void make(std::string_view version_before) {
        package =
            pack(with_version(files::read(text(wanted["program"])), version_before, version()));
        signature = signature_file(package, text(wanted["signed_as"], version()));
        if (wanted["forged"].boolean()) package[package.size() / 2] ^= 1;
        if (wanted["cut"].boolean()) package.resize(package.size() / 2);
    }
};

// Returns the update for the version that the request names, or null if there is none.
Value update_for(Offer& offer, const Request& request) {
    const auto& version = request.parameters[2];
    if (offer.wanted.is_null() || offer.version() == version) return nullptr;
    // The new number overwrites the old one in the program, so it must have the same length.
    if (offer.version().size() != version.size()) return nullptr;
    if (offer.package.empty()) offer.make(version);
    return Object{
        {"version", offer.version()},
        {"notes", offer.wanted["notes"]},
        {"url", fmt::format("http://{}/releases/korvel.tar.gz", request.headers.get("host"))},
        {"signature", crypto::to_base64(offer.signature)}};
}

}  // namespace

void add_updates(StandIn& stand_in) {
    const auto offer = std::make_shared<Guarded<Offer>>();
    stand_in.on("POST", "/control/update",
                [offer](const Request& request, http::Exchange& exchange) -> Task<void> {
                    offer->with([&](Offer& offer) { offer = {.wanted = request.json()}; });
                    co_await exchange.respond(204);
                });
    stand_in.on(
        "GET", "/api/update/{system}/{machine}/{version}",
        [offer](const Request& request, http::Exchange& exchange) -> Task<void> {
            const auto found = co_await blocking([&] {
                return offer->with([&](Offer& offer) { return update_for(offer, request); });
            });
            if (found.is_null()) {
                co_await exchange.respond(204);
            } else {
                co_await respond_json(exchange, 200, found);
            }
        });
    stand_in.on("GET", "/releases/korvel.tar.gz",
                [offer](const Request&, http::Exchange& exchange) -> Task<void> {
                    co_await exchange.respond(200, {}, offer->copy().package);
                });
}

}  // namespace korvel::service
