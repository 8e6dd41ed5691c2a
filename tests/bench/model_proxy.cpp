// Compares Korvel's proxy for Codex's requests with nginx, which only passes bytes on. Both send
// the requests to the same test server. Also measures Korvel's proxy for the AI tool WorkBuddy.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <latch>

#include "base/files.h"
#include "base/json/json.h"
#include "base/process.h"
#include "bench/bench.h"

namespace korvel::bench {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// ---- Raw connections, so that measuring costs little

class Connection {
 public:
    explicit Connection(int socket) : socket_(socket) {
        const int on = 1;
        // Sends small pieces at once. Otherwise, the system may hold back the last piece of a
        // message until the other side has confirmed the earlier ones, and that wait would count
        // as the proxy's time.
        setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    static Connection to(std::uint16_t port) {
        const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        if (connect(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0) {
            throw Failure("no connection");
        }
        return Connection(socket);
    }
    // The source gets -1, so its destructor doesn't close the socket that now belongs to the new
    // object. A vector of connections relies on this when it grows.
    Connection(Connection&& other) noexcept
        : socket_(std::exchange(other.socket_, -1)), received_(std::move(other.received_)) {}
    ~Connection() {
        if (socket_ >= 0) close(socket_);
    }

    // Repeats, because the system may take only a part of the text. If the other side has closed
    // the connection, MSG_NOSIGNAL makes this return false instead of ending the process by a
    // signal. The endless stream in `Upstream::serve` stops that way.
    bool send(std::string_view text) {
        while (!text.empty()) {
            const auto sent = ::send(socket_, text.data(), text.size(), MSG_NOSIGNAL);
            if (sent <= 0) return false;
            text.remove_prefix(sent);
        }
        return true;
    }
    // A received HTTP message. `read_message` returns nothing if the connection ends before the
    // message is complete.
    struct Message {
        std::size_t size = 0;
        std::string line;
        Clock::time_point first_byte;
    };
    // Reads up to the blank line after the headers, then finds the end of the body by the chunked
    // end mark or by the content length. The body is counted and dropped, not returned. Bytes
    // after a body of known length stay in `received_` for the next call.
    std::optional<Message> read_message() {
        Message message;
        std::size_t head = 0;
        if (received_.empty() && !receive()) return std::nullopt;
        message.first_byte = Clock::now();
        while ((head = received_.find("\r\n\r\n")) == received_.npos) {
            if (!receive()) return std::nullopt;
        }
        head += 4;
        auto text = received_.substr(0, head);
        // Header names may come in any case, so the search below uses lower case. This also
        // changes the request line: "POST /v1/Stream" becomes "post /v1/stream".
        std::ranges::transform(text, text.begin(), [](char c) { return std::tolower(c); });
        message.line = text.substr(0, text.find("\r\n"));
        if (text.contains("transfer-encoding: chunked")) {
            message.size = head;
            // The end mark has 7 bytes. Keeping the last 7 finds it even if it arrives in two
            // pieces. The headers are still in `received_` at first, so an empty body matches too,
            // with the line break before its "0" taken from them. The mark counts only at the very
            // end of the received bytes, so the other side must not send another message before it
            // gets a new request.
            while (!received_.ends_with("\r\n0\r\n\r\n")) {
                message.size += drop_all_but(7);
                if (!receive()) return std::nullopt;
            }
            message.size += drop_all_but(0);
            return message;
        }
        const auto length = text.find("content-length: ");
        // "content-length: " has 16 characters, and `stoul` stops at the end of the number. With
        // 100 bytes of headers and a length of 40, the size is 140. Without this header, the
        // message ends with its headers.
        message.size = head + (length == text.npos ? 0 : std::stoul(text.substr(length + 16)));
        // Drops the bytes as they arrive, so that an answer of 10 MB never has to be in memory as
        // a whole.
        for (auto left = message.size; left > 0;) {
            if (received_.empty() && !receive()) return std::nullopt;
            const auto taken = std::min(left, received_.size());
            received_.erase(0, taken);
            left -= taken;
        }
        return message;
    }

 private:
    // Returns false both when the other side has closed the connection and when reading fails. The
    // buffer belongs to the thread, so a thread with 1,000 connections needs it only once.
    bool receive() {
        static thread_local std::string space(256 << 10, '\0');
        const auto size = recv(socket_, space.data(), space.size(), 0);
        if (size > 0) received_.append(space.data(), size);
        return size > 0;
    }
    // Drops from the front and returns how much. Of 100 bytes with `kept` = 7, it drops 93; of 5
    // bytes, none.
    std::size_t drop_all_but(std::size_t kept) {
        const auto dropped = received_.size() - std::min(kept, received_.size());
        received_.erase(0, dropped);
        return dropped;
    }

    int socket_;
    std::string received_;
};

// A model service. The last part of a request's path chooses the response: a number is its size in
// KB, "stream" sends an event every 100 ms until the client has gone, "silence" sends nothing, and
// anything else gets ten events at once.
class Upstream {
 public:
    // Port 0 lets the system choose a free port, and `getsockname` tells which. The socket already
    // listens when the constructor returns, so clients can connect even before the thread accepts
    // the first one.
    Upstream() : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        bind(listener_, reinterpret_cast<sockaddr*>(&place), size);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&place), &size);
        listen(listener_, 4096);
        port = ntohs(place.sin_port);
        std::thread([this] {
            for (int socket; (socket = accept(listener_, nullptr, nullptr)) >= 0;) {
                // A thread for each connection, because `serve` blocks while it waits for a
                // request or between two events.
                std::thread([this, socket] { serve(Connection(socket)); }).detach();
            }
        }).detach();
    }

