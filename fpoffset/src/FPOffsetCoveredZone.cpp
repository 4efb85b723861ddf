/*
 * Removes from a block mesh the triangles that lie within reach of the operand's surface and that
 * the winding probe finds to be inner. A point belongs to the zone when its nearest surface
 * triangle is closer than the reach; a triangle belongs when it can be split into parts that each
 * stay near one surface triangle. The clipper first cuts the bars that cross the border, then
 * splits the triangles along those cuts, and only then tests and blanks whole triangles.
 * IsWorthClipping has to return true before Clip is called, since the distance queries use the
 * surface without testing that it exists.
 */
#include "FPOffsetCoveredZone.h"

#include <algorithm>

#include "FPOffsetBlocSupplier.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "QORPolyPointMeshDistance.h"
#include "QORPolyPointMeshDistanceAccelerator.h"
#include "QORPolySqDistanceMin.h"

namespace Poly::FPOffset {

namespace {

// Smaller ranges than usual, because one index can cost many distance queries.
constexpr std::size_t Grain = IndexGrain / 64;

}  // namespace

CoveredZone::CoveredZone(const Operand& operand, double reach) : _operand(operand), _reach(reach) {
  // Stays null without a positive reach or when the operand is not all solid; IsWorthClipping then
  // returns false.
  if (_reach > 0 && operand.IsAllSolid()) _surface = QORPolyPointMeshDistanceAccelerator::New(*operand.mesh);
}

CoveredZone::~CoveredZone() = default;

int CoveredZone::FindNearest(const QORMathPoint& point) const {
  QORPolyPointMeshDistance::Result nearest;
  ThrowIfFailed(QORPolyPointMeshDistance().Run(point, *_surface, nearest));
  // 0 stands for no triangle within reach; a distance equal to the reach is already outside.
  return nearest.distance < _reach ? nearest.triangle : 0;
}

bool CoveredZone::IsNear(const QORMathPoint& point, int triangle) const {
  const Corners v = _operand.GetCorners(triangle);
  double square, wa, wb, wc;
  return SqDistanceMin::PointTriangle(point, _operand.GetPosition(v[0]), _operand.GetPosition(v[1]),
                                      _operand.GetPosition(v[2]), square, wa, wb, wc, _reach * _reach);
}

// False can also mean undecided, so callers must treat it as "keep".
bool CoveredZone::Contains(const Triangle& whole) const {
  constexpr int MaxTries = 50;
  std::vector<Triangle> parts{whole};
  for (int tries = 0; !parts.empty(); ++tries) {
    // Each split adds two parts to examine, so n splits take 2n + 1 tries: 24 splits still fit, 25
    // do not.
    if (tries == MaxTries) return false;
    const Triangle part = parts.back();
    parts.pop_back();
    const int nearest = FindNearest(part[0] + ((part[1] - part[0]) + (part[2] - part[0])) / 3);
    if (!nearest) return false;
    // What lies so near to a triangle is convex.
    if (std::all_of(part.begin(), part.end(), [&](const QORMathPoint& p) { return IsNear(p, nearest); }))
      continue;
    int longest = 0;
    double square = 0;
    for (int k = 0; k < 3; ++k)
      if (const double s = part[k].SquareDistanceTo(part[(k + 1) % 3]); s > square) square = s, longest = k;
    const int next = (longest + 1) % 3;
    Triangle first = part, second = part;
    // The midpoint replaces one end of the longest side in each half, which keeps the orientation
    // of both.
    first[next] = second[longest] = part[longest] + 0.5 * (part[next] - part[longest]);
    parts.push_back(first);
    parts.push_back(second);
  }
  return true;
}

/// Cuts the bars that leave the zone just before they do, and removes the triangles that lie inside.
class CoveredZone::Clipper {
 public:
  Clipper(const CoveredZone& zone, BlockMesh& mesh, ThreadMode mode)
      : _zone(zone), _mesh(mesh), _mode(mode), _isInside(mesh.points.size()) {
    Loop(_isInside.size(),
         [this](std::size_t v) { _isInside[v] = v > 0 && _zone.Contains(_mesh.points[v]); });
  }

  void Run(const WindingProbe& probe) {
    CutBars();
    // CutTriangle appends its parts, which need no further cutting, so the count is taken
    // beforehand.
    const std::size_t count = _mesh.triangles.size();
    for (std::size_t t = 1; t < count; ++t) CutTriangle(static_cast<int>(t));
    std::vector<char> isCovered(_mesh.triangles.size());
    Loop(isCovered.size(), [&](std::size_t t) {
      const Corners& v = _mesh.triangles[t];
      if (v[0] == 0 || !_isInside[v[0]] || !_isInside[v[1]] || !_isInside[v[2]]) return;
      const Triangle points{_mesh.points[v[0]], _mesh.points[v[1]], _mesh.points[v[2]]};
      // Three corners inside do not suffice, as the zone need not be convex. The probe is asked
      // only once the whole triangle is known to be covered.
      isCovered[t] =
          _zone.Contains(points) && probe.Ask(points, _mesh.labels.Get(static_cast<int>(t))).isInner;
    });
    for (std::size_t t = 1; t < isCovered.size(); ++t)
      if (isCovered[t]) _mesh.triangles[t] = {};
  }

