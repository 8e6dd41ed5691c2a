#include "commands/proxy/codex_http_proxy/peeking.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr auto most_patience = 2s;
constexpr std::size_t most_inspected = 65'536;

// The part of a response that has been read.
struct Beginning {
    std::vector<std::string> pieces;
    std::size_t size = 0;
    bool is_all = false;
    std::optional<http::RequestError> failure;
};

// A response that begins with the part that has been read, and then goes on with the rest.
class Replayed : public http::Stream {
 public:
    Replayed(Beginning beginning, std::unique_ptr<http::Stream> rest)
        : beginning_(std::move(beginning)), rest_(std::move(rest)) {
        status = rest_->status;
        reason = rest_->reason;
        headers = rest_->headers;
        upload_time = rest_->upload_time;
    }

    Task<std::optional<std::string_view>> read() override {
        if (next_ < beginning_.pieces.size()) co_return beginning_.pieces[next_++];
        if (beginning_.failure) throw *beginning_.failure;
        co_return co_await rest_->read();
    }

 private:
    const Beginning beginning_;
    const std::unique_ptr<http::Stream> rest_;
    std::size_t next_ = 0;
};

Task<void> read_beginning(http::Stream& response, Beginning& beginning) {
    try {
        while (beginning.size <= most_inspected) {
            const auto piece = co_await response.read();
            if (!piece) {
                beginning.is_all = true;
                co_return;
            }
            beginning.size += piece->size();
            beginning.pieces.emplace_back(*piece);
        }
    } catch (const http::RequestError& error) {
        beginning.failure = error;
    }
}

}  // namespace

Task<std::optional<std::string>> peek(std::unique_ptr<http::Stream>& response) {
    Beginning beginning;
    co_await within(most_patience, read_beginning(*response, beginning));
    std::optional<std::string> body;
    if (beginning.is_all) body = fmt::format("{}", fmt::join(beginning.pieces, ""));
    response = std::make_unique<Replayed>(std::move(beginning), std::move(response));
    co_return body;
}

}  // namespace desktop_lib::commands::codex_http_proxy