    std::uint16_t port;
    // How many "stream" and "silence" requests are open now. `kb_for_each_stream` waits for this
    // number to rise, and later to fall back to 0.
    std::atomic<int> streams = 0;

 private:
    // Answers the requests of one connection in turn until the client closes it. "stream" and
    // "silence" end the connection instead, because their answers never become complete.
    void serve(Connection connection) {
        const std::string event =
            "event: response.output_text.delta\ndata: {\"type\":\"response.output_text.delta\","
            "\"sequence_number\":17,\"item_id\":\"msg_1\",\"delta\":\" word\"}\n\n";
        std::string events;
        for (int i = 0; i < 10; ++i) events += event;
        while (const auto request = connection.read_message()) {
            // Cuts off the HTTP version, then takes what follows the last slash: "post /v1/10240
            // http/1.1" becomes "post /v1/10240" and then "10240".
            const auto path = request->line.substr(0, request->line.rfind(' '));
            const auto part = path.substr(path.rfind('/') + 1);
            const std::string type = "HTTP/1.1 200 OK\r\ncontent-type: text/event-stream\r\n";
            if (part == "stream") {
                ++streams;
                connection.send(type + "transfer-encoding: chunked\r\n\r\n");
                // A chunk starts with its size in hexadecimal digits. The text is built once and
                // sent again and again.
                const auto chunk = fmt::format("{:x}\r\n{}\r\n", event.size(), event);
                while (connection.send(chunk)) std::this_thread::sleep_for(100ms);
                --streams;
                return;
            }
            if (part == "silence") {
                ++streams;
                // The client sends nothing more, so this returns only when the connection ends.
                // Until then, the request counts as open.
                connection.read_message();
                --streams;
                return;
            }
            std::string body = events;
            std::size_t kb = 0;
            // For a word such as "responses", `kb` stays 0 and the body remains the ten events.
            // "10240" gives 10,240 × 1,024 = 10,485,760 bytes.
            std::from_chars(part.data(), part.data() + part.size(), kb);
            if (kb > 0) {
                body = std::string(kb << 10, 'x');
                // Puts an event at the start of every 4,096 bytes, so that the body looks like a
                // stream with filler between the events. The condition leaves out a place where an
                // event wouldn't fit, so the body keeps its size.
                for (std::size_t i = 0; i + event.size() < body.size(); i += 4096) {
                    body.replace(i, event.size(), event);
                }
            }
            connection.send(type + fmt::format("content-length: {}\r\n\r\n", body.size()));
            connection.send(body);
        }
    }

    int listener_;
};

// ---- The two proxies

struct Proxy {
    std::string name;
    std::uint16_t port;
    std::string token;
    // The process that was started. The measurements below add its child processes.
    pid_t process;

