import base64
import json
import unittest

from codex import AppServer
from korvel import Refused
from service import ServiceTest
from zelvo import ProjectTest

PNG = base64.b64decode("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4AAAAAElFTkSuQmCC")


class ZelvoCodexThreads(ServiceTest, ProjectTest):
    """Korvel reads threads that the real Codex has written."""

    def setUp(self):
        super().setUp()
        self.connect_codex()

    def listed(self):
        return [(thread["title"], thread["status"]) for thread in self.call("codex_threads", projects=self.projects)]

    def history(self, thread):
        """Returns (who, text or title, names of the pictures) for each item of the thread's history."""
        return [(item["kind"].split(".")[1], item["payload"].get("text", item["payload"].get("title")),
                 [media["name"] for media in item["payload"].get("media", ())])
                for item in self.call("codex_thread_history", codexThreadId=thread, projects=self.projects)["events"]]

    def test_messages_and_tool_calls_appear_with_their_pictures(self):
        picture = self.work / "a b.png"
        picture.write_bytes(PNG)
        draw = {"type": "function_call", "namespace": "image_gen", "name": "imagegen", "call_id": "drawn",
                "arguments": json.dumps({"prompt": "a cat"})}
        patch = {"type": "custom_tool_call", "name": "apply_patch", "call_id": "c",
                 "input": "*** Begin Patch\n*** Add File: new.txt\n+hi\n*** End Patch"}
        with AppServer(self.environment) as codex:
            thread = codex.talk(self.work, "look", {"type": "localImage", "path": str(picture)})
            for text in ("run: cat new.txt", "items: " + json.dumps([patch]), "items: " + json.dumps([draw])):
                codex.say(thread, text)
            self.assertEqual(self.listed(), [("look", "idle")])
            self.assertEqual(self.call("codex_writer_state", codexThreadId=thread), "local_writer_idle")

            codex.ask("turn/start", threadId=thread, input=[{"type": "text", "text": "slow: 1000"}])
            self.eventually(lambda: self.call("codex_writer_state", codexThreadId=thread) == "local_running")
            self.assertEqual(self.listed(), [("look", "running")])
            self.assertEqual(self.call("running_codex_threads"), [{"codexThreadId": thread, "title": "look"}])
        self.assertEqual(self.call("codex_writer_state", codexThreadId=thread), "writable")

        history = self.history(thread)
        self.assertEqual(history[0], ("message", "look", ["a b.png"]))
        self.assertEqual([text for who, text, _ in history if who == "tool-completed"], ["已读取 new.txt", "编辑了 1 个文件"])
        self.assertIn(("assistant-message", "", ["drawn.png"]), history)

        # When a phone continues this thread, it can also get the pictures, as long as phones may open the project.
        self.adopt(thread)
        page = self.call("timeline_page", input={"threadId": "t1", "afterSeq": 0}, projects=self.projects)
        media = [media for event in page["events"] for media in event["payload"].get("media", ())]
        self.assertEqual([file["name"] for file in media], ["a b.png", "drawn.png"])
        self.assertEqual(self.call("codex_media", handle=media[0]["handle"], projects=self.projects), media[0])
        with self.assertRaisesRegex(Refused, "^这个文件当前无法访问$"):
            self.call("codex_media", handle=media[0]["handle"], projects=[])

    def test_a_fork_replaces_its_thread(self):
        with AppServer(self.environment) as codex:
            first = codex.talk(self.work, "begin")
            self.adopt(first)
            self.assertEqual([kind for _, kind, _ in self.events()], ["user.message", "codex.assistant-message"])

            fork = codex.ask("thread/fork", threadId=first)["thread"]["id"]
            codex.say(fork, "go on")
            self.assertEqual(self.listed(), [("go on", "idle")])
            self.assertEqual([text for _, text, _ in self.history(fork)],
                             ["begin", "You said: begin", "go on", "You said: go on"])
            self.call("rebind_codex_thread_after_fork", threadId="t1", codexThreadId=fork)
            self.assertEqual(self.listed(), [])
            self.assertEqual(self.call("codex_writer_state", threadId="t1"), "local_writer_idle")

            shown = lambda: self.call("directory_threads", phoneDeviceId="phone")[0]
            self.assertEqual((shown()["title"], "archivedAt" in shown()), ("go on", False))
            codex.ask("thread/archive", threadId=fork)
            self.assertIn("archivedAt", shown())


if __name__ == "__main__":
    unittest.main()
