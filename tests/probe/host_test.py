"""A host that knows of the core only what game_api.h says, in another language.

It loads the core as a shared library, lays its records out by itself, and plays a
session: input, steps, requests, pixels, files, a call, a fault, the end.
"""

import ctypes
import json
import os
import struct
import subprocess
import sys
import tempfile
import threading
import time
import unittest

from waiting import until

ASSETS = os.path.join(os.path.dirname(os.path.abspath(__file__)), "assets")
os.environ.update(GAME_ASSET_ROOT=ASSETS, PROBE_CAPABILITIES=hex(2**44 - 1 - 0xB))  # all that a core may have
LIBRARY = sys.argv.pop(1)
core = ctypes.CDLL(LIBRARY)
core.game_abi_capabilities.restype = ctypes.c_uint64

OK, INVALID, MISMATCH, HANDLE, SMALL, UNSUPPORTED, ERROR, INTERNAL, NOTFOUND = range(9)

CONFIG = "<IIQIIQ4I2f2I4I"
INPUT = "<4IQ3fI"
RAW = "<IIQQ8I4f2i2I2f4I"
REQUEST = "<4I2i2IiI4I"
FRAMEBUFFER = "<7Ii4fI3I"
COMMAND = "<IIiII17f"
RECT = "<4i"


TEXTURE = "<8I"
ASSET = "<IIQII"
EVENT = "<II16sQII4I"


def u32():
    return ctypes.c_uint32()


class Game:
    """A running game with the probe's orders, and its log."""

    def __init__(self, *orders):
        self.log = tempfile.NamedTemporaryFile(suffix=".jsonl")
        words = ["host_test", self.log.name] + [json.dumps(order) for order in orders]
        block = b"".join(word.encode() + b"\0" for word in words)
        config = struct.pack(CONFIG, 80, 0x10024, 1, 640, 322, 2**44 - 1, 640, 322, 1280, 644, 2, 1, 0, 0, 0, 0, 0, 0)
        handle = ctypes.c_uint64()
        status = core.game_create_v2(config, block, len(block), ctypes.byref(handle))
        assert status == OK, status
        self.handle = handle

    def calls(self, name):
        with open(self.log.name) as lines:
            return [call for call in map(json.loads, lines) if call["call"] == name]

    def last_error(self):
        need = u32()
        core.game_last_error(self.handle, None, 0, ctypes.byref(need))
        text = ctypes.create_string_buffer(need.value)
        assert core.game_last_error(self.handle, text, need, ctypes.byref(need)) == OK
        return text.value.decode()

    def query(self, function, record, *between):
        """Both calls of a query; the list of records."""
        size, need = struct.calcsize(record), u32()
        status = function(self.handle, *between, None, 0, ctypes.byref(need))
        assert status in (OK, SMALL), status
        out = ctypes.create_string_buffer(max(1, need.value * size))
        status = function(self.handle, *between, out, need, ctypes.byref(need))
        assert status == OK, status
        return list(struct.iter_unpack(record, out.raw[: need.value * size]))


