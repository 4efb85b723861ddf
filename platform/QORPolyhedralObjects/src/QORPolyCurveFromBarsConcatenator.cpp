#include "QORPolyCurveFromBarsConcatenator.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "JoinBars.h"
#include "PolyPointMap.h"
#include "QORCompareDoublePoints.h"
#include "QORPolyCurveListIterator.h"
#include "QORPolyLine.h"

/// Finds points by a grid whose cells are much wider than the tolerance, so that most searches end in one
/// cell; without a tolerance, by their exact coordinates. A comparator needs a sorted list instead.
struct QORPolyCurveFromBarsConcatenator::Points {
  struct IsBefore {
    const QORCompareDoublePoints* comparator;
    bool operator()(const QORMathPoint& a, const QORMathPoint& b) const {
      return comparator->Compare(a, b) < 0;
    }
  };

  double tolerance;
  std::map<QORMathPoint, int, IsBefore> sorted;
  std::vector<QORMathPoint> all = {};
  std::vector<int> newest = std::vector<int>(64, -1);  ///< by the hash of a cell; as many as a power of two
  std::vector<int> next = {};                          ///< the point before with the same hash; -1 at the end

  int& Newest(double x, double y, double z) {
    return newest[Poly::PointComparator::Hash({x, y, z}) & (newest.size() - 1)];
  }
  double Cell(double coordinate) const {
    return tolerance > 0 ? std::floor(coordinate / (16 * tolerance)) : coordinate;
  }

  int Find(const QORMathPoint& p) {
    if (sorted.key_comp().comparator) {
      const auto [entry, isNew] = sorted.try_emplace(p, static_cast<int>(all.size()));
      if (isNew) all.push_back(p);
      return entry->second;
    }
    // What lies within the tolerance is in one of at most two cells along each axis.
    double cells[3][2];
    int nbCells[3];
    for (int axis = 0; axis < 3; ++axis) {
      cells[axis][0] = Cell(p[axis] - tolerance), cells[axis][1] = Cell(p[axis] + tolerance);
      nbCells[axis] = cells[axis][0] == cells[axis][1] ? 1 : 2;
    }
    int found = -1;
    for (int x = 0; x < nbCells[0]; ++x)
      for (int y = 0; y < nbCells[1]; ++y)
        for (int z = 0; z < nbCells[2]; ++z)
          for (int i = Newest(cells[0][x], cells[1][y], cells[2][z]); i >= 0; i = next[i])
            if ((found < 0 || i < found) && (all[i] == p || all[i].DistanceTo(p) <= tolerance)) found = i;
    return found >= 0 ? found : Add(p);
  }

  int Add(const QORMathPoint& p) {
    const auto enter = [this](int i) {
      next[i] = std::exchange(Newest(Cell(all[i].x), Cell(all[i].y), Cell(all[i].z)), i);
    };
    const int added = static_cast<int>(all.size());
    all.push_back(p);
    next.push_back(-1);
    if (all.size() <= newest.size()) {
      enter(added);
    } else {
      newest.assign(2 * newest.size(), -1);
      for (int i = 0; i <= added; ++i) enter(i);
    }
    return added;
  }
};

QORPolyCurveFromBarsConcatenator::QORPolyCurveFromBarsConcatenator(double tolerance,
                                                                   const QORCompareDoublePoints* comparator)
    : _points(new Points{tolerance, decltype(Points::sorted)(Points::IsBefore{comparator})}) {}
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
