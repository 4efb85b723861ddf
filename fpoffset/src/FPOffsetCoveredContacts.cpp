// Each crossing of two triangles is looked at in the plane of one of them, where all others are segments. A
// way leads there from a place with known winding pairs to the crossing, and along it to both ends. Whenever
// it crosses a segment, the pairs change by the label of that triangle.
#include "FPOffsetCoveredContacts.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "FPOffsetOpenSpace.h"
#include "PolyForEachRange.h"
#include "QORMathBox.h"
#include "QORPolyExactArithmetic.h"

namespace Poly::FPOffset {

namespace {

using Overlay::NonTolerantContactInfo;

const QORPolyExactArithmetic Arithmetic(QORPolyExactArithmetic::Floating);

/// The edges of one side that hold all points of a contact, a bit for each.
int GetCommonEdges(const NonTolerantContactInfo& contact, int side) {
  int edges = 7;
  for (int i = 0; i < contact.GetNbPoints(); ++i) edges &= contact.GetPoint(i).GetEdges(side);
  return edges;
}

/// A point of the plane, seen from above. The height only tells in which cube it lies.
struct Place {
  double x, y, height;
  Place operator+(const Place& o) const { return {x + o.x, y + o.y, height + o.height}; }
  Place operator-(const Place& o) const { return {x - o.x, y - o.y, height - o.height}; }
  Place operator*(double factor) const { return {factor * x, factor * y, factor * height}; }
  double Norm() const { return std::sqrt(x * x + y * y); }
};
double Dot(const Place& a, const Place& b) { return a.x * b.x + a.y * b.y; }
double Cross(const Place& a, const Place& b) { return a.x * b.y - a.y * b.x; }

/// What lies over a square, between two heights.
struct Square {
  Place low;
  double size, rise;
  Place GetHigh() const { return low + Place{size, size, rise}; }
  bool Holds(const Place& p) const {
    return p.x >= low.x && p.x <= low.x + size && p.y >= low.y && p.y <= low.y + size;
  }
  std::array<Square, 4> GetQuarters() const {
    const double half = size / 2;
    return {Square{low, half, rise},
            {low + Place{half, 0, 0}, half, rise},
            {low + Place{0, half, 0}, half, rise},
            {low + Place{half, half, 0}, half, rise}};
  }
};

}  // namespace

/// One triangle with all that cross it.
///
/// Most crossings lie deep inside, and are judged many at once: a square is covered if it stays so even where
/// a way crosses all segments there that take something away. Other squares are cut into quarters, down to a
/// limit. Long segments side by side, as on a needle, lie together in very many squares. Once the squares
/// have cost as much as a comparison of all segments with each other, that is made instead.
class CoveredContacts::Plane {
 public:
  Plane(const CoveredContacts& owner, int triangle)
      : _owner(owner),
        _triangle(triangle),
        _corners(owner._mesh.GetPoints(triangle)),
        _normal((_corners[1] - _corners[0]) ^ (_corners[2] - _corners[0])),
        _noise(owner._noise) {
    int dropped = 0;
    for (int k = 1; k < 3; ++k)
      if (std::abs(_normal[k]) > std::abs(_normal[dropped])) dropped = k;
    _axes = {(dropped + 1) % 3, (dropped + 2) % 3, dropped};
    for (int i = owner._first[triangle]; i < owner._first[triangle + 1]; ++i)
      AddSegment(owner._contactsOf[i]);
  }

  /// Calls `visit` for the contacts at home here where the solid or a block holds all that lies beside them,
  /// in front of this triangle and behind it.
  template <class Visitor>
  void ForEachCovered(const Visitor& visit) {
    _owner._space ? JudgeOpenCubes(*_owner._space) : JudgeWhole();
    for (const Segment& segment : _segments)
      if (segment.isCovered) visit(segment.contact);
  }

