#include "commands/relays/provider_oauth/request.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace desktop_lib::commands::provider_oauth;

namespace {

// Returns the body that the backend gets, or the error message if the request is refused.
std::string sent(Endpoint endpoint, const std::string& body, const http::Headers& headers = {}) {
    try {
        const auto request = prepare_request(endpoint, "", headers, http::body_of(body));
        return json::write(request.body, json::Keys::sorted);
    } catch (const Failure& failure) {
        return failure.message();
    }
}

std::string form(std::initializer_list<std::pair<std::string, std::string>> fields) {
    std::string body;
    for (const auto& [name, value] : fields) {
        body += "--b\r\ncontent-disposition: form-data; name=" + name + "\r\n\r\n" + value + "\r\n";
    }
    return body + "--b--\r\n";
}

}  // namespace

TEST_CASE("requests are changed to what the backend takes") {
    struct Case {
        Endpoint endpoint;
        std::string body, expected;
    };
    const Case cases[] = {
        {Endpoint::responses, R"({"temperature":1,"input":"hi","previous_response_id":null})",
         R"({"input":[{"content":[{"text":"hi","type":"input_text"}],"role":"user"}],)"
         R"("instructions":"","previous_response_id":null,"store":false,"stream":true})"},
        {Endpoint::responses, R"({"previous_response_id":"r"})",
         "此账号连接需要完整会话历史，请重新建立 HTTP 请求。"},
        {Endpoint::responses, "[]", "模型请求格式不正确。"},
        {Endpoint::compact, R"({"store":true,"stream":true,"input":[]})",
         R"({"input":[],"instructions":""})"},
        {Endpoint::search, R"({"q":1,"prompt_cache_key":"k"})", R"({"q":1})"},
        {Endpoint::image_edits, R"({"temperature":1})", R"({"temperature":1})"},
    };
    for (const auto& [endpoint, body, expected] : cases) {
        CAPTURE(body);
        CHECK(sent(endpoint, body) == expected);
    }
}

TEST_CASE("forms for changing pictures become JSON") {
    struct Case {
        std::string body, expected;
    };
    const std::string file = "; filename=a.png\r\ncontent-type: image/png";
    const std::string picture = R"({"image_url":"data:image/png;base64,UE5H"})";
    const Case cases[] = {
        {form({{"image" + file, "PNG"},
               {"\"images[]\"; filename=b", "PNG"},
               {"prompt", "Bigger"},
               {"n", "+2"},
               {"stream", "true"},
               {"mask" + file, "PNG"},
               {"images", R"([{"file_id":"f"}])"}}),
         R"({"images":[{"file_id":"f"},)" + picture +
             R"(,{"image_url":"data:application/octet-stream;base64,UE5H"}],"mask":)" + picture +
             R"(,"n":2,"prompt":"Bigger","stream":true})"},
        {form({{"mask" + file, ""}, {"\"mask[file_id]\"", "f"}}), "图片请求存在重复蒙版。"},
        {form({{"prompt", "a"}, {"prompt", "b"}}), "图片请求存在重复参数。"},
        {form({{"n", "2.0"}}), "图片参数格式不正确。"},
        {form({{"stream", "yes"}}), "图片参数格式不正确。"},
        {form({{"images", "{}"}, {"image" + file, ""}}), "图片列表格式不正确。"},
        {form({{"other" + file, ""}}), "图片请求包含无法识别的文件字段。"},
        {form({{"prompt", "\xff"}}), "图片请求的文字编码不正确。"},
    };
    for (const auto& [body, expected] : cases) {
        CAPTURE(expected);
        CHECK(sent(Endpoint::image_edits, body,
                   {{"content-type", "multipart/form-data; boundary=b"}}) == expected);
    }
}

TEST_CASE("version and conversation come from wherever the client tells them") {
    const auto prepare = [](std::string_view query, const http::Headers& headers) {
        return prepare_request(Endpoint::responses, query, headers, http::body_of("{}"));
    };
    const auto request = prepare("client_version=&client_version=0%2E9&client_version=1",
                                 {{"session_id", "c"}, {"X-Session-Id", "a"}, {"version", "2"}});
    CHECK(request.announced_version == "0.9");
    CHECK(request.headers.get("session-id") == "a");
    CHECK(request.headers.get("x-client-request-id").size() == 36);
    CHECK(
        prepare("client_version=" + std::string(129, '1'), {{"version", "2"}}).announced_version ==
        "2");
    const auto plain = prepare("", {});
    CHECK(plain.announced_version == "0.154.0");
    CHECK(plain.headers.get("session-id") == plain.headers.get("x-client-request-id"));
}
