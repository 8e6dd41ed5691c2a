#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// Files that operations have created and that phones can request: the pictures that an agent draws.
namespace desktop_lib::commands::zelvo_store {

struct ArtifactRecord {
    std::string artifact_id;
    std::string thread_id;
    std::string operation_id;
    std::string kind;
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    std::string digest;  // "sha256:…"

    static constexpr auto fields = std::tuple{
        json::required("artifactId", &ArtifactRecord::artifact_id),
        json::required("threadId", &ArtifactRecord::thread_id),
        json::required("operationId", &ArtifactRecord::operation_id),
        json::required("kind", &ArtifactRecord::kind),
        json::required("name", &ArtifactRecord::name),
        json::required("mime", &ArtifactRecord::mime),
        json::required("size", &ArtifactRecord::size),
        json::required("digest", &ArtifactRecord::digest),
    };
};

struct RegisterGeneratedArtifactInput {
    std::string operation_id;
    std::string base64;  // PNG, JPEG, WebP or GIF, up to 64 MiB

    static constexpr auto fields = std::tuple{
        json::required("operationId", &RegisterGeneratedArtifactInput::operation_id),
        json::required("base64", &RegisterGeneratedArtifactInput::base64),
    };
};
ArtifactRecord register_generated_artifact(App& app, const RegisterGeneratedArtifactInput& input);

// Returns the oldest 128 artifacts of a thread, or of one of its operations.
std::vector<ArtifactRecord> list_artifacts(const Store& store, const std::string& thread_id,
                                           const std::optional<std::string>& operation_id);
std::optional<ArtifactRecord> artifact_by_id(const Store& store, const std::string& artifact_id);

struct ArtifactTransfer {
    std::filesystem::path path;  // Contains no symbolic links.
    std::string digest;
    std::uint64_t size = 0;
};
// Returns an artifact's file. Throws if it lies outside of our folder or has another size than the
// stored one.
ArtifactTransfer artifact_transfer(App& app, const std::string& artifact_id);

}  // namespace desktop_lib::commands::zelvo_store