 private:
  struct Cut {
    Bar bar;
    int vertex = 0;
    // The vertex is left out of the comparison, so it can be filled in after sorting and a key
    // without it finds the cut.
    auto operator<=>(const Cut& other) const { return bar <=> other.bar; }
    bool operator==(const Cut& other) const { return bar == other.bar; }
  };

  template <class Body>
  void Loop(std::size_t count, const Body& body) const {
    ForEachRange(
        count, Grain,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t i = begin; i < end; ++i) body(i);
        },
        _mode);
  }

  void CutBars() {
    for (const Corners& v : _mesh.triangles)
      for (int k = 0; k < 3 && v[0] != 0; ++k)
        if (_isInside[v[k]] != _isInside[v[(k + 1) % 3]]) _cuts.push_back({MakeBar(v[k], v[(k + 1) % 3])});
    std::sort(_cuts.begin(), _cuts.end());
    // Triangles that share a bar must get the same cut vertex, or the mesh would open there.
    _cuts.erase(std::unique(_cuts.begin(), _cuts.end()), _cuts.end());

    std::vector<double> places(_cuts.size());  // from the end inside to the other one
    Loop(_cuts.size(), [&](std::size_t i) {
      constexpr int Steps = 5;
      const auto [in, out] = GetEnds(_cuts[i].bar);
      double step = 0.5;
      // Halving steps: if the zone ends at 0.7, the places 0.5, 0.625 and 0.6875 are accepted,
      // 0.75 and 0.71875 refused. The result is at most 31/32, so it never reaches the outer end.
      for (int k = 0; k < Steps; ++k, step /= 2)
        if (_zone.Contains(GetPoint(in, out, places[i] + step))) places[i] += step;
    });
    for (std::size_t i = 0; i < _cuts.size(); ++i) {
      const auto [in, out] = GetEnds(_cuts[i].bar);
      // Not even 1/32 of the way was covered, so the inner end itself serves as the cut.
      if (places[i] == 0) {
        _cuts[i].vertex = in;
        continue;
      }
      _cuts[i].vertex = _mesh.AddVertex(GetPoint(in, out, places[i]));
      _mesh.vertexFiliation.Merge(_cuts[i].vertex, out);
      // Keeps the flags in step with the mesh's vertices, which Run looks up by number.
      _isInside.push_back(true);
    }
  }

  std::pair<int, int> GetEnds(Bar bar) const {
    return _isInside[bar.first] ? std::pair(bar.first, bar.second) : std::pair(bar.second, bar.first);
  }
  QORMathPoint GetPoint(int in, int out, double place) const {
    return _mesh.points[in] + place * (_mesh.points[out] - _mesh.points[in]);
  }
  int GetCut(int a, int b) const {
    // The bar must have one end inside and one outside; a bar that was not collected is not
    // detected here.
    return std::lower_bound(_cuts.begin(), _cuts.end(), Cut{MakeBar(a, b)})->vertex;
  }

  void CutTriangle(int triangle) {
    // A copy, since adding triangles can move the mesh's storage.
    Corners v = _mesh.triangles[triangle];
    if (v[0] == 0) return;
    const int nbInside = _isInside[v[0]] + _isInside[v[1]] + _isInside[v[2]];
    if (nbInside == 0 || nbInside == 3) return;
    // The corner that is alone on its side comes first.
    while (_isInside[v[0]] != (nbInside == 1)) std::rotate(v.begin(), v.begin() + 1, v.end());
    const int b = GetCut(v[0], v[1]), c = GetCut(v[0], v[2]);
    _mesh.triangles[triangle] = {};
    // The lone corner's tip, then the remaining quadrangle in two halves. Where a cut coincides
    // with a corner, the parts that collapse are skipped.
    for (const Corners& part : {Corners{v[0], b, c}, Corners{b, v[1], v[2]}, Corners{b, v[2], c}}) {
      if (part[0] == part[1] || part[1] == part[2] || part[2] == part[0]) continue;
      const int added = _mesh.AddTriangle(part, 0);
      _mesh.labels.SetLabel(added, _mesh.labels.Get(triangle));
      _mesh.triangleFiliation.Merge(added, triangle);
    }
  }

  const CoveredZone& _zone;
  BlockMesh& _mesh;
  const ThreadMode _mode;
  // Not a vector of bool, whose packed bits could not be written from several threads at once.
  std::vector<char> _isInside;  ///< by vertex
  std::vector<Cut> _cuts;
};

bool CoveredZone::IsWorthClipping(const BlockMesh& mesh, ThreadMode mode) const {
  constexpr std::size_t Enough = 20;
  if (!_surface) return false;
  return Select(mesh.points.size(), mode, [&](int v) {
           return mesh.IsAdded(v) && Contains(mesh.points[v]);
         }).size() >= Enough;
}

void CoveredZone::Clip(BlockMesh& mesh, const WindingProbe& probe, ThreadMode mode) const {
  Clipper(*this, mesh, mode).Run(probe);
}

}  // namespace Poly::FPOffset
