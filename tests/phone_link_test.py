"""Connections from the user's phones: which ones are accepted, what they can send, and what faulty ones can't break."""

import base64
import hashlib
import json
import os
import stat
import time
import unittest

from korvel import KorvelTest, Refused, runner
from phone import Phone, hello
from zelvo import StoreTest


class PhoneTest(KorvelTest):
    def setUp(self):
        super().setUp()
        self.desktop = self.korvel.call("p2p_start")

    def allow(self, *phones):
        self.korvel.call("p2p_sync_grants", phones=[{"endpointId": phone.id} for phone in phones])

    def connected(self, *phones):
        """Authorizes the phones, connects them, and waits for their sessions."""
        self.allow(*phones)
        for phone in phones:
            self.assertTrue(phone.connect(self.desktop))
            self.korvel.wait_for("p2p://session", where=lambda event: event["peer"] == phone.id)

    def upload(self, phone, id, text, times=1):
        phone.do("upload", id=id, text=text, times=times)
        return "sha256:" + hashlib.sha256(text.encode() * times).hexdigest()


class WhoGetsIn(PhoneTest):
    def refused(self, phone, reason):
        phone.connect(self.desktop)
        self.assertIn(f"code 4403, {reason}", phone.next("lost")["lost"])
        event = self.korvel.wait_for("p2p://peer")
        self.assertEqual(event, {"accepted": False, "peer": phone.id, "reason": reason})

    def test_only_authorized_phones_connect_and_the_others_are_disconnected(self):
        mine, other = Phone(self), Phone(self)
        self.refused(mine, "no_grants")
        self.connected(mine)
        self.korvel.wait_for("p2p://peer")
        self.refused(other, "not_authorized")

        self.allow(other)
        self.assertIn("4403, not_authorized", mine.next("lost")["lost"])
        self.connected(other)
        self.allow()
        self.assertIn("4403, no_grants", other.next("lost")["lost"])
        self.assertEqual(self.korvel.events("p2p://zelvo"), [])

    def test_a_list_that_was_not_renewed_since_the_start_allows_no_phone(self):
        phone = Phone(self)
        self.allow(phone)
        self.stop_korvel()
        self.desktop = self.korvel.call("p2p_start")
        self.assertEqual(self.korvel.call("p2p_status")["authorizedCount"], 1)
        self.assertTrue(phone.connect(self.desktop))
        self.korvel.wait_for("p2p://peer")
        self.assertTrue(self.korvel.call("p2p_enforce_grant_freshness"))
        self.assertIn("4403, no_grants", phone.next("lost")["lost"])
        self.refused(phone, "no_grants")

    def test_the_computers_key_survives_a_restart_and_a_damaged_one_is_never_replaced(self):
        key = self.data / "p2p-identity.key"
        self.assertEqual(stat.S_IMODE(key.stat().st_mode), 0o600)
        secret = key.read_text()
        self.korvel.call("p2p_stop")
        key.write_text(secret + "\n")
        self.assertEqual(self.korvel.call("p2p_start")["endpointId"], self.desktop["endpointId"])

        self.korvel.call("p2p_stop")
        for bad in secret.upper() + "A", secret[:62], "\0":
            key.write_text(bad)
            with self.assertRaisesRegex(Refused, "无法读取本机直连身份"):
                self.korvel.call("p2p_start")
            self.assertEqual(key.read_text(), bad)

    def test_a_damaged_list_allows_no_phone_and_is_kept(self):
        self.korvel.call("p2p_stop")
        path = self.data / "p2p-grants.json"
        path.write_text("{")
        self.desktop = self.korvel.call("p2p_start")
        phone = Phone(self)
        with self.assertRaisesRegex(Refused, "无法保存授权名单"):
            self.allow(phone)
        self.refused(phone, "no_grants")
        self.assertEqual(path.read_text(), "{")


