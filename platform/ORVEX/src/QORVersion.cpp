/*
 * Returns the macro QOR_VERSION, which must be defined at compile time.
 */
#include "QORVersion.h"

const char* QORGetVersion() { return QOR_VERSION; }
