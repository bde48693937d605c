// A library that takes its time to load, at a wait where a thread can be terminated.
#include <unistd.h>

[[gnu::constructor]] void takeTime() { usleep(300'000); }
