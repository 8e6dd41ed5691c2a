#include "commands/proxy/codex_http_proxy/multipart.h"

#include "base/text.h"
#include "commands/proxy/codex_http_proxy/visible_header.h"

namespace desktop_lib::commands::codex_http_proxy::multipart {

namespace {

constexpr std::size_t most_bytes = 64 << 20;
constexpr std::size_t most_parts = 256;
constexpr std::size_t most_text = 1 << 20;
constexpr std::size_t longest_boundary = 200;

bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](unsigned char c) {
        return c > ' ' && c < 0x7f && !std::string_view("()<>@,;:\\\"/[]?={}").contains(c);
    });
}

// The parts of a header's value, such as `form-data; name="a"; filename="b.png"`.
struct HeaderValue {
    std::string first;
    std::vector<std::pair<std::string, std::string>> parameters;

    const std::string* find(std::string_view name) const {
        const auto found = std::ranges::find_if(
            parameters, [&](const auto& entry) { return http::same_name(entry.first, name); });
        return found == parameters.end() ? nullptr : &found->second;
    }
};

// Removes a quoted text from the beginning of `rest`, and returns it without the quotes.
std::optional<std::string> take_quoted(std::string_view& rest) {
    std::string text;
    for (std::size_t i = 1; i < rest.size(); ++i) {
        if (rest[i] == '"') {
            rest.remove_prefix(i + 1);
            return text;
        }
        // Some clients don't escape the backslashes in file names. So skip a backslash only before
        // a quote or another backslash.
        if (rest[i] == '\\' && i + 1 < rest.size() && (rest[i + 1] == '"' || rest[i + 1] == '\\')) {
            ++i;
        }
        text += rest[i];
    }
    return std::nullopt;
}

std::optional<HeaderValue> parse_value(std::string_view text) {
    HeaderValue value;
    auto semicolon = std::min(text.find(';'), text.size());
    value.first = text::trim(text.substr(0, semicolon));
    auto rest = text.substr(semicolon);
    while (!rest.empty()) {
        rest = text::trim(rest.substr(1));
        if (rest.empty()) break;
        const auto equals = rest.find('=');
        if (equals == rest.npos || !is_token(text::trim(rest.substr(0, equals)))) {
            return std::nullopt;
        }
        const std::string name(text::trim(rest.substr(0, equals)));
        rest = text::trim(rest.substr(equals + 1));
        if (rest.starts_with('"')) {
            const auto quoted = take_quoted(rest);
            rest = text::trim(rest);
            if (!quoted || (!rest.empty() && rest.front() != ';')) return std::nullopt;
            value.parameters.emplace_back(name, *quoted);
        } else {
            semicolon = std::min(rest.find(';'), rest.size());
            value.parameters.emplace_back(name, text::trim(rest.substr(0, semicolon)));
            rest = rest.substr(semicolon);
        }
    }
    return value;
}

bool is_media_type(std::string_view text) {
    const auto value = parse_value(text);
    if (!value) return false;
    const auto slash = value->first.find('/');
    return slash != std::string::npos && is_token(value->first.substr(0, slash)) &&
           is_token(value->first.substr(slash + 1));
}

std::string boundary_of(const http::Headers& headers) {
    const auto type = visible_header(headers, "content-type");
    if (!type) throw Failure("图片请求缺少格式信息。");
    const auto value = parse_value(*type);
    const auto* boundary = value ? value->find("boundary") : nullptr;
    if (!boundary || boundary->empty() || boundary->size() > longest_boundary ||
        boundary->contains('\t') || !http::same_name(value->first, "multipart/form-data")) {
        throw Failure("图片请求的文件格式不正确。");
    }
    return *boundary;
}

// Reads the parts of a form one after the other. Throws a Failure if the form is malformed, which
// usually means that a part of the body is missing.
class Reader {
 public:
    Reader(std::string_view body, std::string_view boundary)
        : rest_(body), delimiter_(fmt::format("\r\n--{}", boundary)) {
        if (body.size() > most_bytes) fail();
        // The first boundary may stand at the very start, without a line break before it.
        const auto first = std::string_view(delimiter_).substr(2);
        if (!rest_.starts_with(first)) {
            take_until(delimiter_);
        } else {
            rest_.remove_prefix(first.size());
        }
    }

