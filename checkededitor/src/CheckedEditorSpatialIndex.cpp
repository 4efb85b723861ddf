/*
 * Answers closest point, ray, sphere and clash questions through a tree of single-precision boxes,
 * and keeps known clash lists in a cache. The boxes are widened so that rounding cannot lose a
 * triangle, and these questions then test the candidates with their full positions. The tree is
 * built from the editor on first need. From then on edits have to be reported here triangle by
 * triangle: a removal while the triangle still exists in the editor, an insertion once the tree is
 * there.
 */
#include "CheckedEditorSpatialIndex.h"

#include <cfloat>

#include "CheckedEditorImpl.h"
#include "QORAssert.h"
#include "QORMathLine.h"
#include "QORPolyAABB.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBarycentricUtil.h"
#include "QORPolyBodyRayHitCompare.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORTolerance.h"

namespace Poly::CheckedEditor {
namespace {

using Item = EditableBoxTree::Item;
using Items = std::span<const Item>;
using Distances = QORPolyMathGeoDistanceUtil;

/// Far more than the relative rounding error of a computed distance.
constexpr double Rounding = 1e-9;

/// The box is a unit or two in the last place wider than it has to be, which is much quicker than exact
/// rounding.
QORPolyBoxf GetBox(const Positions& p) {
  // Conversion to float may round a bound inwards, so it is pushed outwards by a relative step.
  // FLT_MIN does the same for a bound of zero, where the relative step vanishes, and the clamp
  // keeps the conversion within the range of float.
  const auto round = [](double value, float direction) {
    const auto nearest = static_cast<float>(std::clamp<double>(value, -FLT_MAX, FLT_MAX));
    return nearest + direction * (std::abs(nearest) * FLT_EPSILON + FLT_MIN);
  };
  QORPolyBoxf box;
  for (int axis = 0; axis < 3; ++axis) {
    box.low[axis] = round(std::min(std::min(p[0][axis], p[1][axis]), p[2][axis]), -1.0f);
    box.high[axis] = round(std::max(std::max(p[0][axis], p[1][axis]), p[2][axis]), 1.0f);
  }
  return box;
}

Item MakeItem(Triangle triangle, const Positions& positions) {
  return {GetBox(positions), triangle.GetValue()};
}

/// Tells quickly what a triangle cannot meet: whatever lies outside its box, on one side of its plane, or
/// beyond one of its sides. The box alone would let much through for a triangle that is large, thin or
/// slanted.
class TriangleVolume {
 public:
  // The four slabs lie across the plane and, within the plane, across each side. The margin grows
  // with the size of the triangle, as rounding errors do. For a degenerate triangle a direction
  // that is zero or not a number rejects nothing, because the comparisons with its slab are then
  // false.
  explicit TriangleVolume(const Positions& p) : _box(GetBox(p)), _origin(p[0]) {
    const QORMathVector normal = QORPolyComputeTriangleNormal(p[0], p[1], p[2]);
    _slabs[0].direction = normal;
    for (int k = 0; k < 3; ++k) _slabs[k + 1].direction = (normal ^ (p[(k + 1) % 3] - p[k])).Normalized();
    const double margin = Rounding * (p[0].DistanceTo(p[1]) + p[0].DistanceTo(p[2]));
    for (Slab& slab : _slabs) {
      const auto [low, high] = GetRange(p, slab.direction);
      slab.low = low - margin;
      slab.high = high + margin;
    }
  }

  bool MayMeet(const QORPolyBoxf& box) const {
    if (!_box.IsIntersecting(box)) return false;
    // Only the part within the triangle's own box counts, which also keeps the rounding errors small.
    QORMathVector center, half;
    // The box is projected on a slab's direction as its centre plus or minus a reach. With centre
    // (3,1,0), half size (1,1,0) and direction (0.6,0.8,0) the centre lands at 2.6 and the reach
    // is 1.4, so the box covers 1.2 to 4.0 and misses a slab that ends at 1.
    for (int axis = 0; axis < 3; ++axis) {
      const double low = std::max(box.low[axis], _box.low[axis]) - _origin[axis];
      const double high = std::min(box.high[axis], _box.high[axis]) - _origin[axis];
      center[axis] = 0.5 * (low + high);
      half[axis] = 0.5 * (high - low);
    }
    return std::none_of(std::begin(_slabs), std::end(_slabs), [&](const Slab& slab) {
      const QORMathVector& d = slab.direction;
      const double reach =
          (1.0 + Rounding) * (QORMathVector(std::abs(d.x), std::abs(d.y), std::abs(d.z)) * half);
      return center * d - reach > slab.high || center * d + reach < slab.low;
    });
  }

