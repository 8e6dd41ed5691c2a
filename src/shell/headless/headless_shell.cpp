/*
 * Runs the shell without a display: windows, trays and the monitor are mere values in memory. The
 * caller plays the user, for example by closing a window or choosing a tray item, and the matching
 * handler runs if one is set. Calls and questions go through post, whereas the other actions run
 * their handlers directly.
 */
#include "shell/headless/headless_shell.h"

namespace korvel::shell {

namespace {

constexpr std::uint32_t free_height = 1048;
// Not constant, because put_panel changes it. All headless shells in the process share it, so a
// change lasts beyond the shell that made it.
Monitor monitor_in_memory = {
    .bounds = {0, 0, 1920, 1080},
    .work_area = {0, 32, 1920, free_height},
};

// A window that only remembers its state: whether it is shown, where, and how large. It can't be
// covered or minimised.
class HeadlessWindow final : public Window {
 public:
    explicit HeadlessWindow(const WindowOptions& options)
        : title_(options.title), size_(options.size), visible_(options.visible) {
        // Gives the window a position even if the options have none. This needs size_, which is
        // already set by the initialisers.
        center();
        if (options.position) position_ = *options.position;
        focused_ = visible_ && options.focusable;
    }

    void show() override { visible_ = true; }
    // Hiding also takes the focus away, and show doesn't give it back.
    void hide() override { visible_ = focused_ = false; }
    void unminimise() override {}
    void focus() override { focused_ = visible_; }
    void center() override {
        const auto& area = monitor_in_memory.work_area;
        // Casting the difference before halving it keeps its sign. A window of 800 by 600 lands at
        // x = (1920 - 800) / 2 = 560 and y = 32 + (1048 - 600) / 2 = 256; one 2000 wide starts at
        // x = -40.
        position_ = {area.x + (static_cast<std::int32_t>(area.width - size_.width)) / 2,
                     area.y + (static_cast<std::int32_t>(area.height - size_.height)) / 2};
    }
    void set_size(Size size) override { size_ = size; }
    void set_position(Position position) override { position_ = position; }
    void set_title(const std::string& title) override { title_ = title; }
    void start_dragging() override {}

    bool visible() const override { return visible_; }
    bool focused() const override { return focused_; }
    std::string title() const override { return title_; }
    Position position() const override { return position_; }
    Size size() const override { return size_; }
    double scale_factor() const override { return 1; }
    std::optional<Monitor> monitor() const override { return monitor_in_memory; }

 private:
    std::string title_;
    Size size_;
    Position position_;
    bool visible_;
    bool focused_;
};

}  // namespace

HeadlessShell::HeadlessShell(Application application, EventHandler on_event)
    : CommonShell(std::move(application), EventLoop::Context::own),
      on_event_(std::move(on_event)) {}

HeadlessShell::~HeadlessShell() = default;

void HeadlessShell::call(Call call) {
    post([this, call = std::move(call)]() mutable { serve(std::move(call)); });
}

// Only reports the wish to close. The window stays as it is unless the handler changes it.
void HeadlessShell::close_window(const std::string& label) {
    if (handlers().close_requested) handlers().close_requested(label);
}

void HeadlessShell::choose_tray_item(const std::string& item) {
    if (handlers().tray_item_chosen) handlers().tray_item_chosen(item);
}

void HeadlessShell::start_again() {
    if (handlers().started_again) handlers().started_again();
}

void HeadlessShell::put_panel(std::uint32_t height) {
    // Subtracts from the full height, so that calls don't add up: 48 leaves 1000, and a later 0
    // restores 1048. The height may be at most 1048, because the subtraction is unsigned.
    monitor_in_memory.work_area.height = free_height - height;
    if (handlers().screen_changed) handlers().screen_changed();
}

void HeadlessShell::on_question(std::function<std::optional<std::size_t>(const Question&)> answer) {
    on_question_ = std::move(answer);
}

void HeadlessShell::emit(std::string_view event, std::string json_payload,
                         std::optional<std::string> window) {
    on_event_(event, json_payload, window);
}

Window* HeadlessShell::window(std::string_view label) {
    const auto found = windows_.find(label);
    return found == windows_.end() ? nullptr : found->second.get();
}

Window& HeadlessShell::create_window(const WindowOptions& options) {
    auto& window = windows_[options.label];
    // A label that is already in use gets a new window and the old one is destroyed, so pointers
    // to it from window() must not be kept.
    window = std::make_unique<HeadlessWindow>(options);
    return *window;
}

std::vector<Monitor> HeadlessShell::monitors() const {
    return {monitor_in_memory};
}

Position HeadlessShell::cursor() const {
    return {};
}

bool HeadlessShell::mouse_button_pressed() const {
    return false;
}

// Trays are told apart by id: a known one is replaced in its place, a new one is added at the end.
void HeadlessShell::set_tray(const Tray& tray) {
    const auto known = std::ranges::find(trays_, tray.id, &Tray::id);
    if (known == trays_.end()) {
        trays_.push_back(tray);
    } else {
        *known = tray;
    }
}

void HeadlessShell::ask(Question question, std::function<void(std::optional<std::size_t>)> answer) {
    post([this, question = std::move(question), answer = std::move(answer)] {
        // Looks up the function only when the posted task runs, so one set after ask still counts.
        // Without one, the question stays unanswered.
        answer(on_question_ ? on_question_(question) : std::nullopt);
    });
}

void HeadlessShell::ask_for_path(PathQuestion,
                                 std::function<void(std::optional<std::string>)> answer) {
    // Reports that no path was chosen, whatever the question was.
    post([answer = std::move(answer)] { answer(std::nullopt); });
}

}  // namespace korvel::shell