 private:
  static constexpr int None = -1;
  struct Segment {
    Place a, b;
    double length;
    WindingPair jump;  ///< from its left to its right
    int triangle;      ///< the other one
    int contact;
    bool isCovered;  ///< false if it is not judged here, or if a part of it is free
  };
  /// A place with the pair in front of it.
  struct Known {
    Place place;
    WindingPair pair;
  };
  struct Event {
    double way;
    WindingPair change;
    bool operator<(const Event& other) const { return way < other.way; }
  };
  /// Positions in the list of segments.
  struct Range {
    std::ptrdiff_t first, end;
  };

  Place See(const QORMathPoint& p) const { return {p[_axes[0]], p[_axes[1]], p[_axes[2]]}; }

  void JudgeWhole() {
    _listed.resize(_segments.size());
    std::iota(_listed.begin(), _listed.end(), 0);
    QORMathBox box;
    for (const QORMathPoint& corner : _corners) box.AddInside(corner);
    const Place low = See(box.GetLow()), extent = See(box.GetHigh()) - low;
    const double size = std::max({extent.x, extent.y, extent.height});
    const CoveredContacts::Start& start = _owner._starts[_triangle];
    JudgeAllListed({low, size, size}, {See(start.place), start.pair});
  }

  /// Outside the open cubes all is covered. In each of them, all triangles are known that come near it.
  void JudgeOpenCubes(const OpenSpace& space) {
    std::vector<std::pair<int, int>> segmentOf;  // by triangle
    for (int i = 0; i < std::ssize(_segments); ++i) segmentOf.emplace_back(_segments[i].triangle, i);
    std::ranges::sort(segmentOf);
    for (const int cube : space.GetCubes(_triangle)) {
      _listed.clear();
      for (const int triangle : space.GetTriangles(cube))
        for (auto i = std::ranges::lower_bound(segmentOf, std::pair(triangle, 0));
             i != segmentOf.end() && i->first == triangle; ++i)
          _listed.push_back(i->second);
      if (std::ranges::none_of(_listed, [this](int i) { return _segments[i].isCovered; })) continue;
      const double size = space.GetCube(cube).size;
      const Square part{See(space.GetCube(cube).low), size, size};
      const std::optional<Place> place = FindPlace(part);
      if (!place) continue;
      QORMathPoint point;
      point[_axes[0]] = place->x, point[_axes[1]] = place->y, point[_axes[2]] = place->height;
      if (const std::optional<WindingPair> pair = space.GetPairInFront(cube, _triangle, point))
        JudgeAllListed(part, {*place, *pair});
      else
        for (const int i : _listed) _segments[i].isCovered = false;
    }
  }

  void JudgeAllListed(const Square& square, const Known& known) {
    const Range whole{0, std::ssize(_listed)};
    _looksLeft = whole.end * whole.end;
    Judge(square, known, whole, 0);
    if (_looksLeft < 0) JudgeOneByOne(square, known, whole, whole);
  }

  /// Judges what the segments in the range do in the square. They are all that come near it.
  void Judge(const Square& square, const Known& known, Range range, int depth) {
    // Squares around a free crossing are never covered. The last ones are a 4,096th as wide as the triangle.
    constexpr int Deepest = 12;
    const auto isOpen = [this](int i) { return _segments[i].isCovered; };
    const auto first = _listed.begin() + range.first, end = _listed.begin() + range.end;
    if (_looksLeft < 0 || std::none_of(first, end, isOpen) || StaysCovered(known, range)) return;
    if (depth == Deepest) return JudgeOneByOne(square, known, range, range);
    _looksLeft -= range.end - range.first;
    for (const Square& quarter : square.GetQuarters()) {
      // Without branches, which would often be guessed wrong.
      _listed.resize(2 * range.end - range.first);
      bool isAnyOpen = false;
      std::ptrdiff_t end = range.end;
      for (std::ptrdiff_t i = range.first; i < range.end; ++i) {
        const Segment& segment = _segments[_listed[end] = _listed[i]];
        const bool isNear = ComesNear(segment, quarter);
        isAnyOpen |= isNear & segment.isCovered;
        end += isNear;
      }
      const Range inQuarter{range.end, end};
      _listed.resize(end);
      if (isAnyOpen && quarter.Holds(known.place))
        Judge(quarter, known, inQuarter, depth + 1);
      else if (const std::optional<Place> place = isAnyOpen ? FindPlace(quarter) : std::nullopt) {
        if (const std::optional<Known> next = Walk(known, *place, range))
          Judge(quarter, *next, inQuarter, depth + 1);
        else
          JudgeOneByOne(quarter, known, inQuarter, range);
      }
      _listed.resize(range.end);
    }
  }

