/*
 * Prints source and condition to stderr, then aborts without running destructors.
 */
#include "QORFatalErrorSimple.h"

#include <cstdio>
#include <cstdlib>

void QORFatalErrorSimple(const char* condition, const char* source) {
  std::fprintf(stderr, "fatal error in %s: %s\n", source, condition);
  std::abort();
}
