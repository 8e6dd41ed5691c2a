#include "commands/proxy/codex_http_proxy/multipart.h"

#include <doctest/doctest.h>

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;

namespace {

constexpr auto type = "multipart/form-data; boundary=b";

std::string part(const std::string& disposition, const std::string& data) {
    return fmt::format("--b\r\nContent-Disposition: form-data{}\r\n\r\n{}\r\n", disposition, data);
}

// Returns the error message for the user, or the number of parts if the form is valid.
std::string outcome(const std::string& content_type, const std::string& body) {
    http::Headers headers;
    if (!content_type.empty()) headers.add("Content-Type", content_type);
    try {
        return std::to_string(multipart::parse(headers, http::body_of(body)).parts.size());
    } catch (const Failure& failure) {
        return failure.message();
    }
}

}  // namespace

TEST_CASE("a form keeps its parts when its model is replaced") {
    const std::string body =
        "before\r\n--b  \r\ncontent-disposition: form-data; name=\"model\"\r\n\r\nold\r\n"
        "--b\r\nContent-Type: image/png\r\nX-Other: 1\r\n"
        "Content-Disposition: form-data; filename=\"a\\\"\\b;.png\"; name=image\r\n\r\n"
        "\r\n--\r\n--c\xff\r\n"
        "--b\r\nContent-Disposition: form-data; name=\"Model\"\r\nContent-Type: what\r\n\r\n\r\n"
        "--b--after";
    const auto form = multipart::parse({{"content-type", type}}, http::body_of(body));
    CHECK(form.find("model")->data == "old");
    CHECK(form.with_model("new") ==
          "--b\r\nContent-Disposition: form-data; name=\"model\"\r\n\r\nnew\r\n"
          "--b\r\nContent-Disposition: form-data; name=\"image\"; filename=\"a%22\\\\b;.png\"\r\n"
          "Content-Type: image/png\r\n\r\n\r\n--\r\n--c\xff\r\n"
          "--b\r\nContent-Disposition: form-data; name=\"Model\"\r\n\r\n\r\n--b--\r\n");
}

TEST_CASE("a form that is not whole, too large or unclear is refused with its reason") {
    const auto named = part("; name=\"a\"", "1");
    const auto model = part("; name=\"model\"", "m");
    const auto many = [&](int count) {
        std::string body;
        for (int i = 0; i < count; ++i) body += named;
        return body + "--b--";
    };
    const auto with_text = [&](std::size_t size) {
        return part("; name=\"a\"", std::string(size, 'x')) + "--b--";
    };
    const std::string long_boundary(200, 'b');
    struct Case {
        std::string type, body, expected;
    };
    const Case cases[] = {
        {type, "--b--", "0"},
        {"Multipart/Form-Data; charset=x; Boundary=\"b\"", many(256), "256"},
        {type, many(257), "图片请求的字段过多。"},
        {type, with_text(1 << 20), "1"},
        {type, with_text((1 << 20) + 1), "图片请求的文字字段过大。"},
        {type, part("; name=a; filename=b", std::string(2 << 20, 'x')) + "--b--", "1"},
        {type, part("; name=a; filename=b", std::string(64 << 20, 'x')) + "--b--",
         "图片请求未完整传输。"},
        {type, model + model + "--b--", "图片请求重复指定了模型。"},
        {type, part("", "1") + "--b--", "图片请求的字段无效。"},
        {type, "--b\r\n\r\n1\r\n--b--", "图片请求的字段无效。"},
        {type, named, "图片请求未完整传输。"},
        {type, named + "--b", "图片请求未完整传输。"},
        {type, "", "图片请求未完整传输。"},
        {type, "--b\r\nContent-Disposition: form-data; name=a", "图片请求未完整传输。"},
        {"", many(1), "图片请求缺少格式信息。"},
        {"multipart/form-data; boundary=\xc3\xa9", many(1), "图片请求缺少格式信息。"},
        {"multipart/mixed; boundary=b", many(1), "图片请求的文件格式不正确。"},
        {"multipart/form-data", many(1), "图片请求的文件格式不正确。"},
        {"multipart/form-data; boundary=" + long_boundary, "--" + long_boundary + "--", "0"},
        {"multipart/form-data; boundary=b" + long_boundary, "", "图片请求的文件格式不正确。"},
    };
    for (const auto& [type, body, expected] : cases) {
        CAPTURE(type);
        CAPTURE(body.substr(0, 100));
        CHECK(outcome(type, body) == expected);
    }
}
