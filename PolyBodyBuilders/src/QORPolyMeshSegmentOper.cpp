#include "QORPolyMeshSegmentOper.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PolyBarTriangles.h"
#include "PolyForm.h"
#include "PolySortedMesh.h"
#include "QORMathBox.h"
#include "QORPolyIntegerSetPartition.h"

namespace {

const double CosOnForm = std::cos(0.44);  ///< between a facet and the form at its corners, 25 degrees at most
const double CosSame = std::cos(0.0035);  ///< facets that turn by less than 0.2 degrees lie in one plane
const double CosTangent = std::cos(0.01);    ///< forms that meet at less have no crease there
constexpr int LeastStrips = 6;               ///< so many in a row are no faces of their own
constexpr int PatientSeeds = 200;            ///< so many may fail in a row before some are skipped
constexpr std::size_t LeastPlane = 8;        ///< fewer triangles may be a strip of something curved
constexpr std::size_t LeastLarge = 200;      ///< smaller curved regions must turn by ...
const double CosLeastTurn = std::cos(0.17);  ///< ... 10 degrees, ...
const double SinLeastTurn = std::sin(0.05);  ///< ... and spheres by 3 degrees across that

/// The work of one run.
class Segmentation {
 public:
  /// Triangles are known by their places in `corners`.
  Segmentation(std::vector<QORMathPoint> positions, Poly::Corners corners)
      : _positions(std::move(positions)), _corners(std::move(corners)), _nbTriangles(std::ssize(_corners)) {
    MeasureTriangles();
    FindNeighbours();
  }

  void Run() {
    std::vector<bool> isHopeless(_nbTriangles);
    for (int seed = 0, nbFailures = 0; seed < _nbTriangles; ++seed) {
      if (_regionOf[seed] || isHopeless[seed] || IsNeedle(seed)) continue;
      if (!GrowBest(seed)) {
        GiveUpTried(++nbFailures, isHopeless);
        continue;
      }
      if (_bestForm.kind == QORPolyGeometricForm::Plane || _best.size() >= LeastLarge) nbFailures = 0;
      _forms.push_back(_bestForm);
      for (const int t : _best) _regionOf[t] = static_cast<int>(_forms.size());
    }
    DissolveStrips();
    NumberTheRest();
    if (DissolveIslands()) NumberTheRest();
    PlaceNeedles();
  }
  int GetRegion(int t) const { return _regionOf[t]; }
  /// That of region i is at i - 1.
  const std::vector<PolyForm>& GetForms() const { return _forms; }

 private:
  struct Neighbour {
    int triangle = -1;  ///< -1: none, or unclear
    bool isSmooth = false;
  };

  const QORMathPoint& Corner(int t, int i) const { return _positions[_corners[t][i]]; }
  bool IsNeedle(int t) const { return _normals[t] == QORMathVector(); }
  bool TurnsAt(int t, int side) const {
    const Neighbour& next = _neighbours[t][side];
    return next.isSmooth && !IsNeedle(next.triangle) &&
           std::abs(_normals[t] * _normals[next.triangle]) < CosSame;
  }

  void MeasureTriangles() {
    QORMathBox box;
    double largest = 0;
    for (int t = 0; t < _nbTriangles; ++t)
      for (int i = 0; i < 3; ++i) {
        box.AddInside(Corner(t, i));
        for (int axis = 0; axis < 3; ++axis) largest = std::max(largest, std::abs(Corner(t, i)[axis]));
      }
    const double size = box.GetDiagonal().Norm();
    // Coordinates may have gone through single precision, or through a file with few decimals.
    _tolerance =
        std::max(1e-5 * size + std::ldexp(largest, -20), std::min(16 * GetRounding(size), 5e-4 * size));
    _normals.resize(_nbTriangles);
    _areas.resize(_nbTriangles);
    for (int t = 0; t < _nbTriangles; ++t) {
      const QORMathVector a = Corner(t, 1) - Corner(t, 0), b = Corner(t, 2) - Corner(t, 1),
                          c = Corner(t, 0) - Corner(t, 2), normal = a ^ b;
      const double twiceArea = normal.Norm();
      _areas[t] = twiceArea / 2;
      // The normal of a needle means nothing.
      const double longest = std::sqrt(std::max({a.SquareNorm(), b.SquareNorm(), c.SquareNorm()}));
      if (twiceArea > _tolerance * longest) _normals[t] = normal / twiceArea;
    }
  }

