"""Morvane as a person uses it: the real program, in a real window.

    morvane_test.py MORVANE ROOT.ZIP [unittest options]

Each test starts the program with a data folder of its own. What guest programs
write into the home is read on the host. Xvfb shows the window, xdotool types, and
SDL's disk driver writes down what would be heard.
"""

import array
import ctypes
import os
import pathlib
import signal
import statistics
import struct
import subprocess
import sys
import tempfile
import time
import unittest
import zipfile

MORVANE, ROOT = (str(pathlib.Path(a).resolve()) for a in sys.argv[1:3])
LIMIT = 60  # seconds for anything to happen


def wait(what, happened):
    """What happened() gives, as soon as it is true."""
    end = time.monotonic() + LIMIT
    while True:
        result = happened()
        if result:
            return result
        if time.monotonic() > end:
            raise AssertionError(f"{what}: not in {LIMIT} seconds")
        time.sleep(0.02)


def waited():
    """Seconds in which programs waited for a processor, up to now. All, where the host does not count them."""
    try:
        some = pathlib.Path("/proc/pressure/cpu").read_text().split()
        return int(some[4].removeprefix("total=")) / 1e6 * os.cpu_count()
    except OSError:
        return time.monotonic()


class Session(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.home = self.folder / "Morvane/usr/glenda"
        self.env = {k: v for k, v in os.environ.items() if not k.startswith(("SDL_", "MORVANE_", "GAME_"))}
        self.env.update(XDG_DATA_HOME=str(self.folder), TMPDIR=str(self.folder), SDL_VIDEO_DRIVER="dummy",
                        SDL_AUDIO_DRIVER="dummy", SDL_RENDER_DRIVER="software")

    def start(self, *args):
        p = subprocess.Popen([MORVANE, *args], env=self.env, stderr=subprocess.PIPE, text=True)

        def end():
            p.kill()
            p.communicate()
        self.addCleanup(end)
        return p

    def finish(self, *args):
        """The exit status, and what was said."""
        p = self.start(*args)
        _, said = p.communicate(timeout=LIMIT)
        return p.returncode, said

    def guest(self, script, *root):
        """Runs a script in place of the user's own profile, and ends."""
        usr = self.folder / "usr"
        profile = usr / "glenda/lib/profile"
        profile.parent.mkdir(parents=True, exist_ok=True)
        (usr / "glenda/tmp").mkdir(exist_ok=True)
        profile.write_text(script + "\nexit\n")
        self.assertEqual(self.finish("-usr", str(usr), *root)[0], 0)
        return usr / "glenda"

    def temporary(self):
        return list(self.folder.glob("Morvane-tmp-*"))


class CommandLine(Session):
    def test_says_what_is_wrong(self):
        damaged = self.folder / "damaged.zip"
        damaged.write_bytes(b"PK\3\4 and no more")
        empty = self.folder / "empty"
        empty.mkdir()
        for args, text in {
            ("-h",): "usage: Morvane",
            ("-x",): "there is no option -x\nusage: ",
            (str(damaged),): "Morvane: ",
            (str(self.folder / "none.zip"),): "/none.zip: no such file",
            (str(self.folder / "none"),): "/none: no such file",
            (str(empty),): "Morvane: bind /arm/bin /bin: file does not exist",
            ("-usr", str(empty), str(empty)): "Morvane: -usr is not for a folder as root",
            ("-", "/bin/nothing"): "file does not exist: '/bin/nothing'",
        }.items():
            with self.subTest(args):
                status, said = self.finish(*args)
                self.assertEqual(status, 1)
                self.assertIn(text, said.lower() if text.islower() else said)

    def test_runs_a_program_and_has_its_status(self):
        self.assertEqual(self.finish("-", "/bin/echo", "hello")[0], 0)
        status, said = self.finish("-", "/bin/rc", "-c", "cat nothing; exit wrong")
        self.assertEqual((status, said.splitlines()[-2:]),
                         (1, ["cat: file does not exist: 'nothing'", 'Morvane: exit status "wrong"']))
        self.assertIn("ls: file does not exist", self.finish("-", "/bin/ls", "-l", "nothing")[1])
        self.assertIn("usage: mv", self.finish("-", "/bin/mv")[1])
        self.assertFalse(self.temporary())

    def test_runs_without_standard_files(self):
        closed = ["sh", "-c", 'exec "$@" <&- >&- 2>&-', "sh", MORVANE, "-", "/bin/rc", "-c", "exit wrong"]
        self.assertEqual(subprocess.run(closed, env=self.env, timeout=LIMIT).returncode, 1)

    def test_a_file_too_large_for_the_host_fails_alone(self):
        limited = ["sh", "-c", 'ulimit -f 64; exec "$@"', "sh", MORVANE, "-", "/bin/rc", "-c",
                   "cat /bin/rc /bin/rc /bin/rc >/tmp/large || exit refused"]
        ended = subprocess.run(limited, env=self.env, timeout=LIMIT, stderr=subprocess.PIPE, text=True)
        self.assertEqual((ended.returncode, ended.stderr.splitlines()[-1:]), (1, ['Morvane: exit status "refused"']))

    @unittest.skipUnless("PLAYED_CAMERA" in os.environ, "a sanitizer needs all address space")
    def test_little_address_space_is_enough_for_many_programs(self):
        limited = ["sh", "-c", 'ulimit -v 460000; exec "$@"', "sh", MORVANE, "-", "/bin/rc", "-c", """
            for(i in 1 2 3 4 5 6 7 8) sort /bin/rc | wc >/tmp/$i &
            wait
            cat /tmp/* | wc -l | grep 8 || exit few"""]
        ended = subprocess.run(limited, env=self.env, timeout=LIMIT, stderr=subprocess.PIPE, text=True)
        self.assertEqual((ended.returncode, ended.stderr), (0, ""))

    def test_a_closed_terminal_leaves_nothing_behind(self):
        p = self.start("-", "/bin/sleep", "100")
        wait("the temporary folder", self.temporary)
        p.send_signal(signal.SIGHUP)
        p.wait(LIMIT)
        self.assertFalse(self.temporary())

    def test_many_start_at_once_for_the_first_time(self):
        started = [self.start("-", "/bin/test", "-f", "/usr/glenda/lib/profile") for _ in range(5)]
        self.assertEqual([(p.communicate(timeout=LIMIT)[1], p.returncode) for p in started], [("", 0)] * 5)

    def test_shows_the_calls_of_programs(self):
        self.env["GUEST_TRACE"] = "1"
        _, said = self.finish("-", "/bin/echo", "hello")
        self.assertRegex(said, r"(?m)^\d+ echo: sys 51\(0x1 .*\) = 6$")
        self.assertRegex(said, r"(?m)^\d+ echo: sys 8\(.*\) = 0$")

    def test_has_all_descriptors_that_the_host_allows(self):
        limits = self.guest("cat '#U/proc/self/limits' >$home/limits") / "limits"
        soft, hard = next(line.split()[3:5] for line in limits.read_text().splitlines() if line.startswith("Max open files"))
        self.assertEqual(soft, hard)

    def test_boots_from_any_root(self):
        """The built-in root, the same in an archive and in a folder, start alike."""
        folder = self.folder / "root"
        with zipfile.ZipFile(ROOT) as z:
            for info in z.infolist():
                z.extract(info, folder)
                (folder / info.filename).chmod(info.external_attr >> 16 & 0o777 | 0o600)
        with self.subTest("a root without an init says so"):
            init = folder / "arm/init"
            init.rename(folder / "arm/other")
            self.assertIn("""exit status "file does not exist: '/arm/init'\"""", self.finish(str(folder))[1])
            (folder / "arm/other").rename(init)
        with self.subTest("an init that fails says why"):
            works = init.read_text()
            init.write_text("#!/bin/rc\ncat <none\n")
            self.assertRegex(self.finish(str(folder))[1], r"none.*\nMorvane: exit status \"error\"\n$")
            init.write_text(works)
        own = folder / "usr/glenda/lib/profile"
        for root in ("-", ROOT, str(folder)):
            with self.subTest(root):
                script = "ls /bin >$home/list; echo $sysname $cputype >$home/names; cat /dev/user >$home/user; echo -n $morvane_home >$home/where"
                if root == str(folder):  # has homes of its own
                    own.write_text(script + "\nexit\n")
                    self.assertEqual(self.finish(root)[0], 0)
                    home = folder / "usr/glenda"
                else:
                    home = self.guest(script, root)
                self.assertIn("/bin/rc\n", (home / "list").read_text())
                self.assertEqual((home / "names").read_text(), "Morvane arm\n")
                self.assertEqual((home / "user").read_text(), "glenda")
                self.assertEqual((home / "where").read_text(), str(home))


class Window(Session):
    def setUp(self):
        super().setUp()
        read, write = os.pipe()
        x = subprocess.Popen(["Xvfb", "-displayfd", str(write), "-screen", "0", "1280x900x24", "-noreset", "-nolisten", "tcp"],
                             pass_fds=[write], stderr=subprocess.DEVNULL)
        self.addCleanup(x.wait)
        self.addCleanup(x.terminate)
        self.desktop = x
        os.close(write)
        with os.fdopen(read) as display:
            self.env.update(DISPLAY=":" + display.readline().strip(), SDL_VIDEO_DRIVER="x11",
                            SDL_FRAMEBUFFER_ACCELERATION="0", LC_ALL="C.UTF-8")
        self.x("setxkbmap", "de")  # has keys for what is typed below

    def x(self, *command, **options):
        return subprocess.run(command, env=self.env, check=True, capture_output=True, timeout=LIMIT, **options).stdout

    def boot(self, *args):
        self.morvane = self.start(*args)
        self.window = wait("a window", lambda: subprocess.run(
            ["xdotool", "search", "--onlyvisible", "--name", "^Morvane$"], env=self.env, capture_output=True,
            text=True).stdout.strip())
        self.x("xdotool", "windowfocus", "--sync", self.window)
        # What is typed before the shell's keyboard is there is lost.
        ready = self.home / "ready"
        ready.unlink(missing_ok=True)
        wait("the prompt", lambda: self.type("echo >$home/ready") or time.sleep(0.5) or ready.exists())

    def type(self, line):
        self.x("xdotool", "type", "--delay", "2", line)
        self.x("xdotool", "key", "Return")

    def file(self, name, text=None):
        path = self.home / name
        return wait(f"{name}: {text!r}", lambda: path.exists() and (
            path.read_text() if text is None else path.read_text() == text))

    def pixel(self, x, y):
        """The colour in the window, or '' outside it."""
        return self.x("import", "-window", self.window, "-crop", f"1x1+{x}+{y}", "-depth", "8", "rgb:-").hex()

    def close(self):
        """Asks the window to close, as a window manager does."""
        x = ctypes.CDLL("libX11.so.6")
        x.XOpenDisplay.restype = ctypes.c_void_p
        display = ctypes.c_void_p(x.XOpenDisplay(self.env["DISPLAY"].encode()))
        window, protocols, delete = (ctypes.c_ulong(n) for n in (
            int(self.window), x.XInternAtom(display, b"WM_PROTOCOLS", 0), x.XInternAtom(display, b"WM_DELETE_WINDOW", 0)))
        # An XClientMessageEvent: type, serial, send_event, display, window, message_type, format, data.
        event = struct.pack("iLiPLLi5l", 33, 0, 1, 0, window.value, protocols.value, 32, delete.value, 0, 0, 0, 0)
        x.XSendEvent(display, window, 0, ctypes.c_long(0), event + bytes(192 - len(event)))
        x.XCloseDisplay(display)

    def size(self):
        shell = self.x("xdotool", "getwindowgeometry", "--shell", self.window, text=True)
        values = dict(line.split("=") for line in shell.split())
        return int(values["WIDTH"]), int(values["HEIGHT"])

    def test_a_session(self):
        self.boot()
        with self.subTest("typing and editing"):
            self.x("xdotool", "type", "echo wrong")
            self.x("xdotool", "key", "ctrl+u")
            self.type("echo 'Grüße, \"Plan 9\"' >$home/typed")
            self.file("typed", 'Grüße, "Plan 9"\n')
        with self.subTest("Del interrupts the command, not the shell"):
            self.type("sleep 100; echo no >$home/no")
            time.sleep(0.3)
            self.x("xdotool", "key", "Delete")
            self.type("echo yes >$home/yes")
            self.file("yes", "yes\n")
            self.assertFalse((self.home / "no").exists())
        with self.subTest("the clipboard, both ways"):
            # xclip stays, to give the text to who asks, and keeps its output open.
            subprocess.run(["xclip", "-selection", "clipboard"], env=self.env, check=True,
                           input="from the host é".encode(), stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
            self.type("cat /dev/snarf >$home/snarf")
            self.file("snarf", "from the host é")
            self.type("echo -n from the guest >/dev/snarf")
            wait("the host's clipboard", lambda: subprocess.run(
                ["xclip", "-o", "-selection", "clipboard"], env=self.env, capture_output=True).stdout == b"from the guest")
        with self.subTest("another size"):
            for w, h in (500, 400), (900, 700), (333, 222), (1000, 700):
                self.x("xdotool", "windowsize", self.window, str(w), str(h))
            wait("the kernel's screen in the new size", lambda: self.size() == (1000, 700) and
                 self.pixel(2, 2) == self.pixel(997, 697) == "444488" and self.pixel(500, 600) == "ffffff")
        with self.subTest("drawing with the mouse"):
            self.type("paint")
            wait("an empty picture", lambda: self.pixel(2, 2) == "ffffff")
            self.x("xdotool", "mousemove", "--window", self.window, "100", "300", "mousedown", "1")
            for x in range(120, 420, 20):
                self.x("xdotool", "mousemove", "--window", self.window, str(x), "300")
            self.x("xdotool", "mouseup", "1")
            wait("a line", lambda: self.pixel(250, 300) == "000000")
            self.x("xdotool", "key", "Delete")
            wait("the console again", lambda: self.pixel(2, 2) == "444488")
        with self.subTest("the title tells of a device in use"):
            self.type("cat '#A/audio' >/dev/null")
            wait("the microphone", lambda: "microphone" in self.x("xprop", "-id", self.window, "_NET_WM_NAME", text=True))
            self.x("xdotool", "key", "Delete")
        with self.subTest("closing"):
            self.close()
            self.assertEqual(self.morvane.wait(LIMIT), 0)

    def test_a_desktop_that_ends_leaves_nothing_behind(self):
        p = self.start("-", "/bin/rc", "-c", "echo >/tmp/file; sleep 100")
        wait("a file", lambda: list(self.folder.glob("Morvane-tmp-*/file")))
        self.desktop.terminate()
        p.wait(LIMIT)
        self.assertFalse(self.temporary())

    def test_a_desktop_that_ends_ends_a_busy_session_in_order(self):
        self.boot()
        self.type("echo >$home/busy; cat /dev/zero >/dev/null")
        self.file("busy")
        self.desktop.terminate()
        self.assertEqual(self.morvane.wait(LIMIT), 1)

    def test_settings_are_kept(self):
        self.boot()
        self.type("echo size 640 480 >/dev/termctl")
        wait("the new size", lambda: self.size() == (640, 480))
        self.type("echo save >/dev/termctl; echo >$home/saved")
        self.file("saved")
        self.type("exit")
        self.assertEqual(self.morvane.wait(LIMIT), 0)
        self.boot()
        self.assertEqual(self.size(), (640, 480))


class Devices(Session):
    def read(self, script):
        """What the script prints, in a session where #N is the folder it is in."""
        tmp = self.folder / "tmp"
        tmp.mkdir()
        self.finish("-tmp", str(tmp), "-", "/bin/rc", "-c", f"cd '#N'; {{{script}}} >/tmp/out")
        return (tmp / "out").read_bytes()

    def test_a_desktop_has_none(self):
        self.assertEqual(self.read("ls"), b"")

    @unittest.skipUnless("PLAYED_CAMERA" in os.environ, "there is no camera to play")
    def test_a_photo(self):
        self.env["LD_PRELOAD"] = os.environ["PLAYED_CAMERA"]
        listed, photo = self.read("ls; cat cameras; echo photo; cat cam0.jpg").split(b"photo\n", 1)
        self.assertEqual(listed, b"cam0.jpg\ncamctl\ncameras\ncam0 back wide 640x480\n")
        frame = photo.index(b"\xff\xc0")  # the JPEG's own record of its size
        self.assertEqual(struct.unpack(">HH", photo[frame + 5:frame + 9]), (640, 480), "height and width, upright")


class Sound(Session):
    def test_a_tone_is_heard(self):
        heard = self.folder / "heard"
        self.env.update(SDL_AUDIO_DRIVER="disk", SDL_AUDIO_DISK_OUTPUT_FILE=str(heard))
        before = waited()
        self.assertEqual(self.finish("-", "/bin/rc", "-c", "bind -a '#A' /dev; tone 1000 1")[0], 0)
        busy = waited() - before
        left = array.array("f", heard.read_bytes()[: heard.stat().st_size // 8 * 8])[::2]
        loud = [i for i, v in enumerate(left) if abs(v) > 0.01]
        self.assertTrue(loud, "silence")
        played = left[loud[0]:loud[-1]]
        tone = [v for v in played if v]
        self.assertAlmostEqual(len(tone) / 44100, 1, delta=0.01)
        self.assertLess((len(played) - len(tone)) / 44100, 0.05 + busy, "only a busy machine leaves gaps")
        rises = [i for i, (a, b) in enumerate(zip(tone, tone[1:])) if a < 0 <= b]
        self.assertEqual(statistics.median(b - a for a, b in zip(rises, rises[1:])), 44)

    def test_says_why_there_is_no_sound(self):
        self.env.update(SDL_AUDIO_DRIVER="disk", SDL_AUDIO_DISK_OUTPUT_FILE=str(self.folder / "none/heard"))
        status, said = self.finish("-", "/bin/date")
        self.assertEqual(status, 0)
        self.assertRegex(said, r"No audio output \(.*none/heard.*\): playing silently")

    def test_ends_although_the_sound_server_hangs(self):
        self.env["SDL_AUDIO_DUMMY_TIMESCALE"] = "5000"  # the next sound is taken in two minutes
        status, _ = self.finish("-", "/bin/rc", "-c", "bind -a '#A' /dev; tone 1000 1; exit wrong")
        self.assertEqual(status, 1)
        self.assertFalse(self.temporary())


if __name__ == "__main__":
    unittest.main(argv=[sys.argv[0], *sys.argv[3:]], verbosity=2)
