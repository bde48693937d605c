# The installed tree: moved, read-only, and registered from its template.
set -eu

cmake --install "$LIBRARIES/.." --prefix "$FOLDER/first" >/dev/null
odbcinst -i -d -f "$FOLDER/first/share/tabulon/odbcinst.ini" >/dev/null
printf '[registered]\nDriver=Tabulon Data File Local\nHost=%s\nPort=Local\n' \
  "$FOLDER/bremdm.ini" >>"$ODBCINI"
isql -3 -v -b -d, registered <<<'CREATE TABLE t (a INTEGER)'

mv "$FOLDER/first" "$FOLDER/moved here"
chmod -R a-w "$FOLDER/moved here"
ls "$FOLDER/moved here/include/"sqlengine{,_provider}.h >/dev/null
"$FOLDER/moved here/bin/make_data_source" "$FOLDER/moved here/lib/libodbcdriver.so" moved "$FOLDER" >/dev/null

output=$(LD_DEBUG=files isql -3 -v -b -d, moved <<<'SELECT 42 FROM nowhere' 2>&1)
[[ $output == *'Base table:nowhere not found.'* ]] || echo "$output"
! grep -F "$LIBRARIES" <<<"$output"