  /// How far points may have been moved when their coordinates were cut off after some decimal.
  double GetRounding(double size) const {
    for (double unit = 1; unit > 1e-7 * size; unit /= 10) {
      const auto isRound = [&](double coordinate) {
        return std::abs(coordinate / unit - std::round(coordinate / unit)) < 0.01;
      };
      if (std::all_of(_positions.begin(), _positions.end(),
                      [&](const QORMathPoint& p) { return isRound(p.x) && isRound(p.y) && isRound(p.z); }))
        return unit;
    }
    return 0;
  }

  void FindNeighbours() {
    _neighbours.resize(_nbTriangles);
    const auto join = [&](const PolyBarTriangles::Side& a, const PolyBarTriangles::Side& b) {
      // Two that run the same way along the bar have opposite normals for the same surface.
      const double turn = _normals[a.triangle] * _normals[b.triangle] * (a.isForward == b.isForward ? -1 : 1);
      const bool isSmooth =
          turn >= PolyBarTriangles::CosSharp || IsNeedle(a.triangle) || IsNeedle(b.triangle);
      _neighbours[a.triangle][a.corner] = {b.triangle, isSmooth};
      _neighbours[b.triangle][b.corner] = {a.triangle, isSmooth};
    };
    PolyBarTriangles(_corners, static_cast<int>(_positions.size())).ForEachPair(join);
    _regionOf.assign(_nbTriangles, 0);
    _mark.assign(_nbTriangles, 0);
  }

  /// Whatever true form is close to what was tried in vain has triangles farther from there to begin with.
  /// The longer nothing has been found, the wider is the margin: scans would take long otherwise.
  void GiveUpTried(int nbFailures, std::vector<bool>& isHopeless) {
    ++_round;
    std::erase_if(_tried, [&](int t) { return std::exchange(_mark[t], _round) == _round; });
    const std::size_t nbTried = _tried.size();
    const double impatience = std::clamp(nbFailures / double(PatientSeeds) - 1, 0.0, 1.0);
    const double most = impatience * (2.0 * nbTried + LeastLarge);
    for (std::size_t i = 0; i < _tried.size() && (i < nbTried || _tried.size() < most); ++i)
      for (const Neighbour& next : _neighbours[_tried[i]])
        if (next.isSmooth && std::exchange(_mark[next.triangle], _round) != _round)
          _tried.push_back(next.triangle);
    for (const int t : _tried) isHopeless[t] = true;
  }

  /// Finds the largest region that holds the seed, in `_best`. Without one, `_tried` holds all triangles that
  /// the forms reached.
  bool GrowBest(int seed) {
    _best.clear();
    _tried.assign(1, seed);
    _triedForms.clear();
    Try(seed, PolyForm::Plane(Corner(seed, 0), _normals[seed]));

    // Of equally large regions the first one stays: the wall of a cylinder also fits a sphere through its
    // rims.
    TryWithNeighbours(seed, QORPolyGeometricForm::Cylinder);
    TryAround(seed, QORPolyGeometricForm::Cylinder);
    TryAround(seed, QORPolyGeometricForm::Cone);
    TryWithNeighbours(seed, QORPolyGeometricForm::Sphere);
    if (_best.empty()) return false;
    while (_bestMayGrow) _bestMayGrow = Improve(seed, _bestForm, _best) > _best.size() / 1000;
    return true;
  }
  void TryWithNeighbours(int seed, QORPolyGeometricForm::Kind kind) {
    for (int side = 0; side < 3; ++side) {
      const int next = _neighbours[seed][side].triangle;
      if (!TurnsAt(seed, side) || _regionOf[next] || WasTried(kind, next, next)) continue;
      const QORMathPoint &from = Corner(seed, side), &to = Corner(seed, (side + 1) % 3),
                         &apex = Corner(seed, (side + 2) % 3);
      QORMathPoint beyond;
      for (int i = 0; i < 3; ++i)
        if (Corner(next, i) != from && Corner(next, i) != to) beyond = Corner(next, i);
      PolyForm form;
      if (kind == QORPolyGeometricForm::Sphere
              ? PolyForm::Sphere({from, to, apex, beyond}, form)
              : PolyForm::Cylinder(from, apex, beyond, _normals[seed], _normals[next], form))
        Try(seed, form);
    }
  }