  /// Whether no way from the known place over these segments gets to free space.
  bool StaysCovered(const Known& known, Range range) const {
    WindingPair losses;
    for (std::ptrdiff_t i = range.first; i < range.end; ++i) {
      const Segment& segment = _segments[_listed[i]];
      const double side = Cross(segment.b - segment.a, known.place - segment.a),
                   clear = _noise * segment.length;
      losses = losses + GetLosses(segment.jump) * (side >= -clear) +
               GetLosses(segment.jump * -1) * (side <= clear);
    }
    const WindingPair own = _owner._mesh.labels.Get(_triangle);
    return !HoldsNothing(known.pair + losses) && !HoldsNothing(known.pair + own + losses);
  }

  /// What is known at another place, unless a segment is so near that the place might lie on either side.
  std::optional<Known> Walk(const Known& from, const Place& to, Range range) const {
    Known next{to, from.pair};
    bool isClear = true;
    const double way = (to - from.place).Norm();
    ForEachCrossing(from.place, to, None, range, [&](double t, WindingPair change) {
      if (std::min(std::abs(t), std::abs(t - 1)) * way <= _noise) isClear = false;
      if (t > 0 && t < 1) next.pair = next.pair + change;
    });
    return isClear ? std::optional(next) : std::nullopt;
  }

  bool ComesNear(const Segment& segment, const Square& square) const {
    const double half = square.size / 2, reach = half + _noise;
    const Place toA = segment.a - square.low - Place{half, half, 0}, along = segment.b - segment.a,
                toB = toA + along;
    return static_cast<int>(std::min(toA.x, toB.x) <= reach) & (std::max(toA.x, toB.x) >= -reach) &
           (std::min(toA.y, toB.y) <= reach) & (std::max(toA.y, toB.y) >= -reach) &
           (std::abs(Cross(along, toA)) <= reach * (std::abs(along.x) + std::abs(along.y)));
  }

  /// Judges the parts of the segments that lie in the square. `around` has all that the ways there may cross.
  void JudgeOneByOne(const Square& square, const Known& known, Range range, Range around) {
    for (std::ptrdiff_t i = range.first; i < range.end; ++i) {
      Segment& segment = _segments[_listed[i]];
      if (!segment.isCovered) continue;
      _looksLeft -= around.end - around.first;
      const Place along = segment.b - segment.a;
      double low = 0, high = 1;
      const Place toLow = square.low - segment.a, toHigh = square.GetHigh() - segment.a;
      for (const auto axis : {&Place::x, &Place::y, &Place::height}) {
        const double from = toLow.*axis - _noise, to = toHigh.*axis + _noise, step = along.*axis;
        if (step == 0) continue;
        low = std::max(low, (step > 0 ? from : to) / step);
        high = std::min(high, (step > 0 ? to : from) / step);
      }
      // What only cuts a corner off is judged beside it.
      const bool isPoint = segment.length <= _noise;
      if (isPoint) low = 0, high = 1;
      if (isPoint || (high - low) * segment.length > _noise)
        segment.isCovered = IsCovered(_listed[i], low, high, known, around);
    }
  }

