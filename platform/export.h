// Marks a C function or variable that a shared library offers; everything else stays hidden.
#pragma once

#define EXPORTED __attribute__((visibility("default")))
