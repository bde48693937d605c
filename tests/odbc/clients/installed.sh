# The installed tree: moved, read-only, and registered from its template.
set -eu

cmake --install "$LIBRARIES/.." --prefix "$FOLDER/first" >/dev/null
echo '; changed' >>"$FOLDER/first/lib/libodbcdriver.ini"
cmake --install "$LIBRARIES/.." --prefix "$FOLDER/first" 2>&1 | grep Kept >/dev/null
grep -qx '; changed' "$FOLDER/first/lib/libodbcdriver.ini"
odbcinst -i -d -f "$FOLDER/first/share/tabulon/odbcinst.ini" >/dev/null
printf '[registered]\nDriver=Tabulon Data File Local\nHost=%s\nPort=Local\n' \
  "$FOLDER/bremdm.ini" >>"$ODBCINI"
isql -3 -v -b -d, registered <<<'CREATE TABLE t (a INTEGER)'

mv "$FOLDER/first" "$FOLDER/moved here"
chmod -R a-w "$FOLDER/moved here"
ls "$FOLDER/moved here/include/"sqlengine{,_provider}.h >/dev/null
"$FOLDER/moved here/bin/make_data_source" "$FOLDER/moved here/lib/libodbcdriver.so" moved "$FOLDER" >/dev/null

# The setup library, from the moved tree's template, needs neither a display nor Qt.
unset DISPLAY WAYLAND_DISPLAY
sed "s|$FOLDER/first|$FOLDER/moved here|" "$FOLDER/moved here/share/tabulon/odbcinst.ini" \
  >"$ODBCSYSINI/odbcinst.ini"
config() {
  /usr/bin/python3 -c 'import ctypes, sys
done = ctypes.CDLL("libodbcinst.so.2").SQLConfigDataSource(
    None, int(sys.argv[1]), b"Tabulon Data File Local", "\0".join(sys.argv[2:] + [""]).encode())
sys.exit(not done or "Qt" in open("/proc/self/maps").read())' "$@"
}
config 1 DSN=silent "Host=$FOLDER/bremdm.ini"
config 2 DSN=silent PRT=Local
isql -3 -v -b -d, silent <<<'SELECT a FROM t'
config 3 DSN=silent
grep -F '[silent]' "$ODBCINI" || true
"$FOLDER/moved here/bin/dsnsetup" configure --silent moved Description=here
grep -qx 'Description=here' "$ODBCINI"
ls "$FOLDER/moved here/"{lib/odbcdialogs,share/tabulon/help/wwhelp/wwhimpl/api.htm} >/dev/null

output=$(LD_DEBUG=files isql -3 -v -b -d, moved <<<'SELECT 42 FROM nowhere' 2>&1)
[[ $output == *'Base table:nowhere not found.'* ]] || echo "$output"
! grep -F "$LIBRARIES" <<<"$output"
