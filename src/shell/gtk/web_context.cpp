/*
 * Sets up the WebKit context that serves the embedded page under the program's own URI scheme, and
 * can block plain HTTP to this machine. A request passes from WebKit to serve, which checks the
 * address and looks up the file, and then to answer, which wraps it in a response. What the
 * callbacks need later lives on the heap and is released by GLib or WebKit through destroy
 * functions, or by the callback itself.
 */
#include "shell/gtk/web_context.h"

#include "base/files.h"
#include "base/log.h"
#include "shell/page_server.h"

namespace korvel::shell {

namespace {

constexpr auto scheme = "app";

using Bytes = Reference<GBytes, g_bytes_unref>;

// Lets the stream read the text without copying it. The string moves to the heap first and its
// data pointer is taken afterwards, because a short string keeps its characters inside the object
// itself. The stream holds its own reference to the bytes, and the string is deleted when the last
// reference goes.
Reference<GInputStream> stream_of(std::string text) {
    auto* content = new std::string(std::move(text));
    const Bytes bytes(g_bytes_new_with_free_func(
        content->data(), content->size(),
        [](gpointer data) { delete static_cast<std::string*>(data); }, content));
    return Reference<GInputStream>(g_memory_input_stream_new_from_bytes(bytes.get()));
}

void answer(WebKitURISchemeRequest* request, PageFile file) {
    auto* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    // Without this header, fetch() in the page doesn't know the type of the file.
    soup_message_headers_append(headers, "Content-Type", file.type.c_str());
    if (!file.policy.empty()) {
        soup_message_headers_append(headers, "Content-Security-Policy", file.policy.c_str());
    }

    // Read the size before the next line moves the content away.
    const auto size = static_cast<gint64>(file.content.size());
    const auto stream = stream_of(std::move(file.content));
    const Reference<WebKitURISchemeResponse> response(
        webkit_uri_scheme_response_new(stream.get(), size));
    webkit_uri_scheme_response_set_status(response.get(), 200, nullptr);
    webkit_uri_scheme_response_set_content_type(response.get(), file.type.c_str());
    webkit_uri_scheme_response_set_http_headers(response.get(), headers);  // Takes ownership.
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

// Ends each request with exactly one finish call, either with an error or with a file. `policy` is
// the copy that register_scheme has made.
void serve(WebKitURISchemeRequest* request, gpointer policy) {
    // Refuse addresses with another host, for which WebKit calls this function, too.
    const std::string_view address = webkit_uri_scheme_request_get_uri(request);
    // The prefix ends with a slash, so a host whose name merely begins with "localhost" is refused
    // as well.
    if (!address.starts_with(own_origin)) {
        const GErrorOwner reason(
            g_error_new_literal(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "no such page"));
        webkit_uri_scheme_request_finish_error(request, reason.get());
        return;
    }
    answer(request, page_file(embedded_page(), webkit_uri_scheme_request_get_path(request),
                              *static_cast<std::string*>(policy)));
}

// Gives WebKit its own copy of the policy, because serve runs long after this function has
// returned.
void register_scheme(WebKitWebContext* context, const std::string& policy) {
    webkit_web_context_register_uri_scheme(
        context, scheme, serve, new std::string(policy),
        [](gpointer data) { delete static_cast<std::string*>(data); });

    auto* security = webkit_web_context_get_security_manager(context);
    // Makes pages of this scheme count as a secure context, which some web features demand.
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme);
    // Keep foreign pages from showing ours in a frame. The Content-Security-Policy can't do that,
    // because its frame-ancestors has no effect on our own URI scheme.
    webkit_security_manager_register_uri_scheme_as_display_isolated(security, scheme);
}

// Lets a WebDriver session control a view that the program already has. The Driver is freed with
// the signal handler on the context, so it lasts for all sessions of that context.
void allow_automation(WebKitWebContext* context, std::string name,
                      std::function<WebKitWebView*()> driven_view) {
    struct Driver {
        std::string name;
        std::function<WebKitWebView*()> view;
    };
    const auto on_start = +[](WebKitWebContext*, WebKitAutomationSession* session, gpointer data) {
        const auto& driver = *static_cast<Driver*>(data);
        const Reference<WebKitApplicationInfo, webkit_application_info_unref> info(
            webkit_application_info_new());
        webkit_application_info_set_name(info.get(), driver.name.c_str());
        webkit_automation_session_set_application_info(session, info.get());

        // WebKit asks for a new view here, but gets whatever `driven_view` returns at that moment.
        const auto give_view = +[](WebKitAutomationSession*, gpointer data) {
            return static_cast<Driver*>(data)->view();
        };
        // Passes on the same Driver without a destroy function, because the outer connection owns
        // it. A second one would delete it twice.
        g_signal_connect(session, "create-web-view", G_CALLBACK(give_view), data);
    };
    webkit_web_context_set_automation_allowed(context, true);
    g_signal_connect_data(
        context, "automation-started", G_CALLBACK(on_start),
        new Driver{std::move(name), std::move(driven_view)},
        [](gpointer data, GClosure*) { delete static_cast<Driver*>(data); }, GConnectFlags(0));
}

}  // namespace

Reference<WebKitWebContext> make_web_context(const Application& application, Automation automation,
                                             std::function<WebKitWebView*()> driven_view) {
    // Runs before WebKit learns of the folder. A failure is only logged, and the context is
    // created all the same.
    try {
        // Make the folder private. Otherwise, other users could read what WebKit stores there, and
        // with some umasks even change it.
        files::make_private_folder(application.cache_folder / "page");
    } catch (const Failure& failure) {
        log_line("[shell] the page works without a cache: {}", failure.message());
    }
    const Reference<WebKitWebsiteDataManager> storage(webkit_website_data_manager_new(
        "base-data-directory", (application.data_folder / "page").c_str(), "base-cache-directory",
        (application.cache_folder / "page").c_str(), nullptr));
    // The data manager can be set only while the context is being constructed. The context keeps
    // its own reference, so `storage` may go at the end of the function.
    Reference<WebKitWebContext> context(WEBKIT_WEB_CONTEXT(
        g_object_new(WEBKIT_TYPE_WEB_CONTEXT, "website-data-manager", storage.get(), nullptr)));
    register_scheme(context.get(), application.content_policy);
    if (automation == Automation::on) {
        allow_automation(context.get(), application.name, std::move(driven_view));
    }
    return context;
}

void refuse_local_http(WebKitUserContentManager* page, const Application& application) {
    // Looks for the literal text. A policy that names only the "ws:" form doesn't contain it, so
    // the filter is still installed.
    if (application.content_policy.contains("http://127.0.0.1")) return;

    // The raw string leaves both backslashes to JSON, which turns them into one, so that the
    // regular expression matches a literal dot. The closing [:/] demands a port or a path right
    // after the host, so longer host names that start the same way don't match.
    static constexpr std::string_view rules = R"([
        {"trigger": {"url-filter": "^http://127\\.0\\.0\\.1[:/]"}, "action": {"type": "block"}},
        {"trigger": {"url-filter": "^http://localhost[:/]"}, "action": {"type": "block"}}
    ])";
    // Runs once WebKit has compiled the rules. It takes over the reference added by g_object_ref
    // below, which keeps the content manager alive until then, and drops it on both ways out.
    const auto on_compiled = +[](GObject* store, GAsyncResult* result, gpointer data) {
        const Reference<WebKitUserContentManager> page(WEBKIT_USER_CONTENT_MANAGER(data));
        GError* error = nullptr;
        const Reference<WebKitUserContentFilter, webkit_user_content_filter_unref> filter(
            webkit_user_content_filter_store_save_finish(WEBKIT_USER_CONTENT_FILTER_STORE(store),
                                                         result, &error));
        if (!filter) {
            log_line("[shell] local addresses stay open to the page: {}",
                     GErrorOwner(error)->message);
            return;
        }
        webkit_user_content_manager_add_filter(page.get(), filter.get());
    };
    const Reference<WebKitUserContentFilterStore> store(
        webkit_user_content_filter_store_new((application.cache_folder / "page/filters").c_str()));
    // Static bytes aren't copied, which is why `rules` has to be static: compiling goes on after
    // this function has returned.
    const Bytes source(g_bytes_new_static(rules.data(), rules.size()));
    webkit_user_content_filter_store_save(store.get(), "local-http", source.get(), nullptr,
                                          on_compiled, g_object_ref(page));
}

}  // namespace korvel::shell
