#pragma once

#include "QORExport.h"

/// Ends the process, and says on the standard error output which condition failed and where. Only for a state
/// that must not occur and after which no answer could be trusted; bad input gets a code.
[[noreturn]] QOR_EXPORT void QORFatalErrorSimple(const char* condition, const char* source);