  /// Tries what fits all triangles around the seed at once: coordinates need not be precise for that, nor
  /// facets run along the axis. Close to the end of a form only a smaller neighbourhood belongs to it.
  void TryAround(int seed, QORPolyGeometricForm::Kind kind) {
    for (const std::size_t nbTriangles : {24, 8}) {
      if (!GatherAround(seed, nbTriangles)) return;
      PolyForm form;
      if (!PolyForm::Around(kind, _points, _onFacets, _facetNormals, form)) continue;
      const auto farthest = [&] {
        double distance = 0;
        for (const QORMathPoint& point : _points)
          distance = std::max(distance, std::abs(form.DistanceTo(point)));
        return distance;
      };
      for (double before = 1e300, now = farthest(); now > _tolerance / 100 && now < before / 2;) {
        if (!form.FitTo(_points)) break;
        before = std::exchange(now, farthest());
      }
      if (farthest() > _tolerance) continue;
      if (!WasTried(kind, seed, seed)) Try(seed, form);
      return;
    }
  }
  /// The points and normals of so many free triangles without an edge between them. False when all lie in one
  /// plane or there are too few.
  bool GatherAround(int seed, std::size_t nbTriangles) {
    ++_round;
    _mark[seed] = _round;
    std::vector<int>& found = _region;
    found.assign(1, seed);
    _facetNormals.assign(1, _normals[seed]);
    bool turns = false;
    for (std::size_t i = 0; i < found.size() && found.size() < nbTriangles; ++i)
      for (const Neighbour& next : _neighbours[found[i]]) {
        if (!next.isSmooth || _regionOf[next.triangle] || _mark[next.triangle] == _round ||
            IsNeedle(next.triangle))
          continue;
        _mark[next.triangle] = _round;
        found.push_back(next.triangle);
        const QORMathVector& normal = _normals[next.triangle];
        _facetNormals.push_back(normal * _facetNormals[i] < 0 ? -normal : normal);
        turns |= std::abs(normal * _normals[seed]) < CosSame;
      }
    if (!turns || found.size() < 6) return false;
    _onFacets.clear();
    for (const int t : found) _onFacets.push_back(Corner(t, 0));
    CollectPoints(found);
    return true;
  }
  /// The corners of the triangles, or of some of many, each once.
  void CollectPoints(const std::vector<int>& region) {
    std::vector<int>& numbers = _numbers;
    numbers.clear();
    const std::size_t step = 1 + region.size() / 50;
    for (std::size_t i = 0; i < region.size(); i += step)
      for (const int point : _corners[region[i]]) numbers.push_back(point);
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    _points.clear();
    for (const int point : numbers) _points.push_back(_positions[point]);
  }

  /// Whether a form of that kind led from the seed to both triangles.
  bool WasTried(QORPolyGeometricForm::Kind kind, int a, int b) const {
    return std::any_of(_triedForms.begin(), _triedForms.end(), [&](const PolyForm& form) {
      return form.kind == kind && IsOn(a, form) && IsOn(b, form);
    });
  }

  bool IsOn(int t, const PolyForm& form) const {
    for (int i = 0; i < 3; ++i)
      if (std::abs(form.DistanceTo(Corner(t, i))) > _tolerance) return false;
    for (int i = 0; i < 3 && !IsNeedle(t); ++i)
      if (std::abs(form.GetNormalAt(Corner(t, i)) * _normals[t]) < CosOnForm) return false;
    return true;
  }