  /// Judges the part of a segment between two shares of its length.
  bool IsCovered(int number, double low, double high, const Known& start, Range around) {
    const Segment& segment = _segments[number];
    const Place along = segment.b - segment.a;
    const double share = low + 0.47 * (high - low);  // not in the middle, where others cross regular bodies
    const Place place = segment.a + along * share;
    const double length = segment.length, side = Cross(along, start.place - segment.a);
    const bool isPoint = length <= _noise, isSideClear = !isPoint && std::abs(side) > _noise * length;

    const double way = (place - start.place).Norm(), reach = _noise + (isPoint ? length : 0);
    WindingPair pair = start.pair, losses;
    bool isStartClear = true;
    ForEachCrossing(start.place, place, number, around, [&](double t, WindingPair change) {
      if (std::abs(t) * way <= _noise) isStartClear = false;
      if (std::abs(t - 1) * way <= reach)
        losses = losses + GetLosses(change);
      else if (t > 0 && t < 1)
        pair = pair + change;
    });
    if (!isStartClear) return false;
    if (isPoint)
      for (std::ptrdiff_t i = around.first; i < around.end; ++i) {
        const Segment& other = _segments[_listed[i]];
        if (_listed[i] != number && std::min((other.a - place).Norm(), (other.b - place).Norm()) <= reach)
          losses = losses + GetLosses(other.jump) + GetLosses(other.jump * -1);
      }

    const WindingPair own = _owner._mesh.labels.Get(_triangle), across = segment.jump * (side > 0 ? 1 : -1);
    _around.clear();
    for (const WindingPair& p : {pair + losses, pair + own + losses}) {
      _around.insert(_around.end(), {p, p + across});
      if (!isSideClear) _around.push_back(p + across * -1);
    }
    return !IsFree({}) && (isPoint || IsCoveredAlong(number, low, share, high, around));
  }

  /// A place in the part of the square that belongs to the triangle.
  std::optional<Place> FindPlace(const Square& square) {
    const Place low = square.low, high = square.GetHigh();
    std::vector<Place>&part = _part, &rest = _rest;
    part.assign({See(_corners[0]), See(_corners[1]), See(_corners[2])});
    for (const auto& [axis, sign, limit] : {std::tuple(&Place::x, 1, low.x),
                                            {&Place::x, -1, high.x},
                                            {&Place::y, 1, low.y},
                                            {&Place::y, -1, high.y},
                                            {&Place::height, 1, low.height},
                                            {&Place::height, -1, high.height}}) {
      rest.clear();
      for (std::size_t i = 0; i < part.size(); ++i) {
        const Place &a = part[i], &b = part[(i + 1) % part.size()];
        const double ofA = sign * (a.*axis - limit), ofB = sign * (b.*axis - limit);
        if (ofA >= 0) rest.push_back(a);
        if ((ofA > 0 && ofB < 0) || (ofA < 0 && ofB > 0)) rest.push_back(a + (b - a) * (ofA / (ofA - ofB)));
      }
      part.swap(rest);
    }
    if (part.size() < 3) return {};
    Place sum{0, 0, 0};
    for (const Place& corner : part) sum = sum + corner;
    return sum * (1.0 / part.size());
  }

  /// Where the line between two vertices meets a plane. It does not matter which of them comes first, so that
  /// neighbours get the same point.
  QORMathPoint Cut(int a, int b, const QORMathPoint& origin, const QORMathVector& normal) const {
    const QORMathPoint &p = _owner._mesh.points[std::min(a, b)], &q = _owner._mesh.points[std::max(a, b)];
    const double ofP = (p - origin) * normal, ofQ = (q - origin) * normal;
    return ofP == ofQ ? p : p + std::clamp(ofP / (ofP - ofQ), 0.0, 1.0) * (q - p);
  }

