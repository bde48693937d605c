/* The SQL dialect: one statement a text. Lists are left-recursive, so only nesting uses up the
 * parser's stack. The actions are thin; whatever takes more than a line is in tree_builder.h and
 * definitions.h. An action that refuses the text throws, which is safe because the stack lies in
 * the parser's own frame and all nodes in the memory tree. */

%require "3.6"
%define api.pure full
%define api.prefix {sql_yy}
%define api.token.prefix {TOKEN_}
%param {engine::TreeBuilder& build}

/* In "--(* ... oj a JOIN b ON a.x = b.x *)--" the asterisk could be a product or the end of the
 * escape. It is a product. */
%expect 4

%code requires {
#include "engine/parse/definitions.h"
#include "engine/parse/tree_builder.h"
}

%code {
using namespace engine;
using enum SqlExpType;

/* 500 entries and one that the skeleton keeps free. */
#define YYINITDEPTH 501
#define YYMAXDEPTH YYINITDEPTH

static int yylex(YYSTYPE* value, TreeBuilder& build) { return build.lexer.sql_yylex(value->text); }

static void yyerror(TreeBuilder& build, std::string_view message) {
  build.lexer.sql_yyerror(message == "syntax error" ? message : "parser internal stack overflow");
}
}

%union {
  const char16_t* text;
  int number;
  engine::NameParts names;
  engine::SqlStmtNode* stmt;
  engine::SqlTableNode* table;
  engine::SqlTableList* tables;
  engine::SqlJoinType join;
  engine::SqlColNode* column;
  engine::SqlColList* columns;
  engine::SqlValExp* exp;
  engine::SqlValExpList* exps;
  engine::SqlCase* whens;
  engine::SqlCaseWhen* when;
  engine::SqlCond* cond;
  engine::SqlLogicExp* logic;
  engine::SqlUpdateSet* assignment;
  engine::SqlUpdateSetList* row;
  engine::IntervalField field;
  engine::SqlInterval* interval;
  engine::DeclaredType type;
  engine::DamObjListSet* objects;
  engine::SqlDclNode* dcl;
  engine::SqlPrivilege* privilege;
}

%token <text> IDENTIFIER INTEGER_LITERAL DECIMAL_LITERAL STRING_LITERAL
%token LONG_ESCAPE_OPEN DQUOTE_BLANK LBRACKET_BLANK LESS_EQUAL GREATER_EQUAL NOT_EQUAL JOINED INVALID

/* Keywords: those that are names too, those that can name a column, and the fully reserved. */
%token <text> ADD BIGINT BINARY BIT CASCADE CHAR CHECK CLOSE COMMIT CURRENT D DATE DAY DECIMAL DEFAULT
  DIVIDE DOUBLE ELSE END EXIT FALSE FETCH FLOAT HOUR IDENTIFIED INTEGER INTO IS KEY LONGVARBINARY
  LONGVARCHAR MINUTE MONTH NOWAIT NUMERIC OF OPEN PRECISION PRIVILEGE PRIVILEGES PROCEDURE QUERY
  REAL REFERENCES RESTRICT ROLE ROLLBACK SECOND SMALLINT T TABLE THEN TIME TIMESTAMP TRUE TS USER
  USERDATA VALUES VARBINARY VARCHAR VARIANT VIEW WCHAR WORK WVARCHAR YEAR
%token <text> ALL ALTER AND ANY ASC AVG BETWEEN BY CALL CASE CAST COLUMN CONSTRAINT COUNT CREATE
  DELETE DESC DISTINCT DROP ESCAPE EXECUTE EXISTS EXTERNALLY FOR FOREIGN FULL GRANT IN INDEX INNER
  INSERT INTERVAL JOIN LEFT LIKE MAX MIN N NESTED NOT NULL ON OR OUTER PERCENT PRIMARY PUBLIC
  REVOKE RIGHT SELECT SET SOME SUM UNIQUE UNKNOWN UPDATE WHEN
%token <text> AS FROM GROUP HAVING HINT ORDER TINYINT TO TOP UNION WHERE WLONGVARCHAR