class Loopback:
    """A call service that connects each call to itself, and gives back what is sung into it."""

    def __init__(self):
        self.events, self.sound, self.lock = [], [], threading.Lock()
        self.rate = self.ended = self.heard = 0
        pointer, word, handle = ctypes.c_void_p, ctypes.c_uint32, ctypes.c_uint64
        nothing = ctypes.CFUNCTYPE(word, pointer)
        self.entries = [  # kept here, since the core calls them until it gives the tables back
            nothing(lambda _: 5),
            ctypes.CFUNCTYPE(word, pointer, pointer)(self.open),
            nothing(lambda _: 0),
            ctypes.CFUNCTYPE(word, pointer, ctypes.POINTER(ctypes.c_float), word)(self.play),
            ctypes.CFUNCTYPE(word, pointer, ctypes.POINTER(ctypes.c_float), word, word)(self.capture),
            ctypes.CFUNCTYPE(word, pointer, pointer, pointer, word, word)(self.next),
            ctypes.CFUNCTYPE(word, pointer, pointer)(self.start),
            ctypes.CFUNCTYPE(word, pointer, pointer, word)(self.end),
            ctypes.CFUNCTYPE(word, pointer, handle)(self.fulfil),
        ]
        no, opens, close, play, capture, take, start, end, fulfil = [
            ctypes.cast(entry, pointer).value for entry in self.entries]
        self.voice = struct.pack("<IIQ8Q", 80, 0, 0, no, opens, close, play, capture, no, no, no)
        self.calls = struct.pack("<IIQ11Q", 104, 0, 0, no, take, no, start, no, no, end, no, fulfil, no, no)

    def push(self, kind, action=0, payload=b""):
        self.events.append((struct.pack(EVENT, 56, kind, bytes(16), action, 0, len(payload), 0, 0, 0, 0), payload))
        return 0

    def open(self, _, config):
        self.rate = struct.unpack("<8I", ctypes.string_at(config, 32))[1]
        return 0

    def play(self, _, samples, count):
        with self.lock:
            self.sound += samples[:count]
        return count

    def capture(self, _, samples, capacity, wait):
        with self.lock:
            heard, self.sound = self.sound[:capacity], self.sound[capacity:]
        for i, sample in enumerate(heard):
            samples[i] = sample
        self.heard += len(heard)
        return len(heard)

    def next(self, _, event, payload, capacity, wait):
        if not self.events:
            time.sleep(wait / 1000)
            return NOTFOUND
        record, data = self.events.pop(0)
        ctypes.memmove(event, record, len(record))
        ctypes.memmove(payload, data, len(data))
        return OK

    def start(self, _, info):
        self.handle = ctypes.string_at(struct.unpack("<II16sQQII", ctypes.string_at(info, 48))[3])
        return self.push(8, 1, self.handle)

    def fulfil(self, _, action):
        return self.push(9)

    def end(self, _, uuid, reason):
        self.ended = reason
        return self.push(10)


