"""What happens to Codex's threads: when archived ones are deleted (src/commands/sessions), and when the service is
switched on or off (src/commands/codex/threads)."""

import contextlib
import json
import os
import re
import shlex
import sqlite3
import subprocess
import unittest
from unittest import mock

from codex import AppServer, program, run_codex
from service import ServiceTest


class CodexSessions(ServiceTest):
    def setUp(self):
        super().setUp()
        (self.programs / "codex").symlink_to(program())
        self.environment["HTTPS_PROXY"] = "http://127.0.0.1:9"
        self.work = self.home / "work"
        self.work.mkdir()

    def use_provider(self, name, model="gpt-5.5"):
        """Configures Codex with a provider of the user's own."""
        self.write(".codex/config.toml", f"""
            model = "{model}"
            model_provider = "{name}"
            openai_base_url = "{self.service.address}/v1"
            [model_providers.{name}]
            name = "{name}"
            base_url = "{self.service.address}/v1"
            wire_api = "responses"
            experimental_bearer_token = "token"
        """)

    def talk(self, *texts):
        with AppServer(self.environment) as codex:
            return [codex.talk(self.work, text) for text in texts]

    def listed(self):
        with AppServer(self.environment) as codex:
            return {thread["id"] for thread in codex.ask("thread/list", limit=50)["data"]}

    def archive(self, *texts):
        threads = self.talk(*texts)
        for thread in threads:
            self.assertEqual(run_codex(self.environment, "archive", thread).returncode, 0)
        return threads

    def replace_codex(self, script):
        (self.programs / "codex").unlink()
        self.program("codex", f'[ "$1" = delete ] || exec {program()} "$@"\n{script}')

    def test_archived_conversations_are_deleted_by_codex_itself(self):
        self.use_provider("old")
        kept, = self.talk("keep me")
        first, second, third = self.archive("one", "two", "three")
        # Edit a conversation. Codex then stores it in several files, and all of them have to be deleted.
        with AppServer(self.environment) as codex:
            edited = codex.talk(self.work, "edited")
            codex.say(edited, "wrong")
            codex.remove_last_turn(edited)
        self.assertEqual(run_codex(self.environment, "archive", edited).returncode, 0)
        scan = self.korvel.call("scan_codex_archives")
        self.assertTrue(scan["env"]["ready"], scan["env"])
        group, = scan["projects"]
        self.assertEqual((group["displayCwd"], {item["title"] for item in group["sessions"]}),
                         ("~/work", {"one", "two", "three", "edited"}))
        folder = self.codex_home / "archived_sessions"
        self.assertEqual(scan["totalBytes"], sum(file.stat().st_size for file in folder.iterdir()))

        report = self.korvel.call("delete_codex_archives", ids=[first, edited, kept, "unknown"])
        self.assertEqual((set(report["deletedIds"]), report["failed"]), ({first, edited}, None))
        self.assertEqual([event["done"] for event in self.korvel.events("codex-cleanup")], [0, 1, 2])
        self.assertEqual(len(list(folder.iterdir())), 2)

        # This Codex reports success, but deletes nothing.
        self.replace_codex("exit 0")
        report = self.korvel.call("delete_codex_archives", ids=[second, third])
        self.assertEqual((report["deletedIds"], report["failed"]["id"], report["failed"]["fileGone"]), ([], second, False))

        # The user cancels while Codex deletes the first thread.
        self.replace_codex(f'echo >{self.home}/deleting; while [ -e {self.home}/deleting ]; do sleep 0.05; done; exec {program()} "$@"')
        answer = self.korvel.start("delete_codex_archives", ids=[second, third])
        self.eventually((self.home / "deleting").exists)
        self.korvel.call("cancel_codex_cleanup")
        (self.home / "deleting").unlink()
        report = answer.result()
        self.assertEqual((report["deletedIds"], report["cancelled"]), ([second], True))
        self.assertEqual(self.korvel.call("scan_codex_archives")["totalCount"], 1)
        self.assertEqual(self.listed(), {kept})

        # While Codex deletes the first thread, the user takes the second one out of the archive.
        fourth, = self.archive("four")
        self.replace_codex(f'{program()} unarchive {fourth}; exec {program()} "$@"')
        report = self.korvel.call("delete_codex_archives", ids=[third, fourth])
        self.assertEqual((report["deletedIds"], report["failed"]), ([third], None))
        self.assertEqual(self.listed(), {kept, fourth})

        # Codex was killed while it archived an edited conversation: only one of the two files is in the archive.
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=fourth)
            codex.say(fourth, "wrong")
            codex.remove_last_turn(fourth)
            codex.say(fourth, "right")
        file, = self.codex_home.glob(f"sessions/**/*{fourth}.jsonl")
        file.rename(folder / file.name)
        self.assertEqual(self.korvel.call("scan_codex_archives")["totalCount"], 0)
        self.assertEqual(self.korvel.call("delete_codex_archives", ids=[fourth])["deletedIds"], [])
        self.assertEqual(self.listed(), {kept, fourth})

    def test_forks_and_sub_agents_do_not_stop_a_deletion(self):
        self.use_provider("old")
        sessions = lambda: list(self.codex_home.glob("sessions/*/*/*/*"))
        with AppServer(self.environment) as codex:
            # Codex keeps a thread as long as there is a fork of it.
            forked = codex.talk(self.work, "forked")
            fork = codex.ask("thread/fork", threadId=forked)["thread"]["id"]
            # Codex deletes the threads of sub-agents together with the thread that started them.
            known = sessions()
            call = {"type": "function_call", "namespace": "multi_agent_v1", "name": "spawn_agent", "call_id": "1",
                    "arguments": json.dumps({"message": "help"})}
            first = codex.talk(self.work, "items: " + json.dumps([call]))
            helper, = self.eventually(lambda: [file for file in sessions() if file not in known and first not in file.name])
            self.eventually(lambda: '"task_complete"' in helper.read_text())
        for thread in forked, first:
            self.assertEqual(run_codex(self.environment, "archive", thread).returncode, 0)

        report = self.korvel.call("delete_codex_archives", ids=[forked, first, helper.stem[-36:]])
        self.assertEqual((report["deletedIds"], report["forkedIds"], report["failed"]),
                         ([first, helper.stem[-36:]], [forked], None))
        self.assertEqual(run_codex(self.environment, "archive", fork).returncode, 0)
        report = self.korvel.call("delete_codex_archives", ids=[forked, fork])
        self.assertEqual((report["deletedIds"], report["forkedIds"]), ([fork, forked], []))

    def test_conversations_of_another_provider_are_listed_again(self):
        self.use_provider("old")
        threads = set(self.talk("one", "two", "three"))
        archived, = self.archive("four")
        busy = min(threads)
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=busy)
            self.connect_codex()
            self.assertEqual(self.listed(), set())
            self.assertEqual(self.korvel.call("codex_legacy_thread_count"), {"active": 3, "archived": 1})

            # Korvel gives the threads of the old provider to its own provider, so that Codex lists them again. The
            # thread that Codex has open has to wait, and must not lose what is said in it meanwhile.
            self.assertEqual(self.korvel.call("adopt_codex_legacy_threads"), {"migrated": 2, "skipped": None})
            adoption = self.korvel.call("adopt_codex_legacy_threads")
            self.assertEqual(adoption, {"migrated": 0, "skipped": "这些对话正在 Codex 中打开，请退出 Codex 后重试"})
            codex.say(busy, "still here")
            self.assertEqual(self.listed(), threads - {busy})
        self.assertEqual(self.korvel.call("adopt_codex_legacy_threads"), {"migrated": 1, "skipped": None})
        self.assertEqual(self.korvel.call("codex_legacy_thread_count"), {"active": 0, "archived": 1})
        self.assertEqual(self.listed(), threads)
        with AppServer(self.environment) as codex:
            turns = codex.ask("thread/read", threadId=busy, includeTurns=True)["thread"]["turns"]
            self.assertIn("still here", json.dumps(turns))
            codex.ask("thread/resume", threadId=busy)
            codex.say(busy, "and on")

        # Korvel has given threads to another provider twice, each time after a backup of Codex's database.
        backups = sorted((self.codex_home / ".korvel-backups").glob("state-*"))
        providers = []
        for backup in backups:
            with contextlib.closing(sqlite3.connect(backup)) as database:
                providers.append({name for name, in database.execute("SELECT model_provider FROM threads")})
        self.assertEqual(providers, [{"old"}, {"old", "custom"}])

        # The log has one line for each thread that got another provider, and one about the thread that had to wait.
        korvel = self.korvel
        self.stop_korvel()
        self.assertCountEqual(re.findall(r"\[codex-threads\] (.*)", korvel.errors), [
            f"{busy}: old → custom waits: Codex has it open", *[f"{thread}: old → custom" for thread in threads]])

    def config(self):
        return (self.codex_home / "config.toml").read_text()

    def providers(self, *threads):
        with contextlib.closing(sqlite3.connect(self.codex_home / "state_5.sqlite")) as database:
            found = dict(database.execute("SELECT id, model_provider || ' ' || model FROM threads"))
        return [found[thread] for thread in threads]

    def wait_until_settled(self):
        """Waits until Korvel has moved all threads that Codex had open when the service was switched."""
        self.eventually(lambda: '"wasOpen":true' not in (self.codex_home / ".korvel-threads.json").read_text())

    def check_can_continue(self, *threads):
        """Checks that a new Codex can open and continue each thread, and still knows what was said."""
        with AppServer(self.environment) as codex:
            for thread in threads:
                codex.ask("thread/resume", threadId=thread)
                codex.say(thread, "and on")
                turns = codex.ask("thread/read", threadId=thread, includeTurns=True)["thread"]["turns"]
                self.assertIn("say: 3", json.dumps(turns))

    def forget_database(self):
        for file in self.codex_home.glob("state_5.sqlite*"):
            file.unlink()

    def switch_service_on(self):
        """Switches the service on, as the page does. No other provider can read the reasoning that this service
        encrypts."""
        self.connect_codex_to_proxy(upstream={"baseUrl": self.service.address + "/v1", "apiKey": "korvel"})
        self.korvel.call("set_codex_catalog_routes", routes=[{"relayKey": "mine"}])

    def switch_service_off_during_answer(self, codex, thread, providers):
        """Switches the service off while Codex answers in `thread`. `providers` has the provider of each thread after
        that."""
        codex.ask("thread/resume", threadId=thread)
        codex.start_turn(thread, "slow: 40")
        self.korvel.call("clear_relay_config", providerId="custom")
        self.assertEqual(self.providers(*providers), list(providers.values()))
        codex.wait_for(lambda message: message.get("method") == "turn/completed")

    def test_conversations_continue_while_the_service_is_off_and_afterwards(self):
        self.use_provider("old", model="gpt-6-sol")
        old, = self.talk("say: 3")
        self.switch_service_on()
        self.korvel.call("adopt_codex_legacy_threads")
        self.korvel.call("apply_codex_model_catalog", menuModels=["gpt-5.5"],
                         specs=[{"relayKey": "mine", "relayLabel": "Mine", "customModels": ["gpt-5.5"]}])
        with AppServer(self.environment) as codex:
            own = codex.start_thread(self.work, model="mine--gpt-5.5")
            codex.say(own, "say: 3")
            threads = old, own, *[codex.talk(self.work, "say: 3") for _ in range(3)]
            # Let Codex summarize this thread, as it does when a thread gets long.
            codex.compact(threads[3])
        self.assertEqual(run_codex(self.environment, "archive", threads[-1]).returncode, 0)
        with_korvel = ["custom gpt-6-sol", "custom mine--gpt-5.5"] + 3 * ["custom gpt-5.5"]
        self.assertEqual(self.providers(*threads), with_korvel)

        for _ in range(2):
            # Switch Korvel's model service off while Codex is answering in one of the threads.
            with AppServer(self.environment) as codex:
                self.switch_service_off_during_answer(codex, threads[2], dict.fromkeys(threads, "old gpt-6-sol"))
                # As long as Codex has this thread open, each message may bring Korvel's provider or model back into
                # Codex's database. Korvel has to correct that every time.
                for _ in range(3):
                    codex.say(threads[2], "still here")
                    self.eventually(lambda: self.providers(*threads) == 5 * ["old gpt-6-sol"])
            self.eventually(lambda: "[model_providers.custom]" not in self.config())
            self.service.clear_requests()
            self.check_can_continue(*threads[:-1])
            # No request names a model that only Korvel offers.
            asked = [json.loads(request.body)["model"] for request in self.service.requests("/v1/responses")]
            self.assertNotIn("mine--gpt-5.5", asked)
            answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "resume", threads[2], "and on")
            self.assertEqual(answer.returncode, 0, answer.stderr)

            with AppServer(self.environment) as codex:
                codex.ask("thread/resume", threadId=threads[2])
                self.switch_service_on()
                self.assertEqual(self.providers(*threads), with_korvel)
                codex.say(threads[2], "still here")
            self.wait_until_settled()
            # `wait_until_settled` reads a file that Korvel writes just before it changes Codex's database. So wait for
            # the database, too.
            self.eventually(lambda: self.providers(*threads) == with_korvel)
            self.assertEqual(self.listed(), set(threads[:-1]))
            self.check_can_continue(*threads[2:-1])

    def test_a_user_provider_with_korvels_name_gets_its_conversations_back(self):
        self.use_provider("custom", model="m-1")
        threads = self.talk("say: 3")
        self.switch_service_on()
        threads += self.talk("say: 3")
        self.assertEqual(self.providers(*threads), 2 * ["custom gpt-5.5"])
        self.check_can_continue(*threads)
        # Switch Korvel's model service off while Codex is answering in one of the threads.
        with AppServer(self.environment) as codex:
            self.switch_service_off_during_answer(codex, threads[0], dict.fromkeys(threads, "custom m-1"))
        self.wait_until_settled()
        self.check_can_continue(*threads)

        # Another program may put the user's provider back into Codex's configuration. Codex must still be able to
        # continue the threads.
        self.switch_service_on()
        self.check_can_continue(*threads)
        self.use_provider("custom", model="m-1")
        self.korvel.call("codex_threads_left")
        self.check_can_continue(*threads)

    def test_threads_that_never_used_korvel_are_not_changed(self):
        self.use_provider("custom", model="m-1")
        thread, = self.talk("say: 3")
        file, = self.codex_home.glob("sessions/**/*.jsonl")
        content = file.read_bytes()
        self.switch_service_on()
        # Another program replaces Korvel's provider in Codex's configuration. Korvel notices that, but must not change
        # this thread, which has never used Korvel's service.
        self.use_provider("old")
        for _ in range(2):
            self.korvel.call("codex_threads_left")
            self.assertEqual((file.read_bytes(), self.providers(thread)), (content, ["custom m-1"]))
        self.use_provider("custom", model="m-1")
        self.check_can_continue(thread)

    def test_an_alias_stays_once_the_user_has_chosen_it(self):
        self.use_provider("old")
        self.connect_codex()
        with AppServer(self.environment) as codex:
            codex.talk(self.work, "say: 3")
            self.korvel.call("clear_relay_config", providerId="custom")
        for chosen in "custom", "old":
            self.write(".codex/config.toml", re.sub('model_provider = "[a-z]*"', f'model_provider = "{chosen}"', self.config()))
            self.korvel.call("codex_threads_left")
            self.assertIn("[model_providers.custom]", self.config())

    def test_codex_can_still_number_the_records_of_older_threads(self):
        self.use_provider("old")
        self.switch_service_on()
        thread, = self.talk("say: 3")
        file, = self.codex_home.glob("sessions/**/*.jsonl")
        records = [json.loads(line) for line in file.read_text().splitlines()]
        records[0]["payload"]["history_mode"] = "legacy"
        for record in records:
            del record["ordinal"]
        file.write_text("".join(json.dumps(record, separators=(",", ":")) + "\n" for record in records))
        self.korvel.call("clear_relay_config", providerId="custom")
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=thread)
            codex.say(thread, "and on")
        answer = run_codex(self.environment, "migrate-rollouts", "--apply")
        self.assertEqual(answer.returncode, 0, answer.stdout)

    def test_adopted_threads_return_to_their_former_providers_even_after_an_update(self):
        threads, providers = [], []
        for name, model in ("one", "gpt-5.5"), ("two", "gpt-5.5"), ("corp", "m-1"):
            self.use_provider(name, model)
            threads += self.talk("say: 3")
            providers.append("[" + self.config().partition("[")[2])
        # Codex knows the third provider only if the user starts it with "--profile work".
        self.write(".codex/work.config.toml", providers.pop())
        self.write(".codex/config.toml", 'model_provider = "one"\n' + "".join(providers))
        self.switch_service_on()
        self.korvel.call("adopt_codex_legacy_threads")
        # Keep only "threads" in this file, because an earlier version of Korvel stored nothing else there.
        memory = self.codex_home / ".korvel-threads.json"
        memory.write_text(json.dumps({"threads": json.loads(memory.read_text())["threads"]}))
        self.switch_service_on()
        self.korvel.call("clear_relay_config", providerId="custom")
        self.assertEqual(self.providers(*threads), ["one gpt-5.5", "two gpt-5.5", "corp m-1"])

    def compress(self):
        """Lets Codex compress its rollout files, as it does with old ones."""
        files = list(self.codex_home.glob("sessions/**/*.jsonl"))
        for file in files:
            os.utime(file, (0, 0))
        run_codex(self.environment, "--enable", "local_thread_store_compression", "exec", "--skip-git-repo-check", "hi")
        self.eventually(lambda: not any(map(os.path.exists, files)))

    def test_the_model_gets_the_whole_conversation_however_the_service_is_switched(self):
        self.use_provider("old")
        picture = self.work / "large.png"
        subprocess.run(["convert", "-size", "620x620", "xc:", "+noise", "Random", picture], check=True)
        others = {"on": self.switch_service_on, "off": lambda: self.korvel.call("clear_relay_config", providerId="custom"),
                  "compress": self.compress, "rebuild": lambda: (self.forget_database(), self.listed())}
        for steps in (
            "on say sum look off say on say edit off say",
            "on say say say edit say off edit say",
            # A step with a "'" happens in a fork of the conversation, every other step in the conversation itself.
            "on say sum say off fork say' on say off say' say",
            "on say off say on rebuild say off",
            "on say sum say compress rebuild off say",
        ):
            threads, said, key = {}, {"": []}, ""
            for number, (step, mark) in enumerate(re.findall(r"(\w+)('?)", steps)):
                with self.subTest(steps, number=number):
                    if step in others:
                        others[step]()
                        key = {"on": "Bearer korvel", "off": "Bearer token"}.get(step, key)
                        continue
                    with AppServer(self.environment) as codex:
                        if step == "fork":
                            threads["'"] = codex.ask("thread/fork", threadId=threads[""])["thread"]["id"]
                            said["'"] = said[""].copy()
                            continue
                        if mark in threads:
                            codex.ask("thread/resume", threadId=threads[mark])
                        else:
                            threads[mark] = codex.start_thread(self.work)
                        if step == "sum":
                            codex.compact(threads[mark])
                            continue
                        if step == "edit":
                            codex.remove_last_turn(threads[mark])
                            said[mark].pop()
                        pictures = 3 * [{"type": "localImage", "path": str(picture)}] if step == "look" else []
                        said[mark].append([f"step {number}"] + len(pictures) * ["image"])
                        codex.say(threads[mark], f"step {number}", *pictures)
                    request = self.service.requests("/v1/responses")[-1]
                    heard = re.findall(r'"(step \d+|image(?=_url":"\w))', request.body)
                    self.assertEqual((heard, request.headers["authorization"]), (sum(said[mark], []), key))

    def test_codex_can_reopen_its_threads_after_korvel_has_ended(self):
        # A thread's file names its provider. This name is too long to replace "custom" there, so Korvel has to write a
        # new file. For that, it must wait until Codex has closed the thread.
        name = "a-company-of-its-own"
        self.use_provider(name)
        self.connect_codex()
        has_alias = lambda: "[model_providers.custom]" in self.config()
        with AppServer(self.environment) as codex:
            thread = codex.talk(self.work, "say: 3")
            self.korvel.call("clear_relay_config", providerId="custom")
            self.stop_korvel()
            threads = thread, codex.talk(self.work, "say: 3")
        self.assertTrue(has_alias())
        self.assertEqual(self.providers(thread), ["custom gpt-5.5"])
        self.check_can_continue(*threads)

        self.korvel.call("read_relay_status")
        self.eventually(lambda: self.providers(*threads) == 2 * [name + " gpt-5.5"])
        self.eventually(lambda: not has_alias())
        self.check_can_continue(*threads)

    def test_a_thread_that_codex_opens_during_the_switch_moves_once_it_is_closed(self):
        self.use_provider("a-company-of-its-own")
        self.connect_codex()
        thread, = self.talk("say: 3")
        # Before Korvel moves the thread, it asks Codex for its models. In the meantime, the user opens the thread.
        asked, opened = self.home / "asked", self.home / "opened"
        (self.programs / "codex").unlink()
        self.program("codex", f"touch '{asked}'; until [ -e '{opened}' ]; do sleep 0.05; done; exec {program()} \"$@\"")
        switch = self.korvel.start("clear_relay_config", providerId="custom")
        self.eventually(asked.exists)
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=thread)
            opened.touch()
            switch.result()
            self.assertIn("[model_providers.custom]", self.config())
        self.eventually(lambda: "[model_providers.custom]" not in self.config())
        self.check_can_continue(thread)

    def test_codex_returns_to_a_provider_that_is_defined_for_all_users(self):
        self.use_provider("a-company-of-its-own")
        own, provider = self.config().split("[", 1)
        self.write(".codex/config.toml", own)
        self.write("etc/codex/config.toml", f'[{provider}\nhttp_headers = {{ company = "ours" }}')
        # Korvel and Codex see the folder "etc" as a part of /etc.
        self.launch_prefix = ("unshare", "--map-root-user", "--mount", "sh", "-c", 'mount -t overlay -o '
                              f'"lowerdir={self.home}/etc:/etc" overlay /etc && exec "$0" "$@"')
        in_etc = self.program("codex-in-etc", f'exec {shlex.join([*self.launch_prefix, program()])} "$@"')
        with mock.patch("codex.program", lambda: in_etc):
            self.connect_codex()
            with AppServer(self.environment) as codex:
                thread = codex.talk(self.work, "say: 3")
                self.korvel.call("clear_relay_config", providerId="custom")
                self.stop_korvel()
            self.service.clear_requests()
            # Codex continues the thread with the alias at first, and with the user's provider once the thread has moved.
            self.check_can_continue(thread)
            self.korvel.call("read_relay_status")
            self.eventually(lambda: "[model_providers.custom]" not in self.config())
            self.assertEqual(self.providers(thread), ["a-company-of-its-own gpt-5.5"])
            self.check_can_continue(thread)
            self.talk("hello")
        companies = {request.headers.get("company") for request in self.service.requests("/v1/responses")}
        self.assertEqual(companies, {"ours"})

    def test_threads_keep_their_provider_when_codex_rebuilds_its_database(self):
        self.use_provider("old")
        self.connect_codex()
        threads = self.talk("say: 3")
        self.korvel.call("clear_relay_config", providerId="custom")
        self.stop_korvel()
        self.forget_database()
        self.check_can_continue(*threads)

    def test_codexs_terminal_server_is_restarted_once_its_commands_have_ended(self):
        may_end, ended, calls = (self.home / name for name in ("may_end", "ended", "calls"))
        command = f"run: until [ -e '{may_end}' ]; do sleep 0.1; done; echo all has ended >'{ended}'"
        models = iter(("first", "second"))
        def switch_off():
            self.korvel.call("clear_relay_config", providerId="custom")
        def add_model():
            self.korvel.call("apply_codex_model_catalog", menuModels=[], specs=[
                {"relayKey": "mine", "relayLabel": "Mine", "customModels": [next(models)]}])
        # If nothing is said, no terminal is open any more, but Codex's server for terminals is still running with the
        # API key of Korvel's service, or with the former menu of models. So the server must be restarted, too.
        for change, said, quits in ((switch_off, command, False), (switch_off, command, True), (switch_off, None, False),
                                    (add_model, command, False), (add_model, None, False)):
            self.connect_codex()
            with self.subTest(change=change.__name__, said=said, quits=quits), AppServer(self.environment) as codex:
                server = codex.process.pid
                self.write(".codex/app-server-daemon/daemon.pid", json.dumps({"pid": server}))
                self.write(".codex/packages/app-server-daemon/current/bin/codex", f"""#!/bin/sh
                    echo "$*, $(cat '{ended}')" >>'{calls}'
                    kill {server}
                """).chmod(0o755)
                if said:
                    codex.talk(self.work, said)
                change()
                if quits:
                    self.stop_korvel()
                may_end.touch()
                self.eventually(lambda: calls.exists() and calls.read_text())
            self.assertEqual(calls.read_text(), f"app-server daemon restart, {'all has ended' if said else ''}\n")
            for file in may_end, ended, calls:
                file.unlink(missing_ok=True)

    def test_a_terminal_in_which_nothing_was_said_goes_on_with_the_users_provider(self):
        self.use_provider("old")
        restarted = self.home / "restarted"
        with AppServer(self.environment) as codex:
            codex.start_thread(self.work)
            self.write(".codex/app-server-daemon/daemon.pid", json.dumps({"pid": codex.process.pid}))
            self.write(".codex/packages/app-server-daemon/current/bin/codex", f"#!/bin/sh\n>'{restarted}'").chmod(0o755)
            self.connect_codex()
            # Korvel stores this time when it has decided that the server needs no restart.
            memory = self.codex_home / ".korvel-threads.json"
            self.eventually(lambda: restarted.exists() or '"switchedAtMs":0' in memory.read_text())
        self.assertFalse(restarted.exists())

    def test_no_thread_is_moved_if_the_backup_fails(self):
        self.use_provider("old")
        threads = self.talk("one")
        (self.codex_home / ".korvel-backups").write_text("in the way")
        adoption = self.korvel.call("adopt_codex_legacy_threads")
        self.assertEqual(adoption["migrated"], 0)
        self.assertRegex(adoption["skipped"], "^创建备份目录失败: ")
        self.assertEqual(self.listed(), set(threads))


if __name__ == "__main__":
    unittest.main()
