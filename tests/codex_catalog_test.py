import json
import pathlib
import re
import unittest

from codex import program, run_codex
from korvel import Refused
from service import ServiceTest

SPEC = {"relayKey": "mine", "relayLabel": "Mine", "customModels": [" gpt-5.5 ", "other-9", "other-9", ""],
        "modelReasoning": {"other-9": {"efforts": ["low", "unheard", "high"], "defaultEffort": "high"}}}
ADDED = ["brand-new", "mine--gpt-5.5", "mine--other-9"]


class CodexCatalog(ServiceTest):
    def setUp(self):
        super().setUp()
        # Install Codex as npm does: "codex" is a script that starts the program in another package.
        (self.programs / "codex").symlink_to(pathlib.Path(program()).parents[4] / "codex/bin/codex.js")
        self.environment["HTTPS_PROXY"] = "http://127.0.0.1:9"
        self.config = self.codex_home / "config.toml"
        self.catalog = self.codex_home / ".korvel-model-catalog.json"

    def apply(self, specs=(SPEC,), menu=("gpt-5.5", "brand-new")):
        return self.korvel.call("apply_codex_model_catalog", specs=list(specs), menuModels=list(menu))

    def models(self):
        """Returns the models that Codex itself knows now, by name."""
        answer = run_codex(self.environment, "debug", "models")
        self.assertEqual(answer.returncode, 0, answer.stderr)
        return {model["slug"]: model for model in json.loads(answer.stdout)["models"]}

    def status(self):
        return tuple(self.korvel.call("codex_model_catalog_refresh_status").values())

    def replace_codex(self, script):
        (self.programs / "codex").unlink()
        self.program("codex", script)

    def test_codex_shows_and_uses_the_models_until_they_are_cleared(self):
        self.assertIsNone(self.korvel.call("clear_codex_model_catalog"))  # There is no Codex home yet.
        self.connect_codex()
        self.assertEqual(self.status(), (False, True))

        applied = self.apply()
        self.assertEqual((applied["injected"], applied["addedModels"]), (2, ADDED))
        self.assertEqual(self.apply()["addedModels"], [])
        self.assertEqual(self.status(), (True, False))

        models = self.models()
        self.assertEqual(applied["totalModels"], len(models))
        self.assertEqual({slug for slug, model in models.items() if model["visibility"] == "list"}, {"gpt-5.5", *ADDED})
        other = models["mine--other-9"]
        self.assertEqual((other["display_name"], other["default_reasoning_level"],
                          [level["effort"] for level in other["supported_reasoning_levels"]]),
                         ("Mine · other-9", "high", ["low", "high"]))

        answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "-m", "mine--other-9", "hello")
        self.assertIn("You said: hello", answer.stdout, answer.stderr)
        # Codex gets another model if the menu loses the one that the user has chosen.
        for chosen, specs, expected in [
            ("mine--gpt-5.5", [SPEC | {"customModels": ["other-9"]}], "gpt-5.5"),
            ("mine--typed", [SPEC], "mine--typed"),  # The proxy accepts all models of a service in the menu.
            ("mine--other-9", [], "gpt-5.5"),
            ("mine--other-9", [], "gpt-5.5"),  # Chosen in a Codex that still shows the previous menu.
        ]:
            self.write(self.config, re.sub('^model = .*', f'model = "{chosen}"', self.config.read_text(), flags=re.M))
            self.apply(specs)
            self.assertIn(f'\nmodel = "{expected}"\n', self.config.read_text())
        self.korvel.call("clear_codex_model_catalog")
        self.assertNotIn("model_catalog_json", self.config.read_text())
        self.assertNotIn("brand-new", self.models())

    def test_services_get_the_same_requests_as_from_codex_alone(self):
        def requested(model):
            self.service.clear_requests()
            answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "-m", model, "hello")
            self.assertEqual(answer.returncode, 0, answer.stderr)
            request, = self.service.requests("/v1/responses")
            body = json.loads(request.body)
            # Compare only the tools in the request's input. The texts in the input depend on the list of models.
            body["input"] = [item["tools"] for item in body["input"] if item["type"] == "additional_tools"]
            for differing in ("model", "client_metadata", "prompt_cache_key"):
                body.pop(differing)
            return body, "x-openai-internal-codex-responses-lite" in request.headers

        own = ["other-9", "gpt-5.5-mine", "lab/gpt-6-sol"]
        self.connect_codex()
        alone = {model: requested(model) for model in own}
        self.apply(specs=[{"relayKey": "mine", "relayLabel": "Mine", "customModels": own}])
        for model in own:
            with self.subTest(model):
                self.assertEqual(requested("mine--" + model), alone[model])
        models = self.models()
        self.assertEqual(models["mine--other-9"]["context_window"], 272000)
        self.assertEqual({models["mine--" + model].get("description") for model in own}, {None})

    def test_a_list_that_a_new_codex_refuses_is_not_used(self):
        self.apply()
        before = self.catalog.read_text()
        # Imitate a Codex that refuses Korvel's list of models: its app-server reads another configuration, which
        # doesn't name the list.
        self.replace_codex(f'[ "$1" = app-server ] && export CODEX_HOME={self.home}; exec {program()} "$@"')
        with self.assertRaisesRegex(Refused, "^当前工具拒绝读取模型列表："):
            self.apply(menu=["newer"])
        self.assertEqual(self.catalog.read_text(), before)
        self.assertNotIn("model_catalog_json", self.config.read_text())

    def test_a_codex_that_does_not_print_its_models_gets_a_simple_list(self):
        self.replace_codex(f'[ "$1" = debug ] && exit 2; exec {program()} "$@"')
        self.assertEqual(self.apply()["addedModels"], ADDED)
        self.assertEqual(set(self.models()), {"gpt-5.5", *ADDED})
        self.assertEqual(self.status(), (True, True))

    def test_the_users_context_windows_appear_in_the_list(self):
        def save(**config):
            self.korvel.call("save_context_window_setting", menuModels=["gpt-6-sol", "gpt-5.5"],
                             config={"mode": "perModel", **config})

        windows = self.korvel.call("read_codex_model_windows", menuModels=["gpt-6-sol"])
        self.assertEqual(windows, {"minWindow": 272000, "models": [
            {"slug": "gpt-6-sol", "displayName": "GPT-6-Sol", "defaultWindow": 272000, "maxWindow": 872000}]})
        for config, failure in [
            ({"mode": "global", "global": 1000}, "^上下文上限不能低于默认值 272000。$"),
            ({"perModel": {"gone": 300000}}, "^未知的模型：gone。$"),
            ({"perModel": {"gpt-6-sol": 1000}}, "^gpt-6-sol 的上限不能低于其默认值 272000。$"),
        ]:
            with self.subTest(config), self.assertRaisesRegex(Refused, failure):
                save(**config)
        save(perModel={"gpt-6-sol": 500000, "gpt-5.5": 900000})
        self.assertEqual(self.korvel.call("read_context_window_setting"), {
            "mode": "perModel", "global": None, "perModel": {"gpt-5.5": 900000, "gpt-6-sol": 500000},
            "billingThreshold": 272000})
        self.apply(specs=())
        models = self.models()
        self.assertEqual([models[slug]["context_window"] for slug in ("gpt-6-sol", "gpt-5.5")], [500000, 272000])

    def test_sets_the_model_that_codex_starts_with(self):
        self.write(self.config, 'model = "gpt-5.5" # mine\n[tui]\n')

        def choose(expected, **selection):
            return self.korvel.call("set_codex_model_defaults", selection=selection, expected=expected)

        present = {"model": "gpt-5.5", "effort": None}
        menu = self.korvel.call("zelvo_codex_models", codexThreadId=None)
        self.assertEqual(menu["current"], present)
        self.assertIn("gpt-6-sol", [model["id"] for model in menu["models"]])
        self.assertTrue(choose(present, model="gpt-6-sol", effort="high"))
        self.assertEqual(self.config.read_text(),
                         'model = "gpt-6-sol" # mine\nmodel_reasoning_effort = "high"\n\n[tui]\n')
        with self.assertRaisesRegex(Refused, "^本机配置已发生变化，请取消修改并刷新后重试。$"):
            choose(present, model="gpt-5.5")
        self.assertFalse(choose({"model": "gpt-6-sol", "effort": "high"}, model="gpt-6-sol", effort="high"))


if __name__ == "__main__":
    unittest.main()