  /// The free triangles on the form that hang together with the seed.
  void Grow(int seed, const PolyForm& form, std::vector<int>& region) {
    region.clear();
    if (!IsOn(seed, form)) return;
    ++_round;
    _mark[seed] = _round;
    region.push_back(seed);
    for (std::size_t i = 0; i < region.size(); ++i)
      for (const Neighbour& next : _neighbours[region[i]]) {
        if (!next.isSmooth || _regionOf[next.triangle] || _mark[next.triangle] == _round) continue;
        _mark[next.triangle] = _round;
        if (IsOn(next.triangle, form)) region.push_back(next.triangle);
      }
  }

  /// Fits the form to its region and grows it again, unless that would lose triangles. Tells how many are
  /// new.
  std::size_t Improve(int seed, PolyForm& form, std::vector<int>& region) {
    CollectPoints(region);
    PolyForm better = form;
    if (!better.FitTo(_points)) return 0;
    Grow(seed, better, _larger);
    if (_larger.size() < region.size()) return 0;
    form = better;
    region.swap(_larger);
    return region.size() - _larger.size();
  }

  /// Grows the form, fits it to what it reached, and goes on as long as that leads much farther.
  void Try(int seed, PolyForm form) {
    Grow(seed, form, _region);
    if (_region.size() < 3) return;
    std::size_t gain;
    do gain = Improve(seed, form, _region);
    while (gain > _region.size() / 8);
    _triedForms.push_back(form);
    _tried.insert(_tried.end(), _region.begin(), _region.end());
    if (_region.size() > _best.size() + _best.size() / 8 && IsTrue(form)) {
      _best = _region;
      _bestForm = form;
      _bestMayGrow = gain > 0;
    }
  }

  /// Whether the region is more than a place where some surface comes close to the form.
  bool IsTrue(const PolyForm& form) const {
    const bool isPlane = form.kind == QORPolyGeometricForm::Plane, isSmall = _region.size() < LeastLarge;
    if (isPlane && _region.size() < LeastPlane) return false;
    std::size_t nbClose = 0;
    for (const int t : _region) {
      double farthest = 0;
      for (int i = 0; i < 3; ++i) farthest = std::max(farthest, std::abs(form.DistanceTo(Corner(t, i))));
      nbClose += farthest <= _tolerance / 8;
    }
    if (10 * nbClose < 9 * _region.size()) return false;
    if (isPlane || !isSmall) return true;

    // A few points lie on some curved form by chance, and so does any small smooth patch, nearly.
    std::vector<int> points;
    const QORMathVector& first = _normals[_region.front()];
    QORMathVector farthest = first;
    for (const int t : _region) {
      for (const int point : _corners[t]) points.push_back(point);
      if (!IsNeedle(t) && std::abs(_normals[t] * first) < std::abs(farthest * first)) farthest = _normals[t];
    }
    std::sort(points.begin(), points.end());
    if (std::abs(farthest * first) > CosLeastTurn ||
        std::unique(points.begin(), points.end()) - points.begin() < 2 * form.GetNbFreedoms())
      return false;
    // A sphere turns in all directions; strips side by side may have their corners on one, too.
    const QORMathVector across = (first ^ farthest).Normalized();
    return form.kind != QORPolyGeometricForm::Sphere ||
           std::any_of(_region.begin(), _region.end(),
                       [&](int t) { return std::abs(_normals[t] * across) > SinLeastTurn; });
  }

