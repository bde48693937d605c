"""frame_echo --reconnect against the connecting side of the protocol, over a line that breaks.

CUTS=10000 in the environment makes the long run.
"""
import contextlib
import os
import random
import select
import socket
import struct
import time
import unittest

from frames import PATIENCE, EchoTest, message, receive, wait_until

FIRST_CONNECT, RECONNECT, ACK, REQ_ACK, HEARTBEAT, CLOSE = range(6)
CONTROL = struct.Struct(">IB3xi")
WRAP = 1 << 30


def wrapped(total):
    return total and (total - 1) % WRAP + 1


class Cut(Exception):
    pass


class Line:
    """Stands where a proxy would: it passes `budget` bytes in either direction, then breaks."""

    def __init__(self, port, budget, dice):
        self.socket = socket.create_connection(("127.0.0.1", port), PATIENCE)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", dice.randrange(2), 0))
        self.budget = budget

    def fileno(self):
        return self.socket.fileno()

    def spend(self, count):
        self.budget -= count
        if count == 0:
            raise Cut(self)
        return count

    def send(self, data):
        return self.spend(self.socket.send(data[:self.budget]))

    def sendall(self, data):
        while data:
            data = data[self.send(data):]

    def recv(self, count):
        data = self.socket.recv(min(count, self.budget)) if self.budget else b""
        self.spend(len(data))
        return data


class Peer:
    """Sends an endless stream of frames and checks that the same stream comes back."""

    def __init__(self, port, sizes):
        self.dice, self.port, self.sizes = random.Random(7), port, sizes
        self.noise = self.dice.randbytes(max(sizes))
        self.frames = []  # those that haven't come back
        self.made = self.received = self.cuts = self.serial = 0
        with socket.create_connection(("127.0.0.1", port), PATIENCE) as data:
            self.control_port, self.identifier = struct.unpack(">II", receive(data, 32)[24:])
            with socket.create_connection(("127.0.0.1", self.control_port), PATIENCE) as control:
                control.sendall(CONTROL.pack(0, FIRST_CONNECT, 0))
                assert receive(control, 24) == CONTROL.pack(0, 0, 0) + CONTROL.pack(self.identifier, 0, 0)

    def make_frame(self):
        self.serial += 1
        frame = message((b"%d" % self.serial + self.noise)[:self.dice.choice(self.sizes)])
        self.frames.append(frame)
        self.made += len(frame)
        return frame

    def tell(self, control, kind, total=0):
        control.sendall(CONTROL.pack(self.identifier, kind, wrapped(total)))

    def open_control(self, budget):
        end = time.monotonic() + PATIENCE
        while True:
            try:
                return Line(self.control_port, budget, self.dice)
            except ConnectionError:  # it listens once it has taken the data connection
                assert time.monotonic() < end
                time.sleep(0.0005)

    def reconnect(self, data_budget, control_budget):
        """Gives both lines and frame_echo's total, or None when the control line is cut at once."""
        while True:
            data = Line(self.port, data_budget, self.dice)
            control = self.open_control(control_budget)
            try:
                self.tell(control, RECONNECT, self.received)
                if answer := receive(control, 12):
                    identifier, kind, total = CONTROL.unpack(answer)
                    assert (identifier, kind) == (self.identifier, RECONNECT)
                    return [data, control], total
            except (Cut, ConnectionError):
                pass
            data.socket.close()
            control.socket.close()
            if control.budget == 0:
                return None
            # Else it was turned away: frame_echo was still busy with the pair before.

    def converse(self, data_budget, control_budget, until=None):
        """One pair of connections: until a cut, or until that many bytes are back and then CLOSE."""
        if not (opened := self.reconnect(data_budget, control_budget)):
            self.cuts += 1
            return
        lines, total = opened
        try:
            self.exchange(*lines, total, until)
            self.tell(lines[1], CLOSE)
            lines[0].socket.close()
            receive(lines[1].socket, WRAP)  # a reset now could discard a CLOSE that hasn't left yet
        except Cut as cut:
            self.cuts += 1
            line, = cut.args
            assert line.budget == 0, "frame_echo has broken the connection"
            line.socket.close()
            lines.remove(line)
            if self.dice.randrange(3):  # frame_echo has to notice, and to end the other
                while receive(lines[0].socket, 1 << 20):
                    pass
        finally:
            for line in lines:
                line.socket.close()

    def exchange(self, data, control, total, until):
        skipped = (total - self.received) % WRAP
        assert skipped <= self.made - self.received
        outgoing = memoryview(b"".join(self.frames))[skipped:]
        incoming = bytearray()
        while until is None or self.received < until or self.frames:
            if not outgoing and len(self.frames) < 20 and (until is None or self.made < until):
                outgoing = memoryview(self.make_frame())
            readable, writable, _ = select.select([data, control], [data] if outgoing else [], [], PATIENCE)
            assert readable or writable, "nothing moves"
            if writable:
                outgoing = outgoing[data.send(outgoing):]
            if control in readable and CONTROL.unpack(receive(control, 12))[1] == REQ_ACK:
                self.tell(control, ACK, self.received)
            if data in readable:
                incoming += data.recv(1 << 20)
                while self.frames and len(incoming) >= len(self.frames[0]):
                    frame = self.frames.pop(0)
                    assert incoming.startswith(frame), f"another frame came at byte {self.received}"
                    del incoming[:len(frame)]
                    self.received += len(frame)
                    self.tell(control, ACK, self.received)
                assert self.frames or not incoming, "a frame came twice"


class Reconnect(EchoTest):
    def run_with_cuts(self, buffer_size, sizes, longest_run, is_enough):
        echo = self.start("--reconnect", f"1000,{buffer_size}", "0")
        peer = Peer(echo.port(), sizes)
        while not is_enough(peer):
            peer.converse(peer.dice.randrange(longest_run), peer.dice.randrange(longest_run // max(sizes) * 60))
        self.assertLess(echo.descriptor_count(), 20)
        peer.converse(2 * WRAP, WRAP, until=peer.made + 1)
        self.assertEqual(echo.process.wait(PATIENCE), 0)
        self.assertEqual(peer.received, peer.made)
        return peer

    def test_every_message_comes_once_and_in_order(self):
        cuts = int(os.environ.get("CUTS", 100))
        peer = self.run_with_cuts(5000, [0, 1, 30, 700, 4000, 9000], 60000, lambda peer: peer.cuts >= cuts)
        self.assertGreater(peer.serial, cuts)

    @unittest.skipIf(os.environ["SANITIZE"], "a gigabyte takes too long there")
    def test_also_across_the_wrap_of_the_totals(self):
        self.run_with_cuts(3 << 20, [100, 400_000, 1_000_000], 40 << 20, lambda peer: peer.received > WRAP * 1.05)

    def test_noise_on_the_control_port_harms_nothing(self):
        echo = self.start("--reconnect", "1000,5000", "0")
        peer = Peer(echo.port(), [50])
        for length in range(40):
            with self.connect(peer.port) as data, peer.open_control(0).socket as control:
                with contextlib.suppress(OSError):  # it may be turned away
                    control.sendall(peer.dice.randbytes(length))
                    control.shutdown(socket.SHUT_WR)
                self.assertIn(receive(control, 100)[:4], (b"", bytes(4)))
                data.shutdown(socket.SHUT_WR)
                self.assertEqual(receive(data, 1), b"")
        wait_until(lambda: echo.descriptor_count() < 15)
        peer.converse(WRAP, WRAP, until=1000)
        self.assertEqual(echo.process.wait(PATIENCE), 0)


unittest.main()
