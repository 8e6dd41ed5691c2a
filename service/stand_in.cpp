/*
 * Receives the HTTP requests for the simulated services and lets either a handler or a posted
 * fault answer them. `serve` checks access to the control paths, then the router leads paths
 * registered through `on` to `serve_path`, which reads, decompresses and records the request,
 * looks for a matching fault and otherwise calls the handler. The routes for requests and faults
 * work on the same guarded lists. What services register with `keep` reaches the memory file when
 * `save` runs.
 */
#include "service/stand_in.h"

#include <zlib.h>
#include <zstd.h>

#include "base/files.h"
#include "base/text.h"
#include "base/url.h"

namespace korvel::service {

namespace {

// 512 × 1,048,576 = 536,870,912 bytes, which still fits the int in which the shift is computed.
// Limits both the memory file and request bodies.
constexpr std::size_t most_bytes = 512 << 20;

std::string decompress_zstd(const std::string& packed) {
    std::string text;
    const std::unique_ptr<ZSTD_DStream, std::size_t (*)(ZSTD_DStream*)> stream(ZSTD_createDStream(),
                                                                               ZSTD_freeDStream);
    ZSTD_inBuffer in{packed.data(), packed.size(), 0};
    std::string piece(ZSTD_DStreamOutSize(), '\0');
    // Each turn writes at most one piece, and zstd moves `in.pos` forward by what it consumed. If
    // zstd reports an error, the body is passed on as it came.
    while (in.pos < in.size) {
        ZSTD_outBuffer out{piece.data(), piece.size(), 0};
        if (ZSTD_isError(ZSTD_decompressStream(stream.get(), &out, &in))) return packed;
        text.append(piece, 0, out.pos);
    }
    return text;
}

std::string decompress_gzip(const std::string& packed) {
    z_stream stream{};
    // 15 selects zlib's largest window. Adding 32 makes zlib detect by itself whether a gzip or a
    // zlib header follows.
    inflateInit2(&stream, 15 + 32);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    stream.avail_in = packed.size();
    std::string text, piece(65536, '\0');
    int state = Z_OK;
    while (state == Z_OK) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = piece.size();
        state = inflate(&stream, Z_NO_FLUSH);
        // `avail_out` is the space left over: if 65,000 of the 65,536 bytes are still free, 536
        // are appended.
        text.append(piece, 0, piece.size() - stream.avail_out);
    }
    inflateEnd(&stream);
    // Input that ends early leaves the loop with another state than Z_STREAM_END, so the caller
    // gets the packed bytes instead of half a text.
    return state == Z_STREAM_END ? text : packed;
}

std::string decompressed_body(const http::Headers& headers, const std::string& body) {
    // Korvel's proxy names the compression in this header instead of Content-Encoding.
    const auto* korvels = headers.find("x-korvel-encoding");
    const auto encoding = korvels ? *korvels : headers.get("content-encoding");
    if (encoding == "zstd") return decompress_zstd(body);
    if (encoding == "gzip") return decompress_gzip(body);
    return body;
}

json::Value as_json(const Request& request) {
    json::Array headers;
    // Pairs in an array, unlike the keys of an object, can hold the same header name twice.
    for (const auto& [name, value] : request.headers) headers.push_back(json::Array{name, value});
    return json::Object{{"method", request.method},
                        {"path", request.target},
                        {"headers", headers},
                        {"body", text::to_valid_utf8(request.body)}};
}

Fault read_fault(const json::Value& value) {
    const auto text = [&](std::string_view key) {
        const auto* found = value[key].string();
        return found ? *found : "";
    };
    // Without "times" the field stays empty, which `next_fault` takes as no limit. `held` isn't
    // set here, because it needs `cleared_`, which only the holder of the lock on `faults_` may
    // use.
    Fault fault{.path = text("path"),
                .times = value["times"].unsigned_integer(),
                .status = static_cast<int>(value["status"].integer().value_or(0)),
                .stall = value["stall"].boolean().value_or(false),
                .cut = value["cut"].boolean().value_or(false),
                .body = text("body")};
    if (const auto* headers = value["headers"].object()) {
        for (const auto& [name, header] : *headers) fault.headers.add(name, *header.string());
    }
    return fault;
}

}  // namespace

Task<void> respond_json(http::Exchange& exchange, int status, json::Value value) {
    co_await exchange.respond(status, {{"content-type", "application/json"}}, json::write(value));
}