    // The content length must be the exact number of bytes in `body`, since the receiver finds the
    // end of the request by it. nginx has no token here, so its requests carry an empty one.
    std::string request(std::string_view path, std::string_view body) const {
        return fmt::format(
            "POST {} HTTP/1.1\r\nhost: localhost\r\nauthorization: Bearer {}\r\n"
            "content-type: application/json\r\ncontent-length: {}\r\n\r\n{}",
            path, token, body.size(), body);
    }
    // Returns the ids of the proxy's process and of its child processes.
    std::vector<pid_t> processes() const {
        // nginx handles requests in its worker processes, so its first process alone would show
        // almost no load. The list is read anew at each call and doesn't include children of
        // children.
        std::vector<pid_t> all{process};
        std::ifstream children(fmt::format("/proc/{0}/task/{0}/children", process));
        for (pid_t child; children >> child;) all.push_back(child);
        return all;
    }
    std::size_t memory_kb() const {
        std::size_t total = 0;
        for (const auto id : processes()) {
            std::ifstream status(fmt::format("/proc/{}/status", id));
            for (std::string line; std::getline(status, line);) {
                // Counts only memory that no file backs, so the program's code and libraries are
                // left out. The name with its colon has 8 characters, and `stoul` skips the spaces
                // after it and stops before "kB".
                if (line.starts_with("RssAnon:")) total += std::stoul(line.substr(8));
            }
        }
        return total;
    }
    double processor_ms() const {
        double total = 0;
        for (const auto id : processes()) {
            std::ifstream stat(fmt::format("/proc/{}/stat", id));
            std::string word;
            for (int i = 1; i <= 15 && stat >> word; ++i) {
                // Words 14 and 15 are the time in the program and in the kernel, in clock ticks.
                // With 100 ticks a second, a tick is 10 ms, so the value is only useful over a
                // longer time. Counting words works as long as the process name, which is word 2,
                // has no space.
                if (i >= 14) total += std::stod(word) * 1000 / sysconf(_SC_CLK_TCK);
            }
        }
        return total;
    }
};

// Lets the system choose a port, then closes the socket so that a server can use it. nginx needs
// this because its configuration must name the port. Nothing reserves the port after that, so use
// it soon.
std::uint16_t free_port() {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof place;
    bind(socket, reinterpret_cast<sockaddr*>(&place), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&place), &size);
    close(socket);
    return ntohs(place.sin_port);
}

process::Child start_nginx(const files::Path& folder, const Upstream& upstream, Proxy& proxy) {
    proxy = {.name = "nginx", .port = free_port()};
    // "daemon off" keeps the started process as the parent of the workers, which
    // `Proxy::processes` needs. Reusing connections to the model takes HTTP/1.1 and an empty
    // Connection header as well as "keepalive". Each proxied request needs two connections, so
    // 1,000 streams need about 2,000. The temporary paths are in `folder`, so nginx doesn't need
    // its system folders for them. Doubled braces stand for single ones, because `fmt::format`
    // reads this text.
    files::write_atomic(folder / "nginx.conf",
                        fmt::format(R"(
        daemon off; pid {0}/nginx.pid; worker_processes 2; error_log /dev/null crit;
        events {{ worker_connections 8192; }}
        http {{
            # Use buffers as large as Korvel's: with its small default ones, nginx is slow.
            client_body_buffer_size 64k; proxy_buffer_size 64k; proxy_buffers 8 64k;
            access_log off; client_max_body_size 0; keepalive_requests 1000000;
            client_body_temp_path {0}/1; proxy_temp_path {0}/2; fastcgi_temp_path {0}/3;
            uwsgi_temp_path {0}/4; scgi_temp_path {0}/5;
            upstream model {{ server 127.0.0.1:{1}; keepalive 256; }}
            server {{
                listen 127.0.0.1:{2};
                location / {{
                    proxy_pass http://model; proxy_http_version 1.1; proxy_set_header Connection "";
                    proxy_buffering off; proxy_request_buffering off;
                }}
            }}
        }})",
                                    folder.native(), upstream.port, proxy.port));
    process::Child child({.program = "/usr/sbin/nginx", .arguments = {"-c", folder / "nginx.conf"}},
                         process::Stdio::null, process::Stdio::null, process::Stdio::null);
    proxy.process = child.id();
    return child;
}

