// What the test loads once it runs.

#include <stdlib.h>

extern "C" void* Allocate() { return malloc(100); }
