import json
import unittest

from codex import run_codex
from service import Service
from window import WindowTest


class MainRoad(WindowTest):
    def setUp(self):
        super().setUp()
        self.service = Service()
        self.addCleanup(self.service.stop)
        self.environment |= {"KORVEL_ROUTE_STATE_DEV": "1", "KORVEL_DEV_SERVICE": self.service.address}
        route = {"id": "here", "name": "本机", "baseUrl": self.service.address + "/v1", "primary": True}
        catalog = {"schemaVersion": 1, "version": "1", "routes": [route]}
        self.write(f"{self.data}.dev/relay-routes.dev.json", json.dumps(catalog))

    def ask_codex(self):
        answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "hello")
        return answer.stdout + answer.stderr

    def wait_for(self, text):
        self.eventually(lambda: text in self.window.text("body"), timeout=30)

    def turn_off(self):
        self.window.click("[role=switch][aria-label^='Korvel 服务']")
        self.window.press("关闭服务")
        self.wait_for("服务已关闭")

    def test_codex_works_through_korvel_until_the_service_is_off(self):
        self.window.type("input", "13800138000")
        self.window.press("获取验证码")
        self.window.press("登录")
        self.wait_for("服务已开启")
        self.assertIn("You said: hello", self.ask_codex())
        request = self.service.requests("/v1/responses")[-1]
        self.assertEqual(request.headers["authorization"], "Bearer qoz-13800138000")
        self.window.run("window.dispatchEvent(new Event('focus'))")
        self.assertGreater(int(self.window.text("dd").replace(",", "")), 0)
        self.window.press("用量")
        self.wait_for("AI 对话")
        self.window.press("概览")

        self.turn_off()
        self.assertIn("Not logged in", self.ask_codex())
        self.window.press("开启服务")
        self.wait_for("服务已开启")
        self.assertIn("You said: hello", self.ask_codex())

        # Nothing can be put in order when the program is killed; its next start does.
        self.window.process.kill()
        self.quit()
        self.wait_for("服务已开启")
        self.assertIn("You said: hello", self.ask_codex())
        self.turn_off()
        self.assertIn("Not logged in", self.ask_codex())


if __name__ == "__main__":
    unittest.main()
