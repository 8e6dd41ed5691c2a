#include "commands/codex/catalog/source.h"

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/process.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_catalog {

using std::filesystem::path;

namespace {

constexpr auto unknown_version = "0.154.0";
constexpr std::size_t largest_list = 64 << 20;

// A Codex program's list of models, as it is saved in the cache folder.
struct ToldModels {
    std::string path;
    std::uint64_t len = 0;
    std::uint64_t modified_nanos = 0;
    std::optional<std::string> version;
    json::Array models;

    static constexpr auto fields = std::tuple{
        json::required("path", &ToldModels::path),
        json::required("len", &ToldModels::len),
        json::required("modifiedNanos", &ToldModels::modified_nanos),
        json::optional("version", &ToldModels::version),
        json::required("models", &ToldModels::models),
    };
};

bool is_usable(const json::Array& models) {
    return !models.empty() && std::ranges::all_of(models, [](const json::Value& entry) {
        return entry.object() && !slug_of(entry).empty() && entry["display_name"].string();
    });
}

std::optional<ToldModels> read_told(const path& file) {
    try {
        const auto text = files::read_if_exists(file, largest_list);
        if (!text) return std::nullopt;
        auto told = json::read<ToldModels>(*text);
        return is_usable(told.models) ? std::optional(std::move(told)) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

std::optional<json::Array> ask(const path& executable) {
    try {
        // Use an empty Codex home, because the user's configuration could keep Codex from
        // answering.
        const files::TemporaryFolder home("korvel-codex-");
        const auto result = process::run(
            {executable, {"debug", "models", "--bundled"}, {{"CODEX_HOME", home.path()}}},
            codex::time_to_answer, largest_list);
        const auto answer = json::try_parse(result.output);
        const auto* models = answer ? (*answer)["models"].array() : nullptr;
        if (result.exit.succeeded() && models && is_usable(*models)) return *models;
        log_line("[codex-catalog] Codex doesn't tell its models");
    } catch (const Failure& failure) {
        log_line("[codex-catalog] Codex can't be asked: {}", failure.message());
    }
    return std::nullopt;
}

void keep(const path& file, const ToldModels& told) {
    try {
        files::make_folders(file.parent_path());
        files::write_atomic(file, json::to_text(told));
    } catch (const Failure& failure) {
        // Without the file, Codex is asked again next time.
        log_line("[codex-catalog] {}", failure.message());
    }
}

std::optional<path> find_executable() {
    try {
        return codex::resolve_catalog_source_bin();
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace

Stamp stamp_of(const path& file) {
    try {
        if (const auto info = files::info(file)) {
            return {paths::text_of(file), info->size,
                    static_cast<std::uint64_t>(std::max<std::int64_t>(info->modified_ns, 0))};
        }
    } catch (const Failure&) {
        // Treat a file that can't be read like a missing one.
    }
    return {paths::text_of(file)};
}

Source read_source(App& app) {
    const auto file = app.folders().cache / "codex-models.json";
    const auto executable = find_executable();
    auto told = read_told(file);
    if (executable) {
        const auto stamp = stamp_of(*executable);
        if (told && Stamp{told->path, told->len, told->modified_nanos} == stamp) {
            return {executable, std::move(told->models)};
        }
        if (auto models = ask(*executable)) {
            keep(file, {stamp.path, stamp.len, stamp.modified_nanos,
                        codex::probe_version_cached(*executable), *models});
            return {executable, std::move(*models)};
        }
    }
    if (told) return {executable, std::move(told->models), told->version.value_or(unknown_version)};
    return {executable, {embedded_model("codex-model.json")}, unknown_version};
}

}  // namespace desktop_lib::commands::codex_catalog
