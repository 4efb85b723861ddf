#pragma once

#include <utility>
#include <vector>

#include "QORMathPoint.h"

/// The closed loop of nodes around a hole, as the hole filler and the mesh optimiser read it. Nodes count
/// from 0, and the last is followed by the first. Seen from the side of the normals, the surface lies on the
/// left of the loop and the hole on its right. No operation checks its node number.
class QOR_EXPORT QORIPolyHoleBoundary {
 public:
  /// A triangle at a node, given by its two other corners in the triangle's order, starting after the node.
  using PointPair = std::pair<QORMathPoint, QORMathPoint>;

  QORIPolyHoleBoundary(const QORIPolyHoleBoundary&) = default;
  QORIPolyHoleBoundary& operator=(const QORIPolyHoleBoundary&) = default;
  /// A boundary that was moved from can only be destroyed or assigned.
  QORIPolyHoleBoundary(QORIPolyHoleBoundary&&) = default;
  QORIPolyHoleBoundary& operator=(QORIPolyHoleBoundary&&) = default;
  virtual ~QORIPolyHoleBoundary() = default;

  virtual int GetNbNodes() const { return _nbNodes; }
  virtual const QORMathPoint& GetPosition(int node) const { return _positions[node]; }
  virtual const QORMathPoint* GetPositions() const { return _positions.data(); }
  virtual const QORMathVector& GetNormal(int node) const { return _normals[node]; }
  virtual const QORMathVector* GetNormals() const { return _normals.data(); }
  /// Replaces the list by the triangles of the surrounding surface at the node. A boundary that does not know
  /// its surroundings leaves the list as it is.
  virtual void GetAdjTriangles(int node, std::vector<PointPair>& triangles) const;
  /// The node's vertex in the mesh that is being filled; 0 as long as it has none.
  virtual void SetMeshIndex(int node, int vertex) { _meshIndex[node] = vertex; }
  virtual int GetMeshIndex(int node) const { return _meshIndex[node]; }

  /// Returns the length of the closed loop.
  double Length() const;

 protected:
  QORIPolyHoleBoundary() = default;
  /// So many nodes at the origin, without normals, triangles and vertices.
  explicit QORIPolyHoleBoundary(int nbNodes) { ResetBoundary(nbNodes); }
  void ResetBoundary(int nbNodes);
  void ClearBoundary() { ResetBoundary(0); }

  int _nbNodes = 0;
  std::vector<QORMathPoint> _positions;
  std::vector<QORMathVector> _normals;
  std::vector<std::vector<PointPair>> _adjTriangles;  ///< one list for each node, or no list at all
  std::vector<int> _meshIndex;
};
