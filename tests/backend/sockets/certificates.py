"""certificates.py FOLDER

Makes NAME.pem and NAME.key for "authority", for "server" (LocalHost, issued by it, the key under
PASSWORD), for "other" (another name, issued by it), for "foreign" (localhost, issued by itself) and
for "nul" (localhost, a NUL byte and more, issued by itself).
"""
import pathlib
import ssl
import subprocess
import sys

PASSWORD = "open sesame"


def make(folder):
    issued = "-CA authority.pem -CAkey authority.key".split()
    for name, common_name, options in (
            ("authority", "authority", ["-nodes"]),
            ("server", "LocalHost", [*issued, "-passout", "pass:" + PASSWORD]),
            ("other", "elsewhere", [*issued, "-nodes"]),
            ("foreign", "localhost", ["-nodes"]),
            ("nul", "localhost_evil", ["-nodes"])):
        # Python 3.13 trusts no authority without a key usage.
        subprocess.run(f"openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN={common_name} "
                       f"-addext keyUsage=digitalSignature,keyCertSign -keyout {name}.key -out {name}.pem".split()
                       + options,
                       cwd=folder, check=True, capture_output=True)
    # Nobody checks the signature of a certificate that is trusted as it is.
    file = pathlib.Path(folder, "nul.pem")
    file.write_text(ssl.DER_cert_to_PEM_cert(ssl.PEM_cert_to_DER_cert(file.read_text()).replace(b"t_evil", b"t\0evil")))


if __name__ == "__main__":
    make(sys.argv[1])