class HostTest(unittest.TestCase):
    def test_what_the_core_shows(self):
        self.assertEqual(core.game_abi_version(), 0x10024)
        self.assertEqual(core.game_abi_capabilities() & 0xB, 0xB)
        records = {2: INPUT, 5: COMMAND, 8: CONFIG, 9: RAW, 10: REQUEST, 11: FRAMEBUFFER, 12: RECT}
        for number, record in records.items():
            self.assertEqual(core.game_abi_struct_size(number), struct.calcsize(record), number)
        sizes = [0, 40, 40, 24, 48, 88, 24, 24, 80, 112, 56, 64, 16, 80, 32, 80, 104, 48, 56, 48, 0]
        self.assertEqual([core.game_abi_struct_size(n) for n in range(21)], sizes)
        exported = subprocess.run(["nm", "-D", "--defined-only", LIBRARY], capture_output=True, text=True).stdout
        names = [line.split()[2] for line in exported.splitlines()]
        self.assertEqual(len(names), 41)
        self.assertTrue(all(name.startswith("game_") for name in names))

    def test_a_session(self):
        game = Game(
            {"step": 1, "post": {"kind": 1, "payload": "ten bytes."}},
            {"step": 1, "post": {"kind": 12, "value": -3}},
            {"step": 1, "post": {"kind": 11, "request_id": 7, "payload": "fives"}},
            {"step": 1, "fill": {"id": 4, "width": 8, "height": 6, "pixel": 0x112233}},
            {"step": 2, "fill": {"id": 4, "width": 8, "height": 6, "x": 2, "y": 1, "w": 3, "h": 2, "pixel": 0x445566}},
        )
        pointer = struct.pack(INPUT, 40, 3, 0, 1, 1, 5.5, 6.5, 1, 0)
        self.assertEqual(core.game_submit_input(game.handle, pointer, 1), OK)
        key = struct.pack(RAW, 112, 1, 2, 99, 1, 97, 4, 65, 0, 0, 0, 0, *[0] * 14)
        text = struct.pack(RAW, 112, 2, 1, 99, *[0] * 8, *[0] * 4, 0, 0, 0, 0, 0, 0, 1, 3, 0, 0)
        self.assertEqual(core.game_submit_raw_input_v1(game.handle, key + text, 2, b"?\xe2\x82\xac", 4), OK)
        self.assertEqual(core.game_update(game.handle), OK)
        self.assertEqual(
            game.calls("HandleInput")[0]["events"],
            [{"kind": 3, "flags": 1, "x": 5.5, "y": 6.5, "value": 1}])
        events = game.calls("HandleRawInput")[0]["events"]
        self.assertEqual(events[0], {"kind": 2, "payload": "€", "payload_bytes": 3})
        self.assertEqual(events[1], {"kind": 1, "flags": 1, "keycode": 97, "scancode": 4, "shifted_keycode": 65})

        # Requests: one byte too few takes nothing.
        records, payload = ctypes.create_string_buffer(3 * 56), ctypes.create_string_buffer(15)
        count, size = u32(), u32()
        ask = lambda room: core.game_host_requests_v1(
            game.handle, records, 3, ctypes.byref(count), payload, room, ctypes.byref(size))
        self.assertEqual(ask(14), SMALL)
        self.assertEqual((count.value, size.value), (3, 15))
        self.assertEqual(ask(15), OK)
        title, leave, clipboard = struct.iter_unpack(REQUEST, records.raw)
        self.assertEqual(title, (56, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 10, 0, 0))
        self.assertEqual(leave, (56, 12, 0, 0, 0, 0, 0, 0, -3, 0, 10, 0, 0, 0))
        self.assertEqual(clipboard, (56, 11, 7, 0, 0, 0, 0, 0, 0, 0, 10, 5, 0, 0))
        self.assertEqual(payload.raw, b"ten bytes.fives")

        # Pixels: all of them, then only what changed.
        (info,) = game.query(core.game_framebuffers_v1, FRAMEBUFFER)
        self.assertEqual(info, (64, 4, 1, 1, 8, 6, 1, 0, 0, 0, 8, 6, 1, 0, 0, 0))
        for rect, pixel in (((0, 0, 8, 6), 0x112233), ((2, 1, 3, 2), 0x445566)):
            generation = u32()
            need = u32()
            out = ctypes.create_string_buffer(16)
            self.assertEqual(core.game_framebuffer_dirty_v1(
                game.handle, 4, out, 1, ctypes.byref(need), ctypes.byref(generation)), OK)
            self.assertEqual(struct.unpack(RECT, out.raw), rect)
            pixels = ctypes.create_string_buffer(rect[2] * rect[3] * 4)
            copy = lambda which: core.game_framebuffer_copy_v1(
                game.handle, 4, which, out, pixels, rect[2] * 4, ctypes.c_uint64(len(pixels)))
            self.assertEqual(copy(generation), OK)
            self.assertEqual(pixels.raw, struct.pack("<I", pixel) * (rect[2] * rect[3]))
            self.assertEqual(copy(generation.value + 1), NOTFOUND)
            self.assertEqual(game.last_error(), "framebuffer generation is stale")
            self.assertEqual(core.game_update(game.handle), OK)

        self.assertEqual(core.game_destroy(game.handle), OK)
        self.assertEqual(game.calls("Close")[0]["steps"], 3)
        self.assertEqual(core.game_update(game.handle), HANDLE)

    def test_pictures_and_meshes(self):
        corner = lambda x, y: [x, y, 0.5, 1, 0, 0, 1, x / 8, y / 8]
        game = Game(
            {"step": 1, "texture": {"id": 9, "width": 3, "height": 1, "pixels": [0xFF0000FF, 0x80402010]}},
            {"step": 1, "sprite": [2, 1, 0, 0, 32, 16, 70, 10, 64, 32, 0.5, 90, 1, 2]},
            {"step": 1, "tile": [1, 9, 0, 0, 3, 1, 10, 70, 300, 100, 1, 4, 5]},
            {"step": 1, "mesh": {"kind": 7, "texture": 9, "vertices": [corner(0, 0), corner(8, 0), corner(0, 8)],
                                 "indices": [2, 1, 0]}},
        )
        self.assertEqual(core.game_update(game.handle), OK)
        sprite, tile, mesh = game.query(core.game_render_commands_v2, COMMAND)
        self.assertEqual(sprite, (88, 2, 2, 1, 0, 0, 0, 32, 16, 70, 10, 64, 32, 1, 1, 1, 0.5, 90, 1, 2, 0, 0))
        self.assertEqual(tile, (88, 3, 1, 9, 0, 0, 0, 3, 1, 10, 70, 300, 100, 1, 1, 1, 1, 0, 0, 0, 4, 5))
        self.assertEqual(mesh[:8], (88, 7, 0, 9, 3, 0, 0, 3))
        self.assertEqual(game.query(core.game_render_vertices_v1, "<2f"), [(0, 0), (8, 0), (0, 8)])
        self.assertEqual(game.query(core.game_render_depths_v1, "<f"), [(0.5,)] * 3)
        self.assertEqual(game.query(core.game_render_vertex_attributes_v1, "<6f")[1], (1, 0, 0, 1, 1, 0))
        self.assertEqual(game.query(core.game_render_indices_v1, "<I"), [(2,), (1,), (0,)])

        (info,) = game.query(core.game_textures_v1, TEXTURE)
        self.assertEqual(info, (32, 9, 3, 1, 3, 0, 0, 0))
        pixels = ctypes.create_string_buffer(12)
        copy = lambda: core.game_texture_copy_v1(game.handle, 9, pixels, 12, ctypes.c_uint64(12))
        self.assertEqual(copy(), OK)
        self.assertEqual(pixels.raw, bytes.fromhex("ff0000ff 10204080 ff0000ff"))
        self.assertEqual(copy(), NOTFOUND)
        self.assertEqual(core.game_destroy(game.handle), OK)

    def test_files(self):
        game = Game()
        info, asset, got = ctypes.create_string_buffer(struct.pack("<I", 24), 24), ctypes.c_uint64(), u32()
        self.assertEqual(core.game_asset_open_v1(game.handle, 2, info, ctypes.byref(asset)), NOTFOUND)
        self.assertEqual(core.game_asset_open_v1(game.handle, 1, info, ctypes.byref(asset)), OK)
        with open(os.path.join(ASSETS, "tiles.png"), "rb") as file:
            picture = file.read()
        self.assertEqual(struct.unpack(ASSET, info.raw), (24, 1, len(picture), 0, 0))
        data, part = b"", ctypes.create_string_buffer(100)
        while core.game_asset_read_v1(game.handle, asset, part, 100, ctypes.byref(got)) == OK and got.value:
            data += part.raw[: got.value]
        self.assertEqual(data, picture)
        self.assertEqual(core.game_destroy(game.handle), OK)
        self.assertEqual(core.game_asset_close_v1(game.handle, asset), HANDLE)

    def test_a_call(self):
        game = Game({"step": 1, "phone": "answers"}, {"step": 1, "dial": "+1 555"}, {"step": 2, "hangup": True})
        host = Loopback()
        self.assertEqual(core.game_voice_host_v1(game.handle, host.voice), OK)
        self.assertEqual(core.game_calls_host_v1(game.handle, host.calls), OK)
        self.assertEqual(core.game_update(game.handle), OK)
        until(lambda: host.heard > 1000)
        self.assertEqual(core.game_update(game.handle), OK)
        (voice,) = until(lambda: game.calls("Voice"))
        self.assertEqual((host.handle, host.rate, host.ended), (b"+1 555", 16000, 2))
        self.assertEqual([event["kind"] for event in game.calls("CallEvent")],
                         ["start", "audio-activated", "audio-deactivated"])
        self.assertGreater(voice["heard"], 900)  # a tone is seldom silent
        self.assertEqual(core.game_destroy(game.handle), OK)

    def test_a_fault_stays_in_the_core(self):
        game = Game(
            {"step": 1, "draw": [2, 10, 20, 30, 40, 1, 0.5, 0, 1]},
            {"step": 1, "throw": "Render", "text": "out of paint"},
        )
        self.assertEqual(core.game_update(game.handle), OK)
        self.assertEqual(game.last_error(), "")
        need = u32()
        self.assertEqual(core.game_render_commands_v2(game.handle, None, 0, ctypes.byref(need)), INTERNAL)
        self.assertRegex(game.last_error(), r"^panic: out of paint\n")
        commands = game.query(core.game_render_commands_v2, COMMAND)
        self.assertEqual(commands, [(88, 1, 2, 0, 0, 0, 0, 0, 0, 10, 20, 30, 40, 1, 0.5, 0, 1, 0, 0, 0, 0, 0)])
        self.assertEqual(core.game_destroy(game.handle), OK)


if __name__ == "__main__":
    unittest.main()
