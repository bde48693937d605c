"""Makes a script for sqltest of the examples in docs/sql.md, and runs it.

    documented_examples.py SQLTEST DOCUMENT

A statement may be followed by `-->` and its rows, with `;` between these, or by `--> error`.
"""

import re
import subprocess
import sys
import tempfile

sqltest, document = sys.argv[1:]
with open(document, encoding="utf-8") as file:
    blocks = re.findall(r"^```sql\n(.*?)^```", file.read(), re.DOTALL | re.MULTILINE)

records = []
for statement, answer in re.findall(r"\s*(.+?);[ ]*(?:--> (.*?))?\n", "".join(blocks), re.DOTALL):
    if answer == "error":
        records.append(f"statement error\n{statement}")
    elif answer:
        rows = [row.split(", ") for row in answer.strip().split("; ")]
        values = "\n".join(value for row in rows for value in row)
        records.append(f"query {'T' * len(rows[0])} nosort\n{statement}\n----\n{values}")
    else:
        records.append(f"statement ok\n{statement}")
assert any("query" in record for record in records)

with tempfile.NamedTemporaryFile("w", suffix=".test", encoding="utf-8") as script:
    script.write("\n\n".join(records) + "\n")
    script.flush()
    sys.exit(subprocess.run([sqltest, script.name]).returncode)
