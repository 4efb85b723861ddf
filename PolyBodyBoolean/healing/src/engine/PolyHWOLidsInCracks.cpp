#include "PolyHWOLidsInCracks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPieceTree.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyPointMeshDistance.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

/// What lies at a border bar.
struct Rim {
  int lid = -1;      ///< -1 for none
  double width = 0;  ///< that of the lid's triangle there
};

/// The lids of some faces, told apart, and their borders together with the free ones of all sheets.
/// Triangles that share a bar belong to one lid.
class LidBorders {
 public:
  LidBorders(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> faces) {
    for (const QORPolyOverlayFace* face : faces) AddLids(*face->mesh);
    AddBorderBars(overlay, border);
    rims.resize(border.bars.size());
  }

  /// `face` is the place of the face in the list.
  int GetLid(std::size_t face, int triangle) const {
    return _firstLids[face] + _lidOfTriangle[face].Find(triangle);
  }
  double GetLength(std::size_t bar) const {
    const auto& [start, end] = border.bars[bar];
    return border.points[start].DistanceTo(border.points[end]);
  }

  BorderBars border;
  std::vector<Rim> rims;  ///< by bar

 private:
  void AddLids(const QORIPolyMesh& lids) {
    std::map<std::pair<int, int>, std::pair<int, int>> bars;  // one of the triangles, and how many there are
    Poly::DisjointSets& numbers = _lidOfTriangle.emplace_back(lids.GetMaxTriangleIndex() + 1);
    for (const int triangle : QORIPolyMeshTriangleIterator(lids)) {
      int corners[3];
      lids.GetTriangle(triangle, corners);
      for (int side = 0; side < 3; ++side) {
        auto& [any, count] = bars[std::minmax(corners[side], corners[(side + 1) % 3])];
        if (count++ > 0) numbers.Unite(any, triangle);
        any = triangle;
      }
    }
    for (const auto& [ends, triangles] : bars) {
      if (triangles.second != 1) continue;
      QORMathPoint start, end, a, b, c;
      lids.GetVertexPosition(ends.first, start);
      lids.GetVertexPosition(ends.second, end);
      lids.GetTrianglePoints(triangles.first, a, b, c);
      border.Add(start, end);
      rims.push_back(
          {_nbLids + numbers.Find(triangles.first), ((b - a) ^ (c - a)).Norm() / start.DistanceTo(end)});
    }
    _firstLids.push_back(_nbLids);
    _nbLids += numbers.Size();
  }

  std::vector<Poly::DisjointSets> _lidOfTriangle;  ///< by face
  std::vector<int> _firstLids;                     ///< by face
  int _nbLids = 0;                                 ///< counts the numbers that no lid has, too
};

struct NearbyTriangle {
  QORMathPoint corners[3];
  QORMathVector normal;    ///< as long as twice the area; outwards at the surface of a solid
  bool isSurface = false;  ///< of a solid
  bool isLid = false;
};

