// Bounds from below the distance between two boxes that are turned to fit their triangles (oriented bounding
// boxes, OBB), and between the triangles in them. For boxes it is the separating axis test of Gottschalk, Lin
// and Manocha; beyond that, the gaps along the three axes of one box are added up to a distance. The bound
// may be too small, never too large.
//
// Box A is the frame: `r[i][j]` is the product of its axis i and axis j of box B, `t` the way from the centre
// of A to that of B, `a` and `b` their half lengths. Triangles are tested in floats, four of a leaf at a
// time, against the plane of the other triangle and the planes upright on its edges. `_margin` covers the
// rounding of the placements, and `GetFloatMargin` that of the floats.

#include "PolyFittedPair.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "PolyFloats.h"

using namespace Poly::Clashes;

namespace {

using Box = PolyFittedTree::Box;
using Triangles = PolyFittedTree::Triangles;
constexpr int LeafSize = PolyFittedTree::LeafSize;

/// A second box in the frame of a first one: its point p lies at `turn * p + shift`.
struct Relative {
  double turn[3][3];
  double shift[3];

  Relative() = default;
  Relative(const Box& first, const QORMathTransformation& toFirst, const Box& second) {
    const QORMathVector way = toFirst * second.center - first.center;
    for (int i = 0; i < 3; ++i) shift[i] = first.axes[i] * way;
    for (int j = 0; j < 3; ++j) {
      const QORMathVector axis = toFirst * second.axes[j];
      for (int i = 0; i < 3; ++i) turn[i][j] = first.axes[i] * axis;
    }
  }
  Relative GetInverse() const {
    Relative back;
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) back.turn[i][j] = turn[j][i];
      back.shift[i] = -(turn[0][i] * shift[0] + turn[1][i] * shift[1] + turn[2][i] * shift[2]);
    }
    return back;
  }
};

/// How far a box reaches from its centre.
double GetReach(const Box& box, const QORMathVector& direction) {
  return box.half.x * std::abs(box.axes[0] * direction) + box.half.y * std::abs(box.axes[1] * direction) +
         box.half.z * std::abs(box.axes[2] * direction);
}

// ---- four triangles at once ----

constexpr int Width = Poly::NbFloats, NbGroups = LeafSize / Width;
using Poly::Floats, Poly::Max, Poly::Min;

/// Bit k is set unless the value k is above the limit, so that a number which has overflowed drops nothing.
unsigned GetNotAbove(Floats values, float limit) {
  const auto bits = ~(values > limit) & decltype(values > limit){1, 2, 4, 8};
  return static_cast<unsigned>(bits[0] | bits[1] | bits[2] | bits[3]);
}

/// Gives how far each triangle of a leaf reaches in a direction, seen from the centre of its box, and returns
/// the largest.
float FindReaches(const Box& box, const QORMathVector& direction, float (&reaches)[LeafSize]) {
  const Triangles& triangles = *box.triangles;
  Floats largest = Floats{} - HUGE_VALF;
  const Floats x = Floats{} + static_cast<float>(box.axes[0] * direction),
               y = Floats{} + static_cast<float>(box.axes[1] * direction),
               z = Floats{} + static_cast<float>(box.axes[2] * direction);
  for (int first = 0; first < triangles.count; first += Width) {
    Floats reach = Floats{} - HUGE_VALF;
    for (const auto& corner : triangles.corners) {
      Floats p[3];
      for (int i = 0; i < 3; ++i) p[i] = Poly::ReadFloats(&corner[i][first]);
      reach = Max(reach, p[0] * x + p[1] * y + p[2] * z);
    }
    std::memcpy(&reaches[first], &reach, sizeof(reach));
    largest = Max(largest, reach);
  }
  return std::max({largest[0], largest[1], largest[2], largest[3]});
}

/// The corners of the triangles of one leaf in the frame of another one.
class PlacedCorners {
 public:
  PlacedCorners(const Triangles& triangles, const Relative& relative) : _all((1u << triangles.count) - 1) {
    float turn[3][3], shift[3];
    for (int i = 0; i < 3; ++i) {
      shift[i] = static_cast<float>(relative.shift[i]);
      for (int j = 0; j < 3; ++j) turn[i][j] = static_cast<float>(relative.turn[i][j]);
    }
    for (int group = 0; Has(_all, group); ++group)
      for (int k = 0; k < 3; ++k) {
        const auto read = [&](int axis) {
          return Poly::ReadFloats(&triangles.corners[k][axis][Width * group]);
        };
        const Floats x = read(0), y = read(1), z = read(2);
        for (int i = 0; i < 3; ++i)
          _corners[group][k][i] = x * turn[i][0] + y * turn[i][1] + z * turn[i][2] + shift[i];
      }
  }

