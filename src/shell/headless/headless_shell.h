#pragma once

#include "shell/common_shell.h"

namespace korvel::shell {

// Runs the program without a screen, for tests. The windows exist in memory only, and the code that
// uses this class acts as their web pages and as the user.
class HeadlessShell final : public CommonShell {
 public:
    // Called directly on the thread that emits the event, so several calls may run at a time. If
    // `window` is empty, the event is for all pages.
    using EventHandler = std::function<void(std::string_view event, const std::string& json_payload,
                                            const std::optional<std::string>& window)>;

    HeadlessShell(Application application, EventHandler on_event);
    ~HeadlessShell() override;

    // Calls a command as a page does. The calls are served in their order on the window's thread,
    // once the handler `set_up` has run. Callable from any thread.
    void call(Call call);

    // These do what the user would do. Call them on the window's thread.
    void close_window(const std::string& label);
    void choose_tray_item(const std::string& item);
    void start_again();
    // Puts a panel of this height at the lower edge of the screen, in place of the previous one.
    void put_panel(std::uint32_t height);
    // Sets the function that answers questions in place of the user. Without such a function, every
    // question is closed at once.
    void on_question(std::function<std::optional<std::size_t>(const Question&)> answer);

    const std::vector<Tray>& trays() const { return trays_; }

    void emit(std::string_view event, std::string json_payload,
              std::optional<std::string> window = std::nullopt) override;
    Window* window(std::string_view label) override;
    Window& create_window(const WindowOptions& options) override;
    std::vector<Monitor> monitors() const override;
    Position cursor() const override;
    bool mouse_button_pressed() const override;
    void set_tray(const Tray& tray) override;
    void ask(Question question, std::function<void(std::optional<std::size_t>)> answer) override;
    // Answers as if the user had cancelled.
    void ask_for_path(PathQuestion question,
                      std::function<void(std::optional<std::string>)> answer) override;

 private:
    EventHandler on_event_;
    std::function<std::optional<std::size_t>(const Question&)> on_question_;
    std::map<std::string, std::unique_ptr<Window>, std::less<>> windows_;
    std::vector<Tray> trays_;
};

}  // namespace korvel::shell
