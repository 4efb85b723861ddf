#pragma once

#include <array>
#include <utility>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayTrackers.h"
#include "QORMathPoint.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORPolyTriangleIntersector.h"

namespace PolyOverlay {

/// A triangle as it would be after a collapse.
struct TriangleGeometry {
  Triangle key;
  std::array<QORMathPoint, 3> corners;  ///< the first is the one that moves
  QORMathPoint formerPosition;          ///< of that corner
};

}  // namespace PolyOverlay

/// What the decimators of a conformal overlay share: they collapse groups of tips into one place, after a
/// test that the triangles which move do not come to cross others.
///
/// A decimator fills the sets below for each collapse and empties them afterwards. While a collapse edits the
/// meshes, this class keeps the tips and the degenerate triangles up to date; overrides of its events call
/// them first. Its operations throw `ExceptionHR`.
class QORPolyOverlayBaseDecimator : protected PolyOverlay::ScopedObserver {
 public:
  using TrianglePair = std::pair<PolyOverlay::Triangle, PolyOverlay::Triangle>;

  explicit QORPolyOverlayBaseDecimator(QORPolyBodyOverlay& overlay);

 protected:
  /// Builds the overlay's tree of triangles, or brings it up to date.
  void PrepareTree();

  /// Adds the tip, and those that a point joins to it, to the tips to collapse.
  void AddTipWithMates(QORPolyOverlayTip* tip);
  /// Sorts the triangles in play around the tips that are not at the target into those that collapse and
  /// those that move.
  void CollectTriangles(const QORMathPoint& target);
  /// Returns false, and writes the first pair, if one of the geometries crosses another one or a triangle
  /// that stays.
  bool IsCollapseIntersectionFree(TrianglePair& pair);
  /// Moves the tips to the position, merges those that can be one vertex and ties the rest.
  void CollapseTips(const QORMathPoint& position);
  void ClearCollapse();
  static std::vector<QORPolyOverlayTip*> GetLiveTips(PolyOverlay::ElementSetObserver& touched);

  void RemoveTip(QORPolyOverlayTip* tip) override { _collapseTips.Remove(tip); }
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int formerVertex,
                             int newVertex) override;

  PolyOverlay::KeySet<QORPolyOverlayTip*> _collapseTips;
  /// Those with two or three corners among these tips.
  PolyOverlay::KeySet<PolyOverlay::Triangle> _degenerateTriangles;
  PolyOverlay::KeySet<PolyOverlay::Triangle> _movingTriangles;  ///< have one, which moves
  std::vector<PolyOverlay::TriangleGeometry> _geometries;       ///< of the moving triangles

 private:
  bool DoTrianglesCross(std::array<QORMathPoint, 3> a, std::array<QORMathPoint, 3> b);
  /// Returns the corners of a triangle that are not among the tips to collapse.
  std::vector<int> GetStayingCorners(const QORPolyOverlayFace* face, const int vertices[3]) const;
  void CleanDegenerateTriangle(const PolyOverlay::Triangle& key);
  void TieTips();
  void GlueDegenerateTriangle(const PolyOverlay::Triangle& key);

  QORPolyTriangleIntersector _intersector;
  QORPolyOverlayTriangleKDTree::Candidates _candidates;
  unsigned _nbCollapsed = 0;  ///< tips since the tree was last balanced
};
