/*
 * Rids a boundary, in place, of triangles that touch a new point and are too thin for the
 * precision of their coordinates. Points that nearly coincide are first made one. Thin triangles
 * that are left then swap the diagonal they share with the neighbour across their longest side,
 * which a map of directed edges finds. Triangles with a repeated corner are erased at the end.
 * Positions are only read, so a point that loses its triangles stays in the list.
 */
#include "PolyBoolean3DSlivers.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "PolyDisjointSets.h"

namespace Poly::Boolean3D {

namespace {

using Corners = std::array<int, 3>;

class Cleaner {
 public:
  Cleaner(Boundary& boundary, const std::vector<bool>& isNewPoint)
      : _points(boundary.points), _triangles(boundary.triangles), _isNew(isNewPoint) {}

  void Run() {
    MergeClosePoints();
    FlipThinTriangles();
    // Must come last, since the list of thin triangles and the edge map both hold indices into the
    // triangles.
    std::erase_if(_triangles, [](const Boundary::Triangle& triangle) {
      const auto [a, b, c] = triangle.corners;
      return a == b || b == c || c == a;
    });
  }

 private:
  /// Four to eight units in the last place of the largest coordinate. A corner moves by less than one.
  double SmallestLength(const Corners& corners) const {
    double largest = 0;
    for (int corner : corners)
      for (int axis = 0; axis < 3; ++axis) largest = std::max(largest, std::fabs(_points[corner][axis]));
    return largest * 0x1p-50;
  }
  bool IsNew(const Corners& corners) const {
    return _isNew[corners[0]] || _isNew[corners[1]] || _isNew[corners[2]];
  }
  double SquareLength(int a, int b) const { return _points[a].SquareDistanceTo(_points[b]); }

  void MergeClosePoints() {
    DisjointSets same(static_cast<int>(_points.size()));
    bool isAny = false;
    for (const Boundary::Triangle& triangle : _triangles) {
      if (!IsNew(triangle.corners)) continue;
      const double least = SmallestLength(triangle.corners);
      for (int k = 0; k < 3; ++k) {
        const int a = triangle.corners[k], b = triangle.corners[(k + 1) % 3];
        // One end must be new, but uniting is transitive: when old points 3 and 8 both lie this
        // close to new point 5, all three become one.
        if ((_isNew[a] || _isNew[b]) && SquareLength(a, b) < least * least) same.Unite(a, b), isAny = true;
      }
    }
    if (!isAny) return;
    // Triangles without a new point are renamed too, or they would no longer share their corners
    // with their neighbours.
    for (Boundary::Triangle& triangle : _triangles)
      for (int& corner : triangle.corners) corner = same.Find(corner);
  }

  /// The edge across which a triangle is too thin, or -1.
  int FindThinSide(const Corners& corners) const {
    const auto [a, b, c] = corners;
    if (a == b || b == c || c == a || !IsNew(corners)) return -1;
    int longest = 0;
    double lengths[3];
    for (int k = 0; k < 3; ++k) {
      lengths[k] = SquareLength(corners[k], corners[(k + 1) % 3]);
      if (lengths[k] > lengths[longest]) longest = k;
    }
    const double area = ((_points[b] - _points[a]) ^ (_points[c] - _points[a])).SquareNorm();
    const double least = SmallestLength(corners);
    // The cross product is the longest side times the height over it. With a side of 2 and height
    // h this compares 4 h² with 4 least², so it asks whether h < least without a division or a
    // root.
    return area < least * least * lengths[longest] ? longest : -1;
  }

  /// A thin triangle and its neighbour across the long side are cut along the other diagonal.
  void FlipThinTriangles() {
    std::vector<int> thin;
    for (std::size_t t = 0; t < _triangles.size(); ++t)
      if (FindThinSide(_triangles[t].corners) >= 0) thin.push_back(static_cast<int>(t));
    if (thin.empty()) return;

    // The neighbour across a side of a thin triangle shares two of its corners, so only triangles
    // around these corners need to be in the map.
    std::vector<bool> isNear(_points.size());
    for (int t : thin)
      for (int corner : _triangles[t].corners) isNear[corner] = true;
    for (std::size_t t = 0; t < _triangles.size(); ++t) {
      const Corners& corners = _triangles[t].corners;
      if (isNear[corners[0]] || isNear[corners[1]] || isNear[corners[2]]) Enter(static_cast<int>(t));
    }

    // A round takes one triangle out and can put two back, so flips could go on for ever; 3 thin
    // triangles get at most 24 rounds.
    for (std::size_t left = 8 * thin.size(); !thin.empty() && left > 0; --left) {
      const int t = thin.back();
      thin.pop_back();
      // Tested again, as a flip may have changed the triangle since it was put on the list.
      const int side = FindThinSide(_triangles[t].corners);
      if (side < 0) continue;
      const int a = _triangles[t].corners[side], b = _triangles[t].corners[(side + 1) % 3],
                apex = _triangles[t].corners[(side + 2) % 3];
      // Within a shell the neighbour runs along the shared side the other way, from b to a.
      const int u = FindNeighbour(b, a, _triangles[t].shell);
      if (u < 0) continue;
      const Corners& beyond = _triangles[u].corners;
      // With t = (4, 7, 9), its long side 4 to 7 and u = (7, 4, 2), far is 13 - 11 = 2, and the
      // new triangles are (7, 9, 2) and (9, 4, 2). The four outer sides keep their direction.
      const int far = beyond[0] + beyond[1] + beyond[2] - a - b;
      // Entries are found by the present corners, so both must leave before these change.
      Leave(t), Leave(u);
      _triangles[t].corners = {b, apex, far};
      _triangles[u].corners = {apex, a, far};
      for (int changed : {t, u}) {
        Enter(changed);
        if (FindThinSide(_triangles[changed].corners) >= 0) thin.push_back(changed);
      }
    }
  }

  void Enter(int t) {
    const Corners& corners = _triangles[t].corners;
    for (int k = 0; k < 3; ++k) _byEdge.insert({{corners[k], corners[(k + 1) % 3]}, t});
  }
  void Leave(int t) {
    const Corners& corners = _triangles[t].corners;
    for (int k = 0; k < 3; ++k) {
      auto [first, last] = _byEdge.equal_range({corners[k], corners[(k + 1) % 3]});
      // The triangle must have been entered with these same corners, as the result of the search
      // is erased unchecked.
      _byEdge.erase(std::find_if(first, last, [&](const auto& entry) { return entry.second == t; }));
    }
  }
  int FindNeighbour(int from, int to, int shell) const {
    const auto [first, last] = _byEdge.equal_range({from, to});
    const auto found =
        std::find_if(first, last, [&](const auto& entry) { return _triangles[entry.second].shell == shell; });
    return found == last ? -1 : found->second;
  }

  const std::vector<QORMathPoint>& _points;
  std::vector<Boundary::Triangle>& _triangles;
  const std::vector<bool>& _isNew;
  std::multimap<std::pair<int, int>, int> _byEdge;  ///< directed
};

}  // namespace

void RemoveSlivers(Boundary& boundary, const std::vector<bool>& isNewPoint) {
  Cleaner(boundary, isNewPoint).Run();
}

}  // namespace Poly::Boolean3D
