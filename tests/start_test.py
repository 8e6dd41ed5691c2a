import unittest

from korvel import KorvelTest, Refused


class Start(KorvelTest):
    def test_answers_commands_and_ends_with_its_input(self):
        self.assertIsNone(self.korvel.call("set_tray_active", active=True))
        self.assertTrue((self.cache / "tray/tray-active.png").exists())
        with self.assertRaisesRegex(Refused, "invalid args `active` for command `set_tray_active`"):
            self.korvel.call("set_tray_active", active="yes")
        self.assertEqual(self.korvel.quit(), 0)

    def test_ends_when_the_tray_cannot_be_built(self):
        self.write(self.cache, "a file where the folder should be")
        self.assertNotEqual(self.korvel.quit(), 0)
        self.assertIn("Failed to setup app: error encountered during setup hook: ", self.korvel.errors)


if __name__ == "__main__":
    unittest.main()
