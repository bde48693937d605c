"""The program in docs/distributed.md that keeps the surveys' value labels in a table. Run again, it
must not double them, and two surveys may have the same variables."""

import os
import pathlib
import re
import shutil
import subprocess

import pyodbc

folder, programs = pathlib.Path(os.environ["FOLDER"]), os.environ["LIBRARIES"] + "/../bin"
page = pathlib.Path(os.environ["SOURCES"], "docs/distributed.md").read_text(encoding="utf-8")
program = re.search(r"```python\n(.*?)```", page, re.DOTALL)[1]
for theirs, ours in (("build/release/bin", programs), ("~/surveys", f"{folder}/surveys"), ("DSN=notes", "DSN=test")):
    assert theirs in program, theirs
    program = program.replace(theirs, ours)

os.mkdir(folder / "surveys")
subprocess.run([programs + "/survey_files", folder / "surveys"], check=True)
shutil.copy(folder / "surveys/answers.sav", folder / "surveys/later.sav")
labels = pyodbc.connect("DSN=test", autocommit=True)
labels.execute(re.search(r'echo "(CREATE TABLE labels .*?)"', page)[1])
for _ in range(2):
    exec(program, {})
    found = labels.execute("SELECT survey, label FROM labels WHERE variable = 'transport' AND code = '3' ORDER BY 1")
    assert [tuple(row) for row in found] == [("answers", "Bicycle"), ("later", "Bicycle")]
