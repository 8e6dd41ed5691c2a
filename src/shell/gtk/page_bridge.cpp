/*
 * Connects a page's script with the program. The constructor injects the script with a fresh key.
 * The script's `invoke` then sends the key, a command name and JSON arguments as one text, which
 * `receive` checks and takes apart. It handles the subscription to events itself and passes other
 * commands to `on_call_`, whose answers return to the window's thread through `post_`. Events go
 * the other way through `send_event`, which consults the subscriptions in `heard_`.
 */
#include "shell/gtk/page_bridge.h"

#include "base/crypto.h"
#include "base/text.h"
#include "shell/gtk/web_context.h"
#include "shell/listeners.h"

namespace korvel::shell {

namespace {

// Runs in the page before all of its scripts.
constexpr std::string_view page_script = R"js(
(() => {
  const { parse, stringify } = JSON;
  const channel = webkit.messageHandlers.shell;
  const post = channel.postMessage.bind(channel);
  const handlers = new Map();

  // The answer is "+" with the result, or "-" with the reason of a failure. It always arrives as an
  // error: see the C++ class Reply.
  async function invoke(name, args = {}) {
    const answer = await post(KEY + name + "\n" + stringify(args)).catch(({ message }) => message);
    const value = parse(answer.slice(1));
    if (answer[0] === "+") return value;
    throw value;
  }

  // Tells the program which events have a handler, because it sends only those.
  function listen(event, handler) {
    const known = handlers.get(event) ?? new Set();
    if (known.size === 0) invoke("plugin:event|listen", { event });
    handlers.set(event, known.add(handler));
    return () => {
      if (known.delete(handler) && known.size === 0) invoke("plugin:event|unlisten", { event });
    };
  }

  function emit(event, payload) {
    for (const handler of [...(handlers.get(event) ?? [])]) {
      try {
        handler(parse(payload));
      } catch (error) {
        reportError(error);
      }
    }
  }

  Object.defineProperty(window, "__shell", { value: Object.freeze({ invoke, listen, label: LABEL }) });
  Object.defineProperty(window, "__shellEmit", { value: emit });
})();
)js";

// The outer braces form a JavaScript block, so the script sees KEY and LABEL, but they don't
// become global names that other scripts could read. The script is passed as an argument, so its
// own braces mean nothing to `fmt`.
std::string with_constants(const std::string& key, const std::string& label) {
    return fmt::format("{{ const KEY = {}, LABEL = {};{} }}", json::quoted(key),
                       json::quoted(label), page_script);
}

// The JavaScript promise with which a page waits for the answer to its call. Must be used and
// destroyed on the window's thread.
class Reply {
 public:
    // Takes a reference of its own, because the answer may come long after WebKit's signal handler
    // has returned.
    explicit Reply(WebKitScriptMessageReply* reply)
        : reply_(webkit_script_message_reply_ref(reply)) {}

    // Sends the answer as an error message, because WebKit passes that on as plain text. A
    // JavaScript value would belong to an engine that WebKit replaces after ten idle seconds. An
    // answer after that would corrupt the program's memory.
    void send(const std::string& text) {
        webkit_script_message_reply_return_error_message(reply_.get(),
                                                         text::to_valid_utf8(text).c_str());
    }

 private:
    Reference<WebKitScriptMessageReply, webkit_script_message_reply_unref> reply_;
};

}  // namespace

