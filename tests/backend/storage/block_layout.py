"""Reads and writes compressed streams by their documented layout alone, beside the library."""
import pathlib
import random
import struct
import subprocess
import sys
import tempfile
import zlib

BLOCK = 0x3FF000
DICTIONARY = b"d" * 5000
START = len(DICTIONARY)


def unpack(content, order):
    start, table, length = struct.unpack_from(order + "qqq", content, START)
    assert content[:START] == DICTIONARY and start == START and table + length == len(content)
    header, *records = struct.iter_unpack(order + "qqii", content[table:])
    assert (header[0], header[1], header[3]) == (-100, 0, len(records))
    data, expected_offset = b"", START + 24
    for position, offset, size, stored in records:
        assert (position, offset) == (START + len(data), expected_offset)
        assert len(data) % header[2] == 0 and 0 < size <= header[2]
        data += zlib.decompress(content[offset : offset + stored])
        assert START + len(data) == position + size
        expected_offset += stored
    assert expected_offset == table
    return data, header[2]


def pack(data, order, block_size):
    blocks, records = b"", []
    for at in range(0, len(data), block_size):
        plain = data[at : at + block_size]
        stored = zlib.compress(plain, 6)
        records.append((START + at, START + 24 + len(blocks), len(plain), len(stored)))
        blocks += stored
    records.insert(0, (-100, 0, block_size, len(records)))
    table = b"".join(struct.pack(order + "qqii", *record) for record in records)
    heading = struct.pack(order + "qqq", START, START + 24 + len(blocks), len(table))
    return DICTIONARY + heading + blocks + table


with tempfile.TemporaryDirectory() as folder:
    path = pathlib.Path(folder, "cases")

    def tool(verb, data=b"", order="<"):
        command = [sys.argv[1], verb, path, str(START)] + ["reversed"] * (order == ">")
        return subprocess.run(command, input=data, stdout=subprocess.PIPE, check=True).stdout

    noise = random.Random(1).randbytes(BLOCK + 9)
    for first, second in (b"", b"abc"), (noise, bytes(BLOCK)), (bytes(BLOCK), b"x"):
        path.write_bytes(DICTIONARY)
        tool("write", first)
        assert unpack(path.read_bytes(), "<") == (first, BLOCK)
        tool("append", second)
        assert unpack(path.read_bytes(), "<") == (first + second, BLOCK)

    for order in "<>":
        for block_size, data in (BLOCK, noise), (7, noise[:9000]):
            path.write_bytes(pack(data, order, block_size))
            assert tool("read", order=order) == data
            tool("append", b"more" * 9, order)
            assert unpack(path.read_bytes(), order) == (data + b"more" * 9, block_size)