  /// A long row of strips of like size that follow each other at slight creases is one larger free surface.
  void DissolveStrips() {
    const int nbRegions = static_cast<int>(_forms.size());
    std::vector<double> area(nbRegions + 1);
    for (int t = 0; t < _nbTriangles; ++t) area[_regionOf[t]] += _areas[t];
    const auto isStripBeside = [&](int t, int side) {
      const Neighbour& next = _neighbours[t][side];
      if (!next.isSmooth || !_regionOf[t] || !_regionOf[next.triangle] ||
          _regionOf[t] == _regionOf[next.triangle])
        return false;
      const int one = _regionOf[t], other = _regionOf[next.triangle];
      const PolyForm &form = _forms[one - 1], &nextForm = _forms[other - 1];
      if ((form.kind == QORPolyGeometricForm::Plane) != (nextForm.kind == QORPolyGeometricForm::Plane) ||
          area[one] > 4 * area[other] || area[other] > 4 * area[one])
        return false;
      const QORMathPoint& corner = Corner(t, side);
      return std::abs(form.GetNormalAt(corner) * nextForm.GetNormalAt(corner)) < CosTangent;
    };
    QORPolyIntegerSetPartition rows(nbRegions + 1);
    for (int t = 0; t < _nbTriangles; ++t)
      for (int side = 0; side < 3; ++side)
        if (isStripBeside(t, side)) rows.Join(_regionOf[t], _regionOf[_neighbours[t][side].triangle]);
    std::vector<int> lengths(nbRegions + 1);
    for (int region = 1; region <= nbRegions; ++region) ++lengths[rows.Find(region)];
    Dissolve([&](int region) { return lengths[rows.Find(region)] >= LeastStrips; });
  }

  /// A small curved region that runs on into free forms nearly all around is a piece of them. Then these are
  /// dissolved, too, to be numbered anew.
  bool DissolveIslands() {
    const auto isFree = [&](int region) {
      return region && _forms[region - 1].kind == QORPolyGeometricForm::Other;
    };
    std::vector<std::size_t> sizes(_forms.size() + 1);
    std::vector<double> borders(_forms.size() + 1), smooth(_forms.size() + 1);
    for (int t = 0; t < _nbTriangles; ++t) {
      const int region = _regionOf[t];
      ++sizes[region];
      for (int side = 0; side < 3; ++side) {
        const Neighbour& next = _neighbours[t][side];
        if (next.triangle >= 0 && _regionOf[next.triangle] == region) continue;
        const double length = Corner(t, side).DistanceTo(Corner(t, (side + 1) % 3));
        borders[region] += length;
        if (next.isSmooth && isFree(_regionOf[next.triangle])) smooth[region] += length;
      }
    }
    const auto isIsland = [&](int region) {
      return _forms[region - 1].kind != QORPolyGeometricForm::Plane && sizes[region] < LeastLarge &&
             2 * smooth[region] > borders[region];
    };
    bool any = false;
    for (int region = 1; region <= static_cast<int>(_forms.size()); ++region) any |= isIsland(region);
    if (any) Dissolve([&](int region) { return isFree(region) || isIsland(region); });
    return any;
  }

  /// Makes the triangles of some regions free again.
  template <class Test>
  void Dissolve(Test test) {
    std::vector<int> numbers(_forms.size() + 1);
    std::vector<PolyForm> forms;
    for (int region = 1; region < static_cast<int>(numbers.size()); ++region) {
      if (test(region)) continue;
      forms.push_back(_forms[region - 1]);
      numbers[region] = static_cast<int>(forms.size());
    }
    for (int& region : _regionOf) region = numbers[region];
    _forms = std::move(forms);
  }

  /// Each part of the rest without an edge in it is a region: a plane if it is one, else a free form.
  void NumberTheRest() {
    QORPolyIntegerSetPartition parts(_nbTriangles);
    for (int t = 0; t < _nbTriangles; ++t)
      for (const Neighbour& next : _neighbours[t])
        if (next.isSmooth && !_regionOf[t] && !_regionOf[next.triangle] && !IsNeedle(t) &&
            !IsNeedle(next.triangle))
          parts.Join(t, next.triangle);
    std::vector<int> largest(_nbTriangles, -1);
    for (int t = 0; t < _nbTriangles; ++t) {
      if (_regionOf[t] || IsNeedle(t)) continue;
      int& other = largest[parts.Find(t)];
      if (other < 0 || _areas[t] > _areas[other]) other = t;
    }
    std::vector<int> numbers(_nbTriangles);
    for (int t = 0; t < _nbTriangles; ++t) {
      if (_regionOf[t] || IsNeedle(t)) continue;
      const int part = parts.Find(t);
      if (!numbers[part]) {
        _forms.push_back(PolyForm::Plane(Corner(largest[part], 0), _normals[largest[part]]));
        numbers[part] = static_cast<int>(_forms.size());
      }
      _regionOf[t] = numbers[part];
      PolyForm& form = _forms[numbers[part] - 1];
      if (form.kind == QORPolyGeometricForm::Plane && !IsOn(t, form)) form = PolyForm();
    }
  }