  void AddSegment(int number) {
    const NonTolerantContactInfo& contact = _owner._contacts[number];
    const int own = contact.sides[0].number == _triangle ? 0 : 1, other = 1 - own;
    // No way leads over a side of the triangle.
    if (contact.GetNbPoints() != 2 || GetCommonEdges(contact, own)) return;
    const bool isTouching = GetCommonEdges(contact, other) != 0;
    const int triangle = contact.sides[other].number;
    const auto [p, q, r] = _owner._mesh.GetPoints(triangle);

    Place ends[2];
    for (int i = 0; i < 2; ++i) {
      const QORPolyIntersectionPoint point = contact.GetPoint(i);
      const auto vertexAt = [&](int side, int step) {
        return contact.sides[side].vertices[(point.GetNumber(side) + step) % 3];
      };
      if (point.GetKind(other) == QORPolyIntersectionPoint::Corner)
        ends[i] = See(_owner._mesh.points[vertexAt(other, 0)]);
      else if (point.GetKind(own) == QORPolyIntersectionPoint::Corner)
        ends[i] = See(_owner._mesh.points[vertexAt(own, 0)]);
      else if (point.GetKind(other) == QORPolyIntersectionPoint::Edge && !isTouching)
        ends[i] = See(Cut(vertexAt(other, 0), vertexAt(other, 1), _corners[0], _normal));
      else
        ends[i] = See(Cut(vertexAt(own, 0), vertexAt(own, 1), p, (q - p) ^ (r - p)));
    }
    // The ways keep just in front of this triangle, and meet only what gets there.
    if (isTouching && Arithmetic.Orientation3D(_corners[0], _corners[1], _corners[2], p) <= 0 &&
        Arithmetic.Orientation3D(_corners[0], _corners[1], _corners[2], q) <= 0 &&
        Arithmetic.Orientation3D(_corners[0], _corners[1], _corners[2], r) <= 0)
      return;

    // The corner farthest from the line tells on which side of it the other triangle has its front.
    const QORMathPoint* farthest = &_corners[0];
    double side = 0;
    for (const QORMathPoint& corner : _corners)
      if (const double s = Cross(ends[1] - ends[0], See(corner) - ends[0]); std::abs(s) > std::abs(side))
        farthest = &corner, side = s;
    const bool isFrontLeft = (side > 0) == (Arithmetic.Orientation3D(p, q, r, *farthest) > 0);
    _segments.push_back({ends[0], ends[1], (ends[1] - ends[0]).Norm(),
                         _owner._mesh.labels.Get(triangle) * (isFrontLeft ? 1 : -1), triangle, number,
                         !isTouching && _owner.GetHome(number) == _triangle && !RunsAlongSide(ends)});
  }

  /// Returns true if a segment lies on a side of the triangle but for rounding. Rounding then decides which
  /// others cross it, and so whether it looks covered.
  bool RunsAlongSide(const Place (&ends)[2]) const {
    for (int k = 0; k < 3; ++k) {
      const Place from = See(_corners[k]), side = See(_corners[(k + 1) % 3]) - from;
      const double reach = _noise * side.Norm();
      if (std::abs(Cross(side, ends[0] - from)) <= reach && std::abs(Cross(side, ends[1] - from)) <= reach)
        return true;
    }
    return false;
  }

  /// Calls `visit` for all segments that cross the way or its line near it, but for one: t is 0 at the start
  /// of the way and 1 at its end.
  template <class Visitor>
  void ForEachCrossing(const Place& from, const Place& to, int excluded, Range range,
                       const Visitor& visit) const {
    const Place way = to - from;
    const double square = Dot(way, way);
    for (std::ptrdiff_t i = range.first; i < range.end; ++i) {
      const Segment& segment = _segments[_listed[i]];
      const double ofA = Cross(way, segment.a - from), ofB = Cross(way, segment.b - from);
      const Place along = segment.b - segment.a;
      const double ofFrom = Cross(along, from - segment.a), ofTo = Cross(along, to - segment.a),
                   near = 2 * _noise * segment.length;
      const bool isOnLine = (ofA >= 0) != (ofB >= 0),
                 isOnWay =
                     static_cast<int>(std::min(ofFrom, ofTo) <= near) & (std::max(ofFrom, ofTo) >= -near);
      if (!(isOnLine & isOnWay) || _listed[i] == excluded) continue;
      const Place meeting = segment.a + (segment.b - segment.a) * (ofA / (ofA - ofB)) - from;
      visit(Dot(meeting, way) / square, segment.jump * (ofB > ofA ? 1 : -1));
    }
  }

