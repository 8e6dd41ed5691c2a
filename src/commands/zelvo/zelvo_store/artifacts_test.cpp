#include "commands/zelvo/zelvo_store/artifacts.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "base/files.h"
#include "commands/zelvo/zelvo_store/turns.h"
#include "shell/headless/headless_shell.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::zelvo_store;

TEST_CASE("only an artifact's own file leaves this computer") {
    const TestHome home;
    const auto folders = application_folders();
    shell::HeadlessShell shell{{.data_folder = folders.data}, {}};
    App app{shell, folders};
    const auto operation = with_store(app, [](const Store& store) {
        return accept_turn(store, {.client_operation_id = "c1",
                                   .device_id = "phone",
                                   .thread_id = "t1",
                                   .project_id = "p1",
                                   .workspace_id = "w1",
                                   .workspace_kind = "shared_local",
                                   .root_ref = "/code",
                                   .runtime_cwd = "/code",
                                   .billing_scope_id = "b1",
                                   .prompt = "draw"});
    });
    const std::string picture = "\x89PNG\r\n\x1a\n...";
    const auto artifact =
        register_generated_artifact(app, {operation.operation_id, crypto::to_base64(picture)});
    CHECK_THROWS_WITH_AS(
        register_generated_artifact(app, {operation.operation_id, std::string(89'478'502, 'A')}),
        "生成文件超过 Zelvo 允许的大小", Failure);
    const auto file = artifact_directory(app) / (artifact.artifact_id + ".png");
    const auto sent = [&] {
        try {
            return files::read(artifact_transfer(app, artifact.artifact_id).path);
        } catch (const Failure& failure) {
            return failure.message();
        }
    };
    CHECK(sent() == picture);

    // Pretend that the home folder had another name when the file was stored.
    with_store(app, [](const Store& store) {
        store.run("", "UPDATE zelvo_artifacts SET local_locator = '/old' || local_locator");
    });
    CHECK(sent() == picture);

    files::write_atomic(file, "changed");
    CHECK(sent() == "Zelvo 产物大小与登记信息不一致");
    files::remove_file(file);
    CHECK(sent() == "Zelvo 产物文件不可用：文件或文件夹不存在");
    home.write("secret.png", picture);
    std::filesystem::create_symlink(home / "secret.png", file);
    CHECK(sent() == "Zelvo 产物定位超出受管目录");
    CHECK_THROWS_WITH_AS(artifact_transfer(app, "x"), "Zelvo 产物不存在：no such row", Failure);
}