%type <text> identifier nonreserved_word column_name reserved_word table_alias select_alias
%type <text> function_name default_value password user_data referenced_column
%type <names> one_part two_parts up_to_two_parts up_to_three_parts grantee
%type <stmt> select_statement query_expression united union_member hinted_query
%type <stmt> query_specification select_head select_from subquery
%type <stmt> value_table insert_statement insert_source value_rows update_statement
%type <stmt> delete_statement call_statement procedure_call procedure_head ddl_statement
%type <stmt> dcl_statement grant
%type <table> table_name table_primary
%type <tables> table_reference_list table_reference joined_table_reference joined_table
%type <join> join_type
%type <column> column_reference
%type <columns> column_list optional_column_list
%type <exp> value_expression term factor primary_value sort_specification select_item literal
%type <exp> unsigned_number signed_number character_literal datetime_literal interval_literal
%type <exp> parameter_marker null set_function scalar_function function_call case_expression
%type <exp> otherwise like_pattern escape_clause row_value truth_value call_argument value_set
%type <exps> expression_list sort_list select_list group_by
%type <whens> simple_whens searched_whens
%type <when> simple_when searched_when
%type <cond> predicate
%type <logic> search_condition boolean_term boolean_factor boolean_primary where having
%type <assignment> set_clause
%type <row> row_values set_clauses call_arguments
%type <field> datetime_field end_field
%type <interval> interval_qualifier
%type <type> data_type
%type <objects> table_elements table_element column_definition column_definitions
%type <objects> column_constraints table_constraint index_columns alter_table_action
%type <dcl> privileges system_privileges object_privileges granted_objects
%type <privilege> system_privilege_item
%type <number> distinct sort_order not comparison_operator quantifier sign optional_sign size
%type <number> set_function_name datetime_type plain_type sized_type decimal_type key_type
%type <number> drop_behaviour non_unique system_privilege object_privilege

%%

statement
  : select_statement semicolon { build.root = $1; }
  | insert_statement semicolon { build.root = $1; }
  | update_statement semicolon { build.root = $1; }
  | delete_statement { build.root = $1; }
  | ddl_statement semicolon { build.root = $1; }
  | dcl_statement semicolon { build.root = $1; }
  | call_statement semicolon { build.root = $1; }
  ;
semicolon: %empty | ';' ;

/* ---- Names */

identifier
  : IDENTIFIER { $$ = checkedName($1); }
  | DQUOTE_BLANK identifier DQUOTE_BLANK { $$ = $2; }
  | nonreserved_word
  ;
column_name: identifier | reserved_word ;
nonreserved_word
  : ADD | BIGINT | BINARY | BIT | CASCADE | CHAR | CHECK | CLOSE | COMMIT | CURRENT | D | DATE | DAY
  | DECIMAL | DEFAULT | DIVIDE | DOUBLE | ELSE | END | EXIT | FALSE | FETCH | FLOAT | HOUR
  | IDENTIFIED | INTEGER | INTO | IS | KEY | LONGVARBINARY | LONGVARCHAR | MINUTE | MONTH | NOWAIT
  | NUMERIC | OF | OPEN | PRECISION | PRIVILEGE | PRIVILEGES | PROCEDURE | QUERY | REAL
  | REFERENCES | RESTRICT | ROLE | ROLLBACK | SECOND | SMALLINT | T | TABLE | THEN | TIME
  | TIMESTAMP | TRUE | TS | USER | USERDATA | VALUES | VARBINARY | VARCHAR | VARIANT | VIEW
  | WCHAR | WORK | WVARCHAR | YEAR
  ;
reserved_word
  : ALL | ALTER | AND | ANY | ASC | AVG | BETWEEN | BY | CALL | CASE | CAST | COLUMN | CONSTRAINT
  | COUNT | CREATE | DELETE | DESC | DISTINCT | DROP | ESCAPE | EXECUTE | EXISTS | EXTERNALLY
  | FOR | FOREIGN | FULL | GRANT | IN | INDEX | INNER | INSERT | INTERVAL | JOIN | LEFT | LIKE
  | MAX | MIN | NESTED | NOT | NULL | ON | OR | OUTER | PERCENT | PRIMARY | PUBLIC | REVOKE
  | RIGHT | SELECT | SET | SOME | SUM | UNIQUE | UNKNOWN | UPDATE | WHEN
  ;

one_part: identifier { $$ = {nullptr, nullptr, $1}; } ;
two_parts: identifier '.' identifier { $$ = {nullptr, $1, $3}; } ;
up_to_two_parts: one_part | two_parts ;
up_to_three_parts
  : up_to_two_parts
  | identifier '.' identifier '.' identifier { $$ = {$1, $3, $5}; }
  ;
table_name: up_to_three_parts { $$ = build.table($1); } ;
as: %empty | AS ;

/* ---- Queries */

select_statement
  : query_expression
  | query_expression ORDER BY sort_list { $$ = $1; $$->orderBy = *$4; }
  ;
sort_list
  : sort_specification { $$ = build.list<SqlValExpList>($1); }
  | sort_list ',' sort_specification { $$ = build.append($1, $3); }
  ;
sort_specification: value_expression sort_order { $$ = $1; $$->sortOrder = SqlSortOrder($2); } ;
sort_order: %empty { $$ = 0; } | ASC { $$ = 1; } | DESC { $$ = 2; } ;

