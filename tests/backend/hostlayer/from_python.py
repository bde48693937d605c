"""from_python.py LIBRARY HEADER_FOLDER

The host layer as another language meets it: by its C names, in a process of which it must change
nothing, and with the locale that the environment names. Conversions are held against ICU's uconv.
"""
import ctypes
import os
import pathlib
import re
import subprocess
import sys
import unittest

LIBRARY, HEADER_FOLDER = sys.argv[1:3]
CODE_PAGES = {
    932: "windows-31j", 936: "GBK", 949: "windows-949", 950: "Big5", 28591: "ISO-8859-1",
    65001: "UTF-8", **{number: f"windows-{number}" for number in range(1250, 1259)},
}
library = ctypes.CDLL(LIBRARY)
library.DORVMBConverterNew_A.restype = ctypes.c_void_p


def convert(name, converter, source, source_unit, target_unit):
    """The output of a conversion into a buffer that has the size that its twin asks for."""
    function, twin = getattr(library, name), getattr(library, name + "Req")
    length = len(source) // source_unit
    needed = twin(converter, source, length, None)
    target = ctypes.create_string_buffer(needed * target_unit)
    status = ctypes.c_int(-1)
    written = function(converter, target, needed, source, length, ctypes.byref(status))
    assert (written, status.value) == (needed, 0), (name, written, needed, status)
    return target.raw


def uconv(source, source_code, target_code):
    """Leaves out what can't be converted."""
    command = ["uconv", "--callback", "skip", "-f", source_code, "-t", target_code]
    return subprocess.run(command, input=source, capture_output=True, check=True).stdout


def in_new_process(statements, **variables):
    environment = {k: v for k, v in os.environ.items() if not k.startswith(("LC_", "LANG"))}
    command = [sys.executable, "-c", f"import ctypes\nLIBRARY = {LIBRARY!r}\n{statements}"]
    environment.update(variables, PYTHONCOERCECLOCALE="0")
    return subprocess.check_output(command, env=environment, text=True).strip()


class HostLayer(unittest.TestCase):
    def test_every_c_function_is_there_by_its_plain_name(self):
        headers = "".join(path.read_text() for path in pathlib.Path(HEADER_FOLDER).glob("*.h"))
        blocks = re.findall(r'extern "C" (?:\{.*?// extern "C"|[^;]*)', headers, re.DOTALL)
        names = set(re.findall(r"(\w+)\(", re.sub("//.*", "", "\n".join(blocks))))
        self.assertLessEqual({"DORVMBstricmp_W", "DORVMB8to32", "DORV_msleep", "qUTF8mode"}, names)
        self.assertEqual([name for name in names if not hasattr(library, name)], [])

    def test_every_character_converts_as_uconv_has_it(self):
        everything = "".join(chr(c) for c in range(0x110000) if not 0xD800 <= c <= 0xDFFF).encode()
        for number, name in CODE_PAGES.items():
            with self.subTest(number):
                converter = ctypes.c_void_p(library.DORVMBConverterNew_A(str(number).encode()))
                utf8 = uconv(uconv(everything, "UTF-8", name), name, "UTF-8")
                encoded = uconv(utf8, "UTF-8", name)
                utf16 = utf8.decode().encode("utf-16-le")
                self.assertGreater(len(utf16), 400)
                # Not assertEqual, whose report on megabytes would take minutes.
                self.assertTrue(convert("DORVMB8toCodePage", converter, utf8, 1, 1) == encoded)
                self.assertTrue(convert("DORVMB16toCodePage", converter, utf16, 2, 1) == encoded)
                self.assertTrue(convert("DORVMBCodePageto8", converter, encoded, 1, 1) == utf8)
                self.assertTrue(convert("DORVMBCodePageto16", converter, encoded, 1, 2) == utf16)
                library.DORVMBConverterDelete_A(converter)

    def test_the_locale_is_the_one_that_the_environment_names(self):
        report = """
library = ctypes.CDLL(LIBRARY)
library.UserDefaultEncoding.restype = ctypes.c_char_p
name, locale, code_page = (ctypes.create_string_buffer(64) for _ in range(3))
library.DORVMBDefaultLocaleName_A(name, 64)
print(library.UserDefaultEncoding().decode(), library.DORVMBGetUserCodePage(), name.value.decode(),
      library.DORVMBLocaleValidate_A(locale, code_page), locale.value.decode(),
      code_page.value.decode())
"""
        english = "windows-65001 65001 en_US.UTF-8 1 en_US UTF-8"
        for variables, expected in [
            ({}, english),
            ({"LC_ALL": "POSIX", "LANG": "sv_SE.UTF-8"}, english),
            ({"LANG": "C.UTF-8"}, english),
            ({"LC_CTYPE": "sv_SE.utf8", "LANG": "C"}, "windows-65001 65001 sv.UTF-8 1 sv UTF-8"),
            ({"LANG": "de_DE.ISO-8859-15@euro"}, "windows-28605 28605 de.UTF-8 1 de ISO-8859-15"),
            ({"LANG": "German_Austria.1252"}, "windows-1252 1252 de_AT.UTF-8 1 de_AT windows-1252"),
            ({"LANG": "zh_HK.Big5-HKSCS"}, "Big5-HKSCS -1 zh_Hant_HK.UTF-8 1 zh_Hant_HK Big5-HKSCS"),
            ({"LANG": "sv_SE"}, "windows-1252 -1 sv.UTF-8 0"),
            ({"LANG": "xx_YY.nothing"}, "nothing -1 root.UTF-8 0"),
        ]:
            with self.subTest(variables):
                self.assertEqual(in_new_process(report, **variables), expected)

    def test_loading_changes_nothing_in_the_process(self):
        self.assertEqual("True 0 0", in_new_process("""
import locale
def state():
    status = [line for line in open("/proc/self/status") if line.startswith(("SigCgt", "Threads"))]
    return status, locale.setlocale(locale.LC_ALL), ctypes.CDLL(None).getenv(b"LC_ALL")
before = state()
library = ctypes.CDLL(LIBRARY)
library.EnableLocale()
print(state() == before, library.qUTF8mode(), library.DORVMBDefaultConverterID())
""", LANG="C.UTF-8"))


unittest.main(argv=sys.argv[:1])
