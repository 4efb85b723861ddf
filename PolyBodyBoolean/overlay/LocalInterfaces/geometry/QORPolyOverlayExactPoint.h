#pragma once

#include "PolyExactTaggedExplicitPoint.h"

/// A point handle: the exact point that a vertex stands for (`tag`, not counted), or its plain position when
/// it has none. An algorithm that is written on handles serves faces with and without exact points; plain
/// positions stay on the fast signs. A handle is large: make it on the stack and do not store many.
using QORPolyOverlayExactPoint = Poly::Exact::TaggedExplicitPoint;
