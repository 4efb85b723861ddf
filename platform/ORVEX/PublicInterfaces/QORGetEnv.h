#pragma once

#include "QORExport.h"

/// The text of an environment variable, or null when it is not set. The first answer for a name is kept for
/// the life of the process, so the text stays valid and a later change of the environment has no effect. Safe
/// from any thread and from static initialisers.
QOR_EXPORT const char* QORGetEnv(const char* name);

/// The same as a whole number; 0 when it is not set or no number.
QOR_EXPORT int QORGetEnvInteger(const char* name);
