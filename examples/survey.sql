-- An invented survey on how people get to work. ./run loads it into the demo data source.

CREATE TABLE respondents (
  id INTEGER PRIMARY KEY,
  name VARCHAR(40),
  region VARCHAR(10),
  age INTEGER,
  income NUMERIC(9,2),
  weight DOUBLE,
  interviewed DATE);

INSERT INTO respondents VALUES (
  (1, 'Amara Okafor', 'North', 34, 41200.00, 1.05, '2024-03-04'),
  (2, 'Søren Bjørnstad', 'North', 58, 56750.50, 0.85, '2024-03-04'),
  (3, 'Inès Lefèvre', 'West', 27, NULL, 1.25, '2024-03-05'),
  (4, 'Łukasz Wójcik', 'East', 45, 38900.00, 0.95, '2024-03-05'),
  (5, '佐藤 美咲', 'East', 31, 47300.25, 1.1, '2024-03-06'),
  (6, 'José Núñez', 'South', NULL, 29800.00, 1.0, '2024-03-07'),
  (7, 'Ελένη Παππά', 'South', 62, 33150.75, 0.8, '2024-03-07'),
  (8, 'Tom O''Neill', 'West', 39, 61000.00, 1.0, '2024-03-08'));

CREATE TABLE answers (
  respondent INTEGER,
  question VARCHAR(20),
  code INTEGER);

INSERT INTO answers VALUES (
  (1, 'transport', 2), (1, 'satisfaction', 3),
  (2, 'transport', 3), (2, 'satisfaction', 3),
  (3, 'transport', 1), (3, 'satisfaction', 2),
  (4, 'transport', 4), (4, 'satisfaction', 1),
  (5, 'transport', 2), (5, 'satisfaction', NULL),
  (6, 'transport', 4), (6, 'satisfaction', 2),
  (7, 'transport', NULL), (7, 'satisfaction', NULL),
  (8, 'transport', 3), (8, 'satisfaction', 3));

CREATE TABLE value_labels (
  question VARCHAR(20),
  code INTEGER,
  label VARCHAR(30));

INSERT INTO value_labels VALUES (
  ('transport', 1, 'On foot'),
  ('transport', 2, 'Bus or train'),
  ('transport', 3, 'Bicycle'),
  ('transport', 4, 'Car'),
  ('satisfaction', 1, 'Dissatisfied'),
  ('satisfaction', 2, 'Neither'),
  ('satisfaction', 3, 'Satisfied'));
