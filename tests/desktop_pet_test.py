import hashlib
import json
import sqlite3
import unittest

from korvel import KorvelTest, Refused

THREAD = "0199c1e0-1111-7000-8000-000000000001"
HASH = hashlib.sha256(THREAD.encode()).hexdigest()[:8]


class DesktopPet(KorvelTest):
    def rows(self, *states):
        items = [{"key": f"k{n}", "title": f"Task {n}", "projectName": "App", "threadHash": HASH, "state": state,
                  "updatedAtMs": n} for n, state in enumerate(states)]
        return self.korvel.call("update_desktop_pet_task_panel", input={
            "items": items, "total": len(items), "completed": 0, "expanded": True})

    def test_it_comes_back_until_it_is_closed(self):
        self.assertEqual(self.korvel.call("desktop_pet_status"), {"enabled": False, "visible": False})
        self.assertEqual(self.korvel.call("set_desktop_pet_enabled", enabled=True), {"enabled": True, "visible": True})
        self.korvel.call("save_desktop_pet_position", x=-20, y=35)
        self.stop_korvel()
        self.assertEqual(self.korvel.call("desktop_pet_status"), {"enabled": True, "visible": True})
        saved = lambda: json.loads((self.data / "settings.json").read_text())
        self.eventually(lambda: saved()["desktopPet.position"] == {"x": 0, "y": 35})

        self.korvel.user("close_window", window="pet-overlay")
        self.eventually(lambda: saved()["desktopPet.enabled"] is False)
        self.assertEqual(self.korvel.call("desktop_pet_status"), {"enabled": False, "visible": False})

    def test_it_moves_for_a_desktop_panel_and_returns(self):
        self.korvel.call("save_desktop_pet_position", x=700, y=955)
        self.korvel.call("set_desktop_pet_enabled", enabled=True)
        for panel, y in ((0, 955), (40, 920), (0, 955)):
            self.korvel.user("put_panel", height=panel)
            place = self.korvel.call("plugin:window|outer_position", window="pet-overlay")
            self.assertEqual(place, {"x": 700, "y": y})

    def test_the_last_of_several_quick_clicks_counts(self):
        for _ in range(20):
            for on in (True, False):
                latest = self.korvel.start("set_desktop_pet_enabled", enabled=on)
            latest.result()
            self.assertEqual(self.korvel.call("desktop_pet_status"), {"enabled": False, "visible": False})

    def test_its_tasks_have_titles_and_open_in_codex(self):
        self.environment["SHELL"] = "/bin/true"
        self.program("codex", f'echo "$PWD" "$@" >{self.home}/opened')
        self.program("kitty", 'exec "$1"')
        folder = self.home / "app"
        folder.mkdir()
        self.codex_home.mkdir()
        with sqlite3.connect(self.codex_home / "state_5.sqlite") as database:
            database.execute("create table threads (id text, title text, cwd text, archived int, updated_at int)")
            database.execute("insert into threads values (?, 'Fix build', ?, 0, 7)", [THREAD, str(folder)])
            database.execute("insert into threads values ('x', '  ', '/work/app', 0, 8), ('y', 'no folder', null, 0, 9)")
        self.assertEqual(self.korvel.call("desktop_pet_task_titles"), [
            {"threadHash": HASH, "title": "Fix build", "projectName": "app", "updatedAtMs": 7000}])

        self.assertEqual(self.rows("success"), {"visible": False, "placement": "above"})
        self.korvel.call("set_desktop_pet_enabled", enabled=True)
        self.assertEqual(self.rows("success", "working"), {"visible": True, "placement": "above"})
        with self.assertRaisesRegex(Refused, "^无法打开对应的本机会话，请稍后重试。$"):
            self.korvel.call("open_desktop_pet_task", threadHash="00000000")
        snapshot = self.korvel.call("desktop_pet_task_panel_snapshot")
        self.assertEqual((snapshot["total"], snapshot["expanded"]), (2, True))

        # Without ChatGPT's desktop app, the thread opens in a terminal.
        self.korvel.call("open_desktop_pet_task", threadHash=HASH, taskKey="k0", terminal="kitty")
        self.assertEqual((self.home / "opened").read_text(), f"{folder} resume {THREAD}\n")
        self.assertEqual(self.korvel.call("desktop_pet_task_panel_snapshot")["total"], 1)


if __name__ == "__main__":
    unittest.main()
