#pragma once

#include <array>

#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "SweepMemory2D.h"

namespace Poly::Planar {

/// The edits of a planar graph of which all operators are made. Each keeps the rings whole and is told to the
/// observers; `code` collects their first failure.
class PolygonGraph2D {
 public:
  using BarEnd = QORPolyBar2D::End;
  /// Thrown by an edit of a frozen graph, before anything changes.
  struct NeedsEdit {};

  explicit PolygonGraph2D(QORPolyPolygon2D& polygon, bool isFrozen = false)
      : _polygon(polygon), _isFrozen(isFrozen) {}

  HRESULT code = S_OK;

  QORPolyVertex2D& Vertex(int number) { return _polygon._vertices[number]; }
  QORPolyBar2D& Bar(int number) { return _polygon._bars[number]; }
  QORPolyLoop2D& Loop(int number) { return _polygon._loops[number]; }
  QORPolyFace2D& Face(int number) { return _polygon._faces[number]; }
  BarEnd& End(int end) { return Bar(end >> 1).ends[end & 1]; }
  int VertexAt(int end) { return End(end).vertex; }
  int VertexBeyond(int end) { return End(end ^ 1).vertex; }

  int VertexLimit() const { return _polygon._vertices.Size(); }
  int BarLimit() const { return _polygon._bars.Size(); }
  int FaceLimit() const { return _polygon._faces.Size(); }
  SweepMemory2D& Memory();
  bool IsFrozen() const { return _isFrozen; }
  bool IsOrdered() const { return _polygon._isOrdered; }
  /// An operator's code also counts the edits that its caller makes meanwhile.
  void StartOperator() { _polygon._operatorCode = S_OK; }
  HRESULT GetOperatorCode() const { return _polygon._operatorCode; }
  void SetOrdered(bool isOrdered) { _polygon._isOrdered = _polygon._doRingsStartLow = isOrdered; }
  bool DoRingsStartLow() const { return _polygon._doRingsStartLow; }
  void SetRingsStartLow(bool doStartLow) { _polygon._doRingsStartLow = doStartLow; }

  int AddVertex(const QORMathPoint2D&);
  int AddBar(int start, int end);
  void RemoveBar(int bar);
  void RemoveVertex(int vertex);  ///< one without bars
  /// Removes the vertices that it leaves without bars too.
  void RemoveBarAndVertices(int bar);
  void MergeVertices(int kept, int gone);
  /// The bar keeps the piece on the side of `keptEnd`; the other one is the new bar, whose number is
  /// returned.
  int SplitBar(int keptEnd, int vertex);
  void MergeBars(int kept, int gone);

  /// Bars that an operator adds or turns itself: it writes the rings, and tells of them.
  QORPolyBar2D& NewBar(int start, int end);
  void TellRemovedBar(int bar) { Tell(&QORPolyPolygonObserver2D::PrepareToRemoveBar, &Bar(bar)); }
  void TellAddedBar(int bar) { Tell(&QORPolyPolygonObserver2D::ReactToAddBar, &Bar(bar)); }

  /// Makes a loop of three bar ends that follow each other around a triangle.
  void WriteTriangle(const std::array<int, 3>& ends, int loop);

  int FaceOnLeft(int end) {
    const int loop = End(end).loop;
    return loop ? Loop(loop).face : 0;
  }
  void ClearFaces();
  /// The bar ends along its loops must have been told that they have none.
  void RemoveFace(int face);
  QORPolyFace2D& NewFace();
  QORPolyLoop2D& NewLoop();

 private:
  template <class Call, class... Elements>
  void Tell(Call call, Elements... elements) {
    for (size_t i = 0; i < _polygon._observers.size(); ++i)
      code = FirstFailure(code, (_polygon._observers[i]->*call)(elements...));
    _polygon._operatorCode = FirstFailure(_polygon._operatorCode, code);
  }
  void PrepareEdit() {
    if (_isFrozen) throw NeedsEdit();
    _polygon._isOrdered = false;
  }
  void Link(int end, int vertex);
  void Unlink(int end);
  void Forget(int bar);

  QORPolyPolygon2D& _polygon;
  bool _isFrozen;
};

}  // namespace Poly::Planar