// Korvel without a window (korvel-commands), with an empty home folder.
class Korvel {
 public:
    // `fgets` needs a FILE. It gets a duplicate of the descriptor, so that it and `child_` don't
    // close the same one.
    explicit Korvel(const files::Path& home)
        : child_({.program = "./korvel-commands",
                  .environment = {{"HOME", home.native()},
                                  {"CODEX_HOME", std::nullopt},
                                  {"KORVEL_ROUTE_STATE_PATH", std::nullopt}}},
                 process::Stdio::pipe, process::Stdio::pipe, process::Stdio::inherit),
          output_(fdopen(dup(child_.output.number()), "r")) {}

    // Sends the command as one line of JSON, then reads lines until one has the same id. Other
    // lines, such as those that aren't JSON or have no id, are skipped. An error in the answer is
    // thrown as a Failure. The answer must fit into the buffer as one line, because a part of a
    // line can't be parsed.
    json::Value call(std::string_view command, json::Object arguments) {
        const auto id = ++last_id_;
        const auto line = json::write(json::Object{
                              {"id", id}, {"command", command}, {"args", std::move(arguments)}}) +
                          "\n";
        if (write(child_.input.number(), line.data(), line.size()) < 0) throw Failure("no Korvel");
        std::array<char, 65536> answer;
        while (fgets(answer.data(), answer.size(), output_)) {
            const auto read = json::try_parse(answer.data());
            if (!read || (*read)["id"] != json::Value(id)) continue;
            if (const auto* error = (*read)["error"].string()) throw Failure(*error);
            return (*read)["result"];
        }
        throw Failure("Korvel has ended");
    }
    // From now on, reads and drops Korvel's output. Otherwise, Korvel would keep the output in
    // memory, and the measured memory would grow. Don't use `call` after this.
    void ignore_output() {
        // Copies the pointer instead of using `this`, so the thread doesn't depend on this object.
        // It ends when Korvel's output ends.
        std::thread([output = output_] {
            std::array<char, 65536> rest;
            while (fread(rest.data(), 1, rest.size(), output) > 0) {
            }
        }).detach();
    }
    pid_t process() const { return child_.id(); }

 private:
    process::Child child_;
    FILE* output_;
    int last_id_ = 0;
};

// The port and the token aren't known beforehand: they come from Korvel's answer. A request has to
// go to that port, and `Proxy::request` sends the token with it.
Proxy start_proxy(Korvel& korvel, const Upstream& upstream) {
    const json::Object config{{"baseUrl", fmt::format("http://127.0.0.1:{}/v1", upstream.port)},
                              {"apiKey", "key"},
                              {"modelOverride", "m"}};
    const auto status =
        korvel.call("start_codex_proxy",
                    {{"options", json::Object{{"preferredPort", 0}, {"upstream", config}}}});
    return {.name = "Korvel",
            .port = static_cast<std::uint16_t>(status["port"].integer().value()),
            .token = *status["localToken"].string(),
            .process = korvel.process()};
}

// Sets Korvel up for the AI tool WorkBuddy, with the model "m" of the service at `upstream`.
Proxy connect_workbuddy(Korvel& korvel, const files::Path& folder, const Upstream& upstream) {
    files::make_folders(folder);
    const json::Object config{{"name", "m"},
                              {"baseUrl", fmt::format("http://127.0.0.1:{}/v1", upstream.port)},
                              {"apiKey", "key-0123456789"}};
    // This comes first, because the model below refers to the saved configuration by the id in
    // this answer.
    const auto saved =
        korvel.call("save_custom_relay_config", {{"ownerUserId", "u"}, {"config", config}});
    korvel.call("workbuddy_session", {{"ownerUserId", "u"}, {"sessionToken", "s"}});
    const json::Object model{{"providerId", saved["id"]}, {"model", "m"}};
    korvel.call("workbuddy_apply", {{"ownerUserId", "u"},
                                    {"configDirectory", folder.native()},
                                    {"expectedRevision", "absent"},
                                    {"models", json::Array{model}}});
    // The address and the key for WorkBuddy are taken from the file in its folder, as the tool
    // itself would find them, so this has to follow `workbuddy_apply`.
    const auto models = json::parse(files::read(folder / "models.json"));
    const auto& entry = models["models"].array()->front();
    const auto address = *entry["url"].string();
    const auto port = address.substr(std::string_view("http://127.0.0.1:").size());
    return {.name = "WorkBuddy",
            .port = static_cast<std::uint16_t>(std::stoi(port)),
            .token = *entry["apiKey"].string(),
            .process = korvel.process()};
}

