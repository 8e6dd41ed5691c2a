/*
 * Shows message and file dialogs without blocking and hands the user's choice to a callback. Each
 * function moves `answer` to the heap and ties it to the dialog's "response" signal, because the
 * function has returned long before the user responds. The response handler ends the dialog and
 * calls `answer` with the choice, or with nothing if the user cancels or closes the dialog.
 */
#include "shell/gtk/dialogs.h"

#include "shell/gobject.h"

namespace korvel::shell {

namespace {

// GObject calls this when it drops the signal's connection, so the stored answer is freed even if
// no response ever comes.
template <class Answer>
void free_answer(gpointer data, GClosure*) {
    delete static_cast<Answer*>(data);
}

GtkFileChooserAction action_for(PathQuestion::Kind kind) {
    switch (kind) {
        case PathQuestion::Kind::file:
            return GTK_FILE_CHOOSER_ACTION_OPEN;
        case PathQuestion::Kind::folder:
            return GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER;
        case PathQuestion::Kind::new_file:
            return GTK_FILE_CHOOSER_ACTION_SAVE;
    }
}

void add_filter(GtkFileChooser* chooser, const PathQuestion::Filter& filter) {
    // The new filter has a floating reference, which the chooser takes over below, so it isn't
    // released here. A file needs to match only one of the patterns.
    auto* choice = gtk_file_filter_new();
    gtk_file_filter_set_name(choice, filter.name.c_str());
    for (const auto& extension : filter.extensions) {
        gtk_file_filter_add_pattern(choice, fmt::format("*.{}", extension).c_str());
    }
    gtk_file_chooser_add_filter(chooser, choice);
}

// Sets the folder and the file with which the dialog starts. "report.pdf" is a name in the user's
// home folder, "/home/x/report.pdf" also says in which folder.
void start_at(GtkFileChooser* chooser, const PathQuestion& question) {
    const std::filesystem::path path = question.default_path;
    // Always set the folder: by default, GTK would start with the files that were used last, or in
    // the program's working folder.
    gtk_file_chooser_set_current_folder(
        chooser, path.is_absolute() ? path.parent_path().c_str() : g_get_home_dir());
    // A new file usually doesn't exist yet, so its name is only filled in as text. The other kinds
    // select something that is already there.
    if (question.kind == PathQuestion::Kind::new_file) {
        gtk_file_chooser_set_current_name(chooser, path.filename().c_str());
    } else if (!path.empty()) {
        gtk_file_chooser_set_filename(chooser, path.c_str());
    }
}

}  // namespace

void show_question(GtkWindow* parent, const Question& question,
                   std::function<void(std::optional<std::size_t>)> answer) {
    // The texts are passed through "%s", because a percent sign in them would otherwise be read as
    // a format.
    auto* dialog = gtk_message_dialog_new(parent, GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION,
                                          GTK_BUTTONS_NONE, "%s", question.title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s",
                                             question.text.c_str());
    // Add the buttons in reverse order, so that the first one, which confirms, is at the right.
    for (auto i = question.buttons.size(); i-- > 0;) {
        // Each button's response is its index in `buttons`. With two buttons, the one with
        // response 1 is added first and the one with response 0 last, and 0 is also the default
        // response.
        gtk_dialog_add_button(GTK_DIALOG(dialog), question.buttons[i].c_str(), static_cast<int>(i));
    }
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), 0);

    using Answer = std::function<void(std::optional<std::size_t>)>;
    const auto on_response = +[](GtkDialog* dialog, int response, gpointer data) {
        // Copy the answer first: destroying the dialog drops the connection, which can free the
        // stored one.
        const auto answer = *static_cast<Answer*>(data);
        gtk_widget_destroy(GTK_WIDGET(dialog));
        // GTK's own responses are negative, such as the one for closing the window, so they can't
        // be mistaken for a button's index.
        answer(response >= 0 ? std::optional<std::size_t>(response) : std::nullopt);
    };
    g_signal_connect_data(dialog, "response", G_CALLBACK(on_response),
                          new Answer(std::move(answer)), free_answer<Answer>, GConnectFlags(0));
    gtk_window_present(GTK_WINDOW(dialog));
}

void show_path_question(GtkWindow* parent, const PathQuestion& question,
                        std::function<void(std::optional<std::string>)> answer) {
    auto* dialog =
        gtk_file_chooser_native_new(question.title.empty() ? nullptr : question.title.c_str(),
                                    parent, action_for(question.kind), nullptr, nullptr);
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(dialog), true);
    auto* chooser = GTK_FILE_CHOOSER(dialog);
    // Matters only when saving: GTK then asks before the user picks the name of an existing file.
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
    for (const auto& filter : question.filters) add_filter(chooser, filter);
    start_at(chooser, question);

    using Answer = std::function<void(std::optional<std::string>)>;
    const auto on_response = +[](GtkNativeDialog* dialog, int response, gpointer data) {
        const auto answer = *static_cast<Answer*>(data);
        // Takes over the reference that `gtk_file_chooser_native_new` returned, since no parent or
        // container owns a native dialog. It is released when this handler ends, after `answer`
        // has run.
        const Reference<GtkNativeDialog> ended(dialog);
        const GText path(gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog)));
        // The path can be null even after the user has accepted, if the selection has no local
        // file name. That counts as no choice.
        const auto chosen = response == GTK_RESPONSE_ACCEPT && path;
        answer(chosen ? std::optional<std::string>(path.get()) : std::nullopt);
    };
    g_signal_connect_data(dialog, "response", G_CALLBACK(on_response),
                          new Answer(std::move(answer)), free_answer<Answer>, GConnectFlags(0));
    gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
}

}  // namespace korvel::shell
