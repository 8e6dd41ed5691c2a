// A WebKitGTK window with one line of text, to measure what any WebKitGTK application costs.
#include <webkit2/webkit2.h>

int main(int count, char** arguments) {
    gtk_init(&count, &arguments);
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size(GTK_WINDOW(window), 760, 720);
    auto* view = webkit_web_view_new();
    gtk_container_add(GTK_CONTAINER(window), view);
    webkit_web_view_load_html(WEBKIT_WEB_VIEW(view), "<p>Korvel</p>", nullptr);
    gtk_widget_show_all(window);
    gtk_main();
}
