"""Makes a script for sqltest of the examples in docs/sql.md, and runs it.

    documented_examples.py SQLTEST DOCUMENT

In a block a statement may be followed by `-->` and its rows, with `;` between these, or by `--> error`. In a table
an expression stands before its `Result`.
"""

import re
import subprocess
import sys
import tempfile

sqltest, document = sys.argv[1:]
with open(document, encoding="utf-8") as file:
    text = file.read()

records = []


def expect(statement, rows):
    # sqltest shows each byte beyond ASCII as @.
    values = "\n".join(value.encode().decode("ascii", "replace").replace("\ufffd", "@") for row in rows for value in row)
    records.append(f"query {'T' * len(rows[0])} nosort\n{statement}\n----\n{values}")


blocks = re.findall(r"^```sql\n(.*?)^```", text, re.DOTALL | re.MULTILINE)
for statement, answer in re.findall(r"\s*(.+?);(?:\s*--> (.*?))?\n", "".join(blocks), re.DOTALL):
    if answer == "error":
        records.append(f"statement error\n{statement}")
    elif answer:
        expect(statement, [row.split(", ") for row in answer.strip().split("; ")])
    else:
        records.append(f"statement ok\n{statement}")

for table in re.findall(r"(?:^\|.*\n)+", text, re.MULTILINE):
    header, _, *rows = [[cell.strip().replace(r"\|", "|").strip("`") for cell in re.split(r"(?<!\\)\|", line)[1:-1]]
                        for line in table.splitlines()]
    if "Result" in header:
        column = header.index("Result")
        for row in rows:
            if row[column]:
                expect("SELECT " + row[column - 1], [[row[column]]])
assert any("query" in record for record in records)

with tempfile.NamedTemporaryFile("w", suffix=".test", encoding="utf-8") as script:
    script.write("\n\n".join(records) + "\n")
    script.flush()
    sys.exit(subprocess.run([sqltest, script.name]).returncode)
