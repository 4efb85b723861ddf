#pragma once

#include <vector>

#include "PolyBodyInternals.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyCurveBase.h"

class QORPolyEdge;
class QORPolyFace;

/// A line along the vertices of a face's surface. While it is the curve of an edge, the face hears which
/// vertices are put into it or taken out.
class QOR_EXPORT QORPolySurfaceVertexLine final : public QORPolyCurveBase<QORIPolySurfaceVertexLine> {
 public:
  /// Empty line with one reference for the caller; null without a surface.
  static QORPolySurfaceVertexLine* New(QORIPolySurface* surface);
  /// The same line, with the same numbers, on a copy of its surface. Numbers its vertices together with
  /// `sibling`, the copy of another line that did so with the source.
  static QORPolySurfaceVertexLine* New(const QORPolySurfaceVertexLine& source, QORIPolySurface* surface,
                                       const QORPolySurfaceVertexLine* sibling = nullptr);
  /// The curve as a line of this class, or null; also for null.
  static QORPolySurfaceVertexLine* Cast(QORIPolyCurve* curve) {
    return dynamic_cast<QORPolySurfaceVertexLine*>(curve);
  }

  /// The next vertex of the line; 0 is an unmapped one.
  HRESULT AppendSurfaceVertex(int surfaceVertex);
  /// A new vertex in front of another one, or of 0 at the end. Gives its number, which is that of the vertex
  /// that another face of the edge has put there, if one has; 0 when it is refused.
  int InsertSurfaceVertex(int surfaceVertex, int before);
  /// Takes a vertex out of this line; the lines of the edge's other faces keep theirs.
  HRESULT RemoveVertex(int vertex);
  /// Puts another surface vertex under a curve vertex.
  HRESULT SetSurfaceVertex(int vertex, int surfaceVertex);

  /// From now on both lines number their vertices alike, the first of one being the first of the other.
  /// E_FAIL when they do not have the same number of vertices, or this line is the curve of an edge.
  HRESULT Join(const QORPolySurfaceVertexLine& other);
  bool IsJoinedTo(const QORPolySurfaceVertexLine& other) const { return _rows == other._rows; }

  QORIPolySurface* GetSurface() const override { return _surface.get(); }
  int GetSurfaceVertex(int vertex) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;

  HRESULT SetVertexPosition(int vertex, const QORMathPoint& position) override;
  HRESULT SplitBar(int a, int b, int& vertex) override;
  HRESULT MergeVertices(int kept, int removed) override;

 protected:
  bool IsFilled(int row) const override {
    return row <= static_cast<int>(_vertices.size()) && _vertices[row - 1] >= 0;
  }

 private:
  friend class Poly::Bodies::BodySurgery;

  using QORPolyCurveBase::QORPolyCurveBase;
  ~QORPolySurfaceVertexLine() override;

  /// Puts a surface vertex, or -1, into a row, and keeps the rows and the places of the face in step.
  void Write(int row, int surfaceVertex);

  QORPolyEdge* _edge = nullptr;  ///< whose curve this is on `_face`; null: the line stands alone
  QORPolyFace* _face = nullptr;
  zul::SharedPtr<QORIPolySurface> _surface;
  std::vector<int> _vertices;  ///< by curve vertex; 0: unmapped, -1: the row is not part of this line
};

using QORPolyMeshVertexLine = QORPolySurfaceVertexLine;
using QORPolyEditableSurfaceVertexLine = QORPolySurfaceVertexLine;
using QORPolyCompactSurfaceVertexLine = QORPolySurfaceVertexLine;
