#pragma once

#include "QORExport.h"

/// A function with C linkage in the optional shared library lib<library>.so, which stays loaded from then on.
/// An empty library name stands for the program itself and what it is linked to. Null, without a message,
/// when the library or the function is missing.
QOR_EXPORT void* QORGetFunctionAddress(const char* library, const char* function);
