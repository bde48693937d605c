"""frame_echo over plain TCP, with peers that behave and peers that don't."""
import os
import random
import resource
import socket
import struct
import unittest

from frames import MODES, PATIENCE, EchoTest, header, message, receive, wait_until


class Messages(EchoTest):
    def test_messages_of_every_shape_come_back(self):
        for mode in MODES:
            with self.subTest(mode):
                client = self.connect(self.start(*mode, "0").port())
                for sizes in ([0], [1], [0, 0, 5, 0], [70000, 3, 65536], [7] * 2000, [64 << 20]):
                    self.assert_echoes(client, message(*map(os.urandom, sizes)))
                self.assert_echoes(client, message(b"one") + message(b"two", b"halves"))
                reserved_and_kind = struct.pack(">IH", 25, 24) + bytes(range(9, 19)) + b"\0\0abcdef!"
                self.assert_echoes(client, reserved_and_kind)
                data = message(b"a byte", b"", b"at a time")
                for byte in data:
                    client.send(bytes([byte]))
                self.assertEqual(receive(client, len(data)), data)

                data = message(os.urandom(8 << 20))
                client.sendall(data)
                client.shutdown(socket.SHUT_WR)
                self.assertTrue(receive(client, len(data) + 1) == data)

    def test_a_thousand_clients_are_served_beside_one_that_never_reads(self):
        _, most = resource.getrlimit(resource.RLIMIT_NOFILE)
        resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
        port = self.start("--queued", "0").port()
        self.connect(port).sendall(message(bytes(16 << 20)))
        clients = [self.connect(port) for _ in range(1000)]
        for number, client in enumerate(clients):
            client.sendall(message(b"%4d" % number))
        for number, client in enumerate(clients):
            self.assertEqual(receive(client, 28), message(b"%4d" % number))

    def test_bad_peers_cost_no_descriptor_and_no_memory(self):
        dice = random.Random(1)
        for mode in MODES:
            with self.subTest(mode):
                echo = self.start(*mode, "0")
                good = self.connect(echo.port())
                self.assert_echoes(good, message(b"before"))
                descriptors = echo.descriptor_count()
                for length in (0, 23):
                    client = self.connect(echo.port())
                    client.sendall(header(length))
                    self.assertEqual(receive(client, 1), b"")

                whole = message(b"first", b"second")
                cut = [whole[:length] for length in range(len(whole))]
                # The sanitizers' own books on a block of gigabytes would take long.
                noise = [b"\0" + dice.randbytes(dice.randrange(60)) for _ in range(60)]
                for data in cut + noise + [message(bytes(4 << 20))]:
                    with socket.create_connection(("127.0.0.1", echo.port())) as client:
                        client.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", len(data) % 2, 0))
                        client.sendall(data)
                if not os.environ["SANITIZE"]:
                    with self.connect(echo.port()) as boaster:
                        boaster.sendall(header(0xFFFFFFFF) + b"little")
                        boaster.shutdown(socket.SHUT_WR)
                        self.assertEqual(receive(boaster, 1), b"")
                    with open(f"/proc/{echo.process.pid}/status") as status:
                        peak = next(int(line.split()[1]) for line in status if line.startswith("VmHWM"))
                    self.assertLess(peak, 500_000)
                self.assert_echoes(good, message(b"after"))
                wait_until(lambda: echo.descriptor_count() == descriptors)

    @unittest.skipIf(os.environ["SANITIZE"], "the sanitizers can't work in a limited address space")
    def test_a_client_for_whom_there_is_no_thread_is_turned_away(self):
        echo = self.start("0")
        good = self.connect(echo.port())
        self.assert_echoes(good, message(b"before"))
        resource.prlimit(echo.process.pid, resource.RLIMIT_AS, (0, 0))
        self.assertEqual(receive(self.connect(echo.port()), 1), b"")
        self.assert_echoes(good, message(b"after"))

    def test_it_connects_and_ends_with_its_peer(self):
        listener, port = self.listen()
        for mode in MODES:
            echo = self.start(*mode, "--connect", f"tcp:localhost:{port}")
            with listener.accept()[0] as connection:
                self.assert_echoes(connection, message(b"over", b"there"))
            self.assertEqual(echo.process.wait(PATIENCE), 0)
        self.assert_fails(self.start(str(port)), 10048)
        self.assert_fails(self.start("--connect", "tcp:localhost"), 10022)

    def test_a_server_takes_its_port_again_at_once(self):
        first = self.start("0")
        self.assert_echoes(self.connect(first.port()), message(b""))
        first.process.kill()
        first.process.wait()
        self.assertEqual(self.start(str(first.port())).port(), first.port())


unittest.main()
