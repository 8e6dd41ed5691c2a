#pragma once

#include <webkit2/webkit2.h>

#include <set>

#include "shell/gobject.h"
#include "shell/shell.h"

namespace korvel::shell {

// Carries the calls of one window's page to the program, and answers and events back. On the main
// thread.
//
// WebKit does not tell which page or frame a message comes from. So the program's own page, and no
// other, gets a secret key with which every call begins.
class PageBridge {
 public:
    using Poster = std::function<void(std::move_only_function<void()>)>;

    // `post` runs a job on the window's thread, later.
    PageBridge(std::string window, Poster post, std::function<void(Call)> on_call);

    PageBridge(const PageBridge&) = delete;
    ~PageBridge();

    // For the window's view.
    WebKitUserContentManager* content_manager() { return content_manager_.get(); }

    // Only what the page listens to.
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