// The 24 random bytes give a key of 32 base64url characters, new for each window.
PageBridge::PageBridge(std::string window, Poster post, std::function<void(Call)> on_call)
    : window_(std::move(window)),
      key_(crypto::to_base64url(crypto::random_bytes(24))),
      post_(std::move(post)),
      on_call_(std::move(on_call)),
      content_manager_(webkit_user_content_manager_new()) {
    const auto on_message = +[](WebKitUserContentManager*, JSCValue* value,
                                WebKitScriptMessageReply* reply, gpointer self) -> gboolean {
        const GText message(jsc_value_to_string(value));
        static_cast<PageBridge*>(self)->receive(message.get(), reply);
        // Tells WebKit that the message is handled and that the reply may follow later.
        return true;
    };
    // Connect before registering the handler, so that no message can arrive unheard. The name
    // "shell" must be the same here, in the registration and in the script's
    // `webkit.messageHandlers.shell`.
    g_signal_connect(content_manager_.get(), "script-message-with-reply-received::shell",
                     G_CALLBACK(on_message), this);
    webkit_user_content_manager_register_script_message_handler_with_reply(content_manager_.get(),
                                                                           "shell", nullptr);

    const char* own_pages[] = {own_pages_pattern, nullptr};
    // These limits decide who receives the key: only the top frame, and only on addresses that
    // match the pattern.
    const Reference<WebKitUserScript, webkit_user_script_unref> script(webkit_user_script_new(
        with_constants(key_, window_).c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
        WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, own_pages, nullptr));
    webkit_user_content_manager_add_script(content_manager_.get(), script.get());
}

PageBridge::~PageBridge() {
    // Give back the subscriptions that the page hasn't ended itself.
    for (const auto& event : heard_) listeners::remove(event);
}

void PageBridge::receive(std::string_view message, WebKitScriptMessageReply* reply) {
    if (!crypto::same_secret(message.substr(0, key_.size()), key_)) {
        webkit_script_message_reply_return_error_message(reply, "not allowed");
        return;
    }
    // The key has matched, so the message is at least that long.
    message.remove_prefix(key_.size());
    // The first newline ends the name. `stringify` escapes newlines within strings, so the
    // arguments add none.
    const auto line = message.find('\n');
    const auto name = message.substr(0, line);
    auto arguments = json::try_parse(message.substr(line + 1));

    // Commands may answer from any thread, but the promise must be used and destroyed on the
    // window's thread.
    const std::shared_ptr<Reply> waiting(
        new Reply(reply), [post = post_](Reply* done) { post([done] { delete done; }); });
    // Puts the kind before the JSON text, so that '+' and "null" become "+null". The job holds
    // `waiting`, which keeps the reply alive until it is sent.
    const auto answer = [post = post_, waiting](char kind, std::string text) {
        post([waiting, text = kind + std::move(text)] { waiting->send(text); });
    };
    if (name == "plugin:event|listen" || name == "plugin:event|unlisten") {
        if (const auto* event = arguments ? (*arguments)["event"].string() : nullptr) {
            if (name.ends_with("|listen")) {
                // A page that is loaded again subscribes anew while `heard_` still has its events.
                // Counting only new entries keeps `add` and `remove` in balance.
                if (heard_.insert(*event).second) listeners::add(*event);
            } else {
                if (heard_.erase(*event) > 0) listeners::remove(*event);
            }
        }
        // Answer even if the event's name is missing, because the page's promise would otherwise
        // stay open.
        return answer('+', "null");
    }
    // `resolve` expects finished JSON text, while `reject` takes a value and writes it as JSON
    // itself. The arguments can be empty here if their text couldn't be parsed.
    on_call_({
        .window = window_,
        .name = std::string(name),
        .arguments = std::move(arguments),
        .resolve = [answer](std::string json_text) { answer('+', std::move(json_text)); },
        .reject = [answer](const json::Value& reason) { answer('-', json::write(reason)); },
    });
}

// The payload is JSON within a JavaScript string: {"a":1} is sent as "{\"a\":1}", and the page's
// `emit` parses it again for each handler. The "?." makes the call do nothing while a page without
// the script is loaded.
void PageBridge::send_event(WebKitWebView* view, std::string_view event,
                            std::string_view json_payload) const {
    if (!heard_.contains(event)) return;
    // Pass the payload as text: in JavaScript code, a key "__proto__" would set the object's
    // prototype.
    const auto script = fmt::format("window.__shellEmit?.({}, {})", json::quoted(event),
                                    json::quoted(text::to_valid_utf8(json_payload)));
    webkit_web_view_evaluate_javascript(view, script.data(), script.size(), nullptr, nullptr,
                                        nullptr, nullptr, nullptr);
}

}  // namespace korvel::shell
