#include "FPOffsetWindingProbe.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace Poly::FPOffset {

namespace {

constexpr int NbCells = 128;  // along each side of the plane

// Three directions at right angles.
const QORMathVector Along = QORMathVector(0.3517, 0.2171, 0.9106).Normalized();
const QORMathVector AcrossX = (Along ^ QORMathVector(0.6113, -0.7629, 0.2104)).Normalized();
const QORMathVector AcrossY = Along ^ AcrossX;

}  // namespace

WindingProbe::Seen WindingProbe::See(const QORMathPoint& point) {
  const QORMathVector v = point.ToVector();
  return {v * AcrossX, v * AcrossY, v * Along};
}

double WindingProbe::GetSide(const Seen& a, const Seen& b, const Seen& place) {
  if (b < a) return -GetSide(b, a, place);
  return (b.x - a.x) * (place.y - a.y) - (b.y - a.y) * (place.x - a.x);
}

double WindingProbe::GetSeenArea(const Triangle& t) { return ((t[1] - t[0]) ^ (t[2] - t[0])) * Along; }

WindingProbe::WindingProbe(const BlockMesh& mesh, WindingPair outside) : _outside(outside) {
  double size = 0;
  for (std::size_t t = 1; t < mesh.triangles.size(); ++t) {
    const Corners& v = mesh.triangles[t];
    if (v[0] == 0) continue;
    _triangles.push_back({{See(mesh.points[v[0]]), See(mesh.points[v[1]]), See(mesh.points[v[2]])},
                          mesh.labels.Get(static_cast<int>(t))});
    for (const Seen& s : _triangles.back().corners)
      size = std::max({size, std::abs(s.x), std::abs(s.y), std::abs(s.depth)});
  }
  _noise = 4096 * std::numeric_limits<double>::epsilon() * size;
  File();
}

int WindingProbe::GetCell(double value, double low) const {
  return static_cast<int>(std::clamp((value - low) / _cellSize, 0.0, NbCells - 1.0));
}

void WindingProbe::File() {
  _cells.resize(NbCells * NbCells);
  if (_triangles.empty()) return;
  _lowX = _lowY = std::numeric_limits<double>::max();
  double highX = -_lowX, highY = -_lowY;
  for (const SeenTriangle& triangle : _triangles)
    for (const Seen& s : triangle.corners) {
      _lowX = std::min(_lowX, s.x), highX = std::max(highX, s.x);
      _lowY = std::min(_lowY, s.y), highY = std::max(highY, s.y);
    }
  _cellSize = std::max({highX - _lowX, highY - _lowY, _noise}) / NbCells;

  for (int number = 0; number < std::ssize(_triangles); ++number) {
    const auto& [a, b, c] = _triangles[number].corners;
    const double turn = GetSide(a, b, c) < 0 ? -1 : 1;
    const int firstX = GetCell(std::min({a.x, b.x, c.x}) - _noise, _lowX);
    const int lastX = GetCell(std::max({a.x, b.x, c.x}) + _noise, _lowX);
    const int firstY = GetCell(std::min({a.y, b.y, c.y}) - _noise, _lowY);
    const int lastY = GetCell(std::max({a.y, b.y, c.y}) + _noise, _lowY);
    for (int y = firstY; y <= lastY; ++y)
      for (int x = firstX; x <= lastX; ++x) {
        // A square is clear when its circle lies behind a side. The circle is drawn a little too large.
        const Seen middle{_lowX + (x + 0.5) * _cellSize, _lowY + (y + 0.5) * _cellSize, 0};
        const double radius = 0.75 * _cellSize;
        const auto isClear = [&](const Seen& from, const Seen& to) {
          return turn * GetSide(from, to, middle) < -radius * std::hypot(to.x - from.x, to.y - from.y);
        };
        if (!isClear(a, b) && !isClear(b, c) && !isClear(c, a)) _cells[y * NbCells + x].push_back(number);
      }
  }
}

WindingProbe::Answer WindingProbe::Ask(const Triangle& piece, WindingPair label) const {
  const Seen place = See(GetMiddle(piece));
  WindingPair beyond = _outside, near, losses;
  for (const int number : _cells[GetCell(place.y, _lowY) * NbCells + GetCell(place.x, _lowX)]) {
    const auto& [a, b, c] = _triangles[number].corners;
    const double ofC = GetSide(a, b, place), ofA = GetSide(b, c, place), ofB = GetSide(c, a, place);
    const bool runsAlong = ofA >= 0 && ofB >= 0 && ofC >= 0;
    if (!runsAlong && !(ofA < 0 && ofB < 0 && ofC < 0)) continue;
    const double sum = ofA + ofB + ofC;
    if (sum == 0) continue;
    const double depth =
        (ofA * (a.depth - place.depth) + ofB * (b.depth - place.depth) + ofC * (c.depth - place.depth)) / sum;
    const Seen u{b.x - a.x, b.y - a.y, b.depth - a.depth}, v{c.x - a.x, c.y - a.y, c.depth - a.depth};
    const double slope =
        std::hypot(u.y * v.depth - u.depth * v.y, u.depth * v.x - u.x * v.depth) / std::abs(sum);
    const WindingPair change = _triangles[number].label * (runsAlong ? 1 : -1);
    if (depth > _noise * (1 + slope)) {
      beyond = beyond + change;
    } else if (depth >= -_noise * (1 + slope)) {
      near = near + change;
      losses = losses + GetLosses(change);
    }
  }
  // Alone at its place, the piece is all that changes there.
  const bool runsAlong = GetSeenArea(piece) > 0;
  const WindingPair change = label * (runsAlong ? 1 : -1), before = beyond + change;
  const bool isClear = near == change;
  if (!isClear) losses = losses + GetLosses(change) + GetLosses(change * -1);  // it may not be among them
  return {runsAlong ? beyond : before, runsAlong ? before : beyond, isClear, !HoldsNothing(beyond + losses)};
}

}  // namespace Poly::FPOffset