query_expression
  : hinted_query
  | united UNION union_member { $$ = unite($1, $3, false); }
  | united UNION ALL union_member { $$ = unite($1, $4, true); }
  ;
united: query_expression | subquery ;
union_member: hinted_query | '(' hinted_query ')' { $$ = $2; } ;
hinted_query
  : query_specification
  | query_specification HINT JOIN QUERY ORDER { $$ = $1; build.hintWrittenOrder(*$$); }
  | query_specification HINT JOIN '(' table_reference_list ')' { $$ = $1; $$->joinOrderHint = *$5; }
  ;
query_specification
  : select_from group_by having { $$ = build.grouped($1, $2, $3); }
  | select_from FOR UPDATE { $$ = $1; $$->type = DAM_SELECT_FOR_UPDATE; }
  | select_from FOR UPDATE NOWAIT { $$ = $1; $$->type = DAM_SELECT_FOR_UPDATE; $$->noWait = true; }
  | select_head select_list where group_by having
    { $$ = build.grouped($1, $4, $5); $$->selectList = *$2; $$->where = $3; }
  ;
select_from
  : select_head select_list FROM table_reference_list where
    { $$ = $1; $$->selectList = *$2; $$->tables = *$4; $$->where = $5; }
  ;
select_head
  : SELECT distinct { $$ = build.select($2, kNotSet, false); }
  | SELECT distinct TOP size { $$ = build.select($2, $4, false); }
  | SELECT distinct TOP size PERCENT { $$ = build.select($2, $4, true); }
  ;
distinct: %empty { $$ = false; } | ALL { $$ = false; } | DISTINCT { $$ = true; } ;
size: INTEGER_LITERAL { $$ = build.size($1); } ;
where: %empty { $$ = nullptr; } | WHERE search_condition { $$ = $2; } ;
group_by: %empty { $$ = nullptr; } | GROUP BY expression_list { $$ = $3; } ;
having: %empty { $$ = nullptr; } | HAVING search_condition { $$ = $2; } ;

select_list
  : select_item { $$ = build.list<SqlValExpList>($1); }
  | select_list ',' select_item { $$ = build.append($1, $3); }
  ;
select_item
  : value_expression
  | value_expression as select_alias { $$ = build.named($1, $3); }
  | value_expression '=' value_expression { $$ = build.named($3, aliasIn(*$1)); }
  | '*' { $$ = build.star({}); }
  | identifier '.' '*' { $$ = build.star({nullptr, nullptr, $1}); }
  | identifier '.' identifier '.' '*' { $$ = build.star({nullptr, $1, $3}); }
  | identifier '.' identifier '.' identifier '.' '*' { $$ = build.star({$1, $3, $5}); }
  ;
select_alias: column_name | STRING_LITERAL ;
subquery: '(' query_expression ')' { $$ = $2; } ;

/* ---- Table references */

table_reference_list
  : table_reference
  | table_reference_list ',' table_reference { $$ = $1; $$->append(build.tree, *$3); }
  ;
table_reference
  : table_primary table_alias { $1->alias = $2; $$ = build.list<SqlTableList>($1); }
  | joined_table_reference
  ;
table_primary: table_name | subquery { $$ = build.derivedTable($1); } ;
table_alias
  : %empty { $$ = nullptr; }
  | as identifier { $$ = $2; }
  | as STRING_LITERAL { $$ = checkedName($2); }
  ;
joined_table_reference
  : joined_table
  | '(' joined_table_reference ')' { $$ = $2; }
  | '{' identifier joined_table '}' { $$ = $3; }
  | long_escape_open identifier joined_table long_escape_close { $$ = $3; }
  ;
joined_table
  : table_reference join_type table_reference ON search_condition { $$ = build.join($1, $2, $3, $5); }
  ;
join_type
  : JOIN { $$ = SqlJoinType::kInner; }
  | INNER JOIN { $$ = SqlJoinType::kInner; }
  | LEFT outer JOIN { $$ = SqlJoinType::kLeft; }
  | RIGHT outer JOIN { $$ = SqlJoinType::kRight; }
  | FULL outer JOIN { $$ = SqlJoinType::kFull; }
  ;
outer: %empty | OUTER ;

/* ---- Search conditions */

search_condition
  : boolean_term
  | search_condition OR boolean_term { $$ = build.logic(SqlLogicType::kOr, $1, $3); }
  ;
boolean_term
  : boolean_factor
  | boolean_term AND boolean_factor { $$ = build.logic(SqlLogicType::kAnd, $1, $3); }
  ;
boolean_factor
  : boolean_primary
  | NOT boolean_primary { $$ = build.logic(SqlLogicType::kNot, $2, nullptr); }
  ;
