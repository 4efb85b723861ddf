// Each crossing of two triangles is looked at in the plane of one of them, where all others are segments. A
// way leads there from a place with known winding pairs to the crossing, and along it to both ends. Whenever
// it crosses a segment, the pairs change by the label of that triangle.
#include "FPOffsetCoveredContacts.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "PolyForEachRange.h"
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

/// A point of the plane.
struct Place {
  double x, y;
  Place operator+(const Place& o) const { return {x + o.x, y + o.y}; }
  Place operator-(const Place& o) const { return {x - o.x, y - o.y}; }
  Place operator*(double factor) const { return {factor * x, factor * y}; }
  double Norm() const { return std::sqrt(x * x + y * y); }
};
double Dot(const Place& a, const Place& b) { return a.x * b.x + a.y * b.y; }
double Cross(const Place& a, const Place& b) { return a.x * b.y - a.y * b.x; }

/// Squares of the plane with the segments that run through them.
class Grid {
 public:
  Grid(const Place& low, double size, int nbSegments, double margin)
      : _low(low),
        _margin(margin),
        _nbCells(std::clamp(static_cast<int>(std::sqrt(nbSegments)), 1, 64)),
        _cellSize(size / _nbCells) {}

  template <class Segments>
  void Fill(const Segments& segments) {
    _first.assign(_nbCells * _nbCells + 1, 0);
    for (const auto& segment : segments)
      ForEachCell(segment.a, segment.b, [this](int cell) { ++_first[cell]; });
    int sum = 0;
    for (int& first : _first) first = sum += first;
    _entries.resize(sum);
    for (int i = 0; i < std::ssize(segments); ++i)
      ForEachCell(segments[i].a, segments[i].b, [&](int cell) { _entries[--_first[cell]] = i; });
    _lastVisit.assign(segments.size(), 0);
  }

  int GetNbCells() const { return _nbCells * _nbCells; }
  /// The lower left corner of a cell, and the upper right one.
  std::pair<Place, Place> GetCorners(int cell) const {
    const Place low = _low + Place{cell % _nbCells * _cellSize, cell / _nbCells * _cellSize};
    return {low, low + Place{_cellSize, _cellSize}};
  }
  std::span<const int> GetSegments(int cell) const {
    return {_entries.data() + _first[cell], _entries.data() + _first[cell + 1]};
  }
  /// Calls `visit` for all cells that the line from a to b comes near.
  template <class Visitor>
  void ForEachCell(Place a, Place b, const Visitor& visit) const {
    if (a.x > b.x) std::swap(a, b);
    const int firstX = GetCell(a.x - _margin, _low.x), lastX = GetCell(b.x + _margin, _low.x);
    for (int x = firstX; x <= lastX; ++x) {
      // The part of the line in this column.
      const auto heightAt = [&](double at) {
        return at <= a.x ? a.y : at >= b.x ? b.y : a.y + (b.y - a.y) * ((at - a.x) / (b.x - a.x));
      };
      double low = firstX == lastX ? a.y : heightAt(_low.x + x * _cellSize - _margin);
      double high = firstX == lastX ? b.y : heightAt(_low.x + (x + 1) * _cellSize + _margin);
      if (low > high) std::swap(low, high);
      const int lastY = GetCell(high + _margin, _low.y);
      for (int y = GetCell(low - _margin, _low.y); y <= lastY; ++y) visit(y * _nbCells + x);
    }
  }
  /// Calls `visit` once for every segment that comes near the way, and for some others.
  template <class Visitor>
  void ForEachNear(const Place& from, const Place& to, const Visitor& visit) {
    ++_nbVisits;
    ForEachCell(from, to, [&](int cell) {
      for (int i = _first[cell]; i < _first[cell + 1]; ++i)
        if (const int segment = _entries[i]; std::exchange(_lastVisit[segment], _nbVisits) != _nbVisits)
          visit(segment);
    });
  }

 private:
  int GetCell(double value, double low) const {
    return static_cast<int>(std::clamp((value - low) / _cellSize, 0.0, _nbCells - 1.0));
  }

