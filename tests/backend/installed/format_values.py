"""format_values.py LIBRARY_FOLDER

Python writes values as text and reads them back, with no set-up, as a German user without that
locale installed. Java is loaded only for the format that needs it.
"""
import os
import pathlib
import sys
from ctypes import CDLL, byref, c_double, c_int64, create_string_buffer

DOLLAR, F, YMDHMS = 4, 5, 86
os.environ["LC_ALL"] = "de_DE.UTF-8"
library = CDLL(sys.argv[1] + "/libvalformat.so")


def check(value, type_code, decimals, expected):
    form = [byref(c_int64(number)) for number in (type_code, len(expected), decimals)]
    text, read, error = create_string_buffer(len(expected)), c_double(), c_int64()
    library.OBOCV(byref(c_double(value)), *form, text, byref(error), form[1])
    assert (text.raw, error.value) == (expected, 0), (text.raw, error)
    library.OBICV(text, *form, byref(read), byref(error), form[1])
    assert (read.value, error.value) == (value, 0), (read, error)


def has_java():
    return "libjvm.so" in pathlib.Path("/proc/self/maps").read_text()


check(-1234.5, DOLLAR, 2, b"-$1,234.50")
check(-1234.5, F, 2, b"-1234,50")
assert not has_java()
check(86400, YMDHMS, 0, b"1582-10-15 00:00:00")
assert has_java()