boolean_primary
  : predicate { $$ = makeLogicExpression(build.tree, $1); }
  | '(' search_condition ')' { $$ = $2; }
  ;
predicate
  : value_expression comparison_operator value_expression { $$ = build.cond($2, $1, $3); }
  | value_expression comparison_operator quantifier value_set { $$ = build.cond($2 | $3, $1, $4); }
  | value_expression not BETWEEN value_expression AND value_expression
    { $$ = build.cond(kOpBetween | $2, $1, $4, $6); }
  | value_expression not IN value_set { $$ = build.cond(kOpIn | $2, $1, $4); }
  | value_expression not LIKE like_pattern escape_clause { $$ = build.cond(kOpLike | $2, $1, $4, $5); }
  | value_expression IS not NULL { $$ = build.cond(kOpIsNull | $3, $1); }
  | EXISTS subquery { $$ = build.cond(kOpExists, build.exp($2)); }
  | UNIQUE subquery { $$ = build.cond(kOpUnique, build.exp($2)); }
  ;
not: %empty { $$ = 0; } | NOT { $$ = kOpNot; } ;
comparison_operator
  : '=' { $$ = kOpEqual; }
  | NOT_EQUAL { $$ = kOpNot | kOpEqual; }
  | '<' { $$ = kOpLess; }
  | LESS_EQUAL { $$ = kOpLess | kOpEqual; }
  | '>' { $$ = kOpGreater; }
  | GREATER_EQUAL { $$ = kOpGreater | kOpEqual; }
  ;
quantifier: ALL { $$ = kOpAll; } | SOME { $$ = kOpSome; } | ANY { $$ = kOpAny; } ;
value_set: subquery { $$ = build.exp($1); } | '(' value_table ')' { $$ = build.exp($2); } ;
value_table
  : value_expression { $$ = build.addRow(nullptr, build.addValue(nullptr, $1)); }
  | value_table ',' value_expression { $$ = build.addRow($1, build.addValue(nullptr, $3)); }
  ;
like_pattern: character_literal | parameter_marker ;
escape_clause
  : %empty { $$ = nullptr; }
  | ESCAPE character_literal { $$ = $2; }
  | '{' ESCAPE character_literal '}' { $$ = $3; }
  ;

/* ---- Value expressions */

expression_list
  : value_expression { $$ = build.list<SqlValExpList>($1); }
  | expression_list ',' value_expression { $$ = build.append($1, $3); }
  ;
value_expression
  : term
  | value_expression '+' term { $$ = build.exp(kAdd, $1, $3); }
  | value_expression JOINED term { $$ = build.call(u"CONCAT", *build.append(build.list<SqlValExpList>($1), $3)); }
  | value_expression '-' term { $$ = build.exp(kSub, $1, $3); }
  ;
term
  : factor
  | term '*' factor { $$ = build.exp(kMul, $1, $3); }
  | term '/' factor { $$ = build.exp(kDiv, $1, $3); }
  ;
/* A sign right before a number belongs to the number. */
factor
  : unsigned_number
  | primary_value
  | sign primary_value { $$ = $1 ? build.negated($2) : $2; }
  ;
sign: '+' { $$ = false; } | '-' { $$ = true; } ;
optional_sign: %empty { $$ = false; } | sign ;
primary_value
  : signed_number | character_literal | datetime_literal | interval_literal | scalar_function
  | case_expression | set_function | parameter_marker | null
  | column_reference { $$ = build.exp($1); }
  | column_reference LBRACKET_BLANK size ']' { $$ = build.arrayElement($1, $3); }
  | subquery { $$ = build.exp($1); }
  | '(' value_expression ')' { $$ = $2; }
  ;
null: NULL { $$ = build.exp(SqlValType::kNull); } ;
parameter_marker
  : '?' { $$ = build.marker(kNotSet); }
  | ':' size { $$ = build.marker($2); }
  ;
column_reference
  : identifier { $$ = build.column({}, $1); }
  | identifier '.' column_name { $$ = build.column({nullptr, nullptr, $1}, $3); }
  | identifier '.' column_name '(' '+' ')'
    { $$ = build.column({nullptr, nullptr, $1}, $3); $$->outerJoinMarker = true; }
  | identifier '.' identifier '.' column_name { $$ = build.column({nullptr, $1, $3}, $5); }
  | identifier '.' identifier '.' identifier '.' column_name { $$ = build.column({$1, $3, $5}, $7); }
  ;
column_list
  : column_reference { $$ = build.list<SqlColList>($1); }
  | column_list ',' column_reference { $$ = build.append($1, $3); }
  ;
optional_column_list: %empty { $$ = build.tree.make<SqlColList>(); } | '(' column_list ')' { $$ = $2; } ;

