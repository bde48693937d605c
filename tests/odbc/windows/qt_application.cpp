// qt_application [CONNECTION_STRING]
//
// An application with a Qt of its own. It shows an empty window; with a connection string it then
// connects, allowing prompts, and exits with 0 if that worked.
#include <sqlext.h>

#include <QApplication>
#include <QTimer>
#include <QWidget>

namespace {

bool connects(char* text, SQLHWND window) {
  SQLHANDLE environment = nullptr, connection = nullptr;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  return SQL_SUCCEEDED(SQLDriverConnect(connection, window, reinterpret_cast<SQLCHAR*>(text),
                                        SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_COMPLETE));
}

}  // namespace

int main(int argc, char** argv) {
  QApplication application(argc, argv);
  QWidget window;
  window.show();
  if (argc > 1) QTimer::singleShot(0, [&] { application.exit(!connects(argv[1], &window)); });
  return application.exec();
}
