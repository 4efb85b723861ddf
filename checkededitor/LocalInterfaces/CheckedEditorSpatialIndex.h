#pragma once

#include <optional>

#include "IntersectionCache.h"
#include "PolyEditableBoxTree.h"
#include "TriangleClashTest.h"

class QORPolyBoundingVolume;

namespace Poly::CheckedEditor {

/// A tree over the editor's triangles that follows the edits, and the clashes that are known.
///
/// The tree is built from the meshes when it is first needed, so it hears of an edit **before** the mesh
/// does. A list in the cache is always complete; the partners in it need not have lists of their own. No
/// answer depends on the layout of the tree, except that of `GetTrianglesInBoundingVolume`.
class CheckedEditorSpatialIndex {
 public:
  CheckedEditorSpatialIndex(const Editor& editor, const QORPolyExactArithmetic& arithmetic)
      : _editor(editor), _clashTest(arithmetic) {}

  // ---- questions ----

  HRESULT GetAClosestPoint(const QORMathPoint& point, PositionOnTriangle& closest, double& distance);
  HRESULT GetAClosestPoint(const Positions& triangle, PositionOnTriangle& closest, double& distance);
  std::vector<Triangle> GetTrianglesInSphere(const QORMathPoint& center, double radius);
  /// Appends all triangles of the leaves that the volume overlaps.
  void GetTrianglesInBoundingVolume(const QORPolyBoundingVolume& volume, std::vector<Triangle>& triangles);
  std::vector<PositionOnTriangle> CastRay(const QORMathPoint& origin, const QORMathVector& direction);
  /// In ascending order; from the cache if that knows the triangle.
  std::vector<Triangle> GetClashingTriangles(Triangle triangle);
  /// The triangles, except `self`, that clash with one at these positions; at most one if that is enough.
  std::vector<Triangle> FindClashList(const Positions& positions, Triangle self, bool stopAtFirst);
  HRESULT CheckValidity();

  // ---- edits; what they tell the cache is pending ----

  /// Takes in a triangle with all its clashes, as `FindClashList` gave them.
  void InsertTriangle(Triangle triangle, const Positions& positions, const std::vector<Triangle>& clashes);
  /// Takes out a triangle that the mesh still has. `count`, unless null, gets the number of its clashes.
  void RemoveTriangleFromIndex(Triangle triangle, int* count);
  /// Takes a triangle out, or back in, without looking for clashes: for undoing an edit before a rollback.
  void DiscardTriangle(Triangle triangle);
  void ReinsertTriangle(Triangle former, Triangle triangle, const Positions& positions);

  /// Records a pair, and all other clashes of both triangles unless these are known.
  void AddIntersection(Triangle a, Triangle b);
  void SetCachValidity(bool isValid) { _cache.SetValidity(isValid); }
  void CommitIndex() { _cache.Commit(); }
  void RollBackIndex() { _cache.Rollback(); }

  /// Builds the tree unless that is done.
  EditableBoxTree& GetTree();

 private:
  Positions GetPositions(Triangle triangle) const;
  void Record(Triangle triangle, const std::vector<Triangle>& clashes);
  /// `measure(positions, nearest)` gives the squared distance of a triangle and its nearest point.
  template <class Measure>
  HRESULT FindClosest(const QORMathBox& around, const Measure& measure, PositionOnTriangle& closest,
                      double& distance);

  const Editor& _editor;
  std::optional<EditableBoxTree> _tree;
  IntersectionCache _cache;
  TriangleClashTest _clashTest;
};

}  // namespace Poly::CheckedEditor
