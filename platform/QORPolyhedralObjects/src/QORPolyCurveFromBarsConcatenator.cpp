#include "QORPolyCurveFromBarsConcatenator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <unordered_map>

#include "JoinBars.h"
#include "QORPolyCurveListIterator.h"
#include "QORPolyLine.h"

/// Finds points by a grid whose cells are much wider than the tolerance, so that most searches end in one
/// cell; without a tolerance, by their exact coordinates.
struct QORPolyCurveFromBarsConcatenator::Points {
  double tolerance;
  std::vector<QORMathPoint> all;
  std::vector<int> next;                          // in the same cell; -1 at the end
  std::unordered_map<std::uint64_t, int> newest;  // cell -> last point

  static std::uint64_t Mix(std::uint64_t hash, double coordinate) {
    std::uint64_t bits;
    coordinate += 0.0;  // -0 and 0 are one
    std::memcpy(&bits, &coordinate, sizeof bits);
    hash = (hash ^ bits) * 0x9e3779b97f4a7c15u;
    return hash ^ hash >> 32;
  }
  static std::uint64_t Cell(double x, double y, double z) { return Mix(Mix(Mix(0, x), y), z); }

  int Find(const QORMathPoint& p) {
    int found = -1;
    const auto search = [&](std::uint64_t cell) {
      const auto entry = newest.find(cell);
      for (int i = entry == newest.end() ? -1 : entry->second; i >= 0; i = next[i])
        if ((found < 0 || i < found) && (all[i] == p || all[i].DistanceTo(p) <= tolerance)) found = i;
    };
    std::uint64_t own;
    if (tolerance > 0) {
      // What lies within the tolerance is in one of at most two cells along each axis.
      const auto cell = [&](double coordinate) { return std::floor(coordinate / (16 * tolerance)); };
      own = Cell(cell(p.x), cell(p.y), cell(p.z));
      double cells[3][2];
      int nbCells[3];
      for (int axis = 0; axis < 3; ++axis) {
        cells[axis][0] = cell(p[axis] - tolerance), cells[axis][1] = cell(p[axis] + tolerance);
        nbCells[axis] = cells[axis][0] == cells[axis][1] ? 1 : 2;
      }
      for (int i = 0; i < nbCells[0]; ++i)
        for (int j = 0; j < nbCells[1]; ++j)
          for (int k = 0; k < nbCells[2]; ++k) search(Cell(cells[0][i], cells[1][j], cells[2][k]));
    } else {
      own = Cell(p.x, p.y, p.z);
      search(own);
    }
    if (found >= 0) return found;
    all.push_back(p);
    const int added = static_cast<int>(all.size()) - 1;
    const auto [entry, first] = newest.try_emplace(own, added);
    next.push_back(first ? -1 : std::exchange(entry->second, added));
    return added;
  }
};

QORPolyCurveFromBarsConcatenator::QORPolyCurveFromBarsConcatenator(double tolerance)
    : _points(new Points{tolerance, {}, {}, {}}) {}
QORPolyCurveFromBarsConcatenator::~QORPolyCurveFromBarsConcatenator() = default;

HRESULT QORPolyCurveFromBarsConcatenator::AddBar(const QORMathPoint& from, const QORMathPoint& to) {
  if (!from.IsFinite() || !to.IsFinite()) return E_INVALIDARG;
  const int a = _points->Find(from), b = _points->Find(to);
  if (a != b) _bars.push_back(std::minmax(a, b));
  return S_OK;
}

std::vector<zul::SharedPtr<QORIPolyCurve>> QORPolyCurveFromBarsConcatenator::GetCurves() const {
  std::vector<zul::SharedPtr<QORIPolyCurve>> curves;
  for (const BarChain& chain : JoinBars(_bars, [](int, int, int) { return true; })) {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const int point : chain.points) line->AppendVertex(_points->all[point]);
    line->SetClosed(chain.isRing);
    curves.push_back(line);
  }
  return curves;
}

std::unique_ptr<QORIPolyCurveIterator> QORPolyCurveFromBarsConcatenator::GetCurveFactory() const {
  return std::make_unique<QORPolyCurveListIterator>(GetCurves());
}
