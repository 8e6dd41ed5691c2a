import hashlib
import io
import json
import pathlib
import shlex
import shutil
import subprocess
import tarfile
import unittest

import local_network
from codex import AppServer, program, run_codex
from korvel import Korvel
from service import ServiceTest


def age(arguments, password):
    """Runs `age` in a terminal, because it reads passwords only from one. It asks for a new password twice."""
    command = ["script", "--quiet", "--return", "--command", shlex.join(["age", *map(str, arguments)]), "/dev/null"]
    return subprocess.run(command, input=f"{password}\n" * 2, text=True, stdout=subprocess.DEVNULL).returncode


def text_of(value):
    return json.dumps(value, ensure_ascii=False, separators=(",", ":"))


def name_of(value):
    """Returns the hash that identifies this content on every device."""
    text = json.dumps(value, ensure_ascii=False, separators=(",", ":"), sort_keys=True)
    return "sha256:" + hashlib.sha256(text.encode()).hexdigest()


class Phone:
    """Plays Korvel on a phone. It packs conversations with Python and age, and transfers them with curl."""

    def __init__(self, folder):
        self.folder = pathlib.Path(folder)
        self.folder.mkdir()

    def scan(self, offer):
        self.code = json.loads(offer["qrPayload"])
        return self

    def ask(self, path, *options, token=None):
        """Sends a request. Returns the status and the body of the response."""
        answer = subprocess.run(
            ["curl", "-sS", "-w", "%{http_code}", "-H", f"authorization: Bearer {token or self.code['token']}",
             f"{self.code['endpoints'][0]}/v1/chat-transfer/{path}", *options],
            stdout=subprocess.PIPE, check=True).stdout
        return int(answer[-3:]), answer[:-3]

    def fetch(self):
        """Downloads the only package that the computer offers. Returns its files by name."""
        package, = json.loads(self.ask("manifest")[1])["packages"]
        sealed, archive = self.folder / "sealed", self.folder / "archive.tar"
        self.ask(f"package/{package['id']}", "-o", sealed)
        assert hashlib.sha256(sealed.read_bytes()).hexdigest() == package["sha256"]
        assert age(["-d", "-o", archive, sealed], self.code["password"]) == 0
        subprocess.run(["tar", "-tf", archive], check=True, stdout=subprocess.DEVNULL)
        assert self.ask(f"complete/{package['id']}", "-X", "POST")[0] == 204
        with tarfile.open(archive) as files:
            return {file.name: files.extractfile(file).read() for file in files}

    def send(self, name, files):
        archive, sealed = self.folder / "archive.tar", self.folder / "sealed"
        with tarfile.open(archive, "w") as packed:
            for path, content in files.items():
                entry = tarfile.TarInfo(path)
                entry.size = len(content)
                packed.addfile(entry, io.BytesIO(content))
        assert age(["-p", "-o", sealed, archive], self.code["password"]) == 0
        return self.ask(f"upload/{name}", "--data-binary", f"@{sealed}")


def continued(files, *texts):
    """Returns the package after the user has continued its conversation with these texts."""
    conversation = json.loads(files["portable/conversation.json"])
    events = conversation["events"]
    for text in texts:
        payload = {"text": text}
        events.append(events[-1] | {
            "eventId": f"evt_{text}", "parentEventIds": [events[-1]["eventId"]], "sequence": len(events) + 1,
            "kind": "user.message", "payload": payload, "contentHash": name_of(payload)})
    return packed(files, conversation)


def begun_by_the_assistant(files, text):
    """Returns the package with a new conversation, which consists of this message of the assistant."""
    conversation = json.loads(files["portable/conversation.json"])
    payload = {"text": text}
    conversation["conversationId"] = "conv_begun"
    conversation["events"] = [conversation["events"][0] | {
        "conversationId": "conv_begun", "kind": "codex.assistant-message", "payload": payload,
        "contentHash": name_of(payload)}]
    return packed(files, conversation)


