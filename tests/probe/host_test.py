"""A host that knows of the core only what game_api.h says, in another language.

It loads the core as a shared library, lays its records out by itself, and plays a
session: input, steps, requests, pixels, a fault, the end.
"""

import ctypes
import json
import struct
import subprocess
import sys
import tempfile
import unittest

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
