"""Whole runs of the native host without a display, for the services that it lends to a core:
sound, dialogs, calls and voice, other displays. Its core is the probe."""

import json
import os
import struct
import subprocess
import sys
import tempfile
import unittest

HOST = sys.argv.pop(1)
EVERYTHING = hex(2**44 - 1 - 0xB)  # of what a core may choose


def record(kind, **fields):
    """An injected raw input record, as text: all its bytes must be below 128."""
    names = "flags key scan shifted mods button state id x y wx wy ix iy width height density scale".split()
    values = [fields.get(name, 0) for name in names]
    return struct.pack("<IIQQ8I4f2i2I2f4I", 112, kind, 0, 0, *values, 0, 0, 0, 0).decode("ascii")


class ServiceTest(unittest.TestCase):
    def run_host(self, *orders, steps=30, capabilities=EVERYTHING, **environment):
        """Runs for some steps; the calls that the core got, with the events of raw input."""
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.sound = os.path.join(folder.name, "sound.raw")
        log = os.path.join(folder.name, "log.jsonl")
        orders += ({"step": steps, "post": {"kind": 12, "value": 5}},)
        environment = {
            "SDL_VIDEO_DRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy", "SDL_AUDIO_DISK_OUTPUT_FILE": self.sound,
            "PROBE_CAPABILITIES": capabilities, "GAME_HOST_AUTOMATION": "1"} | environment
        done = subprocess.run([HOST, log] + [json.dumps(order) for order in orders], env=os.environ | environment,
                              capture_output=True, text=True, timeout=60)
        self.assertEqual(done.returncode, 5, done.stderr)
        self.said = done.stderr
        with open(log) as lines:
            self.calls = [json.loads(line) for line in lines]
        self.events = [event for call in self.calls if call["call"] == "HandleRawInput" for event in call["events"]]

    def named(self, name):
        return [call for call in self.calls if call["call"] == name]

    def test_a_sound_of_the_manifest_is_heard(self):
        self.run_host({"step": 5, "sound": {"kind": 2, "sound_id": 1, "loop_id": 1, "volume": 1}},
                      steps=90, capabilities="game", SDL_AUDIO_DRIVER="disk")
        with open(self.sound, "rb") as file:
            data = file.read()
        left = [frame[0] for frame in struct.iter_unpack("<2f", data[: len(data) // 8 * 8])]
        start = next(i for i, sample in enumerate(left) if sample)
        loop = left[start : start + 48000]
        self.assertEqual(len(loop), 48000)
        crossings = sum(a < 0 <= b for a, b in zip(loop, loop[1:]))
        self.assertAlmostEqual(crossings, 440, delta=3)
        self.assertLess(max(abs(a - b) for a, b in zip(loop, loop[1:])), 0.1)  # no click where it wraps

    def test_a_call_is_answered_and_speaks(self):
        self.run_host({"step": 1, "phone": "answers"}, steps=90, GAME_HOST_CALLS="loopback", GAME_HOST_VOICE="loopback",
                      GAME_HOST_CALLS_SCRIPT="push anna Anna; wait 100; answer; wait 500; end")
        self.assertEqual([event["kind"] for event in self.named("CallEvent")],
                         ["push-token", "push", "answer", "audio-activated", "end", "audio-deactivated"])
        self.assertGreater(self.named("Voice")[0]["heard"], 1000)

    def test_a_script_with_a_fault_ends_the_start(self):
        with self.assertRaisesRegex(AssertionError, "GAME_HOST_CALLS_SCRIPT: unknown calls script step 'Answer'"):
            self.run_host(GAME_HOST_CALLS="loopback", GAME_HOST_CALLS_SCRIPT="Answer")

    def test_one_folder_dialog_at_a_time(self):
        ask = {"kind": 16, "payload": "title\0/tmp\0"}
        self.run_host({"step": 1, "post": ask | {"request_id": 1}}, {"step": 2, "post": ask | {"request_id": 2}},
                      GAME_HOST_FOLDER_DIALOG_RESULT="cancel")
        answers = {e["request_id"]: (e["flags"], e.get("payload")) for e in self.events if e["kind"] == 12}
        self.assertEqual(answers, {1: (0x8, None), 2: (0x20, None)})

    def test_the_window_reports_itself(self):
        self.run_host({"step": 5, "post": {"kind": 14, "payload": record(17, y=32, width=320, height=256)}},
                      {"step": 5, "post": {"kind": 14, "payload": record(15, flags=0x100)}},
                      GAME_HOST_SYSTEM_THEME="dark")
        self.assertEqual([event["flags"] for event in self.events if event["kind"] == 15], [0x200, 0x100])
        areas = [(e.get("y", 0), e["width"], e["height"]) for e in self.events if e["kind"] == 17]
        self.assertEqual(areas[-1], (32, 320, 256))
        self.assertEqual(len(areas), 2)
        self.assertEqual([call["kind"] for call in self.named("HandleLifecycle")][:1], [5])

    def test_a_framebuffer_on_another_display(self):
        pixel = {"kind": 15, "flags": 1, "width": 1, "height": 1, "x": 100, "y": 100}
        plug = record(22, flags=1, button=7, width=320, height=256, density=2, scale=2)
        # A frame may make five steps, and shows their work after the last.
        self.run_host({"step": 1, "fill": {"id": 1, "width": 320, "height": 256, "pixel": 0x414243}},
                      {"step": 2, "post": {"kind": 14, "payload": plug}},
                      {"step": 7, "post": {"kind": 19, "value": 1, "width": 7}},
                      {"step": 12, "post": pixel | {"request_id": 1}},
                      {"step": 13, "fill": {"id": 1, "width": 320, "height": 256, "pixel": 0x515253}},
                      {"step": 18, "post": pixel | {"request_id": 2}},
                      {"step": 19, "post": {"kind": 14, "payload": record(22, button=7)}},
                      {"step": 24, "post": pixel | {"request_id": 3}})
        answers = {e["request_id"]: e.get("payload", "")[:3] for e in self.events if e["kind"] == 11}
        self.assertEqual(answers, {1: "CBA", 2: "SRQ", 3: ""})
        self.assertIn("External display 7: 320x256 pixels (automation)\nExternal display 7: gone\n", self.said)


if __name__ == "__main__":
    unittest.main()
