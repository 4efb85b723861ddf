#pragma once

#include "QORExport.h"

/// The library's version, "major.minor.patch".
QOR_EXPORT const char* QORGetVersion();
