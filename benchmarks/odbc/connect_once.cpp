// connect_once CONNECT_STRING: prints the seconds of processor time that a process's first connect
// takes. It is a program of its own because `drivers` itself has loaded libraries that a connect
// needs.
#include <cstdio>
#include <ctime>

#include "benchmarks/support/odbc_source.h"

int main(int count, char** arguments) {
  if (count != 2) return 2;
  const std::clock_t start = std::clock();
  const bench::Source source(arguments[1]);
  std::printf("%.6f\n", static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
}
