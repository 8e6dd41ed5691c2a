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
struct SavedModels {
    std::string path;
    std::uint64_t len = 0;
    std::uint64_t modified_nanos = 0;
    std::optional<std::string> version;
    json::Array models;

    static constexpr auto fields = std::tuple{
        json::required("path", &SavedModels::path),
        json::required("len", &SavedModels::len),
        json::required("modifiedNanos", &SavedModels::modified_nanos),
        json::optional("version", &SavedModels::version),
        json::required("models", &SavedModels::models),
    };
};

bool is_usable(const json::Array& models) {
    return !models.empty() && std::ranges::all_of(models, [](const json::Value& entry) {
        return entry.object() && !slug_of(entry).empty() && entry["display_name"].string();
    });
}

std::optional<SavedModels> read_saved(const path& file) {
    try {
        const auto text = files::read_if_exists(file, largest_list);
        if (!text) return std::nullopt;
        auto saved = json::read<SavedModels>(*text);
        return is_usable(saved.models) ? std::optional(std::move(saved)) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

std::optional<json::Array> query_models(const path& executable) {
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

void save(const path& file, const SavedModels& saved) {
    try {
        files::make_folders(file.parent_path());
        files::write_atomic(file, json::to_text(saved));
    } catch (const Failure& failure) {
        // Ignore the error: without the file, Codex is asked again next time.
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
    auto saved = read_saved(file);
    if (executable) {
        const auto stamp = stamp_of(*executable);
        if (saved && Stamp{saved->path, saved->len, saved->modified_nanos} == stamp) {
            return {executable, std::move(saved->models)};
        }
        if (auto models = query_models(*executable)) {
            save(file, {stamp.path, stamp.len, stamp.modified_nanos,
                        codex::probe_version_cached(*executable), *models});
            return {executable, std::move(*models)};
        }
    }
    if (saved) {
        return {executable, std::move(saved->models), saved->version.value_or(unknown_version)};
    }
    return {executable, {embedded_model("codex-model.json")}, unknown_version};
}

}  // namespace desktop_lib::commands::codex_catalog