// ---- The measurements

double seconds_since(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

struct Rate {
    double per_second;
    double processor_us;  // What the proxy used for a request. Other programs hardly affect it.
};

// Sends requests for about a second, one after the other on each of `connections` connections.
Rate rate(const Proxy& proxy, int connections, const std::string& request) {
    std::atomic<std::uint64_t> count = 0;
    std::atomic<bool> over = false;
    std::vector<std::jthread> clients;
    // One more than the clients, for this thread. With 32 connections, the measurement starts when
    // all 33 have arrived.
    std::latch ready(connections + 1);
    for (int i = 0; i < connections; ++i) {
        clients.emplace_back([&] {
            auto connection = Connection::to(proxy.port);
            // The first request isn't counted. It makes the proxy set up its connections before
            // the clock starts.
            connection.send(request);
            connection.read_message();
            ready.arrive_and_wait();
            while (!over && connection.send(request) && connection.read_message()) ++count;
        });
    }
    ready.arrive_and_wait();
    const auto start = Clock::now();
    const auto processor_start = proxy.processor_ms();
    std::this_thread::sleep_for(1s);
    // Taken while the clients still work, so requests that end later don't count. If the proxy
    // used 500 ms for 20,000 requests, that is 25 µs for each.
    const Rate result{count / seconds_since(start),
                      (proxy.processor_ms() - processor_start) * 1000 / count};
    // Must come before `clear`, which waits for the threads: they only stop when they see this,
    // after their current request.
    over = true;
    clients.clear();
    return result;
}

// Uses one connection and waits for the whole answer before the next request. The time starts
// before sending, so with a request of 5 MB, it includes passing on whatever the proxy needs
// before it answers.
double median_ms_to_first_byte(const Proxy& proxy, const std::string& request) {
    auto connection = Connection::to(proxy.port);
    std::vector<double> ms;
    for (const auto end = Clock::now() + 1s; Clock::now() < end;) {
        const auto start = Clock::now();
        connection.send(request);
        ms.push_back(
            std::chrono::duration<double, std::milli>(connection.read_message()->first_byte - start)
                .count());
    }
    std::ranges::sort(ms);
    return ms[ms.size() / 2];
}

// Compares the proxy's memory before and while 1,000 requests are open. The wait for `streams`
// makes sure that all of them have reached the model service through the proxy, and not just the
// proxy.
double kb_for_each_stream(const Proxy& proxy, Upstream& upstream, const std::string& request) {
    constexpr int count = 1000;
    const auto before = proxy.memory_kb();
    std::vector<Connection> clients;
    for (int i = 0; i < count; ++i) {
        clients.push_back(Connection::to(proxy.port));
        clients.back().send(request);
    }
    while (upstream.streams < count) std::this_thread::sleep_for(10ms);
    // Lets the memory settle. Streams get about five events each in this time.
    std::this_thread::sleep_for(500ms);
    const auto after = proxy.memory_kb();
    // Closes the connections. The wait after it makes sure that the next measurement doesn't count
    // requests of this one.
    clients.clear();
    while (upstream.streams > 0) std::this_thread::sleep_for(10ms);
    // The numbers are unsigned, so without `min`, a proxy that now uses less memory would give a
    // huge result instead of 0. From 20,000 to 84,000 KB, the result is 64.
    return static_cast<double>(after - std::min(before, after)) / count;
}

// Adds messages until the text has at least `size` bytes, so it ends up less than 3 KB longer. The
// raw strings keep \" and \n as JSON escapes. Each message ends with a comma, so a last small one
// has to follow to keep the JSON valid.
std::string conversation(std::size_t size) {
    std::string body = R"({"model":"gpt-5.5","stream":true,"input":[)";
    while (body.size() < size) {
        body += R"({"type":"message","role":"user","content":[{"type":"input_text","text":")";
        for (int i = 0; i < 40; ++i) {
            body += R"(  if (value[\"name\"] == other) { return a - b; }  // \u001b[0m\n)";
        }
        body += R"("}]},)";
    }
    return body + R"({"type":"message"}],"tools":[],"store":false})";
}