def packed(files, conversation):
    events = conversation["events"]
    conversation["heads"] = [events[-1]["eventId"]]
    conversation["snapshotId"] = name_of({
        "formatVersion": 1, "conversationId": conversation["conversationId"],
        "events": [{key: event[key] for key in ("eventId", "parentEventIds", "contentHash")} for event in events],
        "blobs": [{key: blob[key] for key in ("sha256", "bytes")} for blob in conversation["blobs"]]})

    files = files | {"portable/conversation.json": text_of(conversation).encode(),
                     "portable/events.jsonl": "".join(text_of(event) + "\n" for event in events).encode()}
    manifest = json.loads(files.pop("manifest.json")) | {
        "conversationId": conversation["conversationId"], "snapshotId": conversation["snapshotId"], "packageId": ""}
    manifest["files"] = [{"path": path, "sha256": hashlib.sha256(content).hexdigest(), "bytes": len(content)}
                         for path, content in sorted(files.items())]
    manifest["packageId"] = name_of(manifest)
    return files | {"manifest.json": text_of(manifest).encode()}


class ChatTransfer(ServiceTest):
    def setUp(self):
        super().setUp()
        (self.programs / "codex").symlink_to(program())
        self.environment |= {"HTTPS_PROXY": "http://127.0.0.1:9", "TMPDIR": str(self.home / "tmp")}
        self.relay = {"baseUrl": self.service.address + "/v1", "apiKey": "token", "model": "gpt-5.5",
                      "providerId": "relay", "providerName": "Korvel"}
        self.prepare(self.environment, self.korvel)
        self.phone = Phone(self.home / "phone")

    def prepare(self, environment, korvel):
        for folder in ("tmp", "work"):
            pathlib.Path(environment["HOME"], folder).mkdir()
        korvel.call("apply_relay_config", config=self.relay)

    def talk(self, *input):
        with AppServer(self.environment) as codex:
            thread = codex.talk(self.home / "work", *input)
            codex.say(thread, "and again")
        self.list(self.environment, thread)
        return thread

    def list(self, environment, *threads):
        """Stores which threads the Codex app lists, as the app itself does."""
        pathlib.Path(environment["CODEX_HOME"], ".codex-global-state.json").write_text(json.dumps(
            {"local-projects": {}, "thread-project-assignments": {}, "projectless-thread-ids": threads}))

    def sent(self, thread, compatibility="lossless-converted"):
        """Sends the thread to the phone. Returns the files of its package, and the texts of its messages."""
        offer = self.korvel.call("start_codex_chat_transfer", threadIds=[thread], accountId="u1")
        files = self.phone.scan(offer).fetch()
        conversation = json.loads(files["portable/conversation.json"])
        self.assertEqual(conversation["compatibility"], compatibility)
        return files, [event["payload"]["text"] for event in conversation["events"]]

    def temporary_files(self):
        return list((self.home / "tmp").iterdir())

    def test_a_conversation_with_a_picture_continues_in_another_codex(self):
        picture = self.home / "work/red picture.png"
        subprocess.run(["convert", "-size", "40x30", "xc:red", picture], check=True)
        self.talk("look at this", {"type": "localImage", "path": str(picture)},
                  {"type": "image", "url": "data:image/png;base64," + "A" * (5 << 20)})
        # Add an item of a type that Korvel doesn't know, as a newer Codex might do.
        rollout, = self.codex_home.glob("sessions/*/*/*/*")
        with rollout.open("a") as file:
            file.write(text_of({"type": "event_msg", "payload": {
                "type": "item_completed", "item": {"type": "Verdict", "text": "It is red."}}}) + "\n")
        thread, = self.korvel.call("list_codex_transfer_threads")
        offer = self.korvel.call("start_codex_chat_transfer", threadIds=[thread["id"]], accountId="u1")
        files = self.phone.scan(offer).fetch()
        self.assertIn(picture.read_bytes(), files.values())
        self.assertIn(b"It is red.", files["portable/events.jsonl"])
        status = self.korvel.call("codex_chat_transfer_status", sessionId=offer["sessionId"])
        self.assertEqual((status["status"], status["completed"]), ("completed", 1))
        self.assertEqual(self.korvel.quit(), 0)
        self.assertEqual(self.temporary_files(), [])

        # The other computer's Codex belongs to a version manager, which looks for it below the home folder.
        other_home = self.home / "other"
        (other_home / ".volta").mkdir(parents=True)
        (other_home / ".volta/codex").symlink_to(program())
        (self.programs / "codex").unlink()
        self.program("codex", 'exec "${VOLTA_HOME:-$HOME/.volta}/codex" "$@"')
        environment = self.environment | {"HOME": str(other_home), "CODEX_HOME": str(other_home / ".codex")}
        other = Korvel(environment)
        self.addCleanup(other.quit)
        self.prepare(environment, other)
        self.phone.scan(other.call("start_codex_chat_receive", accountId="u1"))

        def receive(name, files):
            self.assertEqual(self.phone.send(name, files)[0], 200)
            self.assertEqual(other.wait_for("codex-chat-transfer-received")["id"], name)

        def add(name):
            report = other.call("import_received_chatpack", uploadId=name, workDir=str(other_home / "work"))
            return report["outcome"], report["importedThreadId"]

        receive("first", files)
        self.assertEqual(other.call("preview_received_chatpack", uploadId="first")["title"], "look at this")
        outcome, imported = add("first")
        self.assertEqual(outcome, "added")
        self.assertEqual(add("first"), ("unchanged", imported))
        with AppServer(environment) as codex:
            codex.ask("thread/resume", threadId=imported)
            codex.say(imported, "go on")
            listed = codex.ask("thread/list", limit=9)["data"]
        # Codex imports nothing that comes before the user's first text. This conversation begins with a picture, so
        # Korvel has put the title in front of it, as the user's first message.
        self.assertEqual([(thread["id"], thread["preview"]) for thread in listed], [(imported, "look at this")])
        self.assertEqual(add("first"), ("newer_kept", imported))
        self.list(environment, imported)
        returned = self.phone.scan(other.call("start_codex_chat_transfer", threadIds=[imported], accountId="u1")).fetch()
        self.assertIn(picture.read_bytes(), returned.values())
        self.assertTrue(returned["portable/events.jsonl"].startswith(files["portable/events.jsonl"]))
        self.phone.scan(other.call("start_codex_chat_receive", accountId="u1"))

        # Codex removes spaces at the ends of messages. Korvel must still recognise the conversation.
        receive("branch", continued(files, " said on the phone "))
        outcome, branch = add("branch")
        self.assertEqual(outcome, "branch_created")
        self.assertEqual(add("branch"), ("unchanged", branch))
        # A power cut can empty Codex's list of imported conversations. Codex can't import anything then, so Korvel has
        # to repair the list.
        imports = other_home / ".codex/external_agent_session_imports.json"
        self.assertTrue(imports.read_text())
        imports.write_text("")
        receive("newer", continued(files, " said on the phone ", "and more"))
        self.assertEqual(add("newer")[0], "updated")

        # Codex doesn't import a message of the assistant at the start of a conversation. Korvel must notice that this
        # message is missing, although the user's message after it has the same text.
        receive("echo", continued(begun_by_the_assistant(files, "hello"), "hello"))
        outcome, echo = add("echo")
        self.assertEqual((outcome, add("echo")), ("added", ("unchanged", echo)))
        with AppServer(environment) as codex:
            turns = codex.ask("thread/read", threadId=echo, includeTurns=True)["thread"]["turns"]
        self.assertEqual(json.dumps(turns).count('"text": "hello"'), 2)

    def test_edited_and_forked_threads_are_sent_with_their_history_and_pictures(self):
        picture = self.home / "work/red.png"
        subprocess.run(["convert", "-size", "40x30", "xc:red", picture], check=True)
        red = picture.read_bytes()
        thread = self.talk("look at this", {"type": "localImage", "path": str(picture)})
        self.sent(thread)
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=thread)
            codex.say(thread, "wrong")
            turns = codex.ask("thread/read", threadId=thread, includeTurns=True)["thread"]["turns"]
            codex.ask("thread/revert", threadId=thread, beforeTurnId=turns[1]["id"])
            codex.say(thread, "right")
            fork = codex.ask("thread/fork", threadId=thread)["thread"]["id"]
            empty = codex.talk(self.home / "work", "taken back")
            turn, = codex.ask("thread/read", threadId=empty, includeTurns=True)["thread"]["turns"]
            codex.ask("thread/revert", threadId=empty, beforeTurnId=turn["id"])
        said = ["look at this", "You said: look at this", "right", "You said: right"]
        # The message contained a red picture. Now make the picture's file blue: Korvel must still transfer the red one.
        subprocess.run(["convert", "-size", "40x30", "xc:blue", picture], check=True)
        files, texts = self.sent(thread)
        self.assertEqual(texts, said)
        self.assertIn(red, files.values())
        self.assertEqual(self.sent(fork)[1], said)
        picture.unlink()

        self.phone.scan(self.korvel.call("start_codex_chat_receive", accountId="u1"))
        self.assertEqual(self.phone.send("same", files)[0], 200)
        report = self.korvel.call("import_received_chatpack", uploadId="same", workDir=str(self.home / "work"))
        self.assertEqual((report["outcome"], report["importedThreadId"]), ("unchanged", thread))

        refusal = self.refusal_of(self.korvel.call, "start_codex_chat_transfer", threadIds=[thread, empty], accountId="u1")
        self.assertEqual(refusal, "“taken back”：这条聊天尚无可迁移内容。")

        # Korvel keeps a copy of the pictures until their conversation is deleted.
        kept = self.codex_home / ".korvel-attachments"
        self.assertEqual({folder.name for folder in kept.iterdir()}, {thread, fork})
        with AppServer(self.environment) as codex:
            codex.ask("thread/delete", threadId=fork)
        self.stop_korvel()
        self.assertEqual(len(self.korvel.call("list_codex_transfer_threads")), 1)
        self.eventually(lambda: [folder.name for folder in kept.iterdir()] == [thread])
        shutil.rmtree(kept)
        self.assertEqual(self.sent(thread, "native-compatible")[1], said)

    def test_without_the_codex_app_threads_from_the_terminal_are_sent(self):
        with AppServer(self.environment) as codex:
            thread = codex.talk(self.home / "work", "hello")
        script = run_codex(self.environment, "exec", "--skip-git-repo-check", "by a script")
        self.assertEqual(script.returncode, 0, script.stderr)
        listed, = self.korvel.call("list_codex_transfer_threads")
        self.assertEqual((listed["id"], listed["groupKind"], listed["groupDisplayCwd"]), (thread, "folder", "~/work"))
        self.assertEqual(self.sent(thread)[1], ["hello", "You said: hello"])

        (self.codex_home / ".codex-global-state.json").write_text("")
        self.assertEqual(self.refusal_of(self.korvel.call, "list_codex_transfer_threads"),
                         "暂时无法读取本机聊天列表,请重新打开当前工具后再试。")

    def test_untrusted_requests_and_packages_are_refused_and_leave_no_files(self):
        self.talk("hello")
        thread, = self.korvel.call("list_codex_transfer_threads")
        offer = self.korvel.call("start_codex_chat_transfer", threadIds=[thread["id"]], accountId="u1")
        self.phone.scan(offer)
        self.assertEqual(self.phone.ask("manifest", token="0" * 64)[0], 401)
        self.assertEqual(self.phone.ask("package/p01")[0], 404)
        self.assertEqual(self.phone.ask("upload/a", "-d", "x")[0], 404)
        files = self.phone.fetch()
        self.assertEqual(self.phone.ask("manifest")[0], 410)

        self.phone.scan(self.korvel.call("start_codex_chat_receive", accountId="u1"))
        self.assertEqual(self.korvel.call("codex_chat_transfer_status", sessionId=offer["sessionId"])["status"], "expired")
        for name, body, status in (("Upper", "x", 400), ("a" * 81, "x", 400), ("empty", "", 400)):
            self.assertEqual(self.phone.ask(f"upload/{name}", "-d", body)[0], status, name)
        # This package was encrypted with the password of an earlier transfer.
        self.assertEqual(self.phone.ask("upload/locked", "--data-binary", f"@{self.phone.folder}/sealed")[0], 200)
        changed = files["portable/events.jsonl"].replace(b"hello", b"hullo")
        self.assertEqual(self.phone.send("changed", files | {"portable/events.jsonl": changed})[0], 200)
        for name, problem in (("locked", "迁移密码不正确,或文件已经损坏。"), ("changed", "迁移文件校验失败,无法导入。")):
            refusal = self.refusal_of(self.korvel.call, "import_received_chatpack", uploadId=name,
                                      workDir=str(self.home / "work"))
            self.assertEqual(refusal, problem, name)
        session, = self.temporary_files()
        self.assertEqual({file.name for file in (session / "inbox").iterdir()}, {"changed", "locked"})

        with AppServer(self.environment) as codex:
            self.assertEqual(len(codex.ask("thread/list", limit=9)["data"]), 1)
        self.assertTrue(self.korvel.call("cancel_codex_chat_transfer", sessionId=self.phone.code["sessionId"]))
        self.assertEqual(self.temporary_files(), [])

        self.korvel.start("start_codex_chat_transfer", threadIds=[thread["id"]], accountId="u1")
        self.eventually(lambda: list((self.home / "tmp").glob("*/payload/manifest.json")))
        self.korvel.start("plugin:process|exit", code=0)
        self.stop_korvel()
        self.assertEqual(self.temporary_files(), [])


if __name__ == "__main__":
    program()  # Download Codex first: the network that the test enters has no internet.
    local_network.enter()
    unittest.main()
