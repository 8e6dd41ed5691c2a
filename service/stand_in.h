#pragma once

#include <functional>

#include "base/guarded.h"
#include "base/json/records.h"
#include "net/http_server.h"

// The stand-in is a program that simulates all online services that Korvel uses, for development
// and tests. Each service has its own file in this folder and the same paths as the real one.
namespace korvel::service {

// A request to the stand-in. Its body is already decompressed.
struct Request {
    std::string method;
    std::string target;
    http::Headers headers;
    std::string body;
    std::vector<std::string> parameters;  // The parts of the path that match "{id}" and the like.

    std::string_view path() const { return std::string_view(target).substr(0, target.find('?')); }
    // Returns a parameter of the query string, or an empty text if it is missing.
    std::string query(std::string_view name) const;
    json::Value json() const { return json::try_parse(body).value_or(json::Value()); }
};

// A fault that tests cause by POST to "/control/faults". It affects requests whose path ends with
// "path":
//     {"path": "/v1/responses", "times": 2, "status": 500, "body": "…", "headers": {…}}
//     {"path": "/oauth/token", "times": 1, "stall": true}      no response at all
//     {"path": "/v1/responses", "times": 1, "cut": true}       a response that breaks off
//     {"path": "/oauth/token", "times": 1, "held": true}       the usual response, but later
// A fault without "times" lasts until a test sends {"clear": true}, which also releases the
// responses that are held back.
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

// The tokens that one response of a model used.
struct TokenUsage {
    std::int64_t at_ms;
    std::string model;
    std::uint64_t input, cached, output;

    static constexpr auto fields = std::tuple{
        json::required("at_ms", &TokenUsage::at_ms),
        json::required("model", &TokenUsage::model),
        json::required("input", &TokenUsage::input),
        json::required("cached", &TokenUsage::cached),
        json::required("output", &TokenUsage::output),
    };
};

// Passes each request on to the simulated service for its path. Callable from any thread.
class StandIn {
 public:
    using Handler = std::function<Task<void>(const Request&, http::Exchange&)>;

    // `memory` is a file that keeps the users' data between two runs. Without it, nothing is kept.
    explicit StandIn(std::filesystem::path memory = {});

    // Sets the handler for requests with this method and path. The path may contain parameters, see
    // http::Router.
    void on(std::string method, std::string path, Handler handler);

    Task<void> serve(http::Exchange& exchange);

    // Counts the tokens of a response. The account service shows them as the user's usage.
    void add_usage(TokenUsage usage) {
        usage_.with([&](std::vector<TokenUsage>& all) { all.push_back(std::move(usage)); });
    }
    std::vector<TokenUsage> usage() { return usage_.copy(); }

    // Keeps a service's data between two runs: returns what the last run saved under this name, or
    // null. `save` calls `content` to get the data that it writes.
    json::Value keep(std::string name, std::function<json::Value()> content);
    void save();

 private:
    Task<void> serve_path(Handler handler, http::Exchange& exchange,
                          std::vector<std::string> parameters);
    std::optional<Fault> next_fault(std::string_view path);

    const std::filesystem::path memory_;
    json::Value remembered_;
    std::map<std::string, std::function<json::Value()>> kept_;
    http::Router router_;
    Guarded<json::Array> requests_;
    Guarded<std::vector<Fault>> faults_;
    Signal cleared_;  // Releases held responses. Guarded by `faults_`.
    Guarded<std::vector<TokenUsage>> usage_;
};

Task<void> respond_json(http::Exchange& exchange, int status, json::Value value);

// Returns the phone number of the signed-in user who sent the request, or an empty text.
std::string phone_number_of(const Request& request);

// These two respond as a model does. All services that offer models use them. models.cpp lists what
// a test can tell the model to do.
Task<void> respond(StandIn& stand_in, const Request& request, http::Exchange& exchange);
Task<void> make_image(const Request& request, http::Exchange& exchange);

// Adds all simulated services. The build generates this function. It finds each service by a
// definition like this one:
//     void add_gateway(StandIn& stand_in) {
void add_all(StandIn& stand_in);

}  // namespace korvel::service
