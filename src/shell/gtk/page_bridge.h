#pragma once

#include <webkit2/webkit2.h>

#include <set>

#include "shell/gobject.h"
#include "shell/shell.h"

namespace korvel::shell {

// Carries the calls of one window's page to the program, and answers and events back. Used on the
// window's thread.
//
// WebKit doesn't tell which page or frame has sent a message. So only the program's own page gets a
// secret key, and every call must begin with that key.
class PageBridge {
 public:
    using Poster = std::function<void(std::move_only_function<void()>)>;

    // `post` must run the job later, on the window's thread.
    PageBridge(std::string window, Poster post, std::function<void(Call)> on_call);

    PageBridge(const PageBridge&) = delete;
    ~PageBridge();

    // Create the window's view with this, so that its page can call the program.
    WebKitUserContentManager* content_manager() { return content_manager_.get(); }

    // Sends the event to the page, but only if the page listens to it.
    void send_event(WebKitWebView* view, std::string_view event,
                    std::string_view json_payload) const;

 private:
    void receive(std::string_view message, WebKitScriptMessageReply* reply);

    const std::string window_;
    const std::string key_;
    const Poster post_;
    const std::function<void(Call)> on_call_;
    Reference<WebKitUserContentManager> content_manager_;
    std::set<std::string, std::less<>> heard_;
};

}  // namespace korvel::shell
