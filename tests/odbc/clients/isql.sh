# isql in batch mode, as an ODBC 2 application and as one of ODBC 3.
set -u

# expect TEXT INPUT [DATA_SOURCE]
expect() {
  local output
  output=$(LD_PRELOAD=${CLIENT_PRELOAD:-} isql $version -v -b -d'|' "${3:-test}" <<<"$2" 2>&1)
  [[ $output == *"$1"* && ($1 || ! $output) ]] ||
    printf 'isql %s: %s\n  expected: %s\n  got: %s\n' "$version" "$2" "$1" "$output"
}

source_like_test() {
  printf '[%s]\nDriver=%s\nHost=%s\nPort=Local\n' "$1" "$LIBRARIES/libodbcdriver.so" "$2" >>"$ODBCINI"
}
source_like_test wrong_path "$FOLDER/nowhere.ini"
sed 's/SchemaPath=data/SchemaPath=gone/' "$FOLDER/bremdm.ini" >"$FOLDER/other.ini"
source_like_test no_folder "$FOLDER/other.ini"
sed -e "s|^.Service_0.|&\nServiceIPModule=$LIBRARIES/libmoons.so|" -e 's/=LFCSV/=DAMIP/' \
  "$FOLDER/bremdm.ini" >"$FOLDER/moons.ini"
source_like_test moons "$FOLDER/moons.ini"

for version in '' -3; do
  [[ $version ]] && missing_table=42S02 || missing_table=S0002
  expect '' 'CREATE TABLE people (id INTEGER, score DOUBLE, pay NUMERIC(9,2), born DATE, seen TIMESTAMP, name VARCHAR(20))'
  expect '' "INSERT INTO people VALUES (1, 2.5, 1234.50, '1899-12-31', '2024-02-29 13:05:09', 'Søren 佐藤')"
  expect '' 'INSERT INTO people (id) VALUES (2)'
  expect $'1|2.5|1234.50|1899-12-31|2024-02-29 13:05:09' 'SELECT * FROM people WHERE id = 1'
  expect $'Søren 佐藤' "SELECT name FROM people WHERE name LIKE '%佐%'"
  expect '2|||||' 'SELECT * FROM people WHERE id = 2'
  expect '' 'INSERT INTO people (id, pay) VALUES (3, 9999999.99)'
  expect 10001234.49 'SELECT SUM(pay) FROM people'
  expect '|people|TABLE|' help
  expect '|people|pay|2|NUMERIC|9|' 'help people'

  expect "[$missing_table]" 'SELECT * FROM peeple'
  expect 'Base table:peeple not found.' 'SELECT * FROM peeple'
  expect 'Column:nmae not found.' 'SELECT nmae FROM people'
  expect '<SELCT>' 'SELCT * FROM people'
  expect 'out of range. Column:id.' 'INSERT INTO people (id) VALUES (3000000000)'
  expect '' 'DROP TABLE people'

  expect Phobos "SELECT name FROM moons WHERE planet = 'Mars'" moons
  expect '[IM002]' '' unknown
  expect 'nowhere.ini' '' wrong_path
  expect "$FOLDER/gone" '' no_folder
done
