import concurrent.futures
import json
import unittest
import urllib.error
import urllib.request

from accounts import AccountsTest
from korvel import patience

HI = {"model": "gpt-5.5", "input": "hi", "max_output_tokens": 16}


class AccountBridge(AccountsTest):
    def setUp(self):
        super().setUp()
        self.id = self.sign_in()
        secret = self.call("read_custom_relay_secret", id=self.id)
        self.base, self.token = secret["baseUrl"], secret["apiKey"]
        self.assertRegex(self.token, "^qozoauth-[0-9a-f]{64}$")

    def ask(self, path="/responses", body=HI, method=None, **headers):
        """Returns status, headers and text of the response."""
        headers = {"authorization": "Bearer " + self.token, "content-type": "application/json"} | headers
        request = urllib.request.Request(self.base + path, body and json.dumps(body).encode(), headers, method=method)
        try:
            with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request, timeout=patience) as answer:
                return answer.status, answer.headers, answer.read().decode()
        except urllib.error.HTTPError as refusal:
            with refusal:
                return refusal.code, refusal.headers, refusal.read().decode()

    def error(self, *arguments, **headers):
        status, headers, text = self.ask(*arguments, **headers)
        return status, json.loads(text)["error"]["message"], headers["x-korvel-provider-outcome"]

    def upstream(self, end="/codex/responses"):
        return self.service.requests(end)

    def test_a_service_with_an_account_works_like_any_other(self):
        status, _, text = self.ask()
        self.assertEqual((status, json.loads(text)["output"][0]["content"][0]["text"]), (200, "You said: hi"))
        request = self.upstream()[0]
        self.assertEqual(request.headers["authorization"], "Bearer " + self.accounts()[0]["access_token"])
        self.assertEqual(request.headers["chatgpt-account-id"], "home")
        _, headers, text = self.ask(body=HI | {"stream": True})
        self.assertEqual(headers["content-type"], "text/event-stream")
        self.assertTrue(text.startswith("event: response.created\ndata: {"), text)
        self.assertIn("event: response.completed\n", text)

        listed = self.call("list_custom_relay_models", id=self.id)
        self.assertEqual((listed["ok"], listed["models"]), (True, ["gpt-5.5"]))
        self.assertEqual(self.upstream("/models?client_version=0.154.0")[0].method, "GET")
        for model, expected in ((None, "You said: ping"), ("gpt-image-2", None)):
            report = self.call("test_custom_relay_service", id=self.id, model=model)
            self.assertEqual((report["ok"], report["replyText"], report["replyImage"]), (True, expected, not expected))
        for path in ("/responses/compact", "/images/edits", "/alpha/search"):
            self.assertEqual(self.ask(path)[0], 200, path)

    def test_requests_without_the_token_are_refused(self):
        stranger = "本机账号连接已失效，请重新选择供应商。"
        for authorization in ("", "Bearer x", "bearer " + self.token, "Bearer  " + self.token):
            self.assertEqual(self.error(authorization=authorization), (401, stranger, None))
        self.assertEqual(self.error(origin="http://127.0.0.1")[:2], (403, "账号连接仅供本机工具使用。"))
        self.assertEqual(self.error("/responses", None, authorization="")[:2], (426, "当前连接使用 HTTP，请重新建立请求。"))
        self.assertEqual(self.error("/chat/completions", authorization="")[:2], (404, "该账号连接暂不支持此功能。"))
        self.assertEqual(self.upstream(), [])
        self.call("delete_custom_relay_config", id=self.id)
        self.assertEqual(self.error()[0], 401)

    def test_ten_requests_with_an_expiring_token_renew_it_once(self):
        self.control(token_seconds=50)
        self.sign_in("My ChatGPT", self.id)
        self.control(token_seconds=3600)
        self.service.clear_requests()
        self.service.fail("/oauth/token", times=1, held=True)
        with concurrent.futures.ThreadPoolExecutor(10) as pool:
            answers = pool.map(lambda _: self.ask()[0], range(10))
            self.eventually(lambda: self.service.requests("/oauth/token"))
            self.service.clear_faults()
        self.assertEqual(list(answers), [200] * 10)
        self.assertEqual(len(self.service.requests("/oauth/token")), 1)
        self.assertEqual(len({request.headers["authorization"] for request in self.upstream()}), 1)

        # Even if ChatGPT refuses a token that hasn't expired, Korvel renews the token and repeats the request.
        self.service.fail("/codex/responses", times=1, status=401)
        self.assertEqual(self.ask()[0], 200)
        self.assertEqual(len(self.service.requests("/oauth/token")), 2)

        # Korvel tries only once to renew the token of a revoked account.
        self.control(revoke="ann")
        again = "账号授权已失效，请在 Pivra 中重新登录该账号。"
        for _ in range(3):
            self.assertEqual(self.error(), (401, again, None))
        self.assertEqual(len(self.service.requests("/oauth/token")), 3)
        report = self.call("test_custom_relay_service", id=self.id, model=None)
        self.assertEqual((report["status"], report["message"]), (401, again))
        self.assertEqual(self.call("list_custom_relay_models", id=self.id)["message"], "账号授权不可用，请检查订阅或在供应商设置中重新登录。")

    def test_reports_why_a_request_failed(self):
        usual = "该供应商暂时无法处理请求，请检查模型及输入内容后重试。"
        bad_stream, broken = "供应商返回的流式响应格式不正确。", "供应商响应提前结束，请检查任务状态后再决定是否重试。"
        stream = {"content-type": "text/event-stream"}
        done = '{"object": "response", "status": "completed", "id": "r"}'
        for fault, expected in (
            ({"status": 429, "body": '{"error": {"message": "Slow down"}}', "headers": {"retry-after": "7"}}, (429, "Slow down", None)),
            ({"status": 500, "body": "<html>"}, (500, usual, None)),
            ({"status": 200, "body": "<html>"}, (502, bad_stream, "unknown")),
            ({"status": 200, "body": '{"detail": "No"}'}, (502, "No", None)),
            ({"status": 200, "body": 'data: {"type": "response.failed"}\n\n', "headers": stream}, (502, usual, None)),
            ({"status": 200, "body": "\n\ndata: {}\n\n"}, (502, broken, "unknown")),
        ):
            with self.subTest(fault=fault):
                self.service.fail("/codex/responses", times=1, **fault)
                self.assertEqual(self.error(), expected)
        self.service.fail("/codex/responses", times=1, status=200, body=done)
        self.assertEqual(self.ask(body=HI | {"stream": True})[2].split("\n")[0], "event: response.completed")
        self.assertRegex(self.ask(body={"input": "cut", "stream": True})[2], r'"code":"provider_stream_interrupted".*\n\n$')
        self.assertEqual(self.error("/responses", ["no object"])[:2], (502, "模型请求格式不正确。"))
        self.service.fail("/responses/compact", times=1, status=200, body='{"error": {}}')
        self.assertEqual(self.error("/responses/compact")[1], "供应商未能完成本次请求，请检查任务状态后重试。")


if __name__ == "__main__":
    unittest.main()
