"""default_locale.py LIBRARY: messages are in ICU's default locale, which a plain setting gives without
ICU, and a rarer one with it."""

import ctypes
import ctypes.util
import os
import subprocess
import sys

PLAIN = ["", "C", "POSIX", "C.UTF-8", "de_DE", "de_DE.UTF-8", "en_US.ISO-8859-1", "no_NO", "iw_IL"]
RARER = ["de", "de_DE@euro", "sr_RS.UTF-8@latin", "de_de", "C_DE", "xyz_DE"]


def call(library, function):
    found = getattr(library, function)
    found.restype = ctypes.c_char_p
    return found()


def compare(library, needs_icu):
    """In a process of its own, since both look at the environment only once."""
    ours = call(ctypes.CDLL(library), "MSGWICU_GetICULocale")
    with open("/proc/self/maps") as maps:
        assert ("libicuuc" in maps.read()) == needs_icu
    icu = ctypes.util.find_library("icuuc")
    expected = call(ctypes.CDLL(icu), "uloc_getDefault_" + icu.rpartition(".")[2])
    assert ours == expected, (ours, expected)


if len(sys.argv) == 3:
    compare(sys.argv[1], sys.argv[2] == "True")
else:
    others = {name: value for name, value in os.environ.items() if not name.startswith(("LC_", "LANG"))}
    for needs_icu, settings in (False, PLAIN), (True, RARER):
        for setting in settings:
            changed = {"LANG": setting} if setting else {}
            command = [sys.executable, "-B", __file__, sys.argv[1], str(needs_icu)]
            done = subprocess.run(command, env=others | changed)
            assert done.returncode == 0, setting
