# R with RODBC.
library(RODBC)

db <- odbcConnect("test")
same <- function(got, expected) {
  if (!isTRUE(all.equal(got, expected, check.attributes = FALSE))) { str(got); stop("not as expected") }
}

same(sqlQuery(db, "CREATE TABLE people (id INTEGER, score DOUBLE, pay NUMERIC(9,2), born DATE,
                                        seen TIMESTAMP, name VARCHAR(40))"), "No Data")
people <- data.frame(id = 1:2, score = c(0.1, NA), pay = c(1234567.89, NA),
                     born = as.Date(c("1899-12-31", NA)),
                     seen = as.POSIXct(c("2024-02-29 13:05:09", NA)), name = c("Søren 佐藤", NA))
sqlSave(db, people, append = TRUE, rownames = FALSE)
same(sqlFetch(db, "people"), people)
same(sqlQuery(db, "SELECT name FROM people WHERE name LIKE '%佐%'")$name, "Søren 佐藤")
# A sum has more digits than its column.
same(sqlQuery(db, "SELECT SUM(p.pay) FROM people p, people a, people b, people c, people d")[[1]], 19753086.24)
same(sqlQuery(db, "SELECT IFNULL(pay, 0), ROUND(CAST(pay AS DECIMAL(9,2)) * 1.19, 2), ROUND(pay, -1) FROM people", as.is = TRUE)[1, ],
     list("1234567.89", "1469135.79", "1234570"))
same(sqlColumns(db, "people")$COLUMN_NAME, names(people))

frame <- data.frame(id = 1:3, weight = c(1.5, NA, -2), region = c("Nörd", "West", NA))
sqlSave(db, frame, "saved", rownames = FALSE)
same(sqlFetch(db, "saved"), frame)
same(sqlTables(db, tableType = "TABLE")$TABLE_NAME, c("people", "saved"))

same(grepl("42S02.*Base table:nowhere not found", sqlQuery(db, "SELECT * FROM nowhere")[1]), TRUE)
odbcClose(db)
