/*
 * Declares types without defining them, so that headers such as the observers and keys can pass
 * cells, records and contacts by pointer.
 */
#pragma once

// The names of the overlay's classes, for headers that need no more than that.

class QORMathBox;
class QORMathPoint;
class QORMathTransformation;
class QORMathVector;
class QORPolyBody;
class QORPolyCell;
class QORPolyCellPoint;
class QORPolyEdge;
class QORPolyExactArithmetic;
class QORPolyFace;
class QORPolyPolygon2D;
class QORPolyVertex;
class QORPolyVolume;

class QORPolyBodyOverlay;
class QORPolyBodyOverlayOptions;
class QORPolyOverlayOperand;

class QORPolyOverlayCell;
class QORPolyOverlayEdge;
class QORPolyOverlayFace;
class QORPolyOverlayVertex;
class QORPolyOverlayVolume;

// With only these names in view, a tip, bar or triangle pointer does not convert to an element
// pointer; that takes the full definitions.
class QORPolyOverlayElement;
class QORPolyOverlayTip;
class QORPolyOverlayBar;
class QORPolyOverlayTriangle;

class QORPolyOverlayContact;
class QORPolyOverlayPoint;
class QORPolyOverlaySegment;
class QORPolyOverlayPatch;

class QORPolyOverlayCoelement;
class QORPolyCopoint;
class QORPolyCosegment;
class QORPolyCopatch;

namespace PolyOverlay {

// Keys are held by value, so storing or comparing one needs the definitions in PolyOverlayKeys.h.
struct Tip;
struct Bar;
struct Triangle;
template <class Key>
class KeySet;

class CellEditObserver;
class EditJournal;
class ElementObserver;
class IBarIndex;
class ITipIndex;
class ITriangleIndex;
class Marks;
class TipBarMap;

}  // namespace PolyOverlay
