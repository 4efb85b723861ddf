#pragma once

#include <vector>

#include "QORBVHTree.h"
#include "QORLazy.h"
#include "QORMathTransformation.h"
#include "QORPolyMathGeoDistanceUtil.h"

/// The triangles of a body, to be asked by many threads for the nearest one to a point and for the side on
/// which the point lies.
class DeviationSurface {
 public:
  using Util = QORPolyMathGeoDistanceUtil;

  /// Of the body whose tree this is, moved by the placement. Its triangles are read when they are first
  /// needed. Without a placement the search is quickest. The tree has to stay alive.
  explicit DeviationSurface(const QORBVHTree& tree, const QORMathTransformation& placement = {});

  /// Where the surface is nearest to a point.
  struct Place {
    const QORBVHNodeConst* leaf = nullptr;  ///< null: nowhere
    int position;                           ///< of the triangle among the items of the leaf
    double square;                          ///< of the distance
    QORMathPoint point;
    int corners;  ///< that carry the point, as in Util::TrianglePoint
  };
  /// Looks for a place closer than the root of `square`. A place near a neighbouring point makes it quick.
  Place FindNearest(const QORMathPoint& p, double square, const Place& ofNeighbour) const;
  /// Whether a point lies inside the body, or behind an open surface, that has its nearest place there.
  bool IsBehind(const QORMathPoint& p, const Place& place) const;

  /// By its number in the mesh of its face.
  int GetTriangle(const Place& place) const { return _tree.GetItems(*place.leaf)[place.position].number; }
  const Util::TriangleData& GetTriangleData(const Place& place) const {
    return GetTriangles(*place.leaf)[place.position];
  }

 private:
  using Triangles = std::vector<Util::TriangleData>;
  const Triangles& GetTriangles(const QORBVHNodeConst& leaf) const {
    return _triangles[_tree.GetIndex(leaf)].Get([&] { return Read(leaf); });
  }
  Triangles Read(const QORBVHNodeConst& leaf) const;
  const QORPolyBoxf& GetBox(const QORBVHNodeConst& node) const {
    return _boxes.empty() ? node.GetBox() : _boxes[_tree.GetIndex(node)];
  }
  double GetAngle(const Util::TriangleData& triangle, const QORMathPoint& p) const;
  QORMathVector GetNormal(const QORMathPoint& onSurface) const;

  bool IsFarther(const QORBVHNodeConst& node, const QORMathPoint& p, double square) const;

  const QORBVHTree& _tree;
  const std::vector<QORBVHSlab>* _slabs = nullptr;  ///< of the nodes, unless they are moved
  QORMathTransformation _position;                  ///< of the body
  std::vector<QORPolyBoxf> _boxes;                  ///< of the nodes, when they are moved
  double _rounding;  ///< points of the surface that are closer together count as one
  std::vector<QORLazy<Triangles>> _triangles;  ///< by node
};