set_function
  : COUNT '(' '*' ')' { $$ = build.setFunction(kSetCountAll, false, build.star({})); }
  | COUNT '(' distinct value_expression ')' { $$ = build.setFunction(kSetCount, $3, $4); }
  | set_function_name '(' distinct value_expression ')' { $$ = build.setFunction($1, $3, $4); }
  ;
set_function_name
  : AVG { $$ = kSetAvg; } | MAX { $$ = kSetMax; } | MIN { $$ = kSetMin; } | SUM { $$ = kSetSum; }
  ;

scalar_function
  : function_call
  | '{' identifier function_call '}' { $$ = $3; }
  | long_escape_open identifier function_call long_escape_close { $$ = $3; }
  ;
function_call
  : function_name '(' ')' { $$ = build.call($1, {}); }
  | function_name '(' expression_list ')' { $$ = build.call($1, *$3); }
  | '@' '@' identifier { $$ = build.call(u"@@" + std::u16string($3), {}); }
  | CAST '(' value_expression AS data_type ')' { $$ = build.cast($3, $5); }
  ;
function_name: identifier | LEFT | RIGHT | INSERT ;

case_expression
  : CASE value_expression simple_whens otherwise END { $$ = build.caseExp($2, $3, $4); }
  | CASE searched_whens otherwise END { $$ = build.caseExp(nullptr, $2, $3); }
  ;
simple_whens
  : simple_when { $$ = build.addWhen(nullptr, $1); }
  | simple_whens simple_when { $$ = build.addWhen($1, $2); }
  ;
searched_whens
  : searched_when { $$ = build.addWhen(nullptr, $1); }
  | searched_whens searched_when { $$ = build.addWhen($1, $2); }
  ;
simple_when: WHEN value_expression THEN value_expression { $$ = build.when($2, nullptr, $4); } ;
searched_when: WHEN search_condition THEN value_expression { $$ = build.when(nullptr, $2, $4); } ;
otherwise: %empty { $$ = nullptr; } | ELSE value_expression { $$ = $2; } ;

/* ---- Literals and escape clauses */

literal: character_literal | unsigned_number | signed_number | datetime_literal ;
unsigned_number
  : INTEGER_LITERAL { $$ = build.integer(false, $1); }
  | DECIMAL_LITERAL { $$ = build.decimal(false, $1); }
  ;
signed_number
  : sign INTEGER_LITERAL { $$ = build.integer($1, $2); }
  | sign DECIMAL_LITERAL { $$ = build.decimal($1, $2); }
  ;
character_literal
  : STRING_LITERAL { $$ = build.string($1); }
  | N STRING_LITERAL { $$ = build.exp(Value::ofText(std::u16string_view($2))); }
  ;
datetime_literal
  : '{' datetime_type STRING_LITERAL '}' { $$ = build.dateTime($2, $3); }
  | long_escape_open datetime_type STRING_LITERAL long_escape_close { $$ = build.dateTime($2, $3); }
  ;
datetime_type: D { $$ = SQL_DATE; } | T { $$ = SQL_TIME; } | TS { $$ = SQL_TIMESTAMP; } ;

interval_literal
  : INTERVAL optional_sign STRING_LITERAL interval_qualifier { $$ = build.interval($2, $3, *$4); }
  | '{' INTERVAL optional_sign STRING_LITERAL interval_qualifier '}' { $$ = build.interval($3, $4, *$5); }
  ;
interval_qualifier
  : datetime_field precision { $$ = build.intervalFields($1, $1); }
  | datetime_field precision TO end_field { $$ = build.intervalFields($1, $4); }
  | SECOND second_precision { $$ = build.intervalFields(IntervalField::Second, IntervalField::Second); }
  ;
end_field: datetime_field | SECOND precision { $$ = IntervalField::Second; } ;
precision: %empty | '(' size ')' ;
second_precision: precision | '(' size ',' size ')' ;
datetime_field
  : YEAR { $$ = IntervalField::Year; }
  | MONTH { $$ = IntervalField::Month; }
  | DAY { $$ = IntervalField::Day; }
  | HOUR { $$ = IntervalField::Hour; }
  | MINUTE { $$ = IntervalField::Minute; }
  ;

/* Both actions run before the next token is read, since nothing else could follow. */
long_escape_open
  : LONG_ESCAPE_OPEN '(' '*' identifier '(' identifier ')' ',' identifier '(' identifier ')'
    { build.lexer.lineComments = false; }
  ;
long_escape_close: '*' ')' '-' '-' { build.lexer.lineComments = true; } ;

/* ---- INSERT, UPDATE, DELETE and CALL */

insert_statement
  : INSERT INTO table_name semicolon optional_column_list insert_source
    { $$ = build.statement(DAM_INSERT, $3); $$->insertColumns = *$5; $$->source = $6; }
  ;