  bool IsFree(WindingPair change) const {
    return std::any_of(_around.begin(), _around.end(),
                       [change](WindingPair pair) { return HoldsNothing(pair + change); });
  }

  /// Walks from the place at this share of the segment, where the pairs are known, to both others.
  bool IsCoveredAlong(int number, double low, double share, double high, Range around) {
    const Segment& segment = _segments[number];
    const Place along = segment.b - segment.a;
    const double square = Dot(along, along), length = segment.length, noise = _noise / length;
    WindingPair losses, allLosses;
    for (std::vector<Event>& events : _events) events.clear();
    for (std::ptrdiff_t i = around.first; i < around.end; ++i) {
      if (_listed[i] == number) continue;
      const Segment& other = _segments[_listed[i]];
      const Place toA = other.a - segment.a, toB = other.b - segment.a;
      const double ofA = Cross(along, toA), ofB = Cross(along, toB);
      // On the same line, it may lie on either side all the way.
      if (std::abs(ofA) <= _noise * length && std::abs(ofB) <= _noise * length &&
          std::max(Dot(along, toA), Dot(along, toB)) > low * square &&
          std::min(Dot(along, toA), Dot(along, toB)) < high * square)
        losses = losses + GetLosses(other.jump) + GetLosses(other.jump * -1);
      if ((ofA >= 0) == (ofB >= 0)) continue;
      const double t = Dot(toA + (toB - toA) * (ofA / (ofA - ofB)), along) / square;
      if (t < low - noise || t > high + noise) continue;
      const bool isAhead = t > share;
      const WindingPair change = other.jump * ((ofB > ofA) == isAhead ? 1 : -1);
      // What covers less comes early, and what covers more comes late.
      const bool rises = change.solid >= 0 && change.blocks >= 0,
                 falls = change.solid <= 0 && change.blocks <= 0;
      _events[isAhead].push_back({std::abs(t - share) + (rises ? noise : falls ? -noise : 0), change});
      allLosses = allLosses + GetLosses(change);
    }
    if (IsFree(losses)) return false;
    if (!IsFree(losses + allLosses)) return true;
    for (std::vector<Event>& events : _events) {
      std::sort(events.begin(), events.end());
      WindingPair sum = losses;
      for (const Event& event : events)
        if (IsFree(sum = sum + event.change)) return false;
    }
    return true;
  }

  const CoveredContacts& _owner;
  const int _triangle;
  const WindingProbe::Triangle _corners;
  const QORMathVector _normal;
  const double _noise;
  std::array<int, 3> _axes;  ///< across which the triangle is seen, and the one along which
  std::vector<Segment> _segments;
  std::ptrdiff_t _looksLeft = 0;  ///< how many segments may still be looked at in squares
  std::vector<int> _listed;       ///< those near a square, behind those near the squares around it
  std::vector<Place> _part, _rest;
  std::vector<WindingPair> _around;  ///< the pairs beside a segment
  /// On the way back to the start of a segment, and on to its end.
  std::array<std::vector<Event>, 2> _events;
};

CoveredContacts::CoveredContacts(const BlockMesh& mesh, const WindingProbe& probe, const OpenSpace* space,
                                 const Contacts& contacts, ThreadMode mode)
    : _mesh(mesh),
      _probe(probe),
      _space(space),
      _contacts(contacts),
      _mode(mode),
      _first(mesh.triangles.size() + 1),
      _starts(mesh.triangles.size()),
      _noise(mesh.GetNoise()) {
  for (const NonTolerantContactInfo& contact : contacts)
    for (const auto& side : contact.sides) ++_first[side.number];
  int sum = 0;
  for (int& first : _first) first = sum += first;
  _contactsOf.resize(sum);
  for (int i = static_cast<int>(contacts.size()) - 1; i >= 0; --i)
    for (const auto& side : contacts[i].sides) _contactsOf[--_first[side.number]] = i;
  // Only where crossings are at home: first for those triangles that are asked first, then for the others
  // where that has failed.
  for (const bool isSecond : {false, true}) {
    std::vector<char> isWanted(_starts.size());
    for (int i = 0; i < std::ssize(contacts); ++i) {
      if (!IsCrossing(contacts[i])) continue;
      const auto& sides = contacts[i].sides;
      const int home = GetHome(i), other = sides[0].number + sides[1].number - home;
      if (!_starts[home].isKnown) isWanted[isSecond ? other : home] = true;
    }
    ForEachTriangle([&](int triangle) {
      if (isWanted[triangle]) _starts[triangle] = FindStart(triangle);
    });
  }
}

template <class Body>
void CoveredContacts::ForEachTriangle(const Body& body) const {
  constexpr std::size_t Grain = 16;  // a triangle may have thousands of contacts
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (int t = static_cast<int>(begin); t < static_cast<int>(end); ++t)
      if (CountContacts(t) > 0) body(t);
  };
  ForEachRange(_starts.size(), Grain, run, _mode);
}

