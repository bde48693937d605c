"""Data sources for SQLAlchemy, and so for pandas.

    import pandas, sqlalchemy, tabulon
    surveys = sqlalchemy.create_engine("tabulon://surveys")  # the ODBC data source of that name
    notes = sqlalchemy.create_engine("tabulon://notes")
    pandas.read_sql("SELECT * FROM answers", surveys).to_sql("copy", notes, index=False)

It lacks OFFSET, ORDER BY in a subquery, `is_(True)`, `method="multi"`, and keys that the database makes. Of a
table that is there already it knows only the columns' names. A rollback undoes nothing.
"""

from sqlalchemy import exc
from sqlalchemy.connectors.pyodbc import PyODBCConnector
from sqlalchemy.dialects import registry
from sqlalchemy.engine.default import DefaultDialect
from sqlalchemy.sql import compiler
from sqlalchemy.types import NULLTYPE


class Names(compiler.IdentifierPreparer):
    def _requires_quotes(self, value):
        return True  # quoted names ignore case, too


class Types(compiler.GenericTypeCompiler):
    def visit_BOOLEAN(self, type_, **_):
        return "BIT"

    def visit_DATETIME(self, type_, **_):
        return "TIMESTAMP"

    def visit_TEXT(self, type_, **_):
        return "VARCHAR(2000)"


class Statements(compiler.SQLCompiler):
    def get_select_precolumns(self, select, **options):
        text = super().get_select_precolumns(select, **options)
        if select._limit_clause is None:
            return text
        return f"{text}TOP {self.process(select._limit_clause, literal_binds=True)} "

    def limit_clause(self, select, **_):
        if select._offset_clause is not None:
            raise exc.CompileError("There is no OFFSET.")
        return ""


class Tabulon(PyODBCConnector, DefaultDialect):
    name = "tabulon"
    preparer = Names
    type_compiler = Types
    statement_compiler = Statements
    supports_statement_cache = False  # the number behind TOP can't be a parameter

    def is_disconnect(self, error, connection, cursor):
        return error.args[0].startswith("08") or super().is_disconnect(error, connection, cursor)

    def has_table(self, connection, table_name, schema=None, **_):
        return bool(self.get_columns(connection, table_name, schema))

    def get_table_names(self, connection, schema=None, kind="TABLE", **_):
        tables = connection.connection.cursor().tables(schema=schema, tableType=kind)
        return [table.table_name for table in tables]

    def get_view_names(self, connection, schema=None, **_):
        return self.get_table_names(connection, schema, "VIEW")

    def get_columns(self, connection, table_name, schema=None, **_):
        columns = connection.connection.cursor().columns(table_name, schema=schema)
        return [{"name": column.column_name, "type": NULLTYPE, "nullable": True, "default": None}
                for column in columns
                if column.table_name.lower() == table_name.lower()]  # a_b also finds axb

    def get_pk_constraint(self, connection, table_name, schema=None, **_):
        return {"constrained_columns": [], "name": None}

    def _nothing(self, connection, table_name, schema=None, **_):
        return []

    get_foreign_keys = get_indexes = get_unique_constraints = get_check_constraints = _nothing


registry.register("tabulon", __name__, "Tabulon")
