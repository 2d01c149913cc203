"""Reads a whole 9P tree and compares it with a folder.

usage: client.py FD FOLDER    FD: a socket whose other end is served

It shares no code with the server, so both cannot make the same mistake.
"""
import hashlib, os, socket, struct, sys

server = socket.socket(fileno=int(sys.argv[1]))
MSIZE = 65560


def string(text):
    data = text.encode()
    return struct.pack("<H", len(data)) + data


def rpc(kind, body, tag=1):
    server.sendall(struct.pack("<IBH", 7 + len(body), kind, tag) + body)
    data = b""
    while len(data) < 4 or len(data) < struct.unpack_from("<I", data)[0]:
        part = server.recv(MSIZE)
        assert part, "the server hung up"
        data += part
    size, reply, got = struct.unpack_from("<IBH", data)
    assert (size, got) == (len(data), tag)
    assert reply == kind + 1, data[9:].decode()
    return data[7:]


def entries(data):
    while data:
        size, mode, _, mtime, length = struct.unpack_from("<H19xIIIQ", data)
        n, = struct.unpack_from("<H", data, 41)
        yield data[43 : 43 + n].decode(), mode, mtime, length
        data = data[size + 2 :]


def read(names):
    """The bytes of a file, or the packed entries of a folder."""
    rpc(110, struct.pack("<IIH", 0, 1, len(names)) + b"".join(map(string, names)))
    rpc(112, struct.pack("<IB", 1, 0))
    data = bytearray()
    while part := rpc(116, struct.pack("<IQI", 1, len(data), MSIZE - 24))[4:]:
        data += part
    rpc(120, struct.pack("<I", 1))
    return bytes(data)


def compare(names, folder):
    got = list(entries(read(names)))
    assert [e[0] for e in got] == sorted(os.listdir(folder), key=os.fsencode), (names, got)
    files = 0
    for name, mode, mtime, length in got:
        path = os.path.join(folder, name)
        have = os.stat(path)
        assert mode & 0o777 == have.st_mode & 0o777, (path, oct(mode), oct(have.st_mode))
        assert mtime == int(have.st_mtime), (path, mtime, have.st_mtime)
        if mode & 0x80000000:
            files += compare(names + [name], path)
            continue
        data, want = read(names + [name]), open(path, "rb").read()
        assert length == len(data) == len(want), path
        assert hashlib.sha256(data).digest() == hashlib.sha256(want).digest(), path
        files += 1
    return files


assert rpc(100, struct.pack("<I", MSIZE) + string("9P2000"), 0xFFFF)[:4] == struct.pack("<I", MSIZE)
rpc(104, struct.pack("<II", 0, 0xFFFFFFFF) + string("glenda") + string(""))
print(compare([], sys.argv[2]), "files")
