/*
 * Finds narrow gaps between the border bars of an overlay and closes them with triangles.
 * AddBorderBars collects the bars, and a CrackSearch finds for a bar the nearest one across the
 * gap. ZipCracks puts triangles between such bars and fills the holes that remain, which FindLoops
 * gives it as loops; CloseCracks makes a face of the result. HasBorderInCrack uses the same search
 * just to measure. Bars and points are passed around as indices into one BorderBars, so it must
 * not change while they are in use.
 */
#include "PolyOverlayCracks.h"

#include <algorithm>
#include <limits>

#include "PolyDisjointSets.h"
#include "PolyHWOFillHoles.h"
#include "PolyOverlayBorders.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPieceTree.h"
#include "QORPolyMeshImpl.h"

namespace PolyOverlay {

namespace {

using BorderBar = std::pair<int, int>;
using CrackTriangle = std::array<int, 3>;

/// The way along the border leads round the end of a crack if it is so many times as long as the way across.
/// Both sides of a slit belong to one border, and so do the two sides of any corner.
constexpr double LeastDetour = 3;

/// Finds the bars on the other side of a crack.
class CrackSearch {
 public:
  explicit CrackSearch(const BorderBars& border)
      : _border(border),
        _neighbours(border.points.size()),
        _tree([&border](int bar, QORMathPoint corners[3]) {
          corners[0] = border.points[border.bars[bar].first];
          // The tree takes pieces with three corners, so the end of the bar is given twice.
          corners[1] = corners[2] = border.points[border.bars[bar].second];
          return 0;
        }) {
    for (const auto& [a, b] : border.bars) {
      _neighbours[a].push_back(b);
      _neighbours[b].push_back(a);
    }
    _tree.Build(static_cast<int>(border.bars.size()), Poly::CallingThread);
  }

  /// `point` becomes the one on that bar that is nearest to the middle.
  int FindBarAcross(int bar, double distance, QORMathPoint& point) {
    const auto& [start, end] = _border.bars[bar];
    const QORMathPoint middle = GetPoint(start) + (GetPoint(end) - GetPoint(start)) / 2;
    const QORMathPoint corners[] = {middle, middle, middle};
    _tree.FindNear(corners, distance, AllGroups, _found);
    // Of bars equally near, the first one wins. Sorting makes this independent of the order in
    // which the tree gives its items.
    std::sort(_found.items.begin(), _found.items.end());

    // A bar across is nearer than distance, so longer ways need not be known. A point missing in
    // ways is far enough along the border.
    const std::map<int, double> ways = GetWaysAlongBorder(start, end, LeastDetour * distance);
    int nearest = -1;
    double shortest = distance;
    for (const int item : _found.items) {
      const auto& [a, b] = _border.bars[item];
      const QORMathPoint closest = GetClosestPoint(a, b, middle);
      const double length = closest.DistanceTo(middle);
      // Two sides that meet at 60 degrees are no crack: between points equally far from the
      // corner, the way round is twice the way across. At 20 degrees it is about 5.8 times as
      // long, which is above LeastDetour.
      const auto isFarAlongBorder = [&](int point) {
        const auto way = ways.find(point);
        return way == ways.end() || way->second + GetPoint(point).DistanceTo(closest) > LeastDetour * length;
      };
      if (item == bar || length >= shortest || !isFarAlongBorder(a) || !isFarAlongBorder(b)) continue;
      nearest = item;
      shortest = length;
      point = closest;
    }
    return nearest;
  }

 private:
  const QORMathPoint& GetPoint(int point) const { return _border.points[point]; }

  QORMathPoint GetClosestPoint(int a, int b, const QORMathPoint& point) const {
    const QORMathVector way = GetPoint(b) - GetPoint(a);
    const double square = way.SquareNorm();
    // Clamping keeps the point on the bar: for a bar from (0, 0, 0) to (4, 0, 0), the point (6, 1,
    // 0) gives 24 / 16 = 1.5, so the end is nearest. A bar without length gives its start.
    return GetPoint(a) + way * (square > 0 ? std::clamp((point - GetPoint(a)) * way / square, 0.0, 1.0) : 0);
  }

