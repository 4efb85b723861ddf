/*
 * Stores a hole's rim as parallel arrays by node, for derived classes to fill.
 */
#include "QORIPolyHoleBoundary.h"

#include <algorithm>

void QORIPolyHoleBoundary::GetAdjTriangles(int node, std::vector<PointPair>& triangles) const {
  // Without adjacency the caller's vector stays as it was.
  if (!_adjTriangles.empty()) triangles = _adjTriangles[node];
}

double QORIPolyHoleBoundary::Length() const {
  double length = 0.0;
  for (int node = 0; node < GetNbNodes(); ++node)
    length += GetPosition(node).DistanceTo(GetPosition((node + 1) % GetNbNodes()));
  return length;
}

void QORIPolyHoleBoundary::ResetBoundary(int nbNodes) {
  _nbNodes = std::max(nbNodes, 0);
  _positions = std::vector<QORMathPoint>(_nbNodes);
  _normals = std::vector<QORMathVector>(_nbNodes);
  _adjTriangles = std::vector<std::vector<PointPair>>(_nbNodes);
  // Indices start at 0, which `TopologicalLink` refuses, so each must be set before linking.
  _meshIndex = std::vector<int>(_nbNodes);
}
