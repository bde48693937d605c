"""check_exports.py LIBRARY INCLUDE_FOLDER

A library of the back end exports only what the public headers name: nothing of its own inside, of
platform/ or of the standard library. Those headers include nothing that isn't installed with them.
And programs need the library by a name with its layout's number, as libcasebook.so.1.
"""
import pathlib
import re
import subprocess
import sys

library, include_folder = sys.argv[1:]
headers = {path: path.read_text() for path in pathlib.Path(include_folder).glob("*/**/*.h")}
code = re.sub(r"//.*|#include.*", "", "\n".join(headers.values()))
public_words = set(re.findall(r"\w+", code)) - {"std"}


def is_public(symbol):
    """`symbol` is demangled, as "vtable for A::B" or "int A::f<int>(std::string) const"."""
    name = re.sub(r"^[\w -]+ (for|to) |\[abi:\w+\]|\boperator\b.*", "", symbol)
    while (shorter := re.sub(r"<[^<>]*>", "", name)) != name:
        name = shorter
    qualified = name.split("(")[0].split(" ")[-1]
    return set(re.findall(r"\w+", qualified)) <= public_words


listing = subprocess.check_output(["nm", "-DC", "--defined-only", library], text=True)
symbols = [line.split(" ", 2)[2] for line in listing.splitlines()]
of_the_tools = re.compile(r"__odr_asan|__bss_start$|_edata$|_end$")
faults = [f"exported: {s}" for s in symbols if not of_the_tools.match(s) and not is_public(s)]
if not re.search(r"SONAME.*\.so\.\d+\]", subprocess.check_output(["readelf", "-d", library], text=True)):
    faults.append("no number in the SONAME")
if not symbols:
    faults.append("nothing is exported")
for path, text in headers.items():
    for included in re.findall(r'#include ["<]((?:platform|backend|unicode)/[^">]*)', text):
        faults.append(f"{path} includes {included}")
sys.exit("\n".join(faults) or None)
