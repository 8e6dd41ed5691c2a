"""From end to end: a phone lets the real Codex work on the computer, through the real window."""

import base64
import hashlib
import json
import re
import unittest
import uuid

from codex import AppServer, program
from desktop import DesktopTest
from phone import Phone, hello
from window import ServiceWindowTest

# A white image of one pixel.
picture = ("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4"
           "AAAAAElFTkSuQmCC")


class PhoneApp:
    """Plays the app on a phone."""

    def __init__(self, test, key, device):
        self.phone, self.device, self.messages = Phone(test, key), device, []

    def connect(self, desktop):
        self.phone.connect(desktop, hello)
        return self.ask("hello", "hello", protocolMajor=1, protocolMinor=5, role="mobile", deviceId=self.device,
                        runtimeId="r1", features=[])

    def ask(self, kind, answer, /, **body):
        """Sends a request. Returns the body of the response, which must be of the type `answer`."""
        asked = self.phone.send(kind, body)["id"]
        message = self.wait(lambda message: message.get("replyTo") == asked)
        assert message["type"] == answer, message
        return message["body"]

    def wait(self, wanted):
        """Returns the next message for which `wanted` is true. Keeps the messages before it for later calls."""
        for message in self.messages:
            if wanted(message):
                self.messages.remove(message)
                return message
        while not wanted(message := self.phone.next("message")["message"]):
            self.messages.append(message)
        return message

    def wait_for_state(self, operation, state):
        return self.wait(lambda message: message["type"] == "turn.state" and
                         message["body"]["operationId"] == operation and message["body"]["state"] == state)["body"]

    def submit(self, prompt, **more):
        return self.ask("turn.submit", "turn.accepted", clientOperationId=str(uuid.uuid4()),
                        projectId="zelvo.scratch", prompt=prompt, **more)

    def decide(self, decision):
        """Answers Codex's next request for approval. Returns the lines of its summary."""
        asked = self.wait(lambda message: message["type"] == "approval.state" and
                          message["body"]["state"] == "pending")["body"]
        self.ask("approval.resolve", "approval.state", approvalId=asked["approvalId"], clientOperationId="c",
                 decision=decision)
        return asked["summary"].split("\n")

    def timeline(self, thread):
        events = []
        while True:
            page = self.ask("timeline.get", "timeline.page", threadId=thread, afterSeq=len(events), limit=500)
            events += page["events"]
            if not page["hasNewer"]:
                assert [event["seq"] for event in events] == list(range(1, len(events) + 1))
                return events


