#include "FPOffsetOperand.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <queue>
#include <set>

#include "FPOffsetShells.h"
#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathConstants.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly::FPOffset {

namespace {

/// Takes *flat* triangles out of a mesh, and keeps their neighbours joined. A triangle is flat when it is no
/// higher than the rounding of the coordinates, in the file that it comes from as well: its normal, if it has
/// one, may point anywhere.
class FlatTriangleRemover {
 public:
  FlatTriangleRemover(QORPolyMeshImpl& mesh, QORPolyBodyToPolyMeshConverterMap& map, double distance)
      : _mesh(mesh), _map(map) {
    constexpr double Rounding = 8 * std::numeric_limits<double>::epsilon();  // of a few motions
    // How far files round is not known. What is so low in both respects matters to no offset.
    constexpr double ShareOfDistance = 1e-4, ShareOfSize = 1e-5;
    QORMathBox box;
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      QORMathPoint p;
      ThrowIfFailed(mesh.GetVertexPosition(vertex, p));
      // Beyond that, normals no longer fit into numbers.
      const double reach = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
      if (!p.IsFinite() || reach > QORMathInfinite) ThrowExceptionHR(E_INVALIDARG);
      _noise = std::max(_noise, Rounding * reach);
      box.AddInside(p);
    }
    _noise = std::max(_noise, std::min(ShareOfDistance * distance, ShareOfSize * box.GetDiagonal().Norm()));
  }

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
    const bool hasArea = QORPolyComputeTriangleNormal(p[0], p[1], p[2]) != QORMathVector();
    if (hasArea && ((p[middle] - p[a]) ^ (p[b] - p[a]).Normalized()).Norm() > _noise) return {};
    const int twin = opposite[b] <= _noise ? v[a] : opposite[a] <= _noise ? v[b] : 0;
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
        _map.SetTriangle(added, _map.GetTriangle(whole));
        Offer(added);
      }
    }
  }

  QORPolyMeshImpl& _mesh;
  QORPolyBodyToPolyMeshConverterMap& _map;
  double _noise = 0;
  std::priority_queue<std::pair<double, int>> _queue;  ///< triangles by their lengths
  std::set<std::pair<int, int>> _cutBars;
};

/// A body that vanishes beside the distance, even in the square of the precision, makes offset points with
/// tiny and large coordinates, and exact numbers of hundreds of digits for what meets there. Enlarged about
/// the origin by a power of two it has the same shape, and still vanishes: all sums round as before.
void EnlargeVanishing(QORPolyMeshImpl& mesh, double distance) {
  constexpr double Precision = std::numeric_limits<double>::epsilon();
  double reach = 0;
  QORMathPoint p;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    ThrowIfFailed(mesh.GetVertexPosition(vertex, p));
    reach = std::max({reach, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  }
  const double vanishing = Precision * Precision * distance;
  if (reach == 0 || !(reach < vanishing)) return;
  const int power = std::ilogb(vanishing) - std::ilogb(reach);
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    ThrowIfFailed(mesh.GetVertexPosition(vertex, p));
    const QORMathPoint enlarged(std::ldexp(p.x, power), std::ldexp(p.y, power), std::ldexp(p.z, power));
    ThrowIfFailed(mesh.SetVertexPosition(vertex, enlarged));
  }
}

}  // namespace

Operand::Operand(const QORPolyBody& body_, const QORMathTransformation* transformation, double distance)
    : body(body_) {
  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORPolyBodyToPolyMeshConverterMap wholeMap;
  QORPolyBodyToPolyMeshConverter converter;
  converter.SetMap(&wholeMap);
  ThrowIfFailed(converter.Run(body, *whole, transformation));
  EnlargeVanishing(*whole, distance);
  FlatTriangleRemover(*whole, wholeMap, distance).Run();

  std::vector<int> vertices, triangles;
  mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::NewCompact(*whole, vertices, triangles));
  if (!mesh) ThrowExceptionHR(E_FAIL);
  for (int v = 1; v <= std::ssize(vertices); ++v) map.SetVertex(v, wholeMap.GetVertex(vertices[v - 1]));
  for (int t = 1; t <= std::ssize(triangles); ++t) map.SetTriangle(t, wholeMap.GetTriangle(triangles[t - 1]));

  if (body.GetNbVolumes() == 0) {
    const Shells shells(*mesh);
    _isClosed.resize(mesh->GetNbTriangles() + 1);
    for (int t = 1; t <= mesh->GetNbTriangles(); ++t) _isClosed[t] = shells.Get(t).isClosed;
    _hasLeak = std::ranges::any_of(shells.GetAll(), &Shells::Shell::IsNearlyClosed);
  } else {
    _hasSheetBesideSolids = std::ranges::any_of(body.GetFaces(), [](const QORPolyFace* face) {
      return face->GetMesh() && face->GetVolumeUses().empty();
    });
  }
  for (int t = 1; t <= mesh->GetNbTriangles() && !_hasSolid; ++t) _hasSolid = GetSolidJump(t) != 0;
}

Corners Operand::GetCorners(int triangle) const {
  Corners corners;
  ThrowIfFailed(mesh->GetTriangle(triangle, corners.data()));
  return corners;
}

QORMathPoint Operand::GetPosition(int vertex) const {
  QORMathPoint position;
  ThrowIfFailed(mesh->GetVertexPosition(vertex, position));
  return position;
}

bool Operand::IsAllSolid() const {
  for (int triangle = 1; triangle <= mesh->GetNbTriangles(); ++triangle)
    if (!GetSolidJump(triangle)) return false;
  return true;
}

bool Operand::IsShallowerThan(double depth) const {
  if (!IsAllSolid()) return false;
  QORMathBox box;
  for (int vertex = 1; vertex <= mesh->GetNbVertices(); ++vertex) box.AddInside(GetPosition(vertex));
  const QORMathVector size = box.GetDiagonal();
  return std::min({size.x, size.y, size.z}) < 2 * depth;
}

int Operand::GetSolidJump(int triangle) const {
  const QORPolyFace& face = *map.GetTriangle(triangle);
  if (!_isClosed.empty()) return _isClosed[triangle] && face.GetRelativeOrientation() != 0;
  int sum = 0;
  for (const QORPolyFace::VolumeUse& use : face.GetVolumeUses()) sum += use.orientation;
  return sum != 0;
}

}  // namespace Poly::FPOffset
