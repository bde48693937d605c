<?php
// PHP with PDO_ODBC.

function same($got, $expected) {
  if ($got !== $expected) throw new Exception(var_export($got, true));
}

$db = new PDO('odbc:test');
$db->exec('CREATE TABLE people (id INTEGER, score DOUBLE, pay NUMERIC(9,2), born DATE,
                                seen TIMESTAMP, name VARCHAR(40))');
$rows = [['1', '2.5', '1234567.89', '1899-12-31', '2024-02-29 13:05:09.250', 'Søren 佐藤'],
         ['2', null, null, null, null, null]];
$insert = $db->prepare('INSERT INTO people VALUES (?, ?, ?, ?, ?, ?)');
$select = $db->prepare('SELECT * FROM people WHERE id = ?');
foreach ($rows as $row) {
  $insert->execute($row);
  $select->execute([$row[0]]);
  same($select->fetchAll(PDO::FETCH_NUM), [$row]);
}

same($db->query("SELECT id FROM people WHERE name = 'Søren 佐藤'")->fetchColumn(), '1');
// A text can have more bytes than its column has characters.
$db->exec('CREATE TABLE towns (town VARCHAR(4))');
$db->exec("INSERT INTO towns VALUES ('Köln')");
same($db->query('SELECT town FROM towns')->fetchColumn(), 'Köln');
same(odbc_fetch_array(odbc_exec(odbc_connect('test', '', ''), 'SELECT town FROM towns')), ['town' => 'Köln']);
$db->exec('DROP TABLE towns');

// A sum has more digits than its column.
same($db->query('SELECT SUM(p.pay) FROM people p, people a, people b, people c, people d')->fetchColumn(), '19753086.24');

// The older functions can use unixODBC's cursor library.
$cursors = odbc_connect('test', '', '', SQL_CUR_USE_ODBC);
same(odbc_fetch_array(odbc_exec($cursors, "SELECT id, name FROM people WHERE name LIKE '%佐%'")),
     ['id' => '1', 'name' => 'Søren 佐藤']);

// What a column can't keep is left out without a warning, which PHP would print.
$db->exec('CREATE TABLE visits (price NUMERIC(8,2), note VARCHAR(9), at TIMESTAMP, text LONGVARCHAR)');
$visit = [10 / 3, '', '2024-02-29 13:05:09.250999', 'long'];
$db->prepare('INSERT INTO visits VALUES (?, ?, ?, ?)')->execute($visit);
$odbc = odbc_connect('test', '', '');
odbc_execute(odbc_prepare($odbc, 'INSERT INTO visits VALUES (?, ?, ?, ?)'), $visit);
same($db->query('SELECT DISTINCT price, note, at FROM visits')->fetchAll(PDO::FETCH_NUM),
     [['3.33', null, '2024-02-29 13:05:09.250']]);
same(odbc_fetch_array(odbc_exec($cursors, 'SELECT text, price FROM visits')),
     ['text' => 'long', 'price' => '3.33']);
// It has no null for a catalog or a schema.
same(odbc_fetch_array(odbc_columns($odbc, '', '', 'visits', 'n%'))['COLUMN_NAME'], 'note');
same(odbc_fetch_array(odbc_columns($odbc, '%', '', 'visits', 'n%'))['COLUMN_NAME'], 'note');
$db->exec('DROP TABLE visits');

// PDO has no catalog functions, so it reads the system tables.
$names = fn($sql) => $db->query($sql)->fetchAll(PDO::FETCH_COLUMN);
same($names("SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_TYPE = 'TABLE'"), ['people']);
same($names("SELECT COLUMN_NAME FROM LF_COLUMNS WHERE TABLE_NAME = 'people'"),
     ['id', 'score', 'pay', 'born', 'seen', 'name']);

try {
  $db->query('SELECT * FROM nowhere');
  throw new Exception('no error');
} catch (PDOException $error) {
  same($error->getCode(), '42S02');
  same(str_contains($error->getMessage(), 'Base table:nowhere not found'), true);
}
