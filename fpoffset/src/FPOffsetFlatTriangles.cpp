#include "FPOffsetFlatTriangles.h"

#include <algorithm>
#include <array>
#include <optional>
#include <queue>
#include <set>
#include <utility>

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyMeshImpl.h"

namespace Poly::FPOffset {

namespace {

using Corners = std::array<int, 3>;

class FlatTriangleRemover {
 public:
  FlatTriangleRemover(QORPolyMeshImpl& mesh, const NoiseOfVertex& getNoise, const PartOfTriangle& inherit)
      : _mesh(mesh), _getNoise(getNoise), _inherit(inherit) {}

  /// The longest go first. In another order, flat triangles on one line can cut each other for ever.
  void Run() {
    for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) Offer(triangle);
    while (!_queue.empty()) {
      const std::optional<Flat> flat = FindFlat(_queue.top().second);
      _queue.pop();
      if (!flat) continue;
      if (flat->twin)
        Merge(flat->middle, flat->twin);
      else if (_cutBars.insert(std::minmax(flat->a, flat->b)).second || !flat->hasArea)
        Cut(*flat);  // with an area only once, as the halves of a thin neighbour may cut the bar back in
    }
  }

 private:
  struct Flat {
    int a, b, middle;  ///< the ends of the longest side, and the third corner
    int twin;          ///< the end that lies where the middle does, or 0
    double length;
    bool hasArea;
  };

  std::optional<Flat> FindFlat(int triangle) const {
    Corners v;
    QORMathPoint p[3];
    if (FAILED(_mesh.GetTriangle(triangle, v.data()))) return {};
    ThrowIfFailed(_mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]));
    const double opposite[3] = {(p[1] - p[2]).Norm(), (p[2] - p[0]).Norm(), (p[0] - p[1]).Norm()};
    const auto middle = std::max_element(opposite, opposite + 3) - opposite;
    const auto a = (middle + 1) % 3, b = (middle + 2) % 3;
    const double noise = _getNoise(v[0]);
    const bool hasArea = QORPolyComputeTriangleNormal(p[0], p[1], p[2]) != QORMathVector();
    if (hasArea && ((p[middle] - p[a]) ^ (p[b] - p[a]).Normalized()).Norm() > noise) return {};
    const int twin = opposite[b] <= noise ? v[a] : opposite[a] <= noise ? v[b] : 0;
    return Flat{v[a], v[b], v[middle], twin, opposite[middle], hasArea};
  }

  void Offer(int triangle) {
    if (const std::optional<Flat> flat = FindFlat(triangle)) _queue.emplace(flat->length, triangle);
  }

  void Merge(int vertex, int twin) {
    ThrowIfFailed(_mesh.MergeVertices(twin, vertex));
    QORRawCollint around;
    ThrowIfFailed(_mesh.GetTriangleNeighborsOfVertex(twin, around));
    for (const int triangle : around) Offer(triangle);
  }

  /// The corner in the middle cuts all triangles on the long side.
  void Cut(const Flat& flat) {
    QORRawCollint onSide;
    ThrowIfFailed(_mesh.GetTriangleNeighborsOfBar(flat.a, flat.b, onSide));
    for (const int whole : onSide) {
      Corners corners;
      ThrowIfFailed(_mesh.GetTriangle(whole, corners.data()));
      ThrowIfFailed(_mesh.RemoveTriangle(whole));
      if (std::find(corners.begin(), corners.end(), flat.middle) != corners.end()) continue;
      for (const int end : {flat.a, flat.b}) {
        Corners half = corners;
        std::replace(half.begin(), half.end(), end, flat.middle);
        int added;
        ThrowIfFailed(_mesh.AddTriangle(half[0], half[1], half[2], added));
        _inherit(added, whole);
        Offer(added);
      }
    }
  }

  QORPolyMeshImpl& _mesh;
  const NoiseOfVertex& _getNoise;
  const PartOfTriangle& _inherit;
  std::priority_queue<std::pair<double, int>> _queue;  ///< triangles by their lengths
  std::set<std::pair<int, int>> _cutBars;
};

}  // namespace

void RemoveFlatTriangles(QORPolyMeshImpl& mesh, const NoiseOfVertex& getNoise,
                         const PartOfTriangle& inherit) {
  FlatTriangleRemover(mesh, getNoise, inherit).Run();
}

}  // namespace Poly::FPOffset