insert_source
  : hinted_query
  | VALUES value_rows { $$ = $2; }
  | VALUES '(' value_rows ')' { $$ = $3; }
  ;
value_rows
  : '(' row_values ')' { $$ = build.addRow(nullptr, $2); }
  | value_rows ',' '(' row_values ')' { $$ = build.addRow($1, $4); }
  ;
row_values
  : row_value { $$ = build.addValue(nullptr, $1); }
  | row_values ',' row_value { $$ = build.addValue($1, $3); }
  ;
row_value: call_argument | scalar_function | truth_value ;
truth_value: TRUE { $$ = build.integer(false, u"1"); } | FALSE { $$ = build.integer(false, u"0"); } ;

update_statement
  : UPDATE table_name table_alias semicolon SET set_clauses where
    { $2->alias = $3; $$ = build.statement(DAM_UPDATE, $2); $$->setRow = *$6; $$->where = $7; }
  ;
set_clauses
  : set_clause { $$ = build.list<SqlUpdateSetList>($1); }
  | set_clauses ',' set_clause { $$ = build.append($1, $3); }
  ;
set_clause: column_reference '=' value_expression { $$ = build.assignment($1, $3); } ;

delete_statement
  : DELETE FROM table_name semicolon { $$ = build.statement(DAM_DELETE, $3); }
  | DELETE FROM table_name semicolon WHERE search_condition semicolon
    { $$ = build.statement(DAM_DELETE, $3); $$->where = $6; }
  ;

call_statement
  : procedure_call
  | '{' procedure_call '}' { $$ = $2; }
  | long_escape_open procedure_call long_escape_close { $$ = $2; }
  ;
procedure_call
  : procedure_head
  | procedure_head '(' ')'
  | procedure_head call_arguments closing { $$ = $1; $$->setRow = *$2; }
  | procedure_head '(' call_arguments closing { $$ = $1; $$->setRow = *$3; }
  ;
procedure_head
  : call up_to_three_parts { $$ = build.procedureCall(nullptr, $2); }
  | parameter_marker '=' call up_to_three_parts { $$ = build.procedureCall($1, $4); }
  ;
call: %empty | CALL ;
closing: %empty | ')' ;
call_arguments
  : call_argument { $$ = build.addValue(nullptr, $1); }
  | call_arguments ',' call_argument { $$ = build.addValue($1, $3); }
  ;
call_argument: literal | parameter_marker | null ;

/* ---- Data definition */

ddl_statement
  : CREATE TABLE table_name '(' table_elements ')' { $$ = defineTable(build, DAM_CREATE_TABLE, $3, $5); }
  | ALTER TABLE table_name alter_table_action { $$ = defineTable(build, DAM_ALTER_TABLE, $3, $4); }
  | DROP TABLE table_name drop_behaviour { $$ = dropTable(build, $3, $4); }
  | CREATE non_unique INDEX up_to_two_parts ON table_name '(' index_columns ')'
    { $$ = createIndex(build, $2, $4, $6, $8); }
  | DROP INDEX up_to_two_parts { $$ = dropIndex(build, $3, nullptr); }
  | DROP INDEX up_to_two_parts FROM table_name { $$ = dropIndex(build, $3, $5); }
  | CREATE VIEW table_name optional_column_list AS query_expression
    { $$ = build.statement(DAM_CREATE_VIEW, $3); $$->insertColumns = *$4; $$->source = $6; }
  | DROP VIEW table_name { $$ = defineTable(build, DAM_DROP_VIEW, $3, newObjects(build)); }
  ;
drop_behaviour: %empty { $$ = 0; } | CASCADE { $$ = 1; } | RESTRICT { $$ = 2; } ;
non_unique: %empty { $$ = 1; } | UNIQUE { $$ = 0; } ;

table_elements
  : table_element
  | table_elements ',' table_element { $$ = &moveSchemaObjects(*$3, *$1); }
  ;
table_element
  : column_definition
  | table_constraint
  | CONSTRAINT identifier table_constraint { $$ = nameConstraint($3, $2); }
  ;
column_definition: identifier data_type column_constraints { $$ = defineColumn(build, $3, $1, $2); } ;
column_constraints
  : %empty { $$ = newObjects(build); }
  | column_constraints not NULL { $$ = addColumn(build, $1, {.nullable = !$2}); }
  | column_constraints key_type { $$ = addKey(build, $1, $2, nullptr, nullptr); }
  | column_constraints REFERENCES table_name referenced_column { $$ = addReference(build, $1, *$3, $4); }
  | column_constraints USERDATA STRING_LITERAL { $$ = addColumn(build, $1, {.userData = $3}); }
  | column_constraints DEFAULT default_value
    { $$ = addColumn(build, $1, {.userData = defaultText(build, u"DEFAULT ", $3)}); }
  | column_constraints check
  ;