  /// How far points lie from the middle of a bar along the border, up to the longest way.
  std::map<int, double> GetWaysAlongBorder(int start, int end, double longest) const {
    std::map<int, double> ways;
    std::set<std::pair<double, int>> queue;
    const auto reach = [&](int point, double way) {
      if (way > longest) return;
      const auto [known, isNew] = ways.try_emplace(point, way);
      if (!isNew && known->second <= way) return;
      known->second = way;
      queue.emplace(way, point);
    };
    // Ways count from the middle of the bar, which is half a length from either end.
    const double half = GetPoint(start).DistanceTo(GetPoint(end)) / 2;
    reach(start, half);
    reach(end, half);
    while (!queue.empty()) {
      const auto [way, point] = queue.extract(queue.begin()).value();
      // A point is queued anew when a shorter way to it turns up. Its older entries stay in the
      // queue and are skipped here.
      if (way > ways.at(point)) continue;
      for (const int next : _neighbours[point]) reach(next, way + GetPoint(point).DistanceTo(GetPoint(next)));
    }
    return ways;
  }

  const BorderBars& _border;
  std::vector<std::vector<int>> _neighbours;  ///< by point
  PieceTree _tree;                            ///< of the bars
  PieceTree::Found _found;
};

double GetLength(const BorderBars& border, int a, int b) {
  return border.points[a].DistanceTo(border.points[b]);
}

/// The triangle between a bar and one end of the bar across. Both sides of a crack choose the same diagonal.
CrackTriangle MakeTriangle(const BorderBars& border, const BorderBar& bar, const BorderBar& across) {
  const auto [a, b] = bar;
  auto [c, d] = across;  // opposite to a and b
  // The pairing with the shorter connections is taken, so that c faces a whichever way the other
  // bar is stored.
  if (GetLength(border, a, d) + GetLength(border, b, c) < GetLength(border, a, c) + GetLength(border, b, d))
    std::swap(c, d);
  const auto rate = [&](int from, int to) {
    // Equal lengths are decided by the point numbers, which are the same from either side. In a
    // square gap between bars 0-1 and 2-3, the diagonals 0-3 and 1-2 tie. Both bars choose 0-3,
    // which gives the triangles 0, 1, 3 and 0, 2, 3.
    return std::pair(GetLength(border, from, to), std::minmax({from, to}));
  };
  int apex = rate(a, d) < rate(b, c) ? d : c;
  // Bars that meet there share a point. As apex it would give a triangle with two equal corners,
  // so the other end is taken.
  if (apex == a || apex == b) apex = apex == c ? d : c;  // at the end of the crack
  CrackTriangle triangle{a, b, apex};
  std::sort(triangle.begin(), triangle.end());
  return triangle;
}

/// Closes a loop, unless it is so wide somewhere that it is no part of a crack.
void FillNarrowLoop(const BorderBars& border, double distance, std::vector<int> loop,
                    std::vector<CrackTriangle>& triangles) {
  constexpr std::size_t MostPoints = 100;  // Those that remain in cracks are short.
  if (loop.size() > MostPoints) return;
  // A loop is filled completely or not at all. If it proves too wide, its triangles are cut off
  // again from here.
  const std::size_t nbBefore = triangles.size();
  while (loop.size() > 2) {
    const auto getPoint = [&](std::size_t place) { return loop[place % loop.size()]; };
    std::size_t ear = 0;  // its neighbours are nearest to each other
    double shortest = std::numeric_limits<double>::max();
    for (std::size_t place = 0; place < loop.size(); ++place)
      if (const double length = GetLength(border, getPoint(place), getPoint(place + 2)); length < shortest) {
        shortest = length;
        ear = place + 1;
      }
    // The ear is at least 1 by now, so ear - 1 is a valid place. It can reach loop.size() or
    // beyond, hence the remainder here and in the erasure.
    const int a = getPoint(ear - 1), b = getPoint(ear), c = getPoint(ear + 1);
    const QORMathPoint& corner = border.points[b];
    const double doubleArea = ((border.points[a] - corner) ^ (border.points[c] - corner)).Norm();
    const double longest = std::max({GetLength(border, a, b), GetLength(border, b, c), shortest});
    // Twice the area divided by the longest side is the height of the triangle. Sides 3, 4 and 5
    // give 12 / 5 = 2.4, too wide for a distance of 2.
    if (doubleArea > distance * longest) {
      triangles.resize(nbBefore);
      return;
    }
    triangles.push_back({a, b, c});
    loop.erase(loop.begin() + static_cast<std::ptrdiff_t>(ear % loop.size()));
  }
}

}  // namespace

HRESULT AddBorderBars(const QORPolyBodyOverlay& overlay, BorderBars& border) {
  const std::size_t nbBefore = border.bars.size();
  const auto add = [&](const Tip& a, const Tip& b, bool) {
    border.Add(GetTipHandlePosition(overlay, a), GetTipHandlePosition(overlay, b));
    return S_OK;
  };
  const HRESULT code = GoThroughBorders(
      overlay, /*outsideOnly=*/false, [](QORPolyOverlayFace*) { return true; }, add, /*oddCounts=*/true);

  // Bars that the caller had in border before keep their places and take no part in the pairing.
  const auto added = border.bars.begin() + static_cast<std::ptrdiff_t>(nbBefore);
  std::sort(added, border.bars.end());
  auto kept = added;
  for (auto first = added, end = added; first != border.bars.end(); first = end) {
    end = std::upper_bound(first, border.bars.end(), *first);
    // Coinciding bars cancel in pairs: two leave none, three leave one. kept does not run ahead of
    // first, so no unread bar is overwritten.
    if ((end - first) % 2 == 1) *kept++ = *first;
  }
  border.bars.erase(kept, border.bars.end());
  return code;
}

std::vector<int> FindBarsAcross(const BorderBars& border, double distance) {
  std::vector<QORMathPoint> points;
  return FindBarsAcross(border, std::vector<double>(border.bars.size(), distance), points);
}

// Gives for each bar the index of the one across, or -1, and in points the nearest point on it. A
// bar whose distance is not positive is not searched, and a point next to -1 has no meaning.
std::vector<int> FindBarsAcross(const BorderBars& border, const std::vector<double>& distances,
                                std::vector<QORMathPoint>& points) {
  std::vector<int> across(border.bars.size(), -1);
  points.resize(across.size());
  if (std::ranges::none_of(distances, [](double distance) { return distance > 0; })) return across;
  CrackSearch search(border);
  for (int bar = 0; bar < std::ssize(across); ++bar)
    if (distances[bar] > 0) across[bar] = search.FindBarAcross(bar, distances[bar], points[bar]);
  return across;
}

std::vector<std::array<int, 3>> ZipCracks(const BorderBars& border, double distance) {
  const std::vector<int> across = FindBarsAcross(border, distance);
  std::set<CrackTriangle> found;  // At the end of a crack, both sides have the same one.
  for (std::size_t bar = 0; bar < across.size(); ++bar)
    if (across[bar] >= 0) found.insert(MakeTriangle(border, border.bars[bar], border.bars[across[bar]]));
  if (found.empty()) return {};

  // Where the sides have chosen differently, and where several cracks meet, small holes are left.
  std::set<BorderBar> open(border.bars.begin(), border.bars.end());
  for (const CrackTriangle& triangle : found)
    for (const int corner : {0, 1, 2}) {
      const BorderBar side = std::minmax({triangle[corner], triangle[(corner + 1) % 3]});
      // Each use of a side toggles it. A border bar drops out with its triangle, and a diagonal
      // between two triangles comes in and goes out again. The match needs bars with the smaller
      // point first, like the sides from minmax.
      if (!open.erase(side)) open.insert(side);
    }
  std::vector<CrackTriangle> triangles(found.begin(), found.end());
  // Borders away from cracks are still in open, so their loops arrive here, too. FillNarrowLoop
  // has to turn them down by their number of points or their width.
  for (const std::vector<int>& loop : FindLoops(open)) FillNarrowLoop(border, distance, loop, triangles);
  return triangles;
}

// Tells whether some connected border has more than half its length in cracks. Bars of 5 and 3
// with one across and a bar of 6 without give 8 - 6 = 2, which is enough; exactly half is not. If
// the border cannot be collected, the answer is false.
bool HasBorderInCrack(const QORPolyBodyOverlay& overlay, double distance) {
  BorderBars border;
  if (FAILED(AddBorderBars(overlay, border))) return false;
  const std::vector<int> across = FindBarsAcross(border, distance);
  Poly::DisjointSets borders(static_cast<int>(border.points.size()));
  for (const auto& [a, b] : border.bars) borders.Unite(a, b);
  std::vector<double> balance(border.points.size());  // by border: the length in cracks less all the other
  for (std::size_t bar = 0; bar < across.size(); ++bar) {
    const auto& [a, b] = border.bars[bar];
    const double length = border.points[a].DistanceTo(border.points[b]);
    balance[borders.Find(a)] += across[bar] >= 0 ? length : -length;
  }
  return std::ranges::any_of(balance, [](double length) { return length > 0; });
}

// S_FALSE means that there was nothing to close and that no face was added.
HRESULT CloseCracks(QORPolyBodyOverlay& overlay, double distance) {
  BorderBars border;
  if (const HRESULT code = AddBorderBars(overlay, border); FAILED(code)) return code;
  const std::vector<CrackTriangle> triangles = ZipCracks(border, distance);
  if (triangles.empty()) return S_FALSE;

  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  // By point, its vertex in the mesh, or 0 if it has none yet. Triangles thus share the vertices
  // of common points, and points without a triangle stay out of the mesh.
  std::vector<int> vertices(border.points.size());
  for (const CrackTriangle& corners : triangles) {
    HRESULT code = S_OK;
    for (const int corner : corners)
      if (vertices[corner] == 0 && SUCCEEDED(code))
        code = mesh->AddVertex(border.points[corner], vertices[corner]);
    int triangle = 0;
    if (SUCCEEDED(code))
      code = mesh->AddTriangle(vertices[corners[0]], vertices[corners[1]], vertices[corners[2]], triangle);
    if (FAILED(code)) return code;
  }
  QORPolyOverlayFace* face = nullptr;
  return Poly::HWO::AddFillingFace(overlay, *mesh, face);
}

// Splits the sides into loops in which no point occurs twice, and drops those that lead nowhere. A
// side is used up as it is walked, so it ends in one loop at most.
std::vector<std::vector<int>> FindLoops(const std::set<std::pair<int, int>>& sides) {
  std::map<int, std::set<int>> neighbours;
  for (const auto& [a, b] : sides) {
    neighbours[a].insert(b);
    neighbours[b].insert(a);
  }
  std::vector<std::vector<int>> loops;
  std::vector<int> path;
  std::map<int, std::size_t> places;  // of the points on the path
  for (const auto& [start, ends] : neighbours)
    while (!ends.empty()) {
      if (path.empty()) path.push_back(start), places[start] = 0;
      // The path goes on until it meets itself or leads nowhere.
      const int last = path.back();
      if (neighbours.at(last).empty()) {
        places.erase(last);
        path.pop_back();
        continue;
      }
      const int next = *neighbours.at(last).begin();
      // The side goes from both ends. Otherwise the path could return along it at once.
      neighbours.at(last).erase(next);
      neighbours.at(next).erase(last);
      const auto [place, isNew] = places.try_emplace(next, path.size());
      if (isNew) {
        path.push_back(next);
        continue;
      }
      const auto first = path.begin() + static_cast<std::ptrdiff_t>(place->second);
      loops.emplace_back(first, path.end());
      for (auto point = first + 1; point != path.end(); ++point) places.erase(*point);
      // The meeting point stays, as the path may go on from it. With the path 1, 2, 3, 4 and next
      // 2, the loop is 2, 3, 4 and the path 1, 2 remains.
      path.erase(first + 1, path.end());
    }
  return loops;
}

}  // namespace PolyOverlay