class Sessions(PhoneTest):
    def test_messages_pass_both_ways_in_order(self):
        phone = Phone(self)
        self.connected(phone)
        sent = [phone.send("note", {"number": number}, requestId="r") for number in range(50)]
        self.assertEqual([self.korvel.wait_for("p2p://zelvo")["msg"] for _ in sent], sent)
        for message in sent:
            self.korvel.call("p2p_send_zelvo", peer=phone.id, msg=message)
        self.assertEqual([phone.next("message")["message"] for _ in sent], sent)

        with self.assertRaisesRegex(Refused, "envelope 非法"):
            self.korvel.call("p2p_send_zelvo", peer=phone.id, msg={**sent[0], "body": []})
        phone.do("finish")
        self.korvel.wait_for("p2p://session", where=lambda event: event["kind"] == "closed")
        self.korvel.wait_for("p2p://connections", where=lambda event: event["count"] == 0)
        with self.assertRaisesRegex(Refused, "直连会话已断开"):
            self.korvel.call("p2p_send_zelvo", peer=phone.id, msg=sent[0])

    def test_invalid_messages_are_reported(self):
        ping = '{"t":"ping"}\n'
        greeting = json.dumps(hello) + "\n"
        cases = [
            (ping, "handshake_failed", "控制流第一条消息必须是握手，实际收到：Ping"),
            ('{"t":"hello"}\n', "handshake_failed", "控制流第一条消息类型未知：hello"),
            ("\n", "handshake_failed", "控制流握手解析失败：空行"),
            (greeting + "nonsense\n", "malformed", "control: "),
            (greeting + '{"v":2,"id":"a","type":"b","body":{}}\n', "malformed",
             "envelope: unsupported protocol major 2"),
            (greeting + '{"v":1,"id":" ","type":"b","body":{}}\n', "malformed", "envelope: invalid message id"),
            (greeting + '{"t":"dance"}\n', "unknown_msg", "dance"),
        ]
        for text, kind, detail in cases:
            with self.subTest(text):
                phone = Phone(self)
                self.allow(phone)
                self.assertTrue(phone.connect(self.desktop, hello=None))
                phone.do("write", text=text)
                event = self.korvel.wait_for("p2p://session", where=lambda event:
                                             event["peer"] == phone.id and event["kind"] != "handshake")
                self.assertEqual(event["kind"], kind)
                self.assertTrue(event["detail"].startswith(detail), event)
        # Unlike other invalid messages, one of an unknown type doesn't end the phone's connection.
        phone.do("write", text=ping)
        self.assertEqual(phone.next("message"), {"message": {"t": "pong"}})

    def test_the_newer_session_of_a_phone_survives_the_older_one(self):
        key = "07" * 32
        older, newer = Phone(self, key), Phone(self, key)
        self.connected(older, newer)
        older.do("finish")
        self.korvel.wait_for("p2p://session", where=lambda event: event["kind"] == "closed")
        self.assertEqual(self.korvel.call("p2p_status")["connectedCount"], 1)
        message = newer.send("note", {})
        self.korvel.call("p2p_send_zelvo", peer=newer.id, msg=message)
        self.assertEqual(newer.next("message")["message"], message)

    def test_a_phone_that_reconnects_again_and_again_is_served_each_time(self):
        phones = [Phone(self, "07" * 32) for _ in range(12)]
        self.connected(*phones)
        for phone in phones[0], phones[-1]:
            phone.do("send", message={"t": "ping"})
        self.assertEqual(phones[-1].next("message")["message"], {"t": "pong"})
        self.assertIn("too many connections", phones[0].next("lost")["lost"])

        crowd = [Phone(self, "07" * 32) for _ in range(24)]
        for phone in crowd:
            phone.do("connect", address=self.desktop["addr"]["direct"][0], desktop=self.desktop["endpointId"], hello=hello)
        self.eventually(lambda: sum("too many connections" in str(phone.lines) for phone in crowd) == 16)