check: CHECK '(' search_condition ')' { build.definesCheck = true; } ;
referenced_column: %empty { $$ = nullptr; } | '(' column_name ')' { $$ = $2; } ;
key_type
  : UNIQUE { $$ = DAM_KEY_UNIQUE; }
  | UNIQUE KEY { $$ = DAM_KEY_UNIQUE; }
  | PRIMARY KEY { $$ = DAM_KEY_PRIMARY; }
  ;
table_constraint
  : key_type '(' index_columns ')' { $$ = defineKey($3, $1); }
  | FOREIGN KEY '(' column_list ')' REFERENCES table_name optional_column_list
    { $$ = defineForeignKey(build, u"FOREIGN KEY", *$4, *$7, *$8); }
  | NESTED KEY '(' column_list ')' REFERENCES table_name
    { $$ = defineForeignKey(build, u"NESTED KEY", *$4, *$7, {}); }
  | check { $$ = newObjects(build); }
  ;
index_columns
  : identifier sort_order { $$ = addIndexColumn(build, newObjects(build), $1, $2); }
  | index_columns ',' identifier sort_order { $$ = addIndexColumn(build, $1, $3, $4); }
  ;
default_value
  : STRING_LITERAL
  | NULL { $$ = nullptr; }
  | IDENTIFIER { $$ = callText(build, $1); }
  | IDENTIFIER '(' ')' { $$ = callText(build, $1); }
  | truth_value { $$ = writtenText(build, *$1); }
  | unsigned_number { $$ = writtenText(build, *$1); }
  | signed_number { $$ = writtenText(build, *$1); }
  | '{' identifier STRING_LITERAL '}' { $$ = $3; }
  | long_escape_open identifier STRING_LITERAL long_escape_close { $$ = $3; }
  ;

alter_table_action
  : ADD column column_definition { $$ = markAdded($3); }
  | ADD '(' column_definitions ')' { $$ = markAdded($3); }
  | DROP column identifier
    { $$ = addColumn(build, newObjects(build), {.name = $3, .change = kAlterDrop}); }
  | ALTER column identifier SET DEFAULT default_value
    { $$ = addColumn(build, newObjects(build),
                     {$3, defaultText(build, u"SET DEFAULT ", $6), kAlterDefault}); }
  | ALTER column identifier DROP DEFAULT
    { $$ = addColumn(build, newObjects(build), {$3, u"DROP DEFAULT", kAlterDefault}); }
  | ADD CONSTRAINT identifier UNIQUE '(' column_name ')'
    { $$ = addKey(build, newObjects(build), kAlterAdd, $3, $6); }
  | DROP CONSTRAINT identifier { $$ = addKey(build, newObjects(build), kAlterDrop, $3, nullptr); }
  ;
column: %empty | COLUMN ;
column_definitions
  : column_definition
  | column_definitions ',' column_definition { $$ = &moveSchemaObjects(*$3, *$1); }
  ;

data_type
  : plain_type { $$ = build.type($1, kNotSet, kNotSet); }
  | sized_type '(' size ')' { $$ = build.type($1, $3, kNotSet); }
  | decimal_type '(' size ',' size ')' { $$ = build.type($1, $3, $5); }
  | decimal_type '(' size ')' { $$ = build.type($1, $3, kNotSet); }
  ;
decimal_type: DECIMAL { $$ = SQL_DECIMAL; } | NUMERIC { $$ = SQL_NUMERIC; } ;
sized_type
  : CHAR { $$ = SQL_CHAR; }
  | VARCHAR { $$ = SQL_VARCHAR; }
  | WCHAR { $$ = SQL_WCHAR; }
  | WVARCHAR { $$ = SQL_WVARCHAR; }
  | FLOAT { $$ = SQL_FLOAT; }
  | REAL { $$ = SQL_REAL; }
  | BINARY { $$ = SQL_BINARY; }
  | VARBINARY { $$ = SQL_VARBINARY; }
  | LONGVARBINARY { $$ = SQL_LONGVARBINARY; }
  ;
plain_type
  : decimal_type
  | sized_type
  | BIT { $$ = SQL_BIT; }
  | TINYINT { $$ = SQL_TINYINT; }
  | SMALLINT { $$ = SQL_SMALLINT; }
  | INTEGER { $$ = SQL_INTEGER; }
  | BIGINT { $$ = SQL_BIGINT; }
  | DOUBLE { $$ = SQL_DOUBLE; }
  | DOUBLE PRECISION { $$ = SQL_DOUBLE; }
  | DATE { $$ = SQL_DATE; }
  | TIME { $$ = SQL_TIME; }
  | TIMESTAMP { $$ = SQL_TIMESTAMP; }
  | LONGVARCHAR { $$ = SQL_LONGVARCHAR; }
  | WLONGVARCHAR { $$ = SQL_WLONGVARCHAR; }
  | VARIANT { $$ = XO_TYPE_ANY; }
  | NULL { $$ = 0; }
  ;

