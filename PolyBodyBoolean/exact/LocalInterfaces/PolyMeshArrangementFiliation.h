#pragma once

#include <compare>
#include <span>
#include <utility>
#include <vector>

class QORPolyMeshArrangement;

namespace Poly::MeshArrangement {

/// Part of an input triangle that can carry a point.
struct Element {
  enum Kind { Corner, Edge, Inside };
  Kind kind;
  int a;       ///< input point; lower end of the edge; triangle
  int b = -1;  ///< upper end of the edge

  auto operator<=>(const Element&) const = default;
};

/// A point of the arrangement on an input triangle.
struct PointOnTriangle {
  int triangle;
  int point;
  Element element;  ///< the lowest one of the triangle that holds the point
};

/// Where the parts of an arrangement come from: for each point all input elements on which it lies, the
/// lowest one of each triangle that was cut there; for each triangle all pieces that lie on it, also those
/// that it shares with others in its plane.
class Filiation {
 public:
  /// Ascending, each once. An input point lies on itself, too.
  std::span<const Element> GetElements(int point) const { return Row(_elements, _firstElements, point); }
  /// Ascending.
  std::span<const int> GetPieces(int triangle) const { return Row(_pieces, _firstPieces, triangle); }

 private:
  friend class ::QORPolyMeshArrangement;

  /// `points`: all points on the triangles that were cut. `overlaps`: two triangles of one plane, the one
  /// that has the common pieces first.
  void Build(const QORPolyMeshArrangement& arrangement, std::vector<PointOnTriangle> points,
             const std::vector<std::pair<int, int>>& overlaps);

  template <class T>
  static std::span<const T> Row(const std::vector<T>& all, const std::vector<int>& first, int row) {
    return {all.data() + first[row], all.data() + first[row + 1]};
  }

  std::vector<Element> _elements;
  std::vector<int> _firstElements;  ///< by point; one more at the end
  std::vector<int> _pieces;
  std::vector<int> _firstPieces;  ///< by triangle; one more at the end
};

}  // namespace Poly::MeshArrangement