  bool MayMeet(const Positions& p) const {
    return std::none_of(std::begin(_slabs), std::end(_slabs), [&](const Slab& slab) {
      const auto [low, high] = GetRange(p, slab.direction);
      // Overlapping ranges are settled here without the three square roots of the margin. The
      // margin matters only when the ranges look apart, where rounding alone might have parted
      // them.
      if (!(low > slab.high || high < slab.low)) return false;
      const double margin =
          Rounding * (_origin.DistanceTo(p[0]) + _origin.DistanceTo(p[1]) + _origin.DistanceTo(p[2]));
      return low - margin > slab.high || high + margin < slab.low;
    });
  }

  const QORPolyBoxf& GetBounds() const { return _box; }

 private:
  /// The triangle lies between two planes across a direction; distances count from its first corner.
  struct Slab {
    QORMathVector direction;
    double low = 0.0, high = 0.0;
  };

  std::pair<double, double> GetRange(const Positions& p, const QORMathVector& direction) const {
    const double a = (p[0] - _origin) * direction, b = (p[1] - _origin) * direction,
                 c = (p[2] - _origin) * direction;
    return {std::min(std::min(a, b), c), std::max(std::max(a, b), c)};
  }

  QORPolyBoxf _box;
  QORMathPoint _origin;
  Slab _slabs[4];
};

PositionOnTriangle Locate(Triangle triangle, const Positions& p, const QORMathPoint& position) {
  const QORMathPoint weights = QORPolyBarycentricUtil::GetCoords(p[0], p[1], p[2], position);
  return {{weights.x, weights.y, weights.z}, position, triangle};
}

}  // namespace

// Reads the editor's triangles once, on first use. Later calls return the same tree, so an edit
// that is not passed on leaves it out of step with the mesh.
EditableBoxTree& CheckedEditorSpatialIndex::GetTree() {
  if (_tree) return *_tree;
  std::vector<Item> items;
  items.reserve(_editor.GetNbTriangles());
  for (const Triangle triangle : _editor.GetTriangles())
    items.push_back(MakeItem(triangle, GetPositions(triangle)));
  return _tree.emplace(std::move(items));
}

Positions CheckedEditorSpatialIndex::GetPositions(Triangle triangle) const {
  Positions positions;
  const HRESULT result = _editor.GetTrianglePositions(triangle, positions);
  QOR_ASSERT(SUCCEEDED(result));
  return positions;
}

// ---- questions ----

template <class Measure>
HRESULT CheckedEditorSpatialIndex::FindClosest(const QORMathBox& around, const Measure& measure,
                                               PositionOnTriangle& closest, double& distance) {
  double least = QORdoubleMax;
  Triangle best;
  QORMathPoint onBest;
  // A box must not seem farther away than the triangle in it, or the closest triangle could be
  // skipped. The slight reduction makes up for rounding in the two distances.
  const auto measureBox = [&](const QORPolyBoxf& box) {
    return QORMathBox(box).SquareDistanceTo(around) * (1.0 - Rounding);
  };
  GetTree().DescendNearest(measureBox, least, [&](Items items) {
    for (const Item& item : items) {
      // An earlier item may have lowered the bound since this group was reached. Equal distances
      // are still measured, because the lower triangle wins a tie and the answer then does not
      // depend on the order of the tree.
      if (measureBox(item.box) > least) continue;
      QORMathPoint nearest;
      const double square = measure(GetPositions(item.key), nearest);
      if (!(square < least || (square == least && Triangle(item.key) < best))) continue;
      least = square;
      best = item.key;
      onBest = nearest;
    }
  });
  // A body without triangles still gives S_OK, with a default position and the distance
  // QORdoubleMax.
  closest = best ? Locate(best, GetPositions(best), onBest) : PositionOnTriangle();
  distance = best ? std::sqrt(least) : QORdoubleMax;
  return S_OK;
}

HRESULT CheckedEditorSpatialIndex::GetAClosestPoint(const QORMathPoint& point, PositionOnTriangle& closest,
                                                    double& distance) {
  if (!point.IsFinite()) return E_INVALIDARG;
  const auto measure = [&](const Positions& other, QORMathPoint& nearest) {
    Distances::Points at;
    const double square = Distances::SqDistanceMin_PointTriangle(point, other.data(), &at);
    nearest = at.second;
    return square;
  };
  return FindClosest({point, point}, measure, closest, distance);
}

HRESULT CheckedEditorSpatialIndex::GetAClosestPoint(const Positions& triangle, PositionOnTriangle& closest,
                                                    double& distance) {
  if (!triangle[0].IsFinite() || !triangle[1].IsFinite() || !triangle[2].IsFinite()) return E_INVALIDARG;
  const auto measure = [&](const Positions& other, QORMathPoint& nearest) {
    Distances::Points at;
    const double square = Distances::SqDistanceMin_TriangleTriangle(triangle.data(), other.data(), &at);
    nearest = at.second;
    return square;
  };
  return FindClosest({triangle[0], triangle[1], triangle[2]}, measure, closest, distance);
}

std::vector<Triangle> CheckedEditorSpatialIndex::GetTrianglesInSphere(const QORMathPoint& center,
                                                                      double radius) {
  std::vector<Triangle> triangles;
  if (!center.IsFinite()) return triangles;
  // The slightly larger sphere gathers candidates so that rounding loses none, and the filter then
  // applies the true radius. A triangle at exactly the radius is kept.
  GetTrianglesInBoundingVolume(QORPolyBoundingSphere(center, radius * (1.0 + Rounding)), triangles);
  std::erase_if(triangles, [&](Triangle triangle) {
    return Distances::SqDistanceMin_PointTriangle(center, GetPositions(triangle).data()) > radius * radius;
  });
  std::sort(triangles.begin(), triangles.end());
  return triangles;
}

// Takes over whole groups of items by their boxes, so the list can hold triangles that do not meet
// the volume themselves. Results are appended in the order of the tree, and what the list already
// holds stays.
void CheckedEditorSpatialIndex::GetTrianglesInBoundingVolume(const QORPolyBoundingVolume& volume,
                                                             std::vector<Triangle>& triangles) {
  const auto overlaps = [&](const QORPolyBoxf& box) {
    const QORPolyAABB node(box);
    return QORPolyBVBVOperations::BVOverLap(&node, &volume);
  };
  GetTree().Descend(overlaps, [&](Items items) {
    for (const Item& item : items) triangles.push_back(item.key);
    return true;
  });
}

std::vector<PositionOnTriangle> CheckedEditorSpatialIndex::CastRay(const QORMathPoint& origin,
                                                                   const QORMathVector& direction) {
  const QORMathVector unit = direction.Normalized();
  if (!origin.IsFinite() || !(origin + unit).IsFinite() || unit == QORMathVector()) return {};
  const QORMathLine line(origin, unit);
  std::vector<Triangle> candidates;
  GetTree().Descend([&](const QORPolyBoxf& box) { return QORMathBox(box).IsIntersecting(line); },
                    [&](Items items) {
                      for (const Item& item : items) candidates.push_back(item.key);
                      return true;
                    });
  // Sorting gives the hits the same order before Arrange, whatever the shape of the tree.
  std::sort(candidates.begin(), candidates.end());

  const double resolution = QORGetDefaultTolerance().GetResolution();
  Poly::Rays::QORPolyBodyRayHits found;
  QORPolyRayTriangleIntersector ray;
  for (const Triangle triangle : candidates) {
    const Positions p = GetPositions(triangle);
    if (ray.Run(origin, direction, p[0], p[1], p[2]) != 0) continue;
    const QORMathPoint hit = p[0] + (p[1] - p[0]) * ray.w1 + (p[2] - p[0]) * ray.w2;
    // Drops hits behind the origin as well as those closer to it than the resolution. If that were
    // 0.001, a hit 0.0005 ahead would go too.
    if ((hit - origin) * unit < resolution) continue;
    const Place place = _editor.GetFaceAndIndex(triangle);
    // Arrange works on body ray hits, so a triangle travels as its face index and mesh index and
    // is turned back into a Triangle afterwards.
    QORPolyBodyRayHit& added = found.Add(nullptr, nullptr);
    added.point = hit;
    added.normal = QORPolyComputeTriangleNormal(p[0], p[1], p[2]);
    added.faceIndex = place.face->GetIndex();
    added.triangle = place.index;
  }
  QORPolyBodyRayHitCompare(resolution).Arrange(origin, found.hits, 0);

  std::vector<PositionOnTriangle> hits;
  for (const QORPolyBodyRayHit& hit : found.hits) {
    const Triangle triangle = _editor.GetTriangle({hit.triangle, _editor.GetBody()->GetFace(hit.faceIndex)});
    hits.push_back(Locate(triangle, GetPositions(triangle), hit.point));
  }
  return hits;
}

// The tests run from cheap to costly: boxes, then slabs, then the clash test itself. The self
// triangle is skipped by its key. With stopAtFirst the list has at most one entry, and which clash
// that is depends on the order of the tree.
std::vector<Triangle> CheckedEditorSpatialIndex::FindClashList(const Positions& positions, Triangle self,
                                                               bool stopAtFirst) {
  const TriangleVolume volume(positions);
  std::vector<Triangle> clashes;
  const auto visit = [&](Items items) {
    for (const Item& item : items) {
      if (item.key == self.GetValue() || !volume.GetBounds().IsIntersecting(item.box)) continue;
      const Positions other = GetPositions(item.key);
      if (!volume.MayMeet(other) || !_clashTest.DoClash(positions, other)) continue;
      clashes.push_back(item.key);
      if (stopAtFirst) return false;
    }
    return true;
  };
  GetTree().Descend([&](const QORPolyBoxf& box) { return volume.MayMeet(box); }, visit);
  std::sort(clashes.begin(), clashes.end());
  return clashes;
}

// A list the cache knows is used as it is; otherwise the tree is searched. The result of that
// search is not stored here, which is left to Record. A triangle without positions gives an empty
// list.
std::vector<Triangle> CheckedEditorSpatialIndex::GetClashingTriangles(Triangle triangle) {
  std::vector<Triangle> clashes;
  Positions positions;
  if (_cache.Lookup(triangle, clashes))
    std::sort(clashes.begin(), clashes.end());
  else if (SUCCEEDED(_editor.GetTrianglePositions(triangle, positions)))
    clashes = FindClashList(positions, triangle, false);
  return clashes;
}

HRESULT CheckedEditorSpatialIndex::CheckValidity() {
  bool isValid = GetTree().IsValid();
  std::vector<Triangle> held, triangles = _editor.GetTriangles();
  GetTree().Descend([](const QORPolyBoxf&) { return true; },
                    [&](Items items) {
                      for (const Item& item : items) {
                        Positions positions;
                        isValid = isValid && SUCCEEDED(_editor.GetTrianglePositions(item.key, positions)) &&
                                  GetBox(positions) == item.box;
                        held.push_back(item.key);
                      }
                      return isValid;
                    });
  // Comparing the sorted lists finds missing, surplus and repeated triangles. A descent cut short
  // leaves the held list incomplete, but isValid is already false then.
  std::sort(held.begin(), held.end());
  std::sort(triangles.begin(), triangles.end());
  return isValid && held == triangles ? S_OK : E_FAIL;
}

// ---- edits ----

void CheckedEditorSpatialIndex::Record(Triangle triangle, const std::vector<Triangle>& clashes) {
  // Comes first so that a triangle without clashes also counts as known, which is different from
  // one that was not yet searched.
  _cache.AddNoIntersection(triangle);
  for (const Triangle other : clashes) {
    _cache.AddOneWay(triangle, other);
    // A list that started with this one pair would later be taken for complete.
    if (_cache.Knows(other)) _cache.AddOneWay(other, triangle);
  }
}

void CheckedEditorSpatialIndex::AddIntersection(Triangle a, Triangle b) {
  if (!_cache.IsValid()) return;
  // The pair alone would pass for a complete list, so a triangle the cache does not know gets its
  // full list from the tree first.
  for (const Triangle triangle : {a, b})
    if (!_cache.Knows(triangle)) Record(triangle, GetClashingTriangles(triangle));
  _cache.AddIntersection(a, b);
}

void CheckedEditorSpatialIndex::InsertTriangle(Triangle triangle, const Positions& positions,
                                               const std::vector<Triangle>& clashes) {
  // A tree built only now could already contain the new triangle and would then hold it twice. An
  // earlier question or removal must therefore have built it before the edit.
  QOR_ASSERT(_tree.has_value());
  _tree->Insert(MakeItem(triangle, positions));
  Record(triangle, clashes);
}

void CheckedEditorSpatialIndex::RemoveTriangleFromIndex(Triangle triangle, int* count) {
  if (count || _cache.IsValid()) {
    // The search needs the triangle's positions, so it runs before the triangle leaves the tree
    // and is skipped when neither the count nor the cache wants it. An unknown triangle is
    // recorded first so that its list is complete when Forget runs.
    const std::vector<Triangle> clashes = GetClashingTriangles(triangle);
    if (count) *count = static_cast<int>(clashes.size());
    if (!_cache.Knows(triangle)) Record(triangle, clashes);
    _cache.Forget(triangle);
  }
  DiscardTriangle(triangle);
}

void CheckedEditorSpatialIndex::DiscardTriangle(Triangle triangle) {
  // The item is found again by its box, which is computed from the present positions. The triangle
  // must therefore still be in the editor, with the shape it had when it was inserted.
  const bool wasHeld = GetTree().Remove(MakeItem(triangle, GetPositions(triangle)));
  QOR_ASSERT(wasHeld);
}

void CheckedEditorSpatialIndex::ReinsertTriangle(Triangle former, Triangle triangle,
                                                 const Positions& positions) {
  // The former entry must already be out of the tree. Renaming carries its clash list over, which
  // holds only while the shape stays the same.
  QOR_ASSERT(_tree.has_value());
  _tree->Insert(MakeItem(triangle, positions));
  _cache.Rename(former, triangle);
}

}  // namespace Poly::CheckedEditor