/* ---- Access control */

dcl_statement
  : CREATE USER up_to_two_parts password user_data { $$ = userStatement(build, DAM_CREATE_USER, $3, $4, $5); }
  | DROP USER up_to_two_parts { $$ = userStatement(build, DAM_DROP_USER, $3, nullptr, nullptr); }
  | CREATE ROLE up_to_two_parts { $$ = roleStatement(build, DAM_CREATE_ROLE, $3); }
  | DROP ROLE up_to_two_parts { $$ = roleStatement(build, DAM_DROP_ROLE, $3); }
  | grant
  ;
/* Each further grantee joins the statement that the first has made. */
grant
  : GRANT privileges TO grantee { $$ = addGrantee(build, dclStatement(build, DAM_GRANT, $2), $4); }
  | REVOKE privileges FROM grantee { $$ = addGrantee(build, dclStatement(build, DAM_REVOKE, $2), $4); }
  | grant ',' grantee { $$ = addGrantee(build, $1, $3); }
  ;
password
  : %empty { $$ = nullptr; }
  | IDENTIFIED by identifier { $$ = $3; }
  | IDENTIFIED by EXTERNALLY { $$ = u"LF_EXTERNAL$"; }
  ;
by: %empty | BY ;
user_data: %empty { $$ = nullptr; } | USERDATA STRING_LITERAL { $$ = $2; } ;
grantee: up_to_two_parts | PUBLIC { $$ = {nullptr, nullptr, u"LF_PUBLIC"}; } ;

privileges: system_privileges | granted_objects ;
granted_objects
  : object_privileges ON up_to_three_parts { $$ = addGrantedObject(build, $1, $3); }
  | granted_objects ',' up_to_three_parts { $$ = addGrantedObject(build, $1, $3); }
  ;
object_privileges
  : object_privilege { $$ = addPrivilege(build, nullptr, privilege(build, $1, {})); }
  | object_privileges ',' object_privilege { $$ = addPrivilege(build, $1, privilege(build, $3, {})); }
  ;
system_privileges
  : system_privilege_item { $$ = addPrivilege(build, nullptr, $1); }
  | system_privileges ',' system_privilege_item { $$ = addPrivilege(build, $1, $3); }
  ;
system_privilege_item
  : up_to_two_parts { $$ = privilege(build, 0, $1); }
  | system_privilege { $$ = privilege(build, $1, {}); }
  ;
/* The codes that providers see. */
object_privilege
  : ALTER { $$ = 1; } | DELETE { $$ = 2; } | EXECUTE { $$ = 3; } | INDEX { $$ = 4; }
  | INSERT { $$ = 5; } | SELECT { $$ = 6; } | UPDATE { $$ = 7; }
  | ALL { $$ = SqlPrivilege::kAll; } | ALL PRIVILEGES { $$ = SqlPrivilege::kAll; }
  ;
system_privilege
  : CREATE ANY INDEX { $$ = 1; } | ALTER ANY INDEX { $$ = 2; } | DROP ANY INDEX { $$ = 3; }
  | GRANT ANY PRIVILEGE { $$ = 4; }
  | CREATE PROCEDURE { $$ = 5; } | CREATE ANY PROCEDURE { $$ = 6; } | DROP ANY PROCEDURE { $$ = 7; }
  | EXECUTE ANY PROCEDURE { $$ = 8; }
  | GRANT ANY ROLE { $$ = 9; }
  | CREATE TABLE { $$ = 10; } | CREATE ANY TABLE { $$ = 11; } | ALTER ANY TABLE { $$ = 12; }
  | DROP ANY TABLE { $$ = 13; } | SELECT ANY TABLE { $$ = 14; } | INSERT ANY TABLE { $$ = 15; }
  | UPDATE ANY TABLE { $$ = 16; } | DELETE ANY TABLE { $$ = 17; }
  | CREATE VIEW { $$ = 18; } | CREATE ANY VIEW { $$ = 19; } | DROP ANY VIEW { $$ = 20; }
  | CREATE USER { $$ = 21; } | CREATE ANY USER { $$ = 22; } | DROP ANY USER { $$ = 23; }
  | CREATE ROLE { $$ = 24; } | CREATE ANY ROLE { $$ = 25; } | DROP ANY ROLE { $$ = 26; }
  ;
