"""The native host in a real window, used by hand: a keyboard, a mouse, another program's
clipboard. Its core is the probe, which writes down what reaches it."""

import ctypes
import json
import os
import signal
import subprocess
import sys
import tempfile
import unittest

from waiting import until

HOST = sys.argv.pop(1)


def run(*command, check=True, **options):
    return subprocess.run(command, check=check, capture_output=True, timeout=20, **options).stdout.decode()


class WindowTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        read, write = os.pipe()
        cls.server = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", "1000x700x24", "-noreset", "-nolisten", "tcp"],
            pass_fds=[write], stderr=subprocess.DEVNULL)
        os.close(write)
        with os.fdopen(read) as display:
            os.environ["DISPLAY"] = ":" + display.readline().strip()
        os.environ.update(SDL_VIDEO_DRIVER="x11", SDL_AUDIO_DRIVER="dummy", LC_ALL="C.UTF-8",
                          LP_NUM_THREADS="0")  # the thread sanitizer complains of Mesa's

    @classmethod
    def tearDownClass(cls):
        cls.server.terminate()
        cls.server.wait()

    def start(self, *posts, game=()):
        """Opens a window of 400x300 pixels; posts are made a while later, or at their step. The
        orders of a game are for a core that draws by commands, too."""
        log = tempfile.NamedTemporaryFile(suffix=".jsonl")
        self.log = log.name
        self.addCleanup(log.close)
        orders = [
            {"step": 1, "post": {"kind": 1, "payload": "probe"}},
            {"step": 1, "post": {"kind": 2, "width": 400, "height": 300}},
            {"step": 1, "post": {"kind": 4, "width": 200, "height": 100}},
            {"step": 1, "post": {"kind": 6, "value": 1}},
            {"step": 1, "fill": {"id": 1, "width": 400, "height": 300, "pixel": 0x336699}},
            {"step": 2, "fill": {"id": 1, "width": 400, "height": 300, "x": 10, "y": 20, "w": 5, "h": 5,
                                 "pixel": 0xFF8000}},
        ] + [{"step": post.get("step", 20), "post": post} for post in posts] + list(game)
        environment = dict(os.environ, PROBE_CAPABILITIES="game") if game else None
        self.host = subprocess.Popen([HOST, self.log] + [json.dumps(order) for order in orders], env=environment)
        self.addCleanup(self.stop)
        self.window = until(lambda: subprocess.run(
            ["xdotool", "search", "--onlyvisible", "--name", "^probe$"], capture_output=True).stdout.decode().strip())
        until(lambda: self.events(7))

    def stop(self):
        self.host.terminate()
        self.assertEqual(self.host.wait(20), 0)

    def events(self, kind):
        with open(self.log) as lines:
            calls = [json.loads(line) for line in lines if line.endswith("\n")]
        return [event for call in calls if call["call"] == "HandleRawInput"
                for event in call["events"] if event["kind"] == kind]

    def connect(self):
        """Another program, with a window of its own."""
        x = ctypes.CDLL("libX11.so.6")
        x.XOpenDisplay.restype = ctypes.c_void_p
        display = ctypes.c_void_p(x.XOpenDisplay(None))
        root = ctypes.c_ulong(x.XDefaultRootWindow(display))
        return x, display, x.XCreateSimpleWindow(display, root, 0, 0, 1, 1, 0, ctypes.c_ulong(0), ctypes.c_ulong(0))

    def pixel(self, x, y):
        return run("import", "-window", self.window, "-crop", f"1x1+{x}+{y}", "-depth", "8", "txt:-").split()[-2]

    def test_the_window_is_as_the_core_wants_it(self):
        self.start()
        place = run("xdotool", "getwindowgeometry", self.window)
        self.assertIn("Position: 300,200", place)  # in the middle
        self.assertIn("Geometry: 400x300", place)
        self.assertIn("minimum size: 200 by 100", run("xprop", "-id", self.window, "WM_NORMAL_HINTS"))
        until(lambda: self.pixel(12, 22) == "#FF8000")
        for x, y in [(9, 22), (0, 0), (399, 299)]:
            self.assertEqual(self.pixel(x, y), "#336699")

    def test_hands_on_keyboard_and_mouse(self):
        self.start()
        run("setxkbmap", "fr")  # has a key for é
        run("xdotool", "mousemove", "--window", self.window, "30", "40", "click", "--repeat", "3", "4", "click", "3")
        run("xdotool", "type", "--delay", "50", "aé")
        until(lambda: len(self.events(2)) == 2)
        self.assertEqual([event["payload"] for event in self.events(2)], ["a", "é"])
        self.assertEqual(sum(event["wheel_integer_y"] for event in self.events(5)), 3)
        self.assertEqual([(e["button"], e.get("flags", 0), e["x"], e["y"]) for e in self.events(4)],
                         [(3, 1, 30, 40), (3, 0, 30, 40)])

    def test_pointer_and_clipboard(self):
        self.start({"kind": 9, "x": 50, "y": 60}, {"kind": 10, "payload": "from the core"})
        until(lambda: "x:350 y:260" in run("xdotool", "getmouselocation"))
        self.assertEqual(until(lambda: run("xclip", "-o", "-selection", "clipboard", check=False)), "from the core")

    def test_no_question_for_the_clipboard_ends_the_host(self):
        self.start({"kind": 10, "payload": "from the core"})
        until(lambda: run("xclip", "-o", "-selection", "clipboard", check=False) == "from the core")
        x, display, window = self.connect()
        clipboard, text = (x.XInternAtom(display, name, 0) for name in [b"CLIPBOARD", b"UTF8_STRING"])

        def ask(place):
            x.XConvertSelection(display, *map(ctypes.c_ulong, [clipboard, text, place, window, 0]))

        ask(0)  # names no place for it, as old programs do
        x.XNextEvent(display, ctypes.create_string_buffer(192))
        ask(clipboard)
        x.XCloseDisplay(display)  # gone before the answer, which may reach the next program
        until(lambda: run("xclip", "-o", "-selection", "clipboard", check=False) == "from the core")

    def test_copies_while_another_program_is_slow_to_tell_what_it_copied(self):
        self.start({"kind": 10, "payload": "first"}, {"kind": 10, "payload": "second", "step": 120},
                   {"kind": 11, "step": 120})
        paste = "xclip", "-o", "-selection", "clipboard"
        until(lambda: run(*paste, check=False) == "first")
        self.host.send_signal(signal.SIGSTOP)
        self.addCleanup(self.host.send_signal, signal.SIGCONT)
        other = subprocess.Popen(["xclip", "-quiet", "-selection", "clipboard", __file__], stderr=subprocess.DEVNULL)
        self.addCleanup(other.kill)
        until(lambda: run("timeout", "1", *paste, check=False))  # the host would not answer
        other.send_signal(signal.SIGSTOP)
        self.host.send_signal(signal.SIGCONT)
        until(lambda: self.events(9))
        other.send_signal(signal.SIGCONT)
        other.wait(20)
        self.assertIn("UTF8_STRING", run(*paste, "-t", "TARGETS"))
        self.assertEqual(run(*paste), "second")

        # The host may also hear of the other's copy only after its own.
        x, display, _ = self.connect()
        clipboard = x.XInternAtom(display, b"CLIPBOARD", 0)
        owner = x.XGetSelectionOwner(display, ctypes.c_ulong(clipboard))
        cleared = (ctypes.c_ulong * 24)(29, 0, 0, 0, owner, clipboard)  # SelectionClear
        x.XSendEvent(display, ctypes.c_ulong(owner), 0, ctypes.c_long(0), cleared)
        x.XCloseDisplay(display)
        self.assertEqual(run(*paste), "second")

    def test_a_picture_that_was_copied_is_not_the_text_before_it(self):
        self.start(*({"kind": 11, "step": step} for step in range(20, 2000, 20)))

        def clipboard():
            return [event.get("payload") for event in self.events(9)][-1:]

        subprocess.run(["xclip", "-selection", "clipboard"], input=b"text", stdout=subprocess.DEVNULL)
        until(lambda: clipboard() == ["text"])
        x, display, window = self.connect()
        x.XSetSelectionOwner(display, *map(ctypes.c_ulong, [x.XInternAtom(display, b"CLIPBOARD", 0), window, 0]))
        event = (ctypes.c_ulong * 24)()

        def refuse():
            while x.XPending(display):
                x.XNextEvent(display, event)
                event[:9] = 31, 0, 0, event[3], *event[5:8], 0, event[9]  # SelectionNotify without a property
                x.XSendEvent(display, ctypes.c_ulong(event[4]), 0, ctypes.c_long(0), event)
            return clipboard() == [None]

        until(refuse)
        x.XCloseDisplay(display)

    def test_a_window_that_another_program_destroys_ends_the_host(self):
        self.start()
        run("xdotool", "windowclose", self.window)
        self.host.wait(20)

    def test_a_game_draws(self):
        """Six columns, each drawn in another way, in a viewport of 640x322 as wide as the window."""
        def corners(column):
            left, right = column * 100, column * 100 + 90
            return [(left, 0), (right, 0), (left, 322), (right, 322)]

        def flat(column, depth):
            return [[x, y, depth, 1, 1, 1, 1, 0, 0] for x, y in corners(column)]

        def solid(column, *more):
            return [[x, y, 5, 0, 0, -1, 0, 0, *more] for x, y in corners(column)]

        square = [0, 1, 2, 1, 3, 2]
        body = {"indices": square, "placement": [0, 0, 0, 0, 0, 0, -1, 0, 1, 1, 1, 1, 0, 0, 0, 0, 1, 1, 1],
                "view": [0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0, -1, 0, 1, 0, 0, 1, 10], "tiles": [[0, 0, 1], [0, 1, 1]]}
        behind = flat(3, 0.9)
        self.start(game=[
            {"step": 1, "texture": {"id": 9, "width": 2, "height": 2, "pixels": [0xFF00FF00]}},
            {"step": 1, "skin": {"id": 3, "vertices": solid(5, 0, 1)}},
            {"step": 2, "draw": [0, 0, 0, 90, 322, 1, 0, 0, 1]},
            {"step": 2, "sprite": [0, 1, 3, 0, 1, 1, 100, 0, 90, 322, 1, 0, 0, 0]},
            {"step": 2, "tile": [0, 9, 0, 0, 2, 2, 200, 0, 90, 322, 1, 0, 0]},
            {"step": 2, "mesh": {"kind": 7, "texture": 1, "vertices": flat(3, 0.5), "indices": square,
                                 "colour": [0, 1, 1, 1]}},
            {"step": 2, "mesh": {"kind": 5, "layer": 1, "vertices": behind[:3] + behind[1:]}},
            {"step": 2, "mesh": dict(body, kind=8, body=solid(4, 0))},
            {"step": 2, "mesh": dict(body, kind=9, skin=3, joints=[[1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0]])},
        ])
        wanted = ["#FF0000", "#FF3C18", "#00FF00", "#003C00", "#0000FF", "#00FFFF"]
        columns = [int((column * 100 + 45) * 400 / 640) for column in range(6)]
        until(lambda: self.pixel(columns[5], 150) == wanted[5])
        self.assertEqual([self.pixel(x, 150) for x in columns], wanted)
        self.assertEqual(self.pixel(columns[5], 20), "#336699")  # the framebuffer has the whole window


if __name__ == "__main__":
    unittest.main()
