"""frame_echo over TLS, against the openssl program and Python's ssl."""
import os
import socket
import ssl
import subprocess
import tempfile
import unittest

import certificates
from frames import MODES, PATIENCE, EchoTest, message, receive, wait_until

SERVER = ("--tls", "authority.pem,server.pem,server.key")


def setUpModule():
    os.chdir(unittest.enterModuleContext(tempfile.TemporaryDirectory()))
    certificates.make(".")
    os.environ["FRAME_ECHO_PASSWORD"] = certificates.PASSWORD


class Tls(EchoTest):
    def openssl(self, command):
        process = self.enterContext(subprocess.Popen(
            ["openssl", *command.split()], stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL))
        self.addCleanup(process.kill)
        return process

    def secure(self, port):
        context = ssl.create_default_context(cafile="authority.pem")
        return self.enterContext(context.wrap_socket(self.connect(port), server_hostname="localhost"))

    def test_it_serves_s_client(self):
        for mode in MODES:
            port = self.start(*mode, *SERVER, "0").port()
            client = self.openssl(f"s_client -quiet -verify_return_error -CAfile authority.pem -connect 127.0.0.1:{port}")
            data = message(os.urandom(20000), b"end")
            client.stdin.write(data)
            client.stdin.flush()
            self.assertEqual(client.stdout.read(len(data)), data)

    def test_it_connects_to_s_server(self):
        for mode in MODES:
            server = self.openssl("s_server -accept 127.0.0.1:0 -cert foreign.pem -key foreign.key")
            port = next(line for line in server.stdout if line.startswith(b"ACCEPT")).split(b":")[-1].decode().strip()
            self.start(*mode, "--tls", "foreign.pem", "--connect", f"tcp:localhost:{port}")
            next(line for line in server.stdout if line.startswith(b"CIPHER is"))
            server.stdin.write(message(b"there and back\n"))
            server.stdin.flush()
            next(line for line in server.stdout if line.endswith(message(b"there and back\n")))

    def test_a_client_checks_its_server_and_sends_nothing_to_a_wrong_one(self):
        listener, port = self.listen()
        for identity, trust, host, error in (
                ("server", "authority.pem", "localhost", 0),
                ("other", "authority.pem,other.pem,other.key", "localhost", 0),  # the client's own name
                ("foreign", "authority.pem", "localhost", -34),
                ("other", "authority.pem", "localhost", -35),
                ("server", "authority.pem", "127.0.0.1", -35),
                ("nul", "nul.pem", "localhost", -35)):
            with self.subTest((identity, trust, host)):
                context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
                context.load_cert_chain(identity + ".pem", identity + ".key", certificates.PASSWORD)
                echo = self.start("--tls", trust, "--connect", f"tcp:{host}:{port}")
                with context.wrap_socket(listener.accept()[0], server_side=True) as connection:
                    self.assertEqual(connection.version(), "TLSv1.2")
                    if error:
                        self.assertEqual(receive(connection, 1), b"")
                        self.assert_fails(echo, error)
                    else:
                        self.assert_echoes(connection, message(b"trusted"))

    def test_bad_settings_and_a_server_without_tls(self):
        self.assert_fails(self.start("--tls", "missing,server.pem,server.key", "0"), -36)
        self.assert_fails(self.start("--tls", "authority.pem,missing,server.key", "0"), -37)
        self.assert_fails(self.start(*SERVER, "0", env=dict(os.environ, FRAME_ECHO_PASSWORD="wrong")), 4074)
        listener, port = self.listen()
        echo = self.start("--tls", "authority.pem", "--connect", f"tcp:localhost:{port}")
        self.enterContext(listener.accept()[0]).sendall(message(b"in the clear"))
        self.assert_fails(echo, -32)
        self.assert_fails(self.start("--tls", "missing", "--connect", f"tcp:localhost:{port}"), -36)

    def test_a_server_outlives_its_clients_and_never_falls_back_to_the_clear(self):
        secret = message(b"secret")
        for mode in MODES:
            with self.subTest(mode):
                echo = self.start(*mode, *SERVER, "0")
                good = self.secure(echo.port())
                self.assert_echoes(good, secret)
                descriptors = echo.descriptor_count()

                silent = self.connect(echo.port())
                plain = self.connect(echo.port())
                plain.sendall(secret)
                self.assertNotIn(b"secret", receive(plain, 1000))
                wait_until(lambda: "error -33\n" in echo.errors())

                for closes_first in (True, False):
                    client = self.secure(echo.port())
                    below = self.enterContext(socket.socket(fileno=os.dup(client.fileno())))
                    below.settimeout(PATIENCE)
                    if closes_first:
                        client.unwrap()
                    below.sendall(secret)
                    self.assertNotIn(b"secret", receive(below, 1000))

                half_a_record = self.secure(echo.port())
                os.write(half_a_record.fileno(), b"\x17\x03\x03\x01\x00half")
                deaf = self.secure(echo.port())
                deaf.sendall(message(bytes(8 << 20)))
                self.assert_echoes(good, message(os.urandom(5 << 20), b"", b"end"))
                for client in (silent, half_a_record, deaf):
                    client.close()
                wait_until(lambda: echo.descriptor_count() == descriptors)


unittest.main()
