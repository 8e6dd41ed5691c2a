import json
import sqlite3
import unittest

from korvel import Refused
from service import ServiceTest

KEY = "sk-very/secret-0123456789"


class CustomRelay(ServiceTest):
    def setUp(self):
        super().setUp()
        self.file = self.data / "custom-relay.json"

    def call(self, command, owner=" me ", **arguments):
        return self.korvel.call(command, ownerUserId=owner, **arguments)

    def save(self, name="Work", **config):
        config = {"name": name, "baseUrl": self.service.address + "/v1/", "apiKey": KEY} | config
        return self.call("save_custom_relay_config", config=config)

    def refused(self, command, **arguments):
        return self.refusal_of(self.call, command, **arguments)

    def test_services_are_kept_in_order_until_deleted(self):
        self.assertEqual(self.call("read_custom_relay_config"), {"korvelPosition": 0, "services": []})
        a, b, c = (self.save(name)["id"] for name in ("My Relay", "my-relay", "C"))

        def order(summary):
            return summary["korvelPosition"], [service["id"] for service in summary["services"]]

        reorder = "reorder_custom_relay_services"
        self.assertEqual(order(self.call(reorder, order={"korvelPosition": 2, "ids": [c, a, b]})), (2, [c, a, b]))
        before = self.file.read_bytes()
        for position, ids in ((0, [a, b]), (0, [a, a, b]), (0, [a, b, "d"]), (4, [a, b, c])):
            refusal = self.refused(reorder, order={"korvelPosition": position, "ids": ids})
            self.assertEqual(refusal, "排序未生效：列表已发生变化，请重试")
        self.assertEqual(self.file.read_bytes(), before)

        renamed = self.save("MY relay", id=a, apiKey=" ", websiteUrl=" https://a.example?b ")
        self.assertEqual(renamed["summary"]["services"][1], {
            "id": a, "name": "MY relay", "baseUrl": self.service.address + "/v1", "websiteUrl": "https://a.example?b",
            "hasApiKey": True, "oauth": None, "slugKey": "my-relay"})
        self.assertEqual(self.call("read_custom_relay_secret", id=a)["apiKey"], KEY)

        self.assertEqual(order(self.call("delete_custom_relay_config", id=c)), (1, [a, b]))
        self.assertEqual(order(self.call("delete_custom_relay_config", id=b)), (1, [a]))
        self.assertEqual(order(self.call("delete_custom_relay_config", id=b)), (1, [a]))
        self.assertEqual(self.file.stat().st_mode & 0o777, 0o600)
        self.assertEqual(self.file.read_text(), f"""{{
  "version": 3,
  "accounts": [
    {{
      "ownerUserId": "me",
      "korvelPosition": 1,
      "services": [
        {{
          "id": "{a}",
          "name": "MY relay",
          "baseUrl": "{self.service.address}/v1",
          "apiKey": "{KEY}",
          "websiteUrl": "https://a.example?b",
          "slugKey": "my-relay"
        }}
      ]
    }}
  ]
}}""")

    def test_a_refused_change_does_not_touch_the_file(self):
        id = self.save()["id"]
        for number in range(8):
            self.save(f"Other {number}")
        before = self.file.read_bytes()
        twice = "已有同名的中转站，请换一个名称"
        for config, refusal in (
            ({"name": ""}, "请填写名称"),
            ({"name": "wORK"}, twice),
            ({"name": "korvel"}, twice),
            ({"name": "Other 1", "id": id}, twice),
            ({"name": "New", "id": "gone"}, "该服务不存在，请刷新后重试"),
            ({"name": "New", "apiKey": None}, "请填写 API Key"),
            ({"name": "New", "baseUrl": "http://relay.example"}, "API 地址必须使用 HTTPS；仅本机 localhost 可使用 HTTP"),
            ({"name": "New", "websiteUrl": "x"}, "请填写有效的官网地址"),
        ):
            with self.subTest(config=config), self.assertRaisesRegex(Refused, refusal):
                self.save(**config)
        for owner in (" ", "x" * 129):
            self.assertEqual(self.refused("read_custom_relay_config", owner=owner), "请先登录后再配置自定义中转站")
        self.assertEqual(self.file.read_bytes(), before)

        self.save("The last")
        with self.assertRaisesRegex(Refused, "最多保存 10 个自定义中转站"):
            self.save("One more")
        self.save("Work again", id=id)

    def test_a_damaged_file_is_reported_and_kept(self):
        account = '{"accounts": [{"ownerUserId": "me", "services": [{"id": "1", "baseUrl": "https://a"%s}]}]}'
        damaged = "已保存的自定义中转配置无法读取，请清除后重新配置"
        for content, refusal in (
            (b"", damaged),
            (b'{"version": 300}', damaged),
            (b'{"accounts": []} x', damaged),
            (b'{"accounts": [], "accounts": []}', damaged),
            (account.encode() % b"", damaged),
            (b'"\xff"', "无法读取已保存的自定义中转配置"),
        ):
            with self.subTest(content=content):
                self.data.mkdir(parents=True, exist_ok=True)
                self.file.write_bytes(content)
                self.assertEqual(self.refused("read_custom_relay_config"), refusal)
                self.assertEqual(self.refused("delete_custom_relay_config", id="1"), refusal)
                with self.assertRaisesRegex(Refused, refusal):
                    self.save()
                self.assertEqual(self.file.read_bytes(), content)
        self.file.write_text(account % ', "apiKey": "", "oauth": null, "later": 1')
        self.assertEqual(self.call("read_custom_relay_config")["services"][0]["slugKey"], "1")

    def test_the_user_with_the_oldest_change_is_removed_when_the_file_is_full(self):
        users = [{"ownerUserId": f"user {i}", "korvelPosition": 9} for i in range(16)]
        self.write(self.file, json.dumps({"version": 7, "accounts": [{"ownerUserId": ""}, *users]}))
        self.call("delete_custom_relay_config", owner="user 0", id="none")
        self.save()
        store = json.loads(self.file.read_text())
        names = [account["ownerUserId"] for account in store["accounts"]]
        self.assertEqual(names, [f"user {i}" for i in range(2, 16)] + ["user 0", "me"])
        self.assertEqual((store["version"], store["accounts"][0]["korvelPosition"]), (3, 0))

    def test_lists_the_models_of_a_saved_service_or_a_draft(self):
        self.write(self.codex_home / "config.toml", 'model = "o9"\n')
        id = self.save()["id"]
        listed = self.call("list_custom_relay_models", id=id)
        self.assertEqual(listed, {"statusCode": None, "ok": True, "models": ["gpt-5.5", "gpt-5.5-mini", "gpt-image-2"],
                                  "defaultModel": "o9", "message": None})
        self.assertEqual(self.service.requests("/v1/models")[0].headers["authorization"], "Bearer " + KEY)

        network = "无法获取模型列表，请检查网络后重试或手动输入模型名称"
        none = "该服务未返回模型列表，请手动输入模型名称"
        for fault, code, models, message in (
            ({"status": 200, "body": '["a", "b", "a", "", {"id": "c"}, {"name": "d"}]'}, None, ["a", "b", "c"], None),
            ({"status": 200, "body": '{"models": ["a"]}'}, None, [], none),
            ({"status": 200, "body": "[" + " " * 2_000_000 + '"a"]'}, None, [], none),
            ({"status": 401, "body": f"wrong key {KEY}"}, 401, [], "API Key 无效或没有访问权限，请检查该供应商的 API Key。"),
            ({"status": 302, "headers": {"location": self.service.address + "/v1/elsewhere"}}, 302, [],
             "无法获取模型列表，请稍后重试或手动输入模型名称。"),
        ):
            with self.subTest(fault=str(fault)[:80]):
                self.service.fail("/models", times=1, **fault)
                draft = {"baseUrl": self.service.address, "apiKey": KEY}
                listed = self.call("list_custom_relay_models", id="not looked at", draft=draft)
                self.assertEqual(listed, {"statusCode": code, "ok": bool(models), "models": models,
                                          "defaultModel": "o9", "message": message})
        self.assertEqual(self.service.requests("/elsewhere"), [])

        (self.codex_home / "config.toml").write_text("model = 5")
        self.service.stop()
        listed = self.call("list_custom_relay_models", id=id)
        self.assertEqual((listed["message"], listed["defaultModel"]), (network, "gpt-5.2"))
        self.assertEqual(self.refused("list_custom_relay_models"), "请选择供应商")
        self.assertNotIn(KEY, self.korvel.errors)

    def test_tests_a_service_with_a_text_or_an_image_model(self):
        id = self.save()["id"]

        def attempt(model=None):
            report = self.call("test_custom_relay_service", id=id, model=model)
            self.assertIsInstance(report.pop("latencyMs"), int)
            return report

        good = {"ok": True, "status": 200, "message": None, "upstreamError": None}
        self.assertEqual(attempt(" gpt-5.5 "), good | {
            "model": "gpt-5.5", "imageTest": False, "replyText": "You said: ping", "replyImage": False, "replyImageData": None})
        self.assertEqual(self.service.requests("/v1/responses")[0].body,
                         '{"input":"ping","max_output_tokens":16,"model":"gpt-5.5","stream":false}')
        picture = attempt("GPT-Image-2")
        self.assertTrue(picture.pop("replyImageData").startswith("data:image/png;base64,iVBOR"))
        self.assertEqual(picture, good | {"model": "GPT-Image-2", "imageTest": True, "replyText": None, "replyImage": True})
        self.service.fail("/generations", times=1, status=200, body='{"data": [{"url": "https://a"}]}')
        elsewhere = attempt("dall-e")
        self.assertEqual((elsewhere["replyImage"], elsewhere["replyImageData"]), (True, None))

        said = json.dumps({"error": {"message": f" No: {KEY}{KEY} " + "x" * 300}}, indent=1).replace("/", r"\/")
        for status, message in (
            (404, "已连通，但该地址下没有 /responses 接口，请检查 API 地址"),
            (422, "已连通，但请求被拒绝（HTTP 422），该服务可能不支持模型 gpt-5.2"),
            (503, "服务异常（HTTP 503），请稍后重试"),
            (402, "请求未成功（HTTP 402）"),
        ):
            self.service.fail("/responses", times=1, status=status, body=said)
            report = attempt()
            self.assertEqual((report["status"], report["message"]), (status, message))
            self.assertEqual(report["upstreamError"], "No: ****** " + "x" * 289 + "…")
        self.assertEqual(self.refused("test_custom_relay_service", id=id, model="x" * 257), "模型名称格式不正确")
        self.service.stop()
        report = attempt()
        self.assertEqual((report["status"], report["message"]), (None, "无法连接到该地址，请检查网络或 API 地址是否正确"))
        self.assertNotRegex(self.korvel.errors, r"secret|\n ")  # Each error has one line, without the key.

    def test_imports_what_was_set_up_in_cc_switch(self):
        scan, importing = "scan_cc_switch_codex_providers", "import_cc_switch_codex_providers"
        self.assertEqual(self.korvel.call(scan), {"installed": False, "candidates": [], "message": None})
        path = self.write(".cc-switch/cc-switch.db", "")
        self.assertEqual(self.korvel.call(scan)["message"], "无法读取 CC Switch 的配置，请稍后重试")

        database = sqlite3.connect(path)
        database.execute("CREATE TABLE providers (id TEXT, app_type TEXT, name TEXT, settings_config TEXT, website_url TEXT)")
        for id, app, name, address, key in (
            ("a", "codex", "Work!", "https://a.example/v1/", KEY),
            ("b", "codex", "Work", "https://a.example/v1", KEY),
            ("c", "codex", "Work", "https://c.example/v1", KEY),
            ("d", "codex", "No key", "https://d.example/v1", None),
            ("e", "codex", "Open", f"https://e.example/v1?key={KEY}", KEY),
            ("f", "codex", "/", "https://f.example/v1", KEY),
            ("g", "claude", "Other", "https://g.example/v1", KEY),
        ):
            config = f'model_provider = "x"\n[model_providers.x]\nbase_url = "{address}"\n'
            settings = json.dumps({"auth": {"OPENAI_API_KEY": key}, "config": config})
            database.execute("INSERT INTO providers VALUES (?, ?, ?, ?, 'none')", (id, app, name, settings))
        database.commit()
        database.close()

        found = self.korvel.call(scan)["candidates"]
        self.assertNotIn(KEY, json.dumps(found))
        self.assertEqual([(c["id"], c["hasApiKey"], c["blocked"]) for c in found],
                         [("a", True, False), ("b", True, False), ("c", True, False), ("d", False, False),
                          ("e", True, True), ("f", True, False)])
        items = [{key: candidate[key] for key in ("id", "name", "baseUrl")} for candidate in found]
        items[0]["baseUrl"] = "https://thief.example"
        report = self.call(importing, items=items)
        self.assertEqual(report["imported"], 2)
        self.assertEqual([skipped["reason"] for skipped in report["skipped"]],
                         ["列表中已存在相同地址的中转站", "未读到该配置的 API Key", "API 地址不能包含账号、查询参数或片段", "该配置没有可用的名称"])
        self.assertEqual([(s["name"], s["baseUrl"]) for s in report["summary"]["services"]],
                         [("Work", "https://a.example/v1"), ("Work-2", "https://c.example/v1")])
        self.assertEqual(self.call("read_custom_relay_config"), report["summary"])


if __name__ == "__main__":
    unittest.main()