double CoveredContacts::GetDensity(const Contacts& contacts) {
  int last = 0;
  for (const NonTolerantContactInfo& contact : contacts)
    last = std::max({last, contact.sides[0].number, contact.sides[1].number});
  std::vector<int> counts(last + 1);
  for (const NonTolerantContactInfo& contact : contacts)
    for (const auto& side : contact.sides) ++counts[side.number];
  double squares = 0;
  for (const double count : counts) squares += count * count;
  return contacts.empty() ? 0 : squares / (2.0 * contacts.size());
}

bool CoveredContacts::IsCrossing(const NonTolerantContactInfo& contact) {
  return contact.GetNbPoints() == 2 && !GetCommonEdges(contact, 0) && !GetCommonEdges(contact, 1);
}

CoveredContacts::Start CoveredContacts::FindStart(int triangle) const {
  // Among triangles in one plane the pairs behind this one are not the same everywhere.
  const auto first = _contactsOf.begin() + _first[triangle], end = _contactsOf.begin() + _first[triangle + 1];
  if (std::any_of(first, end, [this](int contact) { return _contacts[contact].GetNbPoints() > 2; }))
    return {};
  if (_space) return {{}, {}, true};  // each cube has a place of its own
  const auto [a, b, c] = _mesh.GetPoints(triangle);
  // Uneven shares, as on regular bodies many triangles meet over the middle.
  for (const auto& [ofB, ofC] : {std::pair(0.77, 0.61), {0.37, 0.91}, {0.93, 0.29}, {0.19, 0.13}}) {
    const WindingProbe::Triangle piece{a, a + ofB * (b - a), a + ofC * (c - a)};
    const WindingProbe::Answer answer = _probe.Ask(piece, _mesh.labels.Get(triangle));
    if (answer.isClear) return {WindingProbe::GetMiddle(piece), answer.front, true};
  }
  return {};
}

int CoveredContacts::GetHome(int contact) const {
  const auto getRank = [this](int triangle) {
    return std::tuple(!_starts[triangle].isKnown, CountContacts(triangle), triangle);
  };
  const auto& sides = _contacts[contact].sides;
  return getRank(sides[0].number) < getRank(sides[1].number) ? sides[0].number : sides[1].number;
}

std::vector<char> CoveredContacts::Find() const {
  std::vector<char> isCovered(_contacts.size());
  ForEachTriangle([&](int triangle) {
    const auto isHome = [&](int contact) {
      return IsCrossing(_contacts[contact]) && GetHome(contact) == triangle;
    };
    const auto first = _contactsOf.begin() + _first[triangle],
               end = _contactsOf.begin() + _first[triangle + 1];
    if (!_starts[triangle].isKnown || std::none_of(first, end, isHome)) return;
    Plane(*this, triangle).ForEachCovered([&](int contact) { isCovered[contact] = true; });
  });
  return isCovered;
}

}  // namespace Poly::FPOffset
