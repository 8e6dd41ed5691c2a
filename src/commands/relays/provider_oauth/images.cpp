#include "commands/relays/provider_oauth/images.h"

#include "base/crypto.h"
#include "base/text.h"

namespace desktop_lib::commands::provider_oauth {

using codex_http_proxy::multipart::Part;
using json::Array;
using json::Object;
using json::Value;

namespace {

bool is_one_of(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

Value picture(const Part& part) {
    return Object{{"image_url", fmt::format("data:{};base64,{}",
                                            part.content_type.value_or("application/octet-stream"),
                                            crypto::to_base64(part.data))}};
}

Value whole_number(std::string_view text) {
    const auto number = text::to_number<std::uint32_t>(text);
    if (!number) throw Failure("图片参数格式不正确。");
    return *number;
}

// Converts a form field that isn't a file into the JSON value that it stands for.
Value value_of(const Part& part) {
    if (!text::is_valid_utf8(part.data)) throw Failure("图片请求的文字编码不正确。");
    if (is_one_of(part.name, {"n", "partial_images", "output_compression"})) {
        return whole_number(part.data);
    }
    if (part.name == "stream") {
        if (!is_one_of(part.data, {"true", "false"})) throw Failure("图片参数格式不正确。");
        return part.data == "true";
    }
    if (part.name == "images") {
        auto images = json::try_parse(part.data);
        if (!images) throw Failure("图片列表格式不正确。");
        return std::move(*images);
    }
    return part.data;
}

void set_mask(Object& request, Value mask) {
    if (request.find("mask")) throw Failure("图片请求存在重复蒙版。");
    request.set("mask", std::move(mask));
}

}  // namespace

Value image_edit_of(const codex_http_proxy::multipart::Form& form) {
    Object request;
    Array pictures;
    for (const auto& part : form.parts) {
        if (part.filename) {
            if (part.name == "mask") {
                set_mask(request, picture(part));
            } else if (is_one_of(part.name, {"image", "images", "image[]", "images[]"})) {
                pictures.push_back(picture(part));
            } else {
                throw Failure("图片请求包含无法识别的文件字段。");
            }
            continue;
        }
        auto value = value_of(part);
        if (part.name == "mask[file_id]") {
            set_mask(request, Object{{"file_id", std::move(value)}});
        } else if (part.name == "mask[image_url]") {
            set_mask(request, Object{{"image_url", std::move(value)}});
        } else {
            if (request.find(part.name)) throw Failure("图片请求存在重复参数。");
            request.set(part.name, std::move(value));
        }
    }
    if (pictures.empty()) return request;

    // First come the pictures in the field "images", then those that the form contains as files.
    if (auto* named = request.find("images")) {
        if (!named->array()) throw Failure("图片列表格式不正确。");
        pictures.insert(pictures.begin(), named->array()->begin(), named->array()->end());
    }
    request.set("images", std::move(pictures));
    return request;
}

}  // namespace desktop_lib::commands::provider_oauth
