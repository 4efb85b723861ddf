#include "QORIPolyHoleBoundary.h"

#include <algorithm>

QORIPolyHoleBoundary& QORIPolyHoleBoundary::operator=(QORIPolyHoleBoundary&& other) noexcept {
  if (this == &other) return *this;
  _nbNodes = other._nbNodes;
  _positions = std::move(other._positions);
  _normals = std::move(other._normals);
  _adjTriangles = std::move(other._adjTriangles);
  _meshIndex = std::move(other._meshIndex);
  return *this;
}

void QORIPolyHoleBoundary::GetAdjTriangles(int node, std::vector<PointPair>& triangles) const {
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
  _meshIndex = std::vector<int>(_nbNodes);
}
