#include "commands/network/network_proxy/pac_script.h"

#include <JavaScriptCore/JavaScript.h>
#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/text.h"
#include "bridge/embedded.h"

// JavaScriptCore exports this function, but none of its headers declares it.
extern "C" void JSContextGroupSetExecutionTimeLimit(JSContextGroupRef group, double seconds,
                                                    bool (*should_end)(JSContextRef, void*),
                                                    void* context);

namespace desktop_lib::commands::network_proxy {

namespace {

struct FreeText {
    void operator()(JSStringRef text) const { JSStringRelease(text); }
};
using Text = std::unique_ptr<OpaqueJSString, FreeText>;

Text text_of(const std::string& text) {
    return Text(JSStringCreateWithUTF8CString(text.c_str()));
}

std::string text_of(JSContextRef context, JSValueRef value) {
    const Text text(JSValueToStringCopy(context, value, nullptr));
    if (!text) return {};
    std::string result(JSStringGetMaximumUTF8CStringSize(text.get()), '\0');
    result.resize(JSStringGetUTF8CString(text.get(), result.data(), result.size()) - 1);
    return result;
}

JSValueRef value_of(JSContextRef context, const std::optional<std::string>& text) {
    return text ? JSValueMakeString(context, text_of(*text).get()) : JSValueMakeNull(context);
}

std::string numeric(const sockaddr* address) {
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, text, sizeof text);
    return text;
}

JSValueRef resolve(JSContextRef context, JSObjectRef, JSObjectRef, std::size_t count,
                   const JSValueRef arguments[], JSValueRef*) {
    const addrinfo wanted{.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (count == 0 ||
        getaddrinfo(text_of(context, arguments[0]).c_str(), nullptr, &wanted, &found) != 0) {
        return JSValueMakeNull(context);
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owned(found, freeaddrinfo);
    return value_of(context, numeric(found->ai_addr));
}

// Returns this computer's address in the network. Connecting a UDP socket sends nothing: it only
// makes the system choose the address.
JSValueRef own_address(JSContextRef context, JSObjectRef, JSObjectRef, std::size_t,
                       const JSValueRef[], JSValueRef*) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53)};
    inet_pton(AF_INET, "198.51.100.1", &address.sin_addr);
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const bool known =
        connect(socket, generic, size) == 0 && getsockname(socket, generic, &size) == 0;
    close(socket);
    return value_of(context, known ? numeric(generic) : "127.0.0.1");
}

// Reads a script's answer, such as "PROXY a:80; SOCKS b:1080; DIRECT".
std::vector<http::ProxyChoice> read_answer(std::string_view answer) {
    const std::map<std::string, std::string, std::less<>> schemes = {
        {"proxy", "http"},    {"http", "http"},      {"https", "https"},
        {"socks", "socks5h"}, {"socks5", "socks5h"}, {"socks4", "socks4a"},
    };
    std::vector<http::ProxyChoice> choices;
    for (const auto part : text::split(answer, ";")) {
        const auto entry = text::trim(part);
        const auto space = std::min(entry.find_first_of(" \t"), entry.size());
        const auto kind = text::lower_ascii(entry.substr(0, space));
        const auto place = text::trim(entry.substr(space));
        const auto scheme = schemes.find(kind);
        if (kind == "direct") {
            choices.push_back({});
        } else if (scheme != schemes.end() && !place.empty()) {
            choices.push_back({fmt::format("{}://{}", scheme->second, place)});
        }
    }
    return choices;
}

}  // namespace

struct PacScript::Engine {
    explicit Engine(const std::string& source) {
        JSContextGroupSetExecutionTimeLimit(owned_group.get(), 1, nullptr, nullptr);
        add("dnsResolve", resolve);
        add("myIpAddress", own_address);
        run(std::string(embedded_file("pac.js")));
        run(source);
    }
    void check(JSValueRef exception) const {
        if (!exception) return;
        throw Failure(
            fmt::format("the system's proxy script failed: {}", text_of(context, exception)));
    }
    void run(const std::string& source) {
        JSValueRef exception = nullptr;
        JSEvaluateScript(context, text_of(source).get(), nullptr, nullptr, 1, &exception);
        check(exception);
    }
    void add(const char* name, JSObjectCallAsFunctionCallback function) {
        const auto text = text_of(std::string(name));
        JSObjectSetProperty(context, JSContextGetGlobalObject(context), text.get(),
                            JSObjectMakeFunctionWithCallback(context, text.get(), function),
                            kJSPropertyAttributeNone, nullptr);
    }

    struct Release {
        void operator()(const OpaqueJSContextGroup* group) const { JSContextGroupRelease(group); }
        void operator()(OpaqueJSContext* context) const { JSGlobalContextRelease(context); }
    };
    // These members release their objects even if the constructor throws, as it does if the source
    // isn't a valid script.
    const std::unique_ptr<const OpaqueJSContextGroup, Release> owned_group{JSContextGroupCreate()};
    const std::unique_ptr<OpaqueJSContext, Release> owned_context{
        JSGlobalContextCreateInGroup(owned_group.get(), nullptr)};
    const JSGlobalContextRef context = owned_context.get();
};

// Borrows one of the script's JavaScript engines for a single call.
struct PacScript::Loan {
    explicit Loan(PacScript& script) : script(script) {
        std::unique_lock lock(script.mutex_);
        script.returned_.wait(
            lock, [&] { return !script.idle_.empty() || script.engines_ < most_engines; });
        if (script.idle_.empty()) {
            ++script.engines_;
            return;
        }
        engine = std::move(script.idle_.back());
        script.idle_.pop_back();
    }
    Loan(const Loan&) = delete;
    ~Loan() {
        const std::scoped_lock lock(script.mutex_);
        if (engine) {
            script.idle_.push_back(std::move(engine));
        } else {
            --script.engines_;
        }
        script.returned_.notify_one();
    }

    static constexpr std::size_t most_engines = 16;
    PacScript& script;
    std::unique_ptr<Engine> engine;  // Null if the caller has to create it.
};

// Replaces bytes that aren't UTF-8: some scripts contain comments in an old encoding.
PacScript::PacScript(const std::string& source) : source_(text::to_valid_utf8(source)) {
    Loan(*this).engine = std::make_unique<Engine>(source_);
}

PacScript::~PacScript() = default;

std::vector<http::ProxyChoice> PacScript::proxies_for(const std::string& url,
                                                      const std::string& host) {
    Loan loan(*this);
    auto& engine = loan.engine;
    if (!engine) engine = std::make_unique<Engine>(source_);
    const auto context = engine->context;
    JSValueRef exception = nullptr;
    const auto function = JSObjectGetProperty(context, JSContextGetGlobalObject(context),
                                              text_of("FindProxyForURL").get(), &exception);
    if (!JSValueIsObject(context, function)) {
        throw Failure("the system's proxy script has no FindProxyForURL");
    }
    const JSValueRef arguments[] = {value_of(context, url), value_of(context, host)};
    const auto answer = JSObjectCallAsFunction(context, JSValueToObject(context, function, nullptr),
                                               nullptr, 2, arguments, &exception);
    engine->check(exception);
    if (JSValueIsNull(context, answer)) return {{}};  // Some scripts return null for "DIRECT".
    auto choices = read_answer(text_of(context, answer));
    if (choices.empty()) throw Failure("the system's proxy script names no proxy");
    return choices;
}

}  // namespace desktop_lib::commands::network_proxy
