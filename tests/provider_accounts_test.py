import base64
import json
import threading
import time
import unittest
import uuid

from accounts import AccountsTest
from korvel import Refused

SIGN_IN_AGAIN = "账号授权已失效，请在 Pivra 中重新登录该账号。"
UNCONFIRMED = "额度恢复结果尚未确认。请先刷新额度，再核对同一次恢复请求，避免重复消耗恢复次数。"


class ProviderAccounts(AccountsTest):
    def test_a_sign_in_creates_a_service_and_renews_it_later(self):
        self.control(interval=60)
        login = self.call("start_provider_oauth", provider="chatgpt", name="Mine")["loginId"]
        pending = {"status": "pending", "interval": 60, "saved": None}
        self.assertEqual(self.call("poll_provider_oauth", loginId=login), pending)
        self.assertEqual(self.service.requests("/deviceauth/token"), [])  # The interval isn't over yet.
        self.control(interval=1)
        login = self.call("start_provider_oauth", provider="chatgpt", name="Mine")["loginId"]
        time.sleep(1.1)
        self.assertEqual(self.call("poll_provider_oauth", loginId=login), pending | {"interval": 1})
        self.service.fail("/deviceauth/token", times=1, status=400, body='{"error": "slow_down"}')
        time.sleep(1.1)
        self.assertEqual(self.call("poll_provider_oauth", loginId=login)["interval"], 6)

        id = self.sign_in()
        account, = self.accounts()
        self.assertEqual(self.file.stat().st_mode & 0o777, 0o600)
        self.assertEqual((account["identity"], account["label"], account["generation"]), ("ann:home", "ann@mail.example", 1))
        service, = self.call("read_custom_relay_config")["services"]
        self.assertEqual(service, {
            "id": id, "name": "My ChatGPT", "baseUrl": "https://chatgpt.com/backend-api/codex",
            "websiteUrl": "https://chatgpt.com", "hasApiKey": False, "slugKey": "my-chatgpt",
            "oauth": {"provider": "chatgpt", "accountId": account["id"]}})
        exchange = self.service.requests("/oauth/token")[0]
        self.assertRegex(exchange.body, r"^grant_type=authorization_code&client_id=app_\w{24}&code=code-[0-9a-f-]{36}"
                                        r"&code_verifier=verifier&redirect_uri=https%3A%2F%2F[a-z.]+%2Fdeviceauth%2Fcallback$")
        self.assertEqual(exchange.headers["user-agent"], "Korvel-OAuth/1.0")

        managed = "账号登录供应商的地址与凭据由授权服务管理，请使用重新登录。"
        edit = {"id": id, "name": "Renamed", "baseUrl": service["baseUrl"]}
        self.assertEqual(self.refused("save_custom_relay_config", config=edit | {"apiKey": "sk-1"}), managed)
        self.assertEqual(self.refused("save_custom_relay_config", config=edit | {"baseUrl": "https://a.example"}), managed)
        self.call("save_custom_relay_config", config=edit)

        self.control(revoke="ann")
        status = {"label": "ann@mail.example", "needsLogin": False, "expiresAt": account["expires_at"]}
        self.assertEqual(self.call("provider_oauth_status", serviceId=id, refreshToken=False), status)
        self.assertEqual(self.refused("provider_oauth_status", serviceId=id, refreshToken=True), SIGN_IN_AGAIN)
        self.assertEqual(self.call("provider_oauth_status", serviceId=id, refreshToken=False), status | {"needsLogin": True})
        other = self.start("Renamed", id, workspace="office")
        self.assertEqual(self.refused("poll_provider_oauth", loginId=other), "登录账号或工作区与原账号不一致，请添加为新的供应商。")
        self.assertEqual(self.sign_in("Again", id), id)
        renewed, = self.accounts()
        self.assertEqual((renewed["id"], renewed["generation"], renewed["reauth"]), (account["id"], 2, False))
        self.assertEqual([service["name"] for service in self.call("read_custom_relay_config")["services"]], ["Again"])

        # If the file with the tokens of ChatGPT accounts is lost, the user only has to sign in again.
        self.stop_korvel()
        self.file.unlink()
        self.assertEqual(self.refused("provider_oauth_status", serviceId=id, refreshToken=False), SIGN_IN_AGAIN)
        self.assertEqual(self.sign_in("Again", id), id)
        self.call("delete_custom_relay_config", id=id)
        self.assertEqual(self.accounts(), [])
        for secret in (renewed["access_token"], renewed["refresh_token"], "code-"):
            self.assertNotIn(secret, self.korvel.errors)

    def test_a_sign_in_that_could_not_be_saved_can_be_saved_later(self):
        login = self.start()
        (self.file / "in the way").mkdir(parents=True)
        self.assertEqual(self.refused("poll_provider_oauth", loginId=login), "无法保存账号授权，请检查磁盘空间和文件权限后重试。")
        self.assertEqual(self.call("read_custom_relay_config")["services"], [])
        (self.file / "in the way").rmdir()
        self.file.rmdir()
        self.assertEqual(self.call("poll_provider_oauth", loginId=login)["status"], "complete")
        self.assertEqual(len(self.service.requests("/oauth/token")), 1)
        self.assertEqual(len(self.accounts()), 1)
        self.assertEqual(self.refused("poll_provider_oauth", loginId=login), "登录请求已结束，请重新登录。")

    def test_a_sign_in_ends_when_either_side_gives_up(self):
        login = self.start()
        self.service.fail("/oauth/token", times=1, held=True)
        poll = self.korvel.start("poll_provider_oauth", ownerUserId="me", loginId=login)
        self.eventually(lambda: self.service.requests("/oauth/token"))
        self.assertIsNone(self.call("cancel_provider_oauth", loginId=login))
        self.assertEqual(self.refused("poll_provider_oauth", loginId=login), "登录请求已结束，请重新登录。")
        self.service.clear_faults()
        with self.assertRaisesRegex(Refused, "登录请求已取消或过期，请重新登录。"):
            poll.result()
        self.assertIsNone(self.call("cancel_provider_oauth", loginId="never started"))
        self.assertEqual(self.call("read_custom_relay_config")["services"], [])
        self.assertFalse(self.file.exists())

        self.assertEqual(self.refused("poll_provider_oauth", loginId=self.start(deny=1)), "您已取消授权，可重新登录。")
        start = {"provider": "chatgpt", "name": "X"}
        self.service.fail("/usercode", times=1, status=200, body='{"user_code": "A", "device_auth_id": "B", "interval": 0, "expires_in": 1}')
        login = self.call("start_provider_oauth", **start)
        self.assertEqual((login["userCode"], login["interval"]), ("A", 1))
        time.sleep(1.1)
        self.assertRegex(self.refused("poll_provider_oauth", loginId=login["loginId"]), "^登录请求已(取消或过期|结束)，请重新登录。$")

        for fault, refusal in (
            ({"status": 403}, "无法开始账号登录，授权服务拒绝了当前连接。请检查系统代理或 TUN 模式及网络环境后重试。"),
            ({"status": 429, "body": "{}"}, "账号服务请求过于频繁，请稍后重试。"),
            ({"status": 502, "body": "<html>"}, "账号服务暂时无法完成授权，请稍后重试。"),
            ({"status": 200, "body": '{"error": null}'}, "账号服务暂时无法完成授权，请稍后重试。"),
            ({"status": 200, "body": "<html>"}, "账号授权服务返回异常内容，请检查系统代理或 TUN 模式及网络环境后重试。"),
            ({"status": 200, "body": '{"user_code": "A\\n"}'}, "账号服务返回的数据不完整，请重新登录。"),
            ({"status": 200, "body": " " * 2_000_001}, "账号服务响应过大。"),
        ):
            with self.subTest(fault=str(fault)[:80]):
                self.service.fail("/usercode", times=1, **fault)
                self.assertEqual(self.refused("start_provider_oauth", **start), refusal)
        self.assertEqual(self.refused("start_provider_oauth", **start | {"provider": "grok"}), "此账号登录方式已停止支持，当前仅支持 ChatGPT。")

    def test_expiring_tokens_are_renewed_in_the_background(self):
        self.control(token_seconds=50)
        self.sign_in()
        # The user's list of model services gets lost, and a new one is begun. Korvel must not conclude that the user
        # has deleted the ChatGPT account from the list.
        services = self.data / "custom-relay.json"
        services.unlink()
        self.call("save_custom_relay_config", config={"name": "New", "baseUrl": "https://a.example", "apiKey": "sk-1"})
        self.stop_korvel()
        self.control(token_seconds=3600)
        self.service.clear_requests()
        self.service.fail("/oauth/token", times=1, held=True)
        self.korvel.call("read_custom_relay_config", ownerUserId="me")
        self.eventually(lambda: self.service.requests("/oauth/token"))
        new, found = self.call("read_custom_relay_config")["services"]
        self.assertEqual((new["name"], found["name"]), ("New", "ChatGPT"))
        self.assertEqual(found["oauth"]["accountId"], self.accounts()[0]["id"])
        threading.Timer(0.5, self.service.clear_faults).start()
        self.stop_korvel()  # Before it ends, Korvel waits for the new token, because the old one is invalid.
        self.assertEqual(self.accounts()[0]["generation"], 2)
        renewal = self.service.requests("/oauth/token")[-1]
        self.assertRegex(renewal.body, r"^grant_type=refresh_token&refresh_token=refresh-ann%3Ahome%3A1&client_id=app_\w+$")

        # Now the user's list of model services exists, but is empty. So Korvel deletes the ChatGPT account, which isn't
        # in the list.
        services.write_text('{"accounts": [{"ownerUserId": "me"}]}')
        self.stop_korvel()
        self.korvel.call("read_custom_relay_config", ownerUserId="me")
        self.eventually(lambda: self.accounts() == [])

    def test_a_renewal_keeps_the_new_refresh_token_and_refuses_another_users_account(self):
        id = self.sign_in()
        claims = {"sub": "bob", "https://api.openai.com/auth": {"chatgpt_account_id": "home"}}
        token = "." + base64.urlsafe_b64encode(json.dumps(claims).encode()).decode().rstrip("=") + "."
        self.service.fail("/oauth/token", times=1, status=200,
                          body=json.dumps({"access_token": token, "refresh_token": "next", "expires_in": 3600}))
        self.assertEqual(self.refused("provider_oauth_status", serviceId=id, refreshToken=True),
                         "登录账号或工作区与原账号不一致，请添加为新的供应商。")
        account, = self.accounts()
        self.assertEqual((account["identity"], account["refresh_token"]), ("ann:home", "next"))

    def test_shows_the_usage_and_keeps_it_for_a_while(self):
        id = self.sign_in()
        usage = self.call("provider_oauth_quota", serviceId=id, force=False)
        self.assertEqual([(w["id"], w["seconds"], w["remainingPercent"]) for w in usage["windows"]],
                         [("main:primary_window", 18000, 100), ("main:secondary_window", 604800, 100)])
        self.assertEqual((usage["plan"], usage["creditBalance"], usage["resets"]["available"]), ("plus", "12.5", 2))
        request = self.service.requests("/wham/usage")[0].headers
        self.assertEqual((request["chatgpt-account-id"], request["originator"]), ("home", "codex_cli_rs"))

        self.assertEqual(self.call("provider_oauth_quota", serviceId=id, force=False), usage)
        self.assertEqual(len(self.service.requests("/wham/usage")), 1)
        self.service.fail("/wham/usage", times=1, status=401, body="{}")
        self.service.fail("/rate-limit-reset-credits", times=1, status=500, body="{}")
        fresh = self.call("provider_oauth_quota", serviceId=id, force=True)
        self.assertEqual(fresh["resets"]["error"], "暂时无法获取 ChatGPT 额度，请稍后刷新。")
        self.assertEqual(self.accounts()[0]["generation"], 2)
        self.service.fail("/wham/usage", times=2, status=401, body="{}")
        self.assertEqual(self.refused("provider_oauth_quota", serviceId=id, force=True), SIGN_IN_AGAIN)

    def test_a_reset_credit_is_spent_once_whatever_happens(self):
        id = self.sign_in()
        phrase = "SPEND_ONE_RATE_LIMIT_CREDIT"

        def reset(request):
            return {"serviceId": id, "requestId": request, "confirmation": phrase}

        def spent():
            return [json.loads(request.body)["redeem_request_id"] for request in self.service.requests("/consume")]

        command, first, second = "reset_provider_oauth_quota", uuid.uuid4().hex.upper(), str(uuid.uuid4())
        unclear = "请核对账号和恢复次数后再确认。"
        self.assertEqual(self.refused(command, **reset("1")), unclear)
        self.assertEqual(self.refused(command, **reset(first) | {"confirmation": phrase.lower()}), unclear)

        # The response to the first reset of the usage limit gets lost, and then Korvel is restarted. Korvel must refuse
        # a second reset until the first one is settled, because each may cost a credit.
        self.service.fail("/consume", times=1, cut=True)
        self.assertEqual(self.refused(command, **reset(first)), UNCONFIRMED)
        self.stop_korvel()
        self.assertEqual(self.refused(command, **reset(second)), UNCONFIRMED)
        self.assertEqual(self.call("provider_oauth_quota", serviceId=id, force=True)["pendingResetId"], first)
        for _ in range(2):
            result = self.call(command, **reset(first))
            self.assertEqual((result["applied"], result["message"]), (True, None))
            self.assertEqual((result["snapshot"]["resets"]["available"], result["snapshot"]["pendingResetId"]), (1, None))
        self.assertEqual(spent(), [first, first])

        self.service.fail("/usage", times=1, status=200, body='{"credits": null}')
        self.service.fail("/rate-limit-reset-credits", times=1, status=200, body='{"available_count": 3, "applicable_available_count": 0}')
        self.assertEqual(self.refused(command, **reset(second)), "当前账号没有可使用的额度恢复次数，请先刷新额度。")
        self.assertEqual(self.call(command, **reset(second))["snapshot"]["resets"]["available"], 0)
        self.assertEqual(spent(), [first, first, second])


if __name__ == "__main__":
    unittest.main()