// Replaces everything before the first comma, so `body` must start with the model and have another
// member after it: {"model":"gpt-5.5","stream":true} becomes {"model":"m","stream":true} for the
// name "m".
std::string with_model(std::string_view name, std::string_view body) {
    return fmt::format(R"({{"model":"{}"{})", name, body.substr(body.find(',')));
}

}  // namespace

void model_proxy() {
    const files::TemporaryFolder folder("bench-");
    files::make_folders(folder.path() / "home");
    Upstream upstream;
    Proxy nginx;
    const auto first = start_nginx(folder.path(), upstream, nginx);
    Korvel application(folder.path() / "home");
    const auto korvel = start_proxy(application, upstream);
    const auto workbuddy = connect_workbuddy(application, folder.path() / "workbuddy", upstream);
    // Only after the last `call`, because from here on the answers are dropped.
    application.ignore_output();
    // Gives nginx time to open its port, because `start_nginx` doesn't wait for that.
    std::this_thread::sleep_for(300ms);

    const auto turn = conversation(40'000), long_turn = conversation(5'000'000);
    const auto print = [&](const std::string& what, const auto& measured) {
        fmt::print("{:<60} {:>10.2f} {:>10.2f}\n", what, measured(korvel), measured(nginx));
    };
    // `factor` turns answers a second into the printed unit. With answers of 10 MB, it is 10, so
    // 150 answers a second are printed as 1500 MB/s. The proxies run one after the other, so they
    // don't take processor time from each other.
    const auto print_rate = [&](const std::string& what, int connections, double factor,
                                std::string_view path, const std::string& body) {
        const auto ours = rate(korvel, connections, korvel.request(path, body));
        const auto theirs = rate(nginx, connections, nginx.request(path, body));
        fmt::print("{:<60} {:>10.0f} {:>10.0f}\n", what, ours.per_second * factor,
                   theirs.per_second * factor);
        fmt::print("{:<60} {:>10.0f} {:>10.0f}\n", "    µs of processor time for each",
                   ours.processor_us, theirs.processor_us);
    };
    fmt::print("\n{:<60} {:>10} {:>10}\n", "", "Korvel", "nginx");
    print("ms to the first byte, request of 40 KB", [&](const Proxy& proxy) {
        return median_ms_to_first_byte(proxy, proxy.request("/v1/responses", turn));
    });
    print("ms to the first byte, request of 5 MB", [&](const Proxy& proxy) {
        return median_ms_to_first_byte(proxy, proxy.request("/v1/responses", long_turn));
    });
    print_rate("requests of 40 KB a second", 32, 1, "/v1/responses", turn);
    print_rate("requests of 100 bytes a second", 32, 1, "/v1/responses", R"({"model":"gpt-5.5"})");
    print_rate("requests of 5 MB a second", 4, 1, "/v1/responses", long_turn);
    const auto chat = with_model("m · m", turn);
    const auto path = "/workbuddy/v1/chat/completions";
    fmt::print("{:<60} {:>10.2f}\n", "ms to the first byte for WorkBuddy, request of 40 KB",
               median_ms_to_first_byte(workbuddy, workbuddy.request(path, chat)));
    fmt::print("{:<60} {:>10.0f}\n", "requests of 40 KB a second for WorkBuddy",
               rate(workbuddy, 32, workbuddy.request(path, chat)).per_second);
    print_rate("MB/s, answers of 10 MB, one at a time", 1, 10, "/v1/10240", "{}");
    print_rate("MB/s, answers of 10 MB, four at once", 4, 10, "/v1/10240", "{}");
    print("KB of memory for each of 1,000 requests without answer", [&](const Proxy& proxy) {
        return kb_for_each_stream(proxy, upstream, proxy.request("/v1/silence", turn));
    });
    print("KB of memory for each of 1,000 streams", [&](const Proxy& proxy) {
        return kb_for_each_stream(proxy, upstream, proxy.request("/v1/stream", turn));
    });
}

}  // namespace korvel::bench
