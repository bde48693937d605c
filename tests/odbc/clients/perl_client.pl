# Perl with DBD::ODBC. Debian builds it for narrow text, so strings are bytes of UTF-8.
use strict;
use warnings;
use DBI;

my $db = DBI->connect('dbi:ODBC:test', '', '', {RaiseError => 1, PrintError => 0});

sub same {
  my ($rows, $expected) = @_;
  my $got = join "\n", map { join '|', map { $_ // 'NULL' } @$_ } @$rows;
  $got eq $expected or die "expected $expected\ngot $got\n";
}

$db->do('CREATE TABLE people (id INTEGER, score DOUBLE, pay NUMERIC(9,2), born DATE,
                              seen TIMESTAMP, name VARCHAR(40))');
my $insert = $db->prepare('INSERT INTO people VALUES (?, ?, ?, ?, ?, ?)');
$insert->execute(1, 2.5, '1234567.89', '1899-12-31', '2024-02-29 13:05:09.5', 'Søren 佐藤');
$insert->execute(2, (undef) x 5);

my $select = $db->prepare('SELECT * FROM people WHERE id = ?');
same($db->selectall_arrayref($select, undef, 1),
     '1|2.5|1234567.89|1899-12-31|2024-02-29 13:05:09.500|Søren 佐藤');
same($db->selectall_arrayref($select, undef, 2), '2|NULL|NULL|NULL|NULL|NULL');
same($db->selectall_arrayref("SELECT id FROM people WHERE name = 'Søren 佐藤'"), '1');
# A text can have more bytes than its column has characters.
$db->do('CREATE TABLE towns (town VARCHAR(4))');
$db->do("INSERT INTO towns VALUES ('Köln')");
same($db->selectall_arrayref('SELECT town FROM towns'), 'Köln');
$db->do('DROP TABLE towns');
# It declares no places for a decimal.
$db->do('CREATE TABLE prices (price NUMERIC(8,2))');
my $price = $db->prepare('INSERT INTO prices VALUES (?)');
for (19.99, 12, 10 / 3) {
  $price->bind_param(1, $_, DBI::SQL_DECIMAL);
  $price->execute;
}
same($db->selectall_arrayref('SELECT price FROM prices'), "19.99\n12.00\n3.33");
$db->do('DROP TABLE prices');
# A sum has more digits than its column.
same($db->selectall_arrayref('SELECT SUM(p.pay) FROM people p, people a, people b, people c, people d'), '19753086.24');
same($db->table_info(undef, undef, '%', 'TABLE')->fetchall_arrayref([2]), 'people');
same($db->column_info(undef, undef, 'people', 's%')->fetchall_arrayref([3, 5]),
     "score|DOUBLE\nseen|TIMESTAMP");

eval { $db->do('SELECT * FROM nowhere') };
$db->state eq '42S02' && $db->errstr =~ /Base table:nowhere not found/ or die $db->errstr;
$db->disconnect;
