#pragma once

#include <functional>

#include "base/guarded.h"
#include "base/json/records.h"
#include "net/http_server.h"

// One program on loopback that stands in for every outside service, for development and tests. Each
// service has a file of its own and keeps its real paths.
namespace korvel::service {

// A request as it arrived, its body with zstd and gzip undone.
struct Request {
    std::string method;
    std::string target;
    http::Headers headers;
    std::string body;
    std::vector<std::string> parameters;  // What stands in the path for "{id}" and the like.

    std::string_view path() const { return std::string_view(target).substr(0, target.find('?')); }
    // A value behind the "?"; empty when there is none.
    std::string query(std::string_view name) const;
    json::Value json() const { return json::try_parse(body).value_or(json::Value()); }
};

// What tests tell the stand-in to do wrong, by POST to "/control/faults":
//     {"path": "/v1/responses", "times": 2, "status": 500, "body": "…", "headers": {…}}
//     {"path": "/oauth/token", "times": 1, "stall": true}      no answer until the client goes
//     {"path": "/v1/responses", "times": 1, "cut": true}       the connection breaks after the head
//     {"path": "/oauth/token", "times": 1, "held": true}       answers as usual, but later
// The path is the end of the request's path. Without "times" it stays until {"clear": true}, which
// also lets go of what is held.
struct Fault {
    std::string path;
    std::optional<std::uint64_t> times;
    int status = 0;
    bool stall = false;
    bool cut = false;
    std::optional<Signal> held;
    std::string body;
    http::Headers headers;
};

// Tokens that one answer of the model service used.
struct Use {
    std::int64_t at_ms;
    std::string model;
    std::uint64_t input, cached, output;

    static constexpr auto fields = std::tuple{
        json::required("at_ms", &Use::at_ms),   json::required("model", &Use::model),
        json::required("input", &Use::input),   json::required("cached", &Use::cached),
        json::required("output", &Use::output),
    };
};

// Callable from any thread.
class Stand {
 public:
    using Answer = std::function<Task<void>(const Request&, http::Exchange&)>;

    // `memory` is a file in which its users find their things again after a restart.
    explicit Stand(std::filesystem::path memory = {});

    // A service adds its answers. The path may hold parameters, see http::Router.
    void on(std::string method, std::string path, Answer answer);

    Task<void> serve(http::Exchange& exchange);

    // What the model service counts, the account service shows.
    void add_use(Use use) {
        uses_.with([&](std::vector<Use>& uses) { uses.push_back(std::move(use)); });
    }
    std::vector<Use> uses() { return uses_.copy(); }

    // Lets a service keep something: gives what the last run has kept, or null, and asks for it
    // again in `save`.
    json::Value keep(std::string name, std::function<json::Value()> content);
    void save();

 private:
    Task<void> serve_path(Answer answer, http::Exchange& exchange,
                          std::vector<std::string> parameters);
    std::optional<Fault> next_fault(std::string_view path);

    const std::filesystem::path memory_;
    json::Value remembered_;
    std::map<std::string, std::function<json::Value()>> kept_;
    http::Router router_;
    Guarded<json::Array> requests_;
    Guarded<std::vector<Fault>> faults_;
    Signal cleared_;  // Guarded by `faults_`.
    Guarded<std::vector<Use>> uses_;
};

Task<void> answer_json(http::Exchange& exchange, int status, json::Value value);

// The phone number of the user whose session makes the request; empty when there is none.
std::string phone_of(const Request& request);

// What models answer, to every service that has some: models.cpp tells how to make them do things.
Task<void> respond(Stand& stand, const Request& request, http::Exchange& exchange);
Task<void> make_image(const Request& request, http::Exchange& exchange);

// Every service. Each has a file with a function of its own, which the build finds:
//     void add_gateway(Stand& stand) {
void add_all(Stand& stand);

}  // namespace korvel::service