    // Returns the next part, or nothing after the last one.
    std::optional<Part> next() {
        if (rest_.starts_with("--")) return std::nullopt;
        while (rest_.starts_with(' ') || rest_.starts_with('\t')) rest_.remove_prefix(1);
        if (!rest_.starts_with("\r\n")) fail();

        // Don't skip the line break after the boundary yet. If the part has no headers, this line
        // break belongs to the "\r\n\r\n" at which the head ends.
        auto head = take_until("\r\n\r\n");
        Part part;
        bool named = false;
        while (!head.empty()) {
            head.remove_prefix(2);
            const auto line = head.substr(0, head.find("\r\n"));
            head.remove_prefix(line.size());
            read_header(line, part, named);
        }
        part.data = take_until(delimiter_);
        if (!named) throw Failure("图片请求的字段无效。");
        return part;
    }

 private:
    [[noreturn]] static void fail() { throw Failure("图片请求未完整传输。"); }

    std::string_view take_until(std::string_view end) {
        const auto found = rest_.find(end);
        if (found == rest_.npos) fail();
        const auto taken = rest_.substr(0, found);
        rest_.remove_prefix(found + end.size());
        return taken;
    }

    static void read_header(std::string_view line, Part& part, bool& named) {
        const auto colon = line.find(':');
        if (colon == line.npos) fail();
        const auto name = line.substr(0, colon), text = text::trim(line.substr(colon + 1));
        if (http::same_name(name, "content-type") && is_media_type(text)) part.content_type = text;
        if (!http::same_name(name, "content-disposition")) return;
        const auto value = parse_value(text);
        if (!value) return;
        if (const auto* given = value->find("name")) part.name = *given, named = true;
        if (const auto* given = value->find("filename")) part.filename = *given;
    }

    std::string_view rest_;
    std::string delimiter_;
};

std::string escaped(std::string_view text) {
    std::string result;
    for (const char c : text) {
        switch (c) {
            case '\r':
                result += "%0D";
                break;
            case '\n':
                result += "%0A";
                break;
            case '"':
                result += "%22";
                break;
            case '\\':
                result += "\\\\";
                break;
            default:
                result += c;
        }
    }
    return result;
}

}  // namespace

const Part* Form::find(std::string_view name) const {
    const auto found = std::ranges::find(parts, name, &Part::name);
    return found == parts.end() ? nullptr : &*found;
}

std::string Form::with_model(std::string_view model) const {
    std::string result;
    result.reserve(body->size() + model.size());
    for (const auto& part : parts) {
        result += fmt::format("--{}\r\nContent-Disposition: form-data; name=\"{}\"", boundary,
                              escaped(part.name));
        if (part.filename) result += fmt::format("; filename=\"{}\"", escaped(*part.filename));
        if (part.content_type) result += fmt::format("\r\nContent-Type: {}", *part.content_type);
        result += "\r\n\r\n";
        result += part.name == "model" ? model : part.data;
        result += "\r\n";
    }
    result += fmt::format("--{}--\r\n", boundary);
    return result;
}

bool is_multipart(const http::Headers& headers) {
    const auto type = visible_header(headers, "content-type");
    return type &&
           http::same_name(text::trim(type->substr(0, type->find(';'))), "multipart/form-data");
}

Form parse(const http::Headers& headers, http::Body body) {
    Form form{.body = std::move(body), .boundary = boundary_of(headers)};
    Reader reader(*form.body, form.boundary);
    while (auto part = reader.next()) {
        if (form.parts.size() == most_parts) throw Failure("图片请求的字段过多。");
        if (!part->filename && part->data.size() > most_text) {
            throw Failure("图片请求的文字字段过大。");
        }
        if (part->name == "model" && form.find("model")) {
            throw Failure("图片请求重复指定了模型。");
        }
        form.parts.push_back(std::move(*part));
    }
    return form;
}

}  // namespace desktop_lib::commands::codex_http_proxy::multipart
