#pragma once

#include <memory>
#include <vector>

#include "QORExport.h"
#include "QORPolyBar2D.h"
#include "QORPolyElementPool2D.h"
#include "QORPolyFace2D.h"
#include "QORPolyLoop2D.h"
#include "QORPolyVertex2D.h"
#include "QORResult.h"

class QORPolyPolygonObserver2D;
namespace Poly::Planar {

class PolygonGraph2D;
struct SweepMemory2D;

}  // namespace Poly::Planar

/// A planar graph of vertices and bars, with the faces between them. `QORPolyFaceIter2D` walks over the
/// faces, `QORPolyFaceLoopIter2D` over the contours of one, and `QORPolyLoopBarIter2D` along such a contour.
///
/// Callers fill it vertex by vertex and bar by bar in any order and run an operator on it, which makes the
/// graph plane and finds the faces. **Bars that are added here enclose nothing**: outlines are added through
/// `QORPolyBooleanOper2D`. Elements belong to the polygon and stay at their address until they are removed;
/// numbers count from 1 and are not given again before `Clear`. One thread edits a polygon at a time;
/// different polygons share nothing.
class QOR_EXPORT QORPolyPolygon2D {
 public:
  /// Null when memory is short. The caller deletes it.
  static QORPolyPolygon2D* New();
  QORPolyPolygon2D();
  ~QORPolyPolygon2D();
  QORPolyPolygon2D(const QORPolyPolygon2D&) = delete;
  QORPolyPolygon2D& operator=(const QORPolyPolygon2D&) = delete;

  /// Removes everything without telling the observers, and keeps the memory and the observers.
  void Clear();
  bool IsEmpty() const { return _vertexCount == 0; }
  int GetNbVertices() const { return _vertexCount; }
  int GetNbBars() const { return _barCount; }
  int GetNbFaces() const { return _faceCount; }

  /// The element with this number; null when it was removed or the number was never given.
  QORPolyVertex2D* GetVertex(int number) const { return Alive(_vertices, number); }
  QORPolyBar2D* GetBar(int number) const { return Alive(_bars, number); }
  QORPolyFace2D* GetFace(int number) const { return Alive(_faces, number); }
  QORPolyLoop2D* GetLoop(int number) const { return Alive(_loops, number); }
  /// The highest number given so far.
  int GetMaxVertexIndex() const { return _vertices.Size(); }
  int GetMaxBarIndex() const { return _bars.Size(); }
  int GetMaxFaceIndex() const { return _faces.Size(); }

  /// Adds a vertex, also where another one lies already: the operators merge them.
  HRESULT AddVertex(const QORMathPoint2D&, QORPolyVertex2D*& vertex);
  HRESULT AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyBar2D*& bar);
  HRESULT RemoveBar(QORPolyBar2D*);
  /// Takes away the bar and its other end, which is left without bars: the one further bar there is replaced
  /// by one to `kept`, with the same multiplicities. The faces are gone until the next operator. S_FALSE, and
  /// no change, when that end has not exactly two bars or the new bar exists already.
  HRESULT CollapseBar(QORPolyBar2D*, QORPolyVertex2D* kept);
  /// Does nothing and answers 1 while the vertex has bars.
  HRESULT RemoveVertex(QORPolyVertex2D*);

  QORMathPoint2D GetVertexPosition(const QORPolyVertex2D* vertex) const { return vertex->position; }
  HRESULT SetVertexPosition(QORPolyVertex2D*, const QORMathPoint2D&);

  bool IsHoleFace(const QORPolyFace2D* face) const { return face->isHole; }
  void SetHoleFace(QORPolyFace2D* face, bool isHole) { face->isHole = isHole; }
  /// The unbounded face, or null when the last operator makes none.
  QORPolyFace2D* GetOuterHoleFace() const;

  /// Observers are not owned, must outlive their registration and are not unregistered while they are told.
  void RegisterObserver(QORPolyPolygonObserver2D*);
  void UnregisterObserver(QORPolyPolygonObserver2D*);

 private:
  friend class Poly::Planar::PolygonGraph2D;

  template <class Element>
  static Element* Alive(const QORPolyElementPool2D<Element>& pool, int number) {
    if (number < 1 || number > pool.Size()) return nullptr;
    const Element& element = pool[number];
    return element.index ? const_cast<Element*>(&element) : nullptr;
  }
  /// False for null, for elements of other polygons and for removed ones.
  template <class Element>
  static bool Holds(const QORPolyElementPool2D<Element>& pool, const Element* element) {
    return element && Alive(pool, element->index) == element;
  }

  QORPolyElementPool2D<QORPolyVertex2D> _vertices;
  QORPolyElementPool2D<QORPolyBar2D> _bars;
  QORPolyElementPool2D<QORPolyLoop2D> _loops;
  QORPolyElementPool2D<QORPolyFace2D> _faces;
  int _vertexCount = 0, _barCount = 0, _faceCount = 0;  ///< what is alive
  /// The rings are counter-clockwise, bars meet only in vertices, and loops and faces are those of the graph.
  bool _isOrdered = false;
  /// While ordered: each ring starts with the lowest bar that leaves to the right, if there is one.
  bool _doRingsStartLow = false;
  std::vector<QORPolyPolygonObserver2D*> _observers;
  HRESULT _operatorCode = S_OK;  ///< first failure of an observer during the present operator
  /// Working arrays of the operators, kept for the next run.
  std::unique_ptr<Poly::Planar::SweepMemory2D> _memory;
};

namespace Poly {

QOR_EXPORT QORPolyVertex2D* StartVertex(const QORPolyBar2D*);
QOR_EXPORT QORPolyVertex2D* EndVertex(const QORPolyBar2D*);

}  // namespace Poly
