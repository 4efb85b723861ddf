#pragma once

#include "CheckedEditorTypes.h"
#include "QORMathPlane.h"

class QORPolyPolygon2D;

namespace Poly::CheckedEditor {

/// Closes one hole with triangles on its own points, and keeps account of them. The editor's observers do not
/// hear of them.
class PlanarHoleFilling {
 public:
  struct Options {
    QORPolyFace* face = nullptr;      ///< gets the triangles; null: the one that has their points
    bool checksIntersections = true;  ///< a triangle that clashes gives its loop up
    bool checksFolds = true;          ///< so does a surface that lies over the loop, seen along the normal
  };

  PlanarHoleFilling(Editor& editor, const Options& options) : _editor(editor), _options(options) {}

  /// One side of the triangle may be a bar where several sheets meet.
  HRESULT FillTriangle(const Triple& points);
  /// Projects the bars into the plane and triangulates each region that they enclose. A loop that cannot be
  /// filled safely is given up and leaves nothing behind. E_FAIL when the projection meets itself.
  HRESULT FillInPlane(const std::vector<Bar>& bars, const QORMathPlane& plane);

  const std::vector<Triangle>& GetTriangles() const { return _triangles; }
  /// The points of each filled loop, in their order along it.
  const std::vector<std::vector<Point>>& GetLoops() const { return _loops; }

 private:
  /// A triangle along the loop that is not seen edge on, with its point off the loop's bar.
  struct Witness {
    Triangle triangle;
    Point opposite;
  };

  HRESULT BuildArrangement(const std::vector<Bar>& bars, QORPolyPolygon2D& polygon) const;
  void FillLoop(const std::vector<Point>& loop);
  /// Returns false when a bar of the loop has two triangles already.
  bool FindWitnesses(const std::vector<Point>& loop, std::vector<Witness>& witnesses) const;
  HRESULT BuildLoopPolygon(const std::vector<Point>& loop, QORPolyPolygon2D& polygon) const;
  bool IsFolded(const std::vector<Point>& loop, const std::vector<Witness>& witnesses,
                const QORPolyPolygon2D& polygon) const;
  /// Whether the triangles would run the same way as their first neighbour along their common bar.
  bool MustBeReversed(const std::vector<Triple>& triples) const;
  /// Adds all or none; triangles that exist are passed over. With `keepsManifold` no bar may get a third
  /// triangle.
  HRESULT AddTriangles(std::vector<Triple> triples, const std::vector<Point>& loop, bool keepsManifold);

  Editor& _editor;
  Options _options;
  QORMathPlane _plane;
  std::vector<Triangle> _triangles;
  std::vector<std::vector<Point>> _loops;
};

}  // namespace Poly::CheckedEditor
