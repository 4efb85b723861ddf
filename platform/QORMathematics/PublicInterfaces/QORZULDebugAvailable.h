#pragma once

/// Whether the environment switches that are meant for debugging are honoured. They are in every build of
/// this library: a fault that shows only in an optimised build has to be traced there.
constexpr bool QORZULDebugAvailable() { return true; }
