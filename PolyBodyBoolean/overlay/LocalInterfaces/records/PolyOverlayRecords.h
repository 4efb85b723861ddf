#pragma once

// All records of the overlay, and the keys that name elements without a record.
//
// An *element* is the overlay's image of a mesh vertex (tip), a mesh edge (bar) or a mesh triangle. It has a
// record only once something touches it. A *contact* says that two elements meet in a place (point), along a
// line (segment) or over an area (patch). Each contact has two *sides*, and each side hangs in a list of its
// *support*: the smallest element that holds it.
//
// The context (QORPolyBodyOverlay) owns all stored records. A record that stands on the stack is a
// *prototype*: it has id 0, is in no list, and is what the context's Add operations copy.

#include "PolyOverlayKeys.h"
#include "QORPolyOverlayBar.h"
#include "QORPolyOverlayPatch.h"
#include "QORPolyOverlayPoint.h"
#include "QORPolyOverlaySegment.h"
#include "QORPolyOverlayTip.h"
#include "QORPolyOverlayTriangle.h"