  const Place _low;
  const double _margin;
  const int _nbCells;  ///< along each side
  const double _cellSize;
  std::vector<int> _first, _entries;  ///< the segments in cell c are `_entries[_first[c]]` and on
  std::vector<unsigned> _lastVisit;   ///< by segment
  unsigned _nbVisits = 0;
};

}  // namespace

/// One triangle with all that cross it.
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
    _u = (dropped + 1) % 3, _v = (dropped + 2) % 3;
    _start = See(owner._starts[triangle].place);
    for (int i = owner._first[triangle]; i < owner._first[triangle + 1]; ++i)
      AddSegment(owner._contactsOf[i]);

    const Place a = See(_corners[0]), b = See(_corners[1]), c = See(_corners[2]);
    _low = {std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y})};
    _size = std::max({a.x, b.x, c.x}) - _low.x;
    _size = std::max({_size, std::max({a.y, b.y, c.y}) - _low.y, _noise});
    _grid.emplace(_low, _size, GetNbSegments(), 4 * _noise);
    _grid->Fill(_segments);
    FindCoveredCells();
  }

  int GetNbSegments() const { return static_cast<int>(_segments.size()); }
  int GetContact(int segment) const { return _segments[segment].contact; }

  /// Whether the solid or a block holds all that lies beside the segment, in front of this triangle and
  /// behind it.
  bool IsCovered(int number) {
    const Segment& segment = _segments[number];
    if (!segment.isCrossing) return false;
    bool isClearlyCovered = true;
    _grid->ForEachCell(segment.a, segment.b,
                       [&](int cell) { isClearlyCovered = isClearlyCovered && _isCellCovered[cell]; });
    if (isClearlyCovered) return true;
    const Place along = segment.b - segment.a;
    constexpr double Share = 0.47;  // not in the middle, where others cross it on regular bodies
    const Place place = segment.a + along * Share;
    Known& nearby = GetKnownNear(place);
    const Known start = nearby.isClear ? nearby : Known{_start, _owner._starts[_triangle].pair, true};
    const double length = along.Norm(), side = Cross(along, start.place - segment.a);
    const bool isPoint = length <= 4 * _noise, isSideClear = !isPoint && std::abs(side) > _noise * length;

    const double way = (place - start.place).Norm(), reach = _noise + (isPoint ? length : 0);
    constexpr double Stop = 0.98;  // there the way may begin next time
    Known stop{start.place + (place - start.place) * Stop, start.pair, true};
    WindingPair pair = start.pair, losses;
    bool isStartClear = true;
    ForEachCrossing(start.place, place, number, [&](double t, WindingPair change) {
      if (std::abs(t) * way <= _noise) isStartClear = false;
      if (std::abs(t - Stop) * way <= 2 * _noise) stop.isClear = false;
      if (t > 0 && t < Stop) stop.pair = stop.pair + change;
      if (std::abs(t - 1) * way <= reach)
        losses = losses + GetLosses(change);
      else if (t > 0 && t < 1)
        pair = pair + change;
    });
    if (!isStartClear) return false;
    if (!nearby.isClear) nearby = stop;
    if (isPoint)
      _grid->ForEachNear(place, place, [&](int i) {
        const Segment& other = _segments[i];
        if (i != number && std::min((other.a - place).Norm(), (other.b - place).Norm()) <= reach)
          losses = losses + GetLosses(other.jump) + GetLosses(other.jump * -1);
      });

    const WindingPair own = _owner._mesh.labels.Get(_triangle), across = segment.jump * (side > 0 ? 1 : -1);
    _around.clear();
    for (const WindingPair& p : {pair + losses, pair + own + losses}) {
      _around.insert(_around.end(), {p, p + across});
      if (!isSideClear) _around.push_back(p + across * -1);
    }
    return !IsFree({}) && (isPoint || IsCoveredAlong(number, Share));
  }

 private:
  static constexpr int None = -1;
  struct Segment {
    Place a, b;
    WindingPair jump;  ///< from its left to its right
    int contact;
    bool isCrossing;  ///< false if the other triangle only touches this one
  };
  /// A place with the pair in front of it.
  struct Known {
    Place place;
    WindingPair pair;
    bool isClear = false;  ///< no segment is so near that it might lie on either side
  };
  struct Event {
    double way;
    WindingPair change;
    bool operator<(const Event& other) const { return way < other.way; }
  };

  Place See(const QORMathPoint& p) const { return {p[_u], p[_v]}; }

  /// Finds the cells that stay covered even if a way crosses all segments there that take something away.
  void FindCoveredCells() {
    _isCellCovered.resize(_grid->GetNbCells());
    const WindingPair own = _owner._mesh.labels.Get(_triangle);
    Known last{_start, _owner._starts[_triangle].pair, true};
    for (int cell = 0; cell < _grid->GetNbCells(); ++cell) {
      if (_grid->GetSegments(cell).empty()) continue;
      const std::optional<Place> place = FindPlaceInCell(cell);
      if (!place) continue;
      Known next{*place, last.pair, true};
      const double way = (next.place - last.place).Norm();
      ForEachCrossing(last.place, next.place, None, [&](double t, WindingPair change) {
        if (std::min(std::abs(t), std::abs(t - 1)) * way <= _noise) next.isClear = false;
        if (t > 0 && t < 1) next.pair = next.pair + change;
      });
      if (!next.isClear) continue;
      last = next;
      WindingPair losses;
      for (const int i : _grid->GetSegments(cell)) {
        const Segment& segment = _segments[i];
        const Place along = segment.b - segment.a;
        const double side = Cross(along, next.place - segment.a), clear = _noise * along.Norm();
        if (side >= -clear) losses = losses + GetLosses(segment.jump);
        if (side <= clear) losses = losses + GetLosses(segment.jump * -1);
      }
      _isCellCovered[cell] = !HoldsNothing(next.pair + losses) && !HoldsNothing(next.pair + own + losses);
    }
  }

  /// A place in the part of the cell that belongs to the triangle.
  std::optional<Place> FindPlaceInCell(int cell) const {
    const auto [low, high] = _grid->GetCorners(cell);
    std::vector<Place> part{See(_corners[0]), See(_corners[1]), See(_corners[2])}, rest;
    for (const auto& [axis, sign, limit] : {std::tuple(&Place::x, 1, low.x),
                                            {&Place::x, -1, high.x},
                                            {&Place::y, 1, low.y},
                                            {&Place::y, -1, high.y}}) {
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
    Place sum{0, 0};
    double weights = 0;  // uneven, as others may cross in the middle
    for (std::size_t i = 0; i < part.size(); ++i) {
      const double weight = 1 + 0.37 * static_cast<double>(i);
      sum = sum + part[i] * weight;
      weights += weight;
    }
    return sum * (1 / weights);
  }

  /// What is known in that part of the triangle.
  Known& GetKnownNear(const Place& place) {
    const auto getIndex = [](double value, double low, double size) {
      return static_cast<int>(std::clamp((value - low) / size * NbParts, 0.0, NbParts - 1.0));
    };
    return _known[getIndex(place.x, _low.x, _size)][getIndex(place.y, _low.y, _size)];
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
    _segments.push_back(
        {ends[0], ends[1], _owner._mesh.labels.Get(triangle) * (isFrontLeft ? 1 : -1), number, !isTouching});
  }

  /// Calls `visit` for all segments that cross the line of the way near it, but for one: t is 0 at the start
  /// of the way and 1 at its end.
  template <class Visitor>
  void ForEachCrossing(const Place& from, const Place& to, int excluded, const Visitor& visit) {
    const Place way = to - from;
    const double square = Dot(way, way);
    _grid->ForEachNear(from, to, [&](int i) {
      const Segment& segment = _segments[i];
      const double ofA = Cross(way, segment.a - from), ofB = Cross(way, segment.b - from);
      if ((ofA >= 0) == (ofB >= 0) || i == excluded) return;
      const Place meeting = segment.a + (segment.b - segment.a) * (ofA / (ofA - ofB)) - from;
      visit(Dot(meeting, way) / square, segment.jump * (ofB > ofA ? 1 : -1));
    });
  }

  bool IsFree(WindingPair change) const {
    return std::any_of(_around.begin(), _around.end(),
                       [change](WindingPair pair) { return HoldsNothing(pair + change); });
  }

  /// Walks from the place at this share of the segment, where the pairs are known, to both of its ends.
  bool IsCoveredAlong(int number, double share) {
    const Segment& segment = _segments[number];
    const Place along = segment.b - segment.a;
    const double square = Dot(along, along), length = std::sqrt(square), noise = _noise / length;
    WindingPair losses, allLosses;
    for (std::vector<Event>& events : _events) events.clear();
    _grid->ForEachNear(segment.a, segment.b, [&](int i) {
      if (i == number) return;
      const Segment& other = _segments[i];
      const Place toA = other.a - segment.a, toB = other.b - segment.a;
      const double ofA = Cross(along, toA), ofB = Cross(along, toB);
      // On the same line, it may lie on either side all the way.
      if (std::abs(ofA) <= _noise * length && std::abs(ofB) <= _noise * length &&
          std::max(Dot(along, toA), Dot(along, toB)) > 0 &&
          std::min(Dot(along, toA), Dot(along, toB)) < square)
        losses = losses + GetLosses(other.jump) + GetLosses(other.jump * -1);
      if ((ofA >= 0) == (ofB >= 0)) return;
      const double t = Dot(toA + (toB - toA) * (ofA / (ofA - ofB)), along) / square;
      if (t < -noise || t > 1 + noise) return;
      const bool isAhead = t > share;
      const WindingPair change = other.jump * ((ofB > ofA) == isAhead ? 1 : -1);
      // What covers less comes early, and what covers more comes late.
      const bool rises = change.solid >= 0 && change.blocks >= 0,
                 falls = change.solid <= 0 && change.blocks <= 0;
      _events[isAhead].push_back({std::abs(t - share) + (rises ? noise : falls ? -noise : 0), change});
      allLosses = allLosses + GetLosses(change);
    });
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
  int _u, _v;                        ///< the axes across which the triangle is seen
  static constexpr int NbParts = 8;  ///< along each axis
  Place _low;
  double _size;  ///< of the square around the triangle
  Place _start;
  std::array<std::array<Known, NbParts>, NbParts> _known;  ///< by part of that square
  std::vector<Segment> _segments;
  std::optional<Grid> _grid;
  std::vector<char> _isCellCovered;
  std::vector<WindingPair> _around;  ///< the pairs beside a segment
  /// On the way back to the start of a segment, and on to its end.
  std::array<std::vector<Event>, 2> _events;
};

CoveredContacts::CoveredContacts(const BlockMesh& mesh, const WindingProbe& probe, const Contacts& contacts,
                                 ThreadMode mode)
    : _mesh(mesh),
      _probe(probe),
      _contacts(contacts),
      _mode(mode),
      _first(mesh.triangles.size() + 1),
      _starts(mesh.triangles.size()) {
  constexpr double Noise = 1e-12;  // of the coordinates
  for (const QORMathPoint& p : mesh.points)
    for (int k = 0; k < 3; ++k) _noise = std::max(_noise, Noise * std::abs(p[k]));

  for (const NonTolerantContactInfo& contact : contacts)
    for (const auto& side : contact.sides) ++_first[side.number];
  int sum = 0;
  for (int& first : _first) first = sum += first;
  _contactsOf.resize(sum);
  for (int i = static_cast<int>(contacts.size()) - 1; i >= 0; --i)
    for (const auto& side : contacts[i].sides) _contactsOf[--_first[side.number]] = i;
  ForEachTriangle([this](int triangle) { _starts[triangle] = FindStart(triangle); });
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

CoveredContacts::Start CoveredContacts::FindStart(int triangle) const {
  // Among triangles in one plane the pairs behind this one are not the same everywhere.
  const auto first = _contactsOf.begin() + _first[triangle], end = _contactsOf.begin() + _first[triangle + 1];
  if (std::any_of(first, end, [this](int contact) { return _contacts[contact].GetNbPoints() > 2; }))
    return {};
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
    const auto isHome = [&](int contact) { return GetHome(contact) == triangle; };
    const auto first = _contactsOf.begin() + _first[triangle],
               end = _contactsOf.begin() + _first[triangle + 1];
    if (!_starts[triangle].isKnown || std::none_of(first, end, isHome)) return;
    Plane plane(*this, triangle);
    for (int i = 0; i < plane.GetNbSegments(); ++i)
      if (const int contact = plane.GetContact(i); isHome(contact)) isCovered[contact] = plane.IsCovered(i);
  });
  return isCovered;
}

}  // namespace Poly::FPOffset