  /// One bit for each triangle that may come near that leaf's box.
  unsigned FindNearBox(const QORMathVector& half, float squareLimit) const {
    unsigned near = 0;
    for (int group = 0; Has(_all, group); ++group) {
      const Floats(&p)[3][3] = _corners[group];
      Floats square = {};
      for (int i = 0; i < 3; ++i) {
        const Floats low = Min(Min(p[0][i], p[1][i]), p[2][i]), high = Max(Max(p[0][i], p[1][i]), p[2][i]);
        const Floats gap = Max(Max(low, -high) - static_cast<float>(half[i]), Floats{});
        square += gap * gap;
      }
      near |= GetNotAbove(square, squareLimit) << (Width * group);
    }
    return near & _all;
  }

  /// Those of the chosen triangles that may come near triangle `t` of that leaf. The way to a point is at
  /// least as long as its height above the triangle and its distance beside an edge make it together. Their
  /// squared bounds are written.
  unsigned FindNearTriangle(const Triangles& others, int t, unsigned chosen, float squareLimit,
                            float* squares) const {
    unsigned near = 0;
    for (int group = 0; group < NbGroups; ++group) {
      if (!Has(chosen, group)) continue;
      const Floats(&p)[3][3] = _corners[group];
      const auto along = [&](int plane, int k) {
        const float* const normal = others.normals[t][plane];
        return p[k][0] * normal[0] + p[k][1] * normal[1] + p[k][2] * normal[2];
      };
      const Floats a = along(0, 0), b = along(0, 1), c = along(0, 2);
      const Floats above =
          Max(Max(Min(Min(a, b), c) - others.offsets[t][0], others.bottoms[t] - Max(Max(a, b), c)), Floats{});
      if (!Has(chosen & GetNotAbove(above * above, squareLimit) << (Width * group), group)) continue;
      Floats beside = {};
      for (int plane = 1; plane < Triangles::NbPlanes; ++plane)
        beside = Max(beside,
                     Min(Min(along(plane, 0), along(plane, 1)), along(plane, 2)) - others.offsets[t][plane]);
      const Floats square = above * above + beside * beside;
      std::memcpy(squares + Width * group, &square, sizeof(square));
      near |= GetNotAbove(square, squareLimit) << (Width * group);
    }
    return near & chosen;
  }

 private:
  static bool Has(unsigned triangles, int group) {
    return triangles >> (Width * group) & ((1u << Width) - 1);
  }

  unsigned _all;
  Floats _corners[NbGroups][3][3];
};

}  // namespace

void PolyFittedPair::SetWay(const QORMathVector& way) {
  _way = way.Normalized();
  const QORMath3x3Matrix& turn = _toFirst.GetMatrix();
  _wayInSecond = {turn.GetColumn(1) * _way, turn.GetColumn(2) * _way, turn.GetColumn(3) * _way};
}

// Along any direction, two boxes are at least as far apart as their shadows. The axes of one box are at right
// angles, so that the gaps along them add up. Then come the nine directions across an edge of each box, and
// for boxes that are apart the way between their centres.
double PolyFittedPair::GetSquareGap(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                    double enough) const {
  const Box &boxA = _first->GetBox(first), &boxB = _second->GetBox(second);
  const auto getSquare = [this](double gap) {
    return gap > _margin ? (gap - _margin) * (gap - _margin) : 0.0;
  };
  if (_way != QORMathVector()) {
    const double ahead = getSquare((_toFirst * boxB.center - boxA.center) * _way - GetReach(boxA, _way) -
                                   GetReach(boxB, _wayInSecond));
    if (ahead > enough) return ahead;
  }
  const double *const a = boxA.half.data(), *const b = boxB.half.data();
  const Relative relative(boxA, _toFirst, boxB);
  const auto& r = relative.turn;
  const double* const t = relative.shift;

  double size[3][3], bound = 0.0;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) size[i][j] = std::abs(r[i][j]);
    bound += getSquare(std::abs(t[i]) - a[i] - (size[i][0] * b[0] + size[i][1] * b[1] + size[i][2] * b[2]));
  }
  if (bound > enough) return bound;

  double back[3], alongB = 0.0;
  for (int j = 0; j < 3; ++j) {
    back[j] = std::abs(r[0][j] * t[0] + r[1][j] * t[1] + r[2][j] * t[2]);
    alongB += getSquare(back[j] - b[j] - (size[0][j] * a[0] + size[1][j] * a[1] + size[2][j] * a[2]));
  }
  bound = std::max(bound, alongB);
  if (bound > enough) return bound;

  for (int i = 0; i < 3; ++i) {
    const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
    for (int j = 0; j < 3; ++j) {
      const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
      const double gap = std::abs(t[i2] * r[i1][j] - t[i1] * r[i2][j]) - a[i1] * size[i2][j] -
                         a[i2] * size[i1][j] - b[j1] * size[i][j2] - b[j2] * size[i][j1];
      // The direction is as long as the sine between the edges; for parallel ones the margin outweighs the
      // gap.
      if (gap > _margin)
        bound = std::max(bound, getSquare(gap) / (r[i1][j] * r[i1][j] + r[i2][j] * r[i2][j]));
    }
  }
  if (bound > enough || bound == 0) return bound;

  const double way = std::sqrt(t[0] * t[0] + t[1] * t[1] + t[2] * t[2]);
  double reach = 0.0;
  for (int i = 0; i < 3; ++i) reach += a[i] * std::abs(t[i]) + b[i] * back[i];
  return std::max(bound, getSquare(way - reach / way));
}