  /// Needles belong to what lies across their longest side, or else across any side. All that are next to a
  /// region go at once, so that the order does not matter.
  void PlaceNeedles() {
    const auto regionBeside = [&](int t) {
      double longest = -1;
      int region = 0;
      for (int side = 0; side < 3; ++side) {
        const int next = _neighbours[t][side].triangle;
        const double length = Corner(t, side).SquareDistanceTo(Corner(t, (side + 1) % 3));
        if (next < 0 || !_regionOf[next] || length <= longest) continue;
        longest = length;
        region = _regionOf[next];
      }
      return region;
    };
    std::vector<std::pair<int, int>> front, next;  // needles and their regions
    const auto place = [&] {
      while (!front.empty()) {
        for (const auto& [t, region] : front) _regionOf[t] = region;
        next.clear();
        ++_round;
        for (const auto& placed : front)
          for (const Neighbour& beside : _neighbours[placed.first]) {
            const int t = beside.triangle;
            if (t < 0 || _regionOf[t] || _mark[t] == _round) continue;
            _mark[t] = _round;
            next.emplace_back(t, regionBeside(t));
          }
        front.swap(next);
      }
    };
    for (int t = 0; t < _nbTriangles; ++t)
      if (const int region = _regionOf[t] ? 0 : regionBeside(t)) front.emplace_back(t, region);
    place();
    for (int t = 0; t < _nbTriangles; ++t) {
      if (_regionOf[t]) continue;
      _forms.emplace_back();  // nothing but needles here
      front.assign(1, {t, static_cast<int>(_forms.size())});
      place();
    }
  }

  const std::vector<QORMathPoint> _positions;  ///< by point
  const Poly::Corners _corners;                ///< points, by triangle
  const int _nbTriangles;
  double _tolerance = 0;
  std::vector<QORMathVector> _normals;  ///< by triangle; zero for needles
  std::vector<double> _areas;
  std::vector<std::array<Neighbour, 3>> _neighbours;  ///< across the side from each corner to the next

  std::vector<int> _regionOf;  ///< by triangle; 0: free
  std::vector<PolyForm> _forms;

  std::vector<int> _mark;  ///< in which round of growing a triangle was met
  int _round = 0;
  std::vector<int> _region, _larger, _best, _tried;
  std::vector<QORMathPoint> _points, _onFacets;
  std::vector<QORMathVector> _facetNormals;
  std::vector<int> _numbers;
  std::vector<PolyForm> _triedForms;
  PolyForm _bestForm;
  bool _bestMayGrow = false;
};

}  // namespace

void QORPolyMeshSegmentOper::Run(const QORIPolyMesh& mesh, std::span<const int> points,
                                 QORPolyIntegerSetPartition& partition, QORPolySegmentLayer* segments) {
  PolySortedMesh sorted(mesh, points);
  Segmentation segmentation(std::move(sorted.positions), std::move(sorted.corners));
  segmentation.Run();
  partition = QORPolyIntegerSetPartition(mesh.GetMaxTriangleIndex() + 1);
  std::vector<int> members(segmentation.GetForms().size());  // one triangle of each region
  for (int t = 0; t < std::ssize(sorted.triangles); ++t) {
    int& member = members[segmentation.GetRegion(t) - 1];
    if (!member) member = sorted.triangles[t];
    partition.Join(member, sorted.triangles[t]);
  }
  for (std::size_t i = 0; segments && i < members.size(); ++i)
    segments->SetGeometricForm(partition.Find(members[i]), segmentation.GetForms()[i].GetGeometricForm());
}