/// Finds the sheets near a place.
class NearbySheets {
 public:
  NearbySheets(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids)
      : _mesh(zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New())),
        _tree([this](int item, QORMathPoint corners[3]) {
          std::ranges::copy(_triangles[item].corners, corners);
          return 0;
        }) {
    for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
      const bool isLid = std::ranges::find(lids, face) != lids.end();
      for (const int number : QORIPolyMeshTriangleIterator(*face->mesh)) {
        NearbyTriangle triangle = GetTriangle(face, number);
        triangle.isLid = isLid;
        if (!triangle.isSurface && isLid) continue;
        _triangles.push_back(triangle);
        int vertices[3], copy = 0;
        for (int i = 0; i < 3; ++i) _mesh->AddVertex(triangle.corners[i], vertices[i]);
        _mesh->AddTriangle(vertices[0], vertices[1], vertices[2], copy);
      }
    }
    _tree.Build(static_cast<int>(_triangles.size()), Poly::CallingThread);
  }

  static NearbyTriangle GetTriangle(QORPolyOverlayFace* face, int number) {
    NearbyTriangle triangle;
    auto& [a, b, c] = triangle.corners;
    face->mesh->GetTrianglePoints(number, a, b, c);
    triangle.normal = (b - a) ^ (c - a);
    unsigned back = 0, front = 0;
    GetTriangleSideVolumes(face, number, back, front);
    triangle.isSurface = !IsTriangleKept(face, number) && IsPermanentRef(face, number) &&
                         (back == OuterVolume) != (front == OuterVolume);
    if (front == OuterVolume) triangle.normal = triangle.normal * -1;
    return triangle;
  }

  /// Returns true if there is surface that faces the other way, or a sheet that the triangle runs along, so
  /// near its center.
  bool HasCounterpart(const NearbyTriangle& triangle, double distance) {
    constexpr double CosineOfParallels = 0.99;
    const auto& [a, b, c] = triangle.corners;
    return IsNear(a + ((b - a) + (c - a)) / 3, distance, [&](const NearbyTriangle& other) {
      const double cosine = other.normal.Normalized() * triangle.normal.Normalized();
      return (other.isSurface && cosine < 0) || (!other.isLid && std::abs(cosine) > CosineOfParallels);
    });
  }

 private:
  template <class Filter>
  bool IsNear(const QORMathPoint& point, double distance, const Filter& accepts) {
    const QORMathPoint corners[] = {point, point, point};
    _tree.FindNear(corners, distance, AllGroups, _found);
    _candidates.clear();
    for (const int item : _found.items)
      if (accepts(_triangles[item])) _candidates.push_back(item + 1);
    QORPolyPointMeshDistance::Result nearest;
    return !_candidates.empty() &&
           SUCCEEDED(QORPolyPointMeshDistance().Run(point, *_mesh, _candidates, nearest)) &&
           nearest.distance <= distance;
  }

  std::vector<NearbyTriangle> _triangles;
  zul::SharedPtr<QORPolyMeshImpl> _mesh;  ///< has the same ones, numbered from 1
  PieceTree _tree;
  PieceTree::Found _found;
  std::vector<int> _candidates;
};

/// A lid of which most of the border runs along other borders.
struct CrackedLid {
  double length = 0, near = 0;  ///< of the border that was looked at, and of the part that runs along others
  double gap = 0;               ///< the greatest distance to the others
  double area = 0, misfit = 0;  ///< twice the areas, of all and of what has no counterpart
};

/// The cracks along the borders of lids. They are narrow beside the lids.
class LidCracks {
 public:
  LidCracks(const LidBorders& borders, double rounding) : _borders(borders), _rounding(rounding) {
    // Lids with a bar in common have no crack between them.
    _places = borders.border;
    std::ranges::sort(_places.bars);
    _places.bars.erase(std::unique(_places.bars.begin(), _places.bars.end()), _places.bars.end());

    struct Border {
      double length = 0;
      int nbBars = 0, nbSeen = 0;
    };
    std::map<int, Border> lids;
    for (std::size_t bar = 0; bar < borders.rims.size(); ++bar) {
      Border& own = lids[borders.rims[bar].lid];
      own.length += borders.GetLength(bar);
      ++own.nbBars;
    }
    // A sample of the bars will do, which keeps long borders cheap.
    constexpr int MostBars = 200;
    std::vector<double> distances(_places.bars.size());
    for (std::size_t bar = 0; bar < borders.rims.size(); ++bar) {
      if (borders.rims[bar].lid < 0) continue;
      Border& own = lids[borders.rims[bar].lid];
      if (own.nbSeen++ % (own.nbBars / MostBars + 1) != 0) continue;
      double& distance = distances[GetPlace(bar)];
      distance = std::max(distance, WidestCrack * own.length);
      _bars.push_back(bar);
    }
    _across = FindBarsAcross(_places, distances, _points);
  }