/// Returns the margin for triangles in floats.
static double GetFloatMargin(const Box& first, const Box& second, const Relative& toFirst, double margin) {
  // Some twenty roundings of floats; and no less than a length whose square they can hold.
  constexpr double Rounding = 2e-6, Smallest = 1e-18;
  double size = 0.0;
  for (int i = 0; i < 3; ++i) size += std::abs(toFirst.shift[i]) + first.half[i] + second.half[i];
  return 2 * margin + Rounding * size + Smallest;
}

bool PolyFittedPair::MayComeWithin(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                   double distance) const {
  if (!AreBoxesWithin(first, second, distance)) return false;
  // The box of a leaf can be nearly empty, as where it holds pieces of several posts. So before a smaller box
  // is divided that meets it, the triangles in it are looked at.
  const Box &boxA = _first->GetBox(first), &boxB = _second->GetBox(second);
  const bool isFirstLarger = boxA.area > boxB.area;
  if (!(isFirstLarger ? boxA : boxB).triangles || (isFirstLarger ? boxB : boxA).triangles) return true;
  const Relative toA(boxA, _toFirst, boxB);
  const double margin = GetFloatMargin(boxA, boxB, toA, _margin);
  const auto squareLimit = static_cast<float>((distance + margin) * (distance + margin));
  return isFirstLarger ? PlacedCorners(*boxA.triangles, toA.GetInverse()).FindNearBox(boxB.half, squareLimit)
                       : PlacedCorners(*boxB.triangles, toA).FindNearBox(boxA.half, squareLimit);
}

void PolyFittedPair::FindCandidates(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                    double distance, std::vector<Candidate>& candidates) const {
  candidates.clear();
  const Box &boxA = _first->GetBox(first), &boxB = _second->GetBox(second);
  const Triangles &a = *boxA.triangles, &b = *boxB.triangles;
  const Relative toA(boxA, _toFirst, boxB);

  const double margin = GetFloatMargin(boxA, boxB, toA, _margin);
  const auto squareLimit = static_cast<float>((distance + margin) * (distance + margin));

  // Triangles that lie too far back along the way to all others are left out first.
  unsigned aheadA = ~0u, aheadB = ~0u;
  float reachesA[LeafSize], reachesB[LeafSize], least = 0.0f;
  if (_way != QORMathVector()) {
    const float mostA = FindReaches(boxA, _way, reachesA), mostB = FindReaches(boxB, -_wayInSecond, reachesB);
    least = static_cast<float>((_toFirst * boxB.center - boxA.center) * _way - distance - margin);
    for (int i = 0; i < a.count; ++i) aheadA &= ~(unsigned{reachesA[i] + mostB < least} << i);
    for (int j = 0; j < b.count; ++j) aheadB &= ~(unsigned{mostA + reachesB[j] < least} << j);
  }

  const PlacedCorners ofB(b, toA);
  const unsigned nearB = aheadB & ofB.FindNearBox(boxA.half, squareLimit);
  if (!nearB) return;
  const PlacedCorners ofA(a, toA.GetInverse());

  // Bit i of a column j says that triangle i of the first leaf may be near triangle j of the second.
  unsigned columns[LeafSize] = {};
  float fromA[LeafSize][LeafSize], fromB[LeafSize][LeafSize];
  for (unsigned left = aheadA & ofA.FindNearBox(boxB.half, squareLimit); left; left &= left - 1) {
    const int i = std::countr_zero(left);
    for (unsigned row = ofB.FindNearTriangle(a, i, nearB, squareLimit, fromA[i]); row; row &= row - 1)
      columns[std::countr_zero(row)] |= 1u << i;
  }
  for (int j = 0; j < b.count; ++j) {
    if (!columns[j]) continue;
    for (unsigned column = ofA.FindNearTriangle(b, j, columns[j], squareLimit, fromB[j]); column;
         column &= column - 1) {
      const int i = std::countr_zero(column);
      if (_way != QORMathVector() && reachesA[i] + reachesB[j] < least) continue;
      const float bound = std::sqrt(std::max(fromA[i][j], fromB[j][i])) - static_cast<float>(margin);
      candidates.push_back({i, j, std::isfinite(bound) ? bound : 0.0f});
    }
  }
}
