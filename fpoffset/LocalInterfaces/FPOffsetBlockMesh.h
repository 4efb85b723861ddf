#pragma once

#include "FPOffsetFiliation.h"
#include "PolyThreadMode.h"

namespace Poly {

namespace FPOffset {

/// How often the operand's solid, and how often the blocks, go around a region; or by how much that changes.
struct WindingPair {
  int solid = 0, blocks = 0;

  bool operator==(const WindingPair&) const = default;
  WindingPair operator+(const WindingPair& other) const {
    return {solid + other.solid, blocks + other.blocks};
  }
  WindingPair operator*(int sign) const { return {sign * solid, sign * blocks}; }
};

/// Numbers below 0 are those of a solid that crosses itself, and of slivers between twisted walls.
inline bool HoldsNothing(WindingPair pair) { return pair.solid <= 0 && pair.blocks <= 0; }

/// What the change takes away.
inline WindingPair GetLosses(WindingPair change) {
  return {std::min(0, change.solid), std::min(0, change.blocks)};
}

/// Sorts the corners, and returns -1 when that turns the triangle over, else +1.
inline int Sort(Corners& corners) {
  int parity = 1;
  for (const int i : {0, 1, 0})
    if (corners[i] > corners[i + 1]) std::swap(corners[i], corners[i + 1]), parity = -parity;
  return parity;
}

}  // namespace FPOffset

/// For each triangle, the winding pair behind it minus that on the side of its normal.
class FPOffsetTriangleLabels {
 public:
  FPOffset::WindingPair Get(int triangle) const {
    return static_cast<std::size_t>(triangle) < _labels.size() ? _labels[triangle] : FPOffset::WindingPair();
  }
  void SetLabel(int triangle, FPOffset::WindingPair label) {
    if (static_cast<std::size_t>(triangle) >= _labels.size()) _labels.resize(triangle + 1);
    _labels[triangle] = label;
  }

 private:
  std::vector<FPOffset::WindingPair> _labels;
};

namespace FPOffset {

/// The base, under its own numbers, and behind it the vertices and triangles of the blocks.
class BlockMesh {
 public:
  BlockMesh(const Operand& operand, FPOffsetCellIndex& index);

  bool IsAdded(int vertex) const { return vertex > _nbBaseVertices; }
  int AddVertex(const QORMathPoint& position);
  /// A triangle that so many more blocks have behind it than in front of it.
  int AddTriangle(const Corners& corners, int count);

  std::array<QORMathPoint, 3> GetPoints(int triangle) const {
    const Corners& v = triangles[triangle];
    return {points[v[0]], points[v[1]], points[v[2]]};
  }

  /// Returns how far rounding may put a point aside that is computed from others, as where triangles cross.
  double GetNoise() const;

  /// A body of one face with the same numbers.
  zul::SharedPtr<QORPolyBody> MakeBody() const;
  /// Writes that body into a file, if that is switched on.
  void Dump(const char* name) const;

  std::vector<QORMathPoint> points;  ///< by number; the entry 0 is not used
  std::vector<Corners> triangles;    ///< the same; all 0 when it has been removed
  FPOffsetTriangleLabels labels;
  FPOffsetFiliation vertexFiliation, triangleFiliation;

 private:
  int _nbBaseVertices;
};

}  // namespace FPOffset

/// Makes equal points one, and gives the first of several triangles on the same points the labels and sources
/// of all. The others go, and so do those that separate nothing: without an area, or with labels that cancel.
void FPOffsetMergeCoincidentTriangles(FPOffset::BlockMesh& mesh, ThreadMode mode);

}  // namespace Poly
