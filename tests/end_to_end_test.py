import json
import unittest
import urllib.request

from codex import run_codex
from window import ServiceWindowTest


class EndToEnd(ServiceWindowTest):
    def ask_codex(self, *arguments):
        answer = run_codex(self.environment, "exec", "--skip-git-repo-check", *arguments, "hello")
        return answer.stdout + answer.stderr

    def turn_off(self):
        self.window.click("[role=switch][aria-label^='Korvel 服务']")
        self.window.press("关闭服务")
        self.wait_for("服务已关闭")

    def test_codex_works_through_korvel_until_the_service_is_off(self):
        self.sign_in()
        self.assertIn("You said: hello", self.ask_codex())
        request = self.service.requests("/v1/responses")[-1]
        self.assertEqual(request.headers["authorization"], "Bearer qoz-account-13800138000")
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

        # Kill Korvel. After the next start, its service works again, and can still be switched off.
        self.window.process.kill()
        self.quit()
        self.wait_for("服务已开启")
        self.assertIn("You said: hello", self.ask_codex())
        self.turn_off()
        self.assertIn("Not logged in", self.ask_codex())

    def test_an_outage_moves_no_button_from_under_the_pointer(self):
        self.sign_in()
        places = """
            const buttons = document.querySelectorAll("aside button, main header + div button");
            return [...buttons].map((button) => [button.innerText, button.getBoundingClientRect().top]);"""
        self.wait_for("查看套餐")
        before = self.window.run(places)
        self.service.process.terminate()
        self.window.run("window.dispatchEvent(new Event('focus'))")
        self.wait_for("暂时连不上 Korvel 服务")
        self.assertEqual(self.window.run(places), before)

    def fill(self, label, text):
        self.window.type(f"//label[normalize-space()='{label}']/following::input[1]", text)

    def use(self, name):
        self.window.click(f"//button[@aria-label='使用“{name}”']")
        self.window.click("dialog [type=submit]")
        self.wait_for(f"Codex 现在使用“{name}”")

    def test_the_users_relay_services_and_accounts_answer_codex(self):
        self.sign_in()
        self.window.press("Pivra")

        self.window.press("添加服务")
        self.fill("名称", "实验室")
        self.fill("API 地址", self.service.address + "/v1")
        self.fill("API 密钥", "sk-own")
        self.window.press("保存")
        self.use("实验室")
        self.assertIn("You said: hello", self.ask_codex())
        self.assertEqual(self.service.requests("/v1/responses")[-1].headers["authorization"], "Bearer sk-own")

        self.window.press("登录 ChatGPT")
        self.window.press("获取验证码")
        code = self.window.text("dialog code")
        urllib.request.urlopen(f"{self.service.address}/codex/device?user_code={code}&user=ann&workspace=home")
        self.wait_for("“ChatGPT”已登录")
        self.use("ChatGPT")
        self.assertIn("You said: hello", self.ask_codex())
        self.assertEqual(len(self.service.requests("/backend-api/codex/responses")), 1)

        self.window.press("混合使用")
        self.window.press("选择模型")
        self.fill("添加模型", "own-model")
        self.window.press("保存")
        self.window.press("应用更改")
        self.wait_for("加入了 1 个模型")
        self.service.clear_requests()
        self.assertIn("You said: hello", self.ask_codex())
        self.assertIn("You said: hello", self.ask_codex("-m", "实验室--own-model"))
        korvel, own = self.service.requests("/v1/responses")
        self.assertEqual(korvel.headers["authorization"], "Bearer qoz-account-13800138000")
        self.assertEqual((own.headers["authorization"], json.loads(own.body)["model"]), ("Bearer sk-own", "own-model"))


if __name__ == "__main__":
    unittest.main()
