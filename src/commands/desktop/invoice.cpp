#include "commands/desktop/invoice.h"

#include "base/files.h"
#include "base/url.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "deployment.h"

namespace desktop_lib::commands::invoice {

using namespace std::chrono_literals;

namespace {

// Returns the address to request. Throws a Failure if the connection wouldn't be encrypted, because
// others in the network could then read or change the invoice.
std::string checked(const Url& url) {
    if (!deployment::is_private(url)) throw Failure("发票地址无效");
    return deployment::outside(url.text());
}

bool is_pdf(std::string_view bytes) {
    return bytes.substr(0, 1024).contains("%PDF-");
}

void download_invoice_pdf(const std::string& url, const std::string& destination) {
    http::Request request{.url = checked(Url::parse(url).value_or(Url())),
                          .timeout = 60s,
                          .follow = [](auto&, auto& to) { return checked(to); }};
    http::Response response;
    try {
        response = http::Client(network_proxy::builder()).fetch_now(std::move(request));
    } catch (const http::RequestError& error) {
        throw Failure(fmt::format("下载发票失败:{}", error.message()));
    }
    if (!response.ok()) throw Failure(fmt::format("下载发票失败(HTTP {})", response.status));
    if (!is_pdf(response.body)) throw Failure("下载发票失败:返回的文件不是 PDF");
    try {
        files::write_atomic(destination, response.body);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("下载发票失败:{}", failure.message()));
    }
}

}  // namespace

void add_commands(Commands& commands) {
    commands.in_background("download_invoice_pdf", download_invoice_pdf, "url", "destination");
    commands.set_unexpected_error_text("download_invoice_pdf", "下载发票失败:{}");
}

}  // namespace desktop_lib::commands::invoice
