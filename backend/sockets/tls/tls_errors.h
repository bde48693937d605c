// The calling thread's last TLS code, and the lines that this library prints.
#pragma once

#include <cstdio>
#include <string>

namespace socktls {

int lastTlsCode();
// Also makes it the thread's last socket error. 0 clears both.
void setTlsCode(int code);

// Writes at once, so that the lines are there when a server is killed.
void print(const std::string& text, FILE* stream = stdout);
// Empties OpenSSL's queue of the thread.
std::string takeErrorQueue();
// Of a result of SSL_get_error.
std::string errorName(int code);

}  // namespace socktls