class Pictures(PhoneTest):
    def take(self, id, size, digest, mime="image/png"):
        return self.korvel.start("p2p_take_zelvo_upload", uploadId=id, mime=mime, size=size, digest=digest)

    def test_a_picture_arrives_as_it_was_announced_or_not_at_all(self):
        phone = Phone(self)
        self.connected(phone)
        # Korvel's page may ask for a picture before the phone has sent it. Then the page's call waits for the picture.
        digest = "sha256:" + hashlib.sha256(b"picture").hexdigest()
        early = self.take("early", 7, digest)
        self.upload(phone, "early", "picture")
        taken = early.result()
        self.assertEqual(taken["size"], 7)
        self.assertTrue(taken["path"].endswith("/zelvo-uploads/early.png"))
        with open(taken["path"]) as file:
            self.assertEqual(file.read(), "picture")

        self.upload(phone, "other", "another")
        with self.assertRaisesRegex(Refused, "图片校验失败"):
            self.take("other", 7, digest).result()
        def stored():
            return [path.name for path in (self.data / "zelvo-uploads").iterdir()]
        self.assertEqual(stored(), ["early.png"])

        # The message with the picture may have to wait for weeks until it can run.
        for days, left in (29, ["early.png"]), (31, []):
            os.utime(taken["path"], (time.time() - days * 86400,) * 2)
            self.korvel.call("p2p_stop")
            self.korvel.call("p2p_start")
            self.assertEqual(stored(), left)

    def test_many_pictures_can_follow_each_other(self):
        phone = Phone(self)
        self.connected(phone)
        for number in range(10):
            digest = self.upload(phone, f"n{number}", "picture")
            self.assertEqual(self.take(f"n{number}", 7, digest).result()["size"], 7)

    def test_only_pictures_of_16_mib_under_a_plain_name_are_kept(self):
        phone = Phone(self)
        self.connected(phone)
        most = 16 << 20
        digest = self.upload(phone, "largest", "x" * 1024, times=most // 1024)
        self.upload(phone, "too-large", "x" * 1024, times=most // 1024 * 2)
        self.assertEqual(phone.next("refused")["refused"], "too-large")
        self.upload(phone, "../escaped", "x")
        self.assertEqual(self.take("largest", most, digest).result()["size"], most)
        self.assertEqual([path.name for path in self.data.rglob("*largest*")], ["largest.png"])
        self.assertEqual(list(self.data.rglob("*escaped*")), [])


class FilesForPhones(StoreTest, PhoneTest):
    def test_a_phone_gets_a_generated_picture_unless_its_file_was_changed(self):
        phone = Phone(self)
        self.connected(phone)
        picture = b"\x89PNG\r\n\x1a\n" + bytes(3 << 20)
        artifact = self.call("register_generated_artifact", input={
            "operationId": self.accept("a"), "base64": base64.b64encode(picture).decode()})

        def send(request="request-1", peer=phone.id):
            return self.korvel.call("p2p_send_zelvo_artifact", peer=peer, artifactId=artifact["artifactId"],
                                    requestId=request)
        send()
        self.assertEqual(phone.next("file"), {"file": "request-1", "size": len(picture),
                                              "sha256": hashlib.sha256(picture).hexdigest()})
        for arguments, text in (({"request": "a\nb"}, "文件请求标识非法"), ({"peer": "0" * 64}, "直连会话已断开")):
            with self.assertRaisesRegex(Refused, text):
                send(**arguments)

        file = next((self.data / "zelvo/artifacts").iterdir())
        file.write_bytes(picture[:-1] + b"x")
        with self.assertRaisesRegex(Refused, "Zelvo 产物校验失败"):
            send()


class BadPhones(PhoneTest):
    def memory_mib(self):
        with open(f"/proc/{self.korvel.process.pid}/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith("VmRSS")) // 1024

    def answers(self, phone):
        phone.do("send", message={"t": "ping"})
        phone.next("message")

    def test_a_phone_that_reads_nothing_is_disconnected_and_others_are_not_affected(self):
        bad, good = Phone(self), Phone(self)
        self.connected(bad, good)
        bad.do("ignore")
        message = {"v": 1, "id": "a", "type": "b", "body": {"text": "x" * 2_000_000}}
        before = self.memory_mib()
        with self.assertRaisesRegex(Refused, "直连会话已断开"):
            for _ in range(100):
                self.korvel.call("p2p_send_zelvo", peer=bad.id, msg=message)
        self.answers(good)
        # Korvel must not keep the 200 MB that were sent. AddressSanitizer frees memory later, so its limit is higher.
        self.assertLess(self.memory_mib() - before, 150 if "sanitize" not in str(runner) else 400)
        event = self.korvel.wait_for("p2p://session", where=lambda event: event["kind"] != "handshake")
        self.assertIn("the phone doesn't read", event["detail"])

    def test_lines_up_to_4_mib_pass_and_longer_ones_end_the_session(self):
        bad, good = Phone(self), Phone(self)
        self.connected(bad, good)
        start, end = '{"v":1,"id":"a","type":"b","body":{"text":"', '"}}'
        room = 4_194_304 - len(start) - len(end)
        for _ in range(20):
            bad.do("write", text=start)
            bad.do("write", text="x", times=room)
            bad.do("write", text=end + "\n")
        self.answers(good)
        for _ in range(20):
            self.assertEqual(len(self.korvel.wait_for("p2p://zelvo")["msg"]["body"]["text"]), room)

        bad.do("write", text="x", times=4_194_305)
        event = self.korvel.wait_for("p2p://session", where=lambda event: event["kind"] == "read_error")
        self.assertIn("控制流单帧超出上限", event["detail"])
        self.answers(good)

    def test_the_page_gets_few_events_about_refused_phones_that_keep_trying(self):
        stranger, good = Phone(self), Phone(self)
        self.connected(good)
        for _ in range(200):
            stranger.connect(self.desktop)
        self.answers(good)
        refused = [event for event in self.korvel.events("p2p://peer") if not event["accepted"]]
        self.assertIn(len(refused), range(10, 60))


if __name__ == "__main__":
    unittest.main()