StandIn::StandIn(std::filesystem::path memory) : memory_(std::move(memory)) {
    if (const auto text =
            memory_.empty() ? std::nullopt : files::read_if_exists(memory_, most_bytes)) {
        remembered_ = json::parse(*text);
    }
    // Needs `remembered_`, so the file must be read first. Without taking over the old usage here,
    // the next `save` would replace it with this run's usage alone.
    if (const auto usage = keep("uses", [this] { return json::encode(usage_.copy()); });
        !usage.is_null()) {
        usage_.with([&](auto& all) { all = json::decode<std::vector<TokenUsage>>(usage); });
    }

    // GET returns all requests that the simulated services have received, oldest first. DELETE
    // clears the list.
    router_.add("GET", "/control/requests",
                [this](http::Exchange& exchange, const auto&) -> Task<void> {
                    co_await respond_json(exchange, 200, requests_.copy());
                });
    router_.add("DELETE", "/control/requests",
                [this](http::Exchange& exchange, const auto&) -> Task<void> {
                    requests_.with([](json::Array& all) { all.clear(); });
                    co_await exchange.respond(204);
                });
    router_.add("POST", "/control/faults",
                [this](http::Exchange& exchange, const auto&) -> Task<void> {
                    const auto body = co_await exchange.read_body(most_bytes);
                    if (!body.data) co_return;
                    const auto value = json::parse(*body.data);
                    faults_.with([&](std::vector<Fault>& faults) {
                        if (value["clear"].boolean().value_or(false)) {
                            faults.clear();
                            // Faults that are already held have a copy of the old signal.
                            // Replacing it before giving it releases those, while faults posted
                            // later wait for the next clear.
                            std::exchange(cleared_, Signal()).give();
                            return;
                        }
                        auto& fault = faults.emplace_back(read_fault(value));
                        if (value["held"].boolean().value_or(false)) fault.held = cleared_;
                    });
                    co_await exchange.respond(204);
                });
}

std::string Request::query(std::string_view name) const {
    const auto start = target.find('?');
    if (start == target.npos) return "";
    // For "/usage?day=3", `start` is 6 and "day=3" gets decoded. If a name occurs twice, the first
    // value wins.
    for (const auto& [key, value] : form_decoded(std::string_view(target).substr(start + 1))) {
        if (key == name) return value;
    }
    return "";
}

json::Value StandIn::keep(std::string name, std::function<json::Value()> content) {
    // Look up the name before the next line moves it away.
    auto known = remembered_[name];
    kept_[std::move(name)] = std::move(content);
    return known;
}

void StandIn::save() {
    if (memory_.empty()) return;
    json::Object all;
    // Writes only names registered in this run. Data that the last run saved under another name is
    // dropped.
    for (const auto& [name, content] : kept_) all.add(name, content());
    files::write_atomic(memory_, json::write(all));
}

void StandIn::on(std::string method, std::string path, Handler handler) {
    // Only routes added here are recorded and can meet faults; those that the constructor adds to
    // the router directly skip `serve_path`. The lambda keeps `this`, so the object must stay in
    // place while it serves.
    router_.add(std::move(method), std::move(path),
                [this, handler = std::move(handler)](http::Exchange& exchange, auto& parameters) {
                    return serve_path(handler, exchange, parameters);
                });
}

namespace {

// Returns whether the request may change how the simulated services behave. Web pages must not,
// because they could replace the script with which Korvel installs Codex. Requests from web pages
// have an Origin header or another host name.
bool may_control(const http::Headers& headers) {
    return !headers.find("origin") && headers.get("host").starts_with("127.0.0.1:");
}

}  // namespace

Task<void> StandIn::serve(http::Exchange& exchange) {
    if (exchange.path().starts_with("/control/") && !may_control(exchange.headers())) {
        co_return co_await exchange.respond(403);
    }
    co_await router_(exchange);
}

std::optional<Fault> StandIn::next_fault(std::string_view path) {
    // Finding and counting down happen under one lock, so two requests at once can't both use up a
    // fault's last time. The oldest matching fault comes first.
    return faults_.with([&](std::vector<Fault>& faults) -> std::optional<Fault> {
        for (auto fault = faults.begin(); fault != faults.end(); ++fault) {
            if (!path.ends_with(fault->path)) continue;
            // Copy before erasing, which invalidates the iterator. With "times" 2, the first
            // request leaves 1, the second reaches 0 and removes the fault, and the third no
            // longer meets it.
            const auto found = *fault;
            if (fault->times && --*fault->times == 0) faults.erase(fault);
            return found;
        }
        return std::nullopt;
    });
}

Task<void> StandIn::serve_path(Handler handler, http::Exchange& exchange,
                               std::vector<std::string> parameters) {
    const auto body = co_await exchange.read_body(most_bytes);
    if (!body.data) co_return;
    const Request request{exchange.method(), exchange.target(), exchange.headers(),
                          decompressed_body(exchange.headers(), *body.data), std::move(parameters)};
    // Recorded before any fault applies, so tests also see requests that get an error or no
    // response.
    requests_.with([&](json::Array& all) { all.push_back(as_json(request)); });

    auto fault = next_fault(request.path());
    if (!fault) co_return co_await handler(request, exchange);
    // Checked first, so a held fault ignores its "stall", "cut" and "status" and ends in the
    // handler's usual response.
    if (fault->held) {
        co_await fault->held->wait();
        co_return co_await handler(request, exchange);
    }
    if (fault->stall) co_await sleep_for(std::chrono::hours(24));
    if (!fault->cut)
        co_return co_await exchange.respond(fault->status, fault->headers, fault->body);
    // A cut response needs a valid status line even if the test gave none: 0 becomes 200. The body
    // goes out before the connection breaks off.
    co_await exchange.begin_response(fault->status ? fault->status : 200, fault->headers);
    co_await exchange.write(fault->body);
    exchange.cut();
}

}  // namespace korvel::service
