#include "commands/zelvo/projection/tool_steps.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace commands::zelvo_codex;

TEST_CASE("each thing that Codex does has a title that tells what it was") {
    const std::string long_line(130, 'x');
    struct Case {
        std::string type, item, expected;
    };
    const Case cases[] = {
        {"CommandExecution", R"({"command":["/bin/zsh","-lc","ls -la src"]})",
         R"({"kind":"command","ok":true,"title":"已运行 ls -la src"})"},
        {"CommandExecution",
         R"({"command":["/bin/bash","-lc","/bin/zsh -lc a",1],"status":"FAILED","parsed_cmd":[]})",
         R"({"kind":"command","ok":false,"title":"已运行 /bin/zsh -lc a"})"},
        {"CommandExecution",
         R"({"command":["ls"],"parsed_cmd":[{"type":"list_files","path":"src/app"}]})",
         R"({"explore":true,"kind":"command","ok":true,"title":"已列出 app 中的文件"})"},
        {"CommandExecution",
         R"({"command":["cat"],"parsed_cmd":[{"type":"read","name":" ","path":"src/main.rs"}]})",
         R"({"explore":true,"kind":"command","ok":true,"title":"已读取 main.rs"})"},
        {"CommandExecution", R"({"command":["cat"],"parsed_cmd":[{"type":"read"}]})",
         R"({"explore":true,"kind":"command","ok":true,"title":"已运行 cat"})"},
        {"CommandExecution",
         R"({"command":["rg"],"parsed_cmd":[{"type":"search","query":"retry","path":"a/src"}]})",
         R"({"explore":true,"kind":"command","ok":true,"title":"已在 src 中搜索“retry”"})"},
        {"CommandExecution",
         R"({"command":["rg"],"parsed_cmd":[{"type":"search","query":"retry"}]})",
         R"({"explore":true,"kind":"command","ok":true,"title":"已对“retry”进行搜索"})"},
        {"CommandExecution",
         R"({"command":["a && b"],"parsed_cmd":[{"type":"read","name":"a"},{"type":"unknown"}]})",
         R"({"kind":"command","ok":true,"title":"已运行 a && b"})"},
        {"CommandExecution", R"({"command":[")" + long_line + R"("]})",
         R"({"kind":"command","ok":true,"title":"已运行 )" + long_line.substr(0, 120) + R"(…"})"},
        {"CommandExecution", R"({"command":"ls"})", "-"},
        {"FileChange", R"({"changes":{"a":1,"b":2,"c":3}})",
         R"({"files":3,"kind":"file-change","ok":true,"title":"编辑了 3 个文件"})"},
        {"FileChange", R"({"changes":[]})",
         R"({"kind":"file-change","ok":true,"title":"编辑了文件"})"},
        {"McpToolCall", R"({"tool":1,"tool_name":"lint"})",
         R"({"kind":"mcp","ok":true,"title":"调用工具 lint"})"},
        {"Extension", R"({"kind":"image_gen.generation","status":"failed"})",
         R"({"kind":"other","ok":false,"title":"生成图片"})"},
        {"commandExecution", R"({"command":["ls"]})", "-"},
    };
    for (const auto& [type, item, expected] : cases) {
        CAPTURE(item);
        const auto facts = tool_title(json::parse(item), type);
        CHECK((facts ? json::write(facts->payload()) : "-") == expected);
    }
}
