#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// Pictures that Codex has drawn while it worked on a phone's message. Korvel keeps them in files,
// which phones can request.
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

// Returns the 128 oldest pictures that Codex has drawn in a thread. With an `operation_id`, returns
// only pictures from that turn of the thread.
std::vector<ArtifactRecord> list_artifacts(const Store& store, const std::string& thread_id,
                                           const std::optional<std::string>& operation_id);
std::optional<ArtifactRecord> artifact_by_id(const Store& store, const std::string& artifact_id);

struct ArtifactTransfer {
    std::filesystem::path path;  // Contains no symbolic links.
    std::string digest;
    std::uint64_t size = 0;
};
// Returns the file of a picture, for sending it to a phone. Throws if the file isn't in Korvel's
// folder for such pictures, or if its size has changed since it was stored.
ArtifactTransfer artifact_transfer(App& app, const std::string& artifact_id);

}  // namespace desktop_lib::commands::zelvo_store
