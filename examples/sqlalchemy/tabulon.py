"""Data sources for SQLAlchemy, and so for pandas.

    import pandas, sqlalchemy, tabulon
    surveys = sqlalchemy.create_engine("tabulon://surveys")  # the ODBC data source of that name
    notes = sqlalchemy.create_engine("tabulon://notes")
    pandas.read_sql("SELECT * FROM answers", surveys).to_sql("copy", notes, index=False)

It lacks OFFSET, ORDER BY in a subquery, `is_(True)`, `ilike` (`like` ignores case), a named `bindparam` outside of
conditions, `method="multi"`, and keys that the database makes. Of a table that is there already it knows only the
columns' names. A rollback that would have to undo a change fails.
"""

import datetime
import decimal

from sqlalchemy import exc, literal
from sqlalchemy.connectors.pyodbc import PyODBCConnector
from sqlalchemy.dialects import registry
from sqlalchemy.engine.default import DefaultDialect
from sqlalchemy.sql import compiler, elements, operators
from sqlalchemy.types import NULLTYPE

# How a value is written that can't be a parameter, and what LIKE looks for, as it takes no expression.
LITERALS = {str: "'{}'", int: "{:d}", float: "{}", decimal.Decimal: "{:f}", type(None): "NULL",
            datetime.datetime: "{{ts '{}'}}", datetime.date: "{{d '{}'}}", datetime.time: "{{t '{}'}}"}
PATTERNS = {operators.contains_op: (operators.like_op, "%{}%"),
            operators.startswith_op: (operators.like_op, "{}%"),
            operators.endswith_op: (operators.like_op, "%{}"),
            operators.not_contains_op: (operators.not_like_op, "%{}%"),
            operators.not_startswith_op: (operators.not_like_op, "{}%"),
            operators.not_endswith_op: (operators.not_like_op, "%{}")}
PARTS_OF_TIMES = {"year": "YEAR", "quarter": "QUARTER", "month": "MONTH", "day": "DAYOFMONTH", "doy": "DAYOFYEAR",
                  "hour": "HOUR", "minute": "MINUTE", "second": "SECOND"}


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

    def visit_NUMERIC(self, type_, **options):
        return "NUMERIC(38, 10)" if type_.precision is None else super().visit_NUMERIC(type_, **options)

    visit_DECIMAL = visit_NUMERIC


class Statements(compiler.SQLCompiler):
    def get_select_precolumns(self, select, **options):
        text = super().get_select_precolumns(select, **options)
        if select._limit_clause is None:
            return text
        return f"{text}TOP {self.process(select._limit_clause, literal_execute=True)} "

    def limit_clause(self, select, **_):
        if select._offset_clause is not None:
            raise exc.CompileError("There is no OFFSET.")
        return ""

    # A select list, GROUP BY and ORDER BY take no parameters, so constants are written out there. What a named one will
    # hold isn't known yet.

    def group_by_clause(self, select, **options):
        return super().group_by_clause(select, **dict(options, literal_execute=True))

    def order_by_clause(self, select, **options):
        return super().order_by_clause(select, **dict(options, literal_execute=True))

    def visit_bindparam(self, bindparam, within_columns_clause=False, literal_execute=False, **options):
        if bindparam.unique and (within_columns_clause or literal_execute):
            options["literal_binds"] = True
        return super().visit_bindparam(bindparam, **options)

    def visit_label(self, label, within_columns_clause=False, **options):
        if within_columns_clause:  # a label within this one isn't told so
            options["literal_execute"] = True
        return super().visit_label(label, within_columns_clause=within_columns_clause, **options)

    def render_literal_value(self, value, type_):
        convert = type_.dialect_impl(self.dialect).bind_processor(self.dialect)
        value = convert(value) if convert else value
        for kind in type(value).__mro__:
            if kind in LITERALS:
                return LITERALS[kind].format(value.replace("'", "''") if kind is str else value)
        raise exc.CompileError(f"There is no literal for {value!r}.")

    def visit_extract(self, extract, **options):
        if extract.field not in PARTS_OF_TIMES:
            raise exc.CompileError(f"There is no EXTRACT of {extract.field}.")
        return f"{PARTS_OF_TIMES[extract.field]}({self.process(extract.expr, **options)})"

    def visit_coalesce_func(self, function, **options):
        *values, last = [self.process(value, **options) for value in function.clauses]
        return "".join(f"IFNULL({value}, " for value in values) + last + ")" * len(values)

    def visit_mod_binary(self, binary, operator, **options):
        return f"MOD({self.process(binary.left, **options)}, {self.process(binary.right, **options)})"

    def visit_binary(self, binary, **options):
        constant = binary.right
        if (binary.operator in PATTERNS and isinstance(constant, elements.BindParameter)
                and constant.unique and constant.value is not None):
            binary = binary._clone()
            binary.operator, pattern = PATTERNS[binary.operator]
            binary.right = literal(pattern.format(constant.value), constant.type)
        return super().visit_binary(binary, **options)


class Tabulon(PyODBCConnector, DefaultDialect):
    name = "tabulon"
    preparer = Names
    type_compiler = Types
    statement_compiler = Statements
    supports_statement_cache = False  # the text holds constants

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
