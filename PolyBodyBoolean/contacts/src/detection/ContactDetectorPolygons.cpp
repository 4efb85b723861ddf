// How the contact detector puts the points that it has found within a tolerance into the order of a polygon.
//
// The *parameters* of a point on a side are the weights of that element's vertices 0 and 1. The polygon is
// the convex hull of the parameters on the side that tells more points apart.
#include <algorithm>
#include <cmath>

#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayPoint.h"
#include "QORTolerance.h"

using namespace PolyOverlay;

namespace {

using Place = QORPolyIntersectionPoint;

/// The points that have the same parameters on one side.
struct Entry {
  QORMathPoint2D at;
  std::vector<int> members;
};
using Table = std::vector<Entry>;

bool IsLess(const QORMathPoint2D& a, const QORMathPoint2D& b) {
  return std::pair(a.x, a.y) < std::pair(b.x, b.y);
}
bool IsEqual(const QORMathPoint2D& a, const QORMathPoint2D& b) { return a.x == b.x && a.y == b.y; }

/// The entries descend.
Table MakeTable(const std::vector<QORMathPoint2D>& parameters) {
  Table table;
  for (int k = 0; k < std::ssize(parameters); ++k) {
    const QORMathPoint2D& at = parameters[k];
    auto entry =
        std::find_if(table.begin(), table.end(), [&](const Entry& other) { return !IsLess(at, other.at); });
    if (entry == table.end() || !IsEqual(entry->at, at)) entry = table.insert(entry, {at, {}});
    entry->members.push_back(k);
  }
  return table;
}

/// Andrew's monotone chain. Entries that lie on an edge of the hull, up to rounding, are dropped too.
void ReduceToHull(Table& table, const QORPolyExactArithmetic& arithmetic) {
  if (table.size() < 4) return;
  std::vector<const Entry*> hull;
  const auto append = [&](const Entry& entry, std::size_t nbFixed) {
    for (; hull.size() > nbFixed; hull.pop_back()) {
      const QORMathPoint2D &a = hull[hull.size() - 2]->at, &b = hull.back()->at;
      const double least = QORGetDefaultTolerance().GetNumericEpsilon() * std::hypot(a.x - b.x, a.y - b.y);
      if (arithmetic.Determinant2D(a, b, entry.at) >= least) break;
    }
    hull.push_back(&entry);
  };
  for (const Entry& entry : table) append(entry, 1);
  const std::size_t nbOnFirstChain = hull.size();
  for (std::size_t i = table.size() - 1; i-- > 0;) append(table[i], nbOnFirstChain);
  hull.pop_back();

  Table reduced;
  for (const Entry* entry : hull) reduced.push_back(*entry);
  table = std::move(reduced);
}

/// Returns how a convex polygon turns, from its lowest corner; 0 when it has no area.
int GetTurn(const std::vector<QORMathPoint2D>& polygon, const QORPolyExactArithmetic& arithmetic) {
  const std::size_t count = polygon.size();
  const std::size_t lowest = std::min_element(polygon.begin(), polygon.end(), IsLess) - polygon.begin();
  const auto neighbour = [&](std::size_t step) -> const QORMathPoint2D& {
    std::size_t i = (lowest + step) % count;
    while (i != lowest && IsEqual(polygon[i], polygon[lowest])) i = (i + step) % count;
    return polygon[i];
  };
  return arithmetic.Orientation2D(neighbour(count - 1), polygon[lowest], neighbour(1));
}

}  // namespace

std::vector<QORMathPoint2D> QORPolyOverlayContactDetector::GetParameters(int s) const {
  const Side& side = _sides[s];
  std::vector<QORMathPoint2D> parameters;
  for (const ContactPointRecord& point : _points) {
    const int kind = point.place.GetKind(s), k = point.place.GetNumber(s), next = (k + 1) % 3;
    double own[3] = {point.coordinates[s][0], point.coordinates[s][1], point.coordinates[s][2]};
    if (point.registered && kind != Place::Corner) {
      const QORPolyOverlayElement* support = nullptr;
      if (kind == Place::Edge) support = side.cell->GetBar(side.vertices[k], side.vertices[next]);
      if (kind == Place::Inside) support = side.cell->AsFace()->GetTriangle(side.number);
      const QORPolyCopoint& copoint = point.registered->side[point.registered->side[0].support != support];
      if (!support || copoint.support != support) Poly::ThrowExceptionHR(E_FAIL);
      copoint.GetBarycentricCoordinates(own[0], own[1], own[2]);
      if (kind == Place::Edge && GetVertexKey(support, 0) != MakeTipKey(side.cell, side.vertices[k]))
        std::swap(own[0], own[1]);
    }
    double weights[3] = {};
    weights[k] = kind == Place::Corner ? 1 : own[0];
    weights[next] = kind == Place::Corner ? 0 : own[1];
    parameters.emplace_back(weights[0], weights[1]);
  }
  return parameters;
}

void QORPolyOverlayContactDetector::OrderPolygon() {
  if (_points.size() == 1 && _points[0].isSharedVertex) _points.clear();
  if (_points.size() < 4) return;

  Table main = MakeTable(GetParameters(0)), other;
  if (main.size() < _points.size() || _checksOrder) {
    other = MakeTable(GetParameters(1));
    if (other.size() > main.size()) std::swap(main, other);
  }
  ReduceToHull(main, _arithmetic);
  ReduceToHull(other, _arithmetic);

  // Points that the main side cannot tell apart follow each other as they do on the other hull.
  const int otherSize = static_cast<int>(other.size());
  std::vector<int> rank(_points.size(), 0);  // from 1; 0 for a point that is not on that hull
  for (int i = 0; i < otherSize; ++i)
    for (const int member : other[i].members) rank[member] = i + 1;
  int lastRank = 0;
  const auto distanceOf = [&](int member) {
    const int forwards = std::abs(rank[member] - lastRank);
    return rank[member] == 0 || lastRank == 0 ? otherSize : std::min(forwards, otherSize - forwards);
  };

  std::vector<ContactPointRecord> ordered;
  for (Entry& entry : main) {
    if (_checksOrder && entry.members.size() >= 3) _isAmbiguous = true;
    while (!entry.members.empty()) {
      int nearest = entry.members.back();
      std::vector<int> rest;
      for (std::size_t i = entry.members.size() - 1; i-- > 0;) {
        rest.push_back(entry.members[i]);
        if (distanceOf(rest.back()) < distanceOf(nearest)) std::swap(rest.back(), nearest);
      }
      if (_checksOrder && lastRank != 0 && distanceOf(nearest) >= 2) _isAmbiguous = true;
      ordered.push_back(_points[nearest]);
      lastRank = rank[nearest];
      entry.members = std::move(rest);
    }
  }
  _points.assign(ordered.begin(), ordered.end());
}

void QORPolyOverlayContactDetector::OrientPolygon() {
  _orientation = GetTurn(GetParameters(0), _arithmetic) * GetTurn(GetParameters(1), _arithmetic);
}
