"""The block format, and frame_echo as a process."""
import os
import socket
import struct
import subprocess
import tempfile
import time
import unittest

PROGRAM = os.environ["BUILD"] + "/bin/frame_echo"
PATIENCE = 120
MODES = ([], ["--queued"])


def header(length, more=0):
    return struct.pack(">IH10xH6x", length, 24, more)


def message(*payloads):
    return b"".join(header(24 + len(payload), place + 1 < len(payloads)) + payload
                    for place, payload in enumerate(payloads))


def receive(connection, count):
    """Fewer bytes only at the end of the stream."""
    data = bytearray()
    try:
        while len(data) < count and (piece := connection.recv(min(count - len(data), 1 << 20))):
            data += piece
    except ConnectionResetError:
        pass
    return bytes(data)


def wait_until(condition):
    end = time.monotonic() + PATIENCE
    while not (result := condition()):
        assert time.monotonic() < end, "waited in vain"
        time.sleep(0.005)
    return result


class Echo:
    def __init__(self, arguments, **options):
        self.log = tempfile.TemporaryFile()
        self.process = subprocess.Popen([PROGRAM, *arguments], stdout=subprocess.DEVNULL, stderr=self.log, **options)

    def errors(self):
        return os.pread(self.log.fileno(), 1 << 20, 0).decode()

    def port(self):
        first_line = wait_until(lambda: "\n" in (text := self.errors()) and text.split("\n")[0])
        return int(first_line.removeprefix("port "))

    def descriptor_count(self):
        return len(os.listdir(f"/proc/{self.process.pid}/fd"))


class EchoTest(unittest.TestCase):
    def start(self, *arguments, **options):
        echo = Echo(arguments, **options)

        def finish():
            echo.process.kill()
            echo.process.wait()
            with echo.log:
                self.assertNotRegex(echo.errors(), "Sanitizer|runtime error|Check failed|terminate")
        self.addCleanup(finish)
        return echo

    def connect(self, port, host="127.0.0.1"):
        connection = self.enterContext(socket.create_connection((host, port), PATIENCE))
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        return connection

    def listen(self):
        listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        listener.settimeout(PATIENCE)
        return listener, listener.getsockname()[1]

    def assert_echoes(self, connection, data):
        connection.sendall(data)
        self.assertTrue(receive(connection, len(data)) == data)

    def assert_fails(self, echo, error):
        self.assertEqual(echo.process.wait(PATIENCE), 1)
        self.assertIn(f"error {error}\n", echo.errors())
