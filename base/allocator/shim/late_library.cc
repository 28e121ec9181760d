// The library that shim_test.cc loads while it runs.

#include <stdlib.h>

extern "C" void* Allocate() { return malloc(100); }
