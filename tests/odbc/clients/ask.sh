# Statements over several lines reach the data source whole, from a pipe and from a terminal.
set -u

ask=$SOURCES/tools/ask_data_source

# expect ROWS SQL: the rows are a pattern.
expect() {
  local output
  output=$("$ask" test -d, <<<"$2" 2>&1)
  [[ $output == $1 ]] || printf '%s\n  expected: %s\n  got: %s\n' "$2" "$1" "$output"
}

fill='CREATE TABLE answers (respondent INTEGER, note VARCHAR(20));
INSERT INTO answers VALUES ((1, NULL), (2, NULL), (3, NULL));'
count='SELECT COUNT(*) FROM answers'

expect 2 "$fill
DELETE FROM answers  -- all of them? No;

/* It's one;

*/ WHERE respondent IN (0,
  1); $count"
expect $'1\n3,a; --b\n*,answers,TABLE,' "UPDATE answers SET note = 'a; --b'
WHERE respondent = 3
;
SELECT COUNT(*) FROM answers WHERE note IS NULL; SELECT * FROM answers WHERE note IS NOT NULL;;
help"
# Nothing is known of where such a text was to end, so what follows isn't run either.
expect 'Line 1: what is in quotes must end in the same line.' "DELETE FROM answers WHERE note = 'a
'; DELETE FROM answers;"
expect '*Syntax error*' "/* DELETE FROM answers;"
# Windows begins a text so.
expect 2 $'\xef\xbb\xbf'"$count"
# isql reads 9,000 bytes at a time.
expect 2 "$count WHERE respondent IN ($(seq -s, 3000))"

# A program that waits for its answer gets it.
coproc "$ask" test -d,
echo "$count;" >&"${COPROC[1]}"
read -r -t 20 answer <&"${COPROC[0]}" && [[ $answer == 2 ]] || echo "A waiting program got: ${answer:-}"

typed=$(printf '%s\n' 'DELETE FROM answers' '' 'WHERE respondent = 2;' "$count;" quit |
  TERM=dumb script -qec "'$ask' test -d," /dev/null | tr -d '\r')
[[ $typed == *$'\n1\n'* ]] || echo "$typed"