class PhoneWork(DesktopTest, ServiceWindowTest):
    def setUp(self):
        super().setUp()
        # Imitate logind, which Korvel asks to keep the computer awake.
        self.mock_service("logind")
        self.environment["HTTPS_PROXY"] = "http://127.0.0.1:9"
        self.keys = {"phone-1": "07" * 32, "phone-2": "09" * 32}
        for device, key in self.keys.items():
            phone = Phone(self, key)
            self.service.control("phone", phone="13800138000", endpointId=phone.id, label="Pixel", phoneDeviceId=device)
            phone.end()

    def let_phones_in(self):
        self.sign_in()
        self.program("codex", f'exec {program()} "$@"')
        self.window.press("Zelvo")
        # Wait until the page is complete, because its switches move while it loads.
        self.wait_for("解除绑定")
        self.wait_for("还没有发现本机项目")
        scratch = "[role=switch][aria-label='允许手机开其他会话']"
        self.window.click(scratch)
        self.window.text(scratch + "[aria-checked=true]")
        self.window.click("[role=switch][aria-label='接收手机任务']")
        self.window.press("确认开启")
        self.wait_for("手机可以连接这台电脑")

    def desktop(self):
        """Returns the computer's address, which Korvel has reported to the account service."""
        def reports():
            return self.service.requests("/api/remote/p2p/desktop-addr")
        addr = json.loads(self.eventually(reports)[-1].body)["addr"]
        return {"addr": addr, "endpointId": addr["id"]}

    def connect(self, device="phone-1"):
        app = PhoneApp(self, self.keys[device], device)
        app.connect(self.desktop())
        return app

    def test_a_phone_sends_a_picture_allows_a_step_and_sees_all_of_it(self):
        self.let_phones_in()
        app = self.connect()
        self.wait_for("1 台手机已连接")
        self.assertEqual(app.ask("directory.get", "directory.snapshot")["projects"],
                         [{"id": "zelvo.scratch", "name": "其他会话"}])

        # Codex fails at its first start, as if another program had just taken its port.
        self.program("codex", f'case "$*" in *--listen*) mkdir ~/began 2>/dev/null && exit 1;; esac; exec {program()} "$@"')
        data = base64.b64decode(picture)
        app.phone.do("upload", id="u1", base64=picture)
        app.phone.next("uploaded")
        stored = app.ask("attachment.upload", "attachment.stored", uploadId="u1", name="a.png", mime="image/png",
                          size=len(data), digest="sha256:" + hashlib.sha256(data).hexdigest())
        turn = app.submit("ask: echo done > a.txt", attachmentIds=[stored["attachmentId"]])
        thread, operation = turn["threadId"], turn["operationId"]
        summary, folder = app.decide("approved")
        self.assertEqual(summary, "运行命令：/bin/bash -lc 'echo done > a.txt'")
        self.assertTrue(folder.startswith(f"文件夹：{self.home}"), folder)
        app.wait_for_state(operation, "succeeded")
        events = app.timeline(thread)
        kinds = [event["kind"] for event in events]
        for kind in "approval.pending", "approval.resolved", "codex.tool-completed", "codex.assistant-message":
            self.assertIn(kind, kinds)
        self.assertEqual((kinds[0], kinds[-1]), ("user.message", "operation.succeeded"))
        self.assertIn('"type":"input_image"', self.service.requests("/v1/responses")[-1].body)

        patch = "*** Begin Patch\n*** Update File: a.txt\n*** Move to: /var/b.txt\n@@\n-done\n+gone\n*** End Patch"
        operation = app.submit(f"run: apply_patch <<'EOF'\n{patch}\nEOF", threadId=thread)["operationId"]
        self.assertEqual(app.decide("denied"), ["移动 1 个文件（a.txt → /var/b.txt）", folder + "、/var"])
        app.wait_for_state(operation, "succeeded")
        events = app.timeline(thread)

        # The phone loses its connection during a turn. It then asks for all events after the last one that it knows.
        operation = app.submit("slow: 60", threadId=thread)["operationId"]
        app.wait_for_state(operation, "running")
        app.phone.end()
        app = self.connect()
        page = app.ask("thread.subscribe", "timeline.page", threadId=thread, afterSeq=len(events))
        last = page["endSeq"]
        app.wait_for_state(operation, "succeeded")
        events = app.timeline(thread)
        self.assertEqual(events[-1]["kind"], "operation.succeeded")
        followed = [message["body"]["seq"] for message in app.messages if message["type"] == "timeline.event"]
        self.assertEqual(followed, list(range(last + 1, last + 1 + len(followed))))

    def test_six_turns_run_at_once_and_a_second_phone_sees_the_same(self):
        self.let_phones_in()
        app, other = self.connect(), self.connect("phone-2")
        self.service.clear_requests()
        turns = [app.submit(f"slow: {words}") for words in range(20, 26)]
        self.assertEqual(len({turn["threadId"] for turn in turns}), 6)
        for turn in turns:
            app.wait_for_state(turn["operationId"], "succeeded")
            self.assertEqual(app.timeline(turn["threadId"]), other.timeline(turn["threadId"]))
        runs = {}
        for request in self.service.requests("/v1/responses"):
            for words in re.findall(r"slow: (\d+)", request.body)[:1]:
                runs.setdefault(words, set()).add(request.headers["x-korvel-zelvo-run"])
        self.assertEqual(sorted(runs), [str(words) for words in range(20, 26)])
        self.assertEqual(len(set.union(*runs.values())), 6, runs)

    def test_a_phone_misses_no_event_when_a_new_message_replaces_a_waiting_one(self):
        self.let_phones_in()
        app = self.connect()
        turn = app.submit("slow: 200")
        thread = turn["threadId"]
        app.wait_for_state(turn["operationId"], "running")
        page = app.ask("thread.subscribe", "timeline.page", threadId=thread, afterSeq=0)
        failing, waiting = app.submit("status: 400 no", threadId=thread), app.submit("later", threadId=thread)
        app.wait_for_state(failing["operationId"], "indeterminate")
        newest = app.submit("instead", threadId=thread)
        app.wait_for_state(waiting["operationId"], "cancelled")
        app.wait_for_state(newest["operationId"], "succeeded")
        events = app.timeline(thread)
        followed = [message["body"]["seq"] for message in app.messages if message["type"] == "timeline.event"]
        self.assertEqual(followed, [event["seq"] for event in events[page["endSeq"]:]][:len(followed)])
        self.assertNotIn("sync.gap", [message["type"] for message in app.messages])
        self.assertIn("operation.cancelled", [event["kind"] for event in events])

    def test_a_phone_continues_a_conversation_that_is_open_on_the_computer(self):
        self.let_phones_in()
        app = self.connect()
        folder = self.home / "Documents/Codex/2026-01-01"
        folder.mkdir(parents=True)
        with AppServer(self.environment) as codex:
            at_home = codex.talk(folder, "begun at home")
            turn_at_home = codex.start_turn(at_home, "slow: 2000")
            for reason in "local_writer_still_active", "local_writer_needs_choice":
                turn = app.submit("go on", codexThreadId=at_home)
                app.wait_for_state(turn["operationId"], "failed")
                end = app.timeline(turn["threadId"])[-1]
                self.assertEqual(end["payload"]["reasonCode"], reason)
                if reason == "local_writer_still_active":
                    codex.ask("turn/interrupt", threadId=at_home, turnId=turn_at_home)
                    codex.wait_for(lambda message: message.get("method") == "turn/completed")
            turn = app.submit("go on", codexThreadId=at_home, forkOnWriterConflict=True)
            app.wait_for_state(turn["operationId"], "succeeded")
        events = app.timeline(turn["threadId"])
        self.assertIn("thread.forked", [event["kind"] for event in events])
        self.assertNotIn(str(self.home), json.dumps([event for event in events if event["kind"] == "codex.notice"]))
        self.assertIn("begun at home", self.service.requests("/v1/responses")[-1].body)

    def test_a_phone_continues_its_thread_after_korvel_was_killed(self):
        self.let_phones_in()
        app = self.connect()
        turn = app.submit("slow: 2000")
        thread, operation = turn["threadId"], turn["operationId"]
        app.wait_for_state(operation, "running")
        app.wait_for_state(operation, "running")
        self.window.process.kill()
        self.quit()
        app.phone.end()
        self.service.clear_requests()
        self.wait_for("服务已开启")
        app = self.connect()
        (known,) = app.ask("directory.get", "directory.snapshot")["threads"]
        self.assertEqual((known["id"], known["state"], known["latestOperation"]["state"]),
                         (thread, "indeterminate", "indeterminate"))
        operation = app.submit("hello", threadId=thread)["operationId"]
        app.wait_for_state(operation, "succeeded")
        kinds = [event["kind"] for event in app.timeline(thread)]
        self.assertIn("operation.indeterminate", kinds)
        self.assertEqual(kinds[-1], "operation.succeeded")


if __name__ == "__main__":
    unittest.main()