  std::map<int, CrackedLid> FindLids() {
    std::map<int, CrackedLid> lids;
    std::vector<bool> isInCrack(_places.points.size());
    for (const std::size_t bar : _bars) {
      const Rim& rim = _borders.rims[bar];
      const double length = _borders.GetLength(bar);
      CrackedLid& own = lids[rim.lid];
      own.length += length;
      const std::size_t place = GetPlace(bar);
      if (_across[place] < 0) continue;
      const auto& [start, end] = _places.bars[place];
      const QORMathPoint &a = _places.points[start], &b = _places.points[end];
      const double gap = _points[place].DistanceTo(a + (b - a) / 2);
      // A lid from one side of the crack to the other is hardly wider than that.
      if (gap <= _rounding || rim.width <= 2 * gap) continue;
      own.near += length;
      own.gap = std::max(own.gap, gap);
      isInCrack[start] = isInCrack[end] = true;
    }
    for (const std::size_t bar : _bars)
      for (const int point : {_borders.border.bars[bar].first, _borders.border.bars[bar].second})
        if (const QORMathPoint& p = _places.points[point]; !isInCrack[point])
          _holeCorners.insert({p.x, p.y, p.z});
    // The holes of a part from which many triangles are missing lie near each other here and there. Their
    // lids fit, and need no warning.
    std::erase_if(lids, [](const auto& entry) { return entry.second.near <= entry.second.length / 2; });
    return lids;
  }

  /// Returns true for a place on the border of a lid, but in no crack. Call `FindLids` before.
  bool IsAtHole(const QORMathPoint& point) const {
    return _holeCorners.contains({point.x, point.y, point.z});
  }

 private:
  std::size_t GetPlace(std::size_t bar) const {
    return std::ranges::lower_bound(_places.bars, _borders.border.bars[bar]) - _places.bars.begin();
  }

  const LidBorders& _borders;
  const double _rounding;
  BorderBars _places;              ///< with each bar once
  std::vector<std::size_t> _bars;  ///< those of the lids that are looked at
  std::vector<int> _across;        ///< by place
  std::vector<QORMathPoint> _points;
  std::set<std::array<double, 3>> _holeCorners;
};

}  // namespace

bool HasLidsInCrack(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids,
                    double distance) {
  if (lids.empty() || distance <= 0) return false;
  const LidBorders borders(overlay, lids);
  const std::vector<int> across = FindBarsAcross(borders.border, distance);
  std::map<int, double> lengths;  // by lid: of the border near others
  for (std::size_t bar = 0; bar < across.size(); ++bar) {
    const int lid = borders.rims[bar].lid;
    if (lid < 0) continue;
    // A lid from one side of the crack to the other is hardly wider than that.
    if (across[bar] >= 0 && borders.rims[bar].width > 2 * distance) lengths[lid] += borders.GetLength(bar);
  }
  // Borders that only cross or end near each other are close for a few distances at most.
  constexpr double MostByChance = 10;
  return std::ranges::any_of(lengths, [&](const auto& lid) { return lid.second > MostByChance * distance; });
}

bool HasMisfitLidsInCrack(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids) {
  if (lids.empty()) return false;
  const LidBorders borders(overlay, lids);
  LidCracks cracks(borders, GetBoxScale(overlay));
  std::map<int, CrackedLid> cracked = cracks.FindLids();
  if (cracked.empty()) return false;
  NearbySheets sheets(overlay, lids);
  for (std::size_t face = 0; face < lids.size(); ++face)
    for (const int number : QORIPolyMeshTriangleIterator(*lids[face]->mesh)) {
      const auto lid = cracked.find(borders.GetLid(face, number));
      if (lid == cracked.end()) continue;
      const NearbyTriangle triangle = NearbySheets::GetTriangle(lids[face], number);
      lid->second.area += triangle.normal.Norm();
      // Where the lid also closes a hole beside the crack, it has no counterpart either. Without this,
      // a part that was torn in two may get a warning for nothing.
      const auto isAtHole = [&](const QORMathPoint& corner) { return cracks.IsAtHole(corner); };
      if (triangle.isSurface && std::ranges::none_of(triangle.corners, isAtHole) &&
          !sheets.HasCounterpart(triangle, 2 * lid->second.gap))
        lid->second.misfit += triangle.normal.Norm();
    }
  // Along its border, a lid may lack a counterpart for about the width of the crack.
  constexpr double LeastShare = 0.1;
  return std::ranges::any_of(
      cracked, [](const auto& entry) { return entry.second.misfit > LeastShare * entry.second.area; });
}

}  // namespace Poly::HWO
