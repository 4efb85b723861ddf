#pragma once

#include <vector>

#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyMathGeoDistanceUtil.h"

class QORIPolyMesh;

/// The triangles of a body, to be asked by many threads for the nearest one to a point and for the side on
/// which the point lies.
class Deviation_Surface {
 public:
  using Util = QORPolyMathGeoDistanceUtil;

  /// The triangles below a node of a body's tree, moved by the placement; without one the search is quickest.
  /// The tree has to stay alive.
  explicit Deviation_Surface(const QORBVHNodeConst& root, const QORMathTransformation& placement = {});

  /// Where the surface is nearest to a point.
  struct Place {
    const QORBVHNodeConst* leaf = nullptr;  ///< null: nowhere
    int item;                               ///< the triangle, by its position among the items of the leaf
    Util::TriangleData data;
    double square;  ///< of the distance
    QORMathPoint point;
    int corners;  ///< that carry the point, as in Util::TrianglePoint

    /// The normal that was worked out last, and where: points above a corner all need the same.
    struct Normal {
      QORMathPoint at;
      double radius = -1;
      QORMathVector direction;
    } normal;
  };
  /// Looks for a place closer than the root of `square`. It is quick when the place given is that of a
  /// neighbouring point.
  void FindNearest(const QORMathPoint& p, double square, Place& place) const;
  /// Whether the point that has its nearest place there lies inside the body, or behind an open surface.
  bool IsBehind(const QORMathPoint& p, Place& place) const;

 private:
  void GetCorners(const QORIPolyMesh& mesh, int triangle, QORMathPoint (&corners)[3]) const;
  const QORPolyBoxf& GetBVHNodeBV(const QORBVHNodeConst& node) const {
    return _boxes.empty() ? node.GetBox() : _boxes[_tree.GetIndex(node)];
  }
  bool IsFarther(const QORBVHNodeConst& node, const QORMathPoint& p, bool isInBox, double square) const;
  void ElementToElementDistance(const QORBVHNodeConst& leaf, const QORMathPoint& p, Place& place) const;
  int GetOrientation(const QORBVHNodeConst& leaf) const;
  /// Calls `visit(triangle, closest point, orientation)`.
  template <class Visit>
  void ForEachTriangleNear(const QORMathPoint& p, double radius, const Visit& visit) const;
  QORMathVector GetNormal(const QORMathPoint& onSurface, double radius) const;

  const QORBVHNodeConst& _root;
  const QORBVHTree& _tree;
  QORMathTransformation _position;  ///< of the body
  bool _isMoved, _isMirrored;
  const std::vector<QORBVHSlab>* _slabs = nullptr;  ///< of the nodes, when there is no placement
  std::vector<QORPolyBoxf> _boxes;                  ///< of the nodes, moved, when there is one
  double _rounding = 0;  ///< points of the surface that are closer together count as one
};
