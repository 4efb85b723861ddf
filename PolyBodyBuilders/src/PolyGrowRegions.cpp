#include "PolyGrowRegions.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

const double CosSame = std::cos(0.0035);     ///< facets that turn by less than 0.2 degrees lie in one plane
const double SinLeastTurn = std::sin(0.05);  ///< a small sphere turns by 3 degrees in its second direction
constexpr int PatientSeeds = 200;            ///< so many may fail in a row before some are skipped
constexpr std::size_t LeastPlane = 8;        ///< fewer triangles may be a strip of something curved
constexpr double RoughTolerance = 5e-4;      ///< for models whose file has few decimals
constexpr double LeastRecognised = 0.05;     ///< of what is curved, at the usual tolerance

class Grower {
 public:
  explicit Grower(Mesh& mesh) : _mesh(mesh), _mark(mesh.Size()) {}

  template <class Test>
  void GrowFromSeeds(Test isSeed) {
    std::vector<bool> isHopeless(_mesh.Size());
    for (int seed = 0, nbFailures = 0; seed < _mesh.Size(); ++seed) {
      if (_mesh.regionOf[seed] || isHopeless[seed] || _mesh.IsNeedle(seed) || !isSeed(seed)) continue;
      if (!GrowBest(seed)) {
        GiveUpTried(++nbFailures, isHopeless);
        continue;
      }
      if (_bestForm.kind == QORPolyGeometricForm::Plane || _best.size() >= Mesh::LeastLarge) nbFailures = 0;
      _mesh.forms.push_back(_bestForm);
      for (const int t : _best) _mesh.regionOf[t] = static_cast<int>(_mesh.forms.size());
    }
  }

 private:
  bool TurnsAt(int t, int side) const {
    const Neighbour& next = _mesh.neighbours[t][side];
    return next.isSmooth && !_mesh.IsNeedle(next.triangle) &&
           std::abs(_mesh.normals[t] * _mesh.normals[next.triangle]) < CosSame;
  }

  /// Whatever true form is close to what was tried in vain has triangles farther from there to begin with.
  /// The longer nothing has been found, the wider is the margin: scans would take long otherwise.
  void GiveUpTried(int nbFailures, std::vector<bool>& isHopeless) {
    ++_round;
    std::erase_if(_tried, [&](int t) { return std::exchange(_mark[t], _round) == _round; });
    const std::size_t nbTried = _tried.size();
    const double impatience = std::clamp(nbFailures / double(PatientSeeds) - 1, 0.0, 1.0);
    const double most = impatience * (2.0 * nbTried + Mesh::LeastLarge);
    for (std::size_t i = 0; i < _tried.size() && (i < nbTried || _tried.size() < most); ++i)
      for (const Neighbour& next : _mesh.neighbours[_tried[i]])
        if (next.isSmooth && std::exchange(_mark[next.triangle], _round) != _round)
          _tried.push_back(next.triangle);
    // Much larger triangles than the seed belong to something else.
    for (const int t : _tried)
      if (_mesh.areas[t] <= Mesh::UnlikeAreas * _mesh.areas[_tried.front()]) isHopeless[t] = true;
  }

  /// Finds the largest region that holds the seed, in `_best`. Without one, `_tried` holds all triangles that
  /// the forms reached.
  bool GrowBest(int seed) {
    _best.clear();
    _tried.assign(1, seed);
    _triedForms.clear();
    Try(seed, PolyForm::Plane(_mesh.Corner(seed, 0), _mesh.normals[seed]));

    const std::size_t nbFlat = _best.empty() ? _region.size() : 0;

    // Of equally large regions the first one stays: the wall of a cylinder also fits a sphere through its
    // rims.
    TryWithNeighbours(seed, QORPolyGeometricForm::Cylinder);
    TryAround(seed, QORPolyGeometricForm::Cylinder, nbFlat);
    TryAround(seed, QORPolyGeometricForm::Cone, nbFlat);
    TryWithNeighbours(seed, QORPolyGeometricForm::Sphere);
    if (_best.empty()) return false;
    if (_bestForm.kind == QORPolyGeometricForm::Cylinder || _bestForm.kind == QORPolyGeometricForm::Cone)
      TrySphereThroughBest(seed);
    while (_bestMayGrow) _bestMayGrow = Improve(seed, _bestForm, _best) > _best.size() / 1000;
    if (_bestForm.kind == QORPolyGeometricForm::Sphere) PreferCone();
    return true;
  }
  void TryWithNeighbours(int seed, QORPolyGeometricForm::Kind kind) {
    for (int side = 0; side < 3; ++side) {
      const int next = _mesh.neighbours[seed][side].triangle;
      if (!TurnsAt(seed, side) || _mesh.regionOf[next] || WasTried(kind, next, next)) continue;
      const QORMathPoint& from = _mesh.Corner(seed, side);
      const QORMathPoint& to = _mesh.Corner(seed, (side + 1) % 3);
      const QORMathPoint& apex = _mesh.Corner(seed, (side + 2) % 3);
      QORMathPoint beyond;
      for (int i = 0; i < 3; ++i)
        if (_mesh.Corner(next, i) != from && _mesh.Corner(next, i) != to) beyond = _mesh.Corner(next, i);
      PolyForm form;
      if (kind == QORPolyGeometricForm::Sphere
              ? PolyForm::Sphere({from, to, apex, beyond}, form)
              : PolyForm::Cylinder(from, apex, beyond, _mesh.normals[seed], _mesh.normals[next], form))
        Try(seed, form);
    }
  }

  /// Tries what fits all triangles around the seed at once: coordinates need not be precise for that, nor
  /// facets run along the axis. Close to the end of a form only a smaller neighbourhood belongs to it.
  /// Where the `nbFlat` closest ones hardly turn, it takes more of them.
  void TryAround(int seed, QORPolyGeometricForm::Kind kind, std::size_t nbFlat) {
    std::size_t most = 24;
    while (!GatherAround(seed, most)) {
      if (most > nbFlat) return;
      most *= 4;
    }
    PolyForm form;
    if ((FitGathered(kind, form) || (GatherAround(seed, most / 3) && FitGathered(kind, form))) &&
        !WasTried(kind, seed, seed))
      Try(seed, form);
  }
  bool FitGathered(QORPolyGeometricForm::Kind kind, PolyForm& form) const {
    return PolyForm::Around(kind, _points, _onFacets, _facetNormals, form) && FitToPoints(form);
  }
  /// Whether the form can be brought within the tolerance of all `_points`.
  bool FitToPoints(PolyForm& form) const {
    const auto farthest = [&] {
      double distance = 0;
      for (const QORMathPoint& point : _points)
        distance = std::max(distance, std::abs(form.DistanceTo(point)));
      return distance;
    };
    for (double before = 1e300, now = farthest(); now > _mesh.tolerance / 100 && now < before / 2;) {
      if (!form.FitTo(_points)) break;
      before = std::exchange(now, farthest());
    }
    return farthest() <= _mesh.tolerance;
  }
  /// A band of a fine sphere passes for a cylinder or cone, and the seed's neighbours need not have told of
  /// the sphere: they may be taken, lie in its plane or belong to another form.
  void TrySphereThroughBest(int seed) {
    if (WasTried(QORPolyGeometricForm::Sphere, seed, _best.back())) return;
    PolyForm sphere = _bestForm.GetTouchingSphere(_mesh.Corner(seed, 0));
    CollectPoints(_best);
    if (FitToPoints(sphere)) Try(seed, sphere);
  }
  /// Any two circles about one axis lie on a sphere, but the triangles between them stand for a cone.
  void PreferCone() {
    const std::size_t step = 1 + _best.size() / 50;
    _onFacets.clear(), _facetNormals.clear();
    for (std::size_t i = 0; i < _best.size(); i += step) {
      const QORMathVector& normal = _mesh.normals[_best[i]];
      if (_mesh.IsNeedle(_best[i])) continue;
      _onFacets.push_back(_mesh.Corner(_best[i], 0));
      _facetNormals.push_back(normal * _bestForm.GetNormalAt(_onFacets.back()) < 0 ? -normal : normal);
    }
    CollectPoints(_best);
    PolyForm cone;
    if (FitGathered(QORPolyGeometricForm::Cone, cone) &&
        std::ranges::all_of(_best, [&](int t) { return _mesh.IsOn(t, cone); }))
      _bestForm = cone;
  }
  /// The points and normals of so many free triangles without an edge between them. False when all lie in one
  /// plane or there are too few.
  bool GatherAround(int seed, std::size_t nbTriangles) {
    ++_round;
    _mark[seed] = _round;
    std::vector<int>& found = _region;
    found.assign(1, seed);
    _facetNormals.assign(1, _mesh.normals[seed]);
    bool turns = false;
    for (std::size_t i = 0; i < found.size() && found.size() < nbTriangles; ++i)
      for (const Neighbour& next : _mesh.neighbours[found[i]]) {
        if (!next.isSmooth || _mesh.regionOf[next.triangle] || _mark[next.triangle] == _round ||
            _mesh.IsNeedle(next.triangle))
          continue;
        _mark[next.triangle] = _round;
        found.push_back(next.triangle);
        const QORMathVector& normal = _mesh.normals[next.triangle];
        _facetNormals.push_back(normal * _facetNormals[i] < 0 ? -normal : normal);
        turns |= std::abs(normal * _mesh.normals[seed]) < CosSame;
      }
    if (!turns || found.size() < 6) return false;
    _onFacets.clear();
    for (const int t : found) _onFacets.push_back(_mesh.Corner(t, 0));
    CollectPoints(found);
    return true;
  }
  double AreaOf(const std::vector<int>& region) const {
    double area = 0;
    for (const int t : region) area += _mesh.areas[t];
    return area;
  }
  /// The corners of the triangles, each once; of many, those of some that are spread evenly over their area.
  void CollectPoints(const std::vector<int>& region) {
    constexpr std::size_t Most = 50;
    std::vector<int>& numbers = _numbers;
    numbers.clear();
    const double step = region.size() > Most ? AreaOf(region) / Most : 0;
    double passed = step;
    for (const int t : region) {
      if ((passed += _mesh.areas[t]) < step) continue;
      passed = 0;
      for (const int point : _mesh.corners[t]) numbers.push_back(point);
    }
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    _points.clear();
    for (const int point : numbers) _points.push_back(_mesh.positions[point]);
  }

  /// Whether a form of that kind led from the seed to both triangles.
  bool WasTried(QORPolyGeometricForm::Kind kind, int a, int b) const {
    return std::any_of(_triedForms.begin(), _triedForms.end(), [&](const PolyForm& form) {
      return form.kind == kind && _mesh.IsOn(a, form) && _mesh.IsOn(b, form);
    });
  }

  /// The free triangles on the form that hang together with the seed.
  void Grow(int seed, const PolyForm& form, std::vector<int>& region) {
    region.clear();
    if (!_mesh.IsOn(seed, form)) return;
    ++_round;
    _mark[seed] = _round;
    region.push_back(seed);
    for (std::size_t i = 0; i < region.size(); ++i)
      for (const Neighbour& next : _mesh.neighbours[region[i]]) {
        if (!next.isSmooth || _mesh.regionOf[next.triangle] || _mark[next.triangle] == _round) continue;
        _mark[next.triangle] = _round;
        if (_mesh.IsOn(next.triangle, form)) region.push_back(next.triangle);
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
    // One step of a fit can leave the form just too far off.
    const auto isTrueAfterStep = [&] {
      gain += Improve(seed, form, _region);
      return IsTrue(form);
    };
    if (_region.size() > _best.size() + _best.size() / 8 && (IsTrue(form) || isTrueAfterStep())) {
      _best = _region;
      _bestForm = form;
      _bestMayGrow = gain > 0;
    }
  }

  /// Whether the region is more than a place where some surface comes close to the form.
  bool IsTrue(const PolyForm& form) const {
    const bool isPlane = form.kind == QORPolyGeometricForm::Plane,
               isSmall = _region.size() < Mesh::LeastLarge;
    if (isPlane && _region.size() < LeastPlane) return false;
    // Points that were rounded by more than the tolerance are left to the rougher one.
    const double closeness =
        std::max(_mesh.tolerance / 8, _mesh.rounding < _mesh.tolerance ? _mesh.rounding : 0);
    double close = 0;
    for (const int t : _region) {
      double farthest = 0;
      for (int i = 0; i < 3; ++i)
        farthest = std::max(farthest, std::abs(form.DistanceTo(_mesh.Corner(t, i))));
      if (farthest <= closeness) close += _mesh.areas[t];
    }
    if (close < 0.9 * AreaOf(_region)) return false;
    if (isPlane || !isSmall) return true;

    // A few points lie on some curved form by chance, and so does any small smooth patch, nearly.
    std::vector<int> points;
    const QORMathVector& first = _mesh.normals[_region.front()];
    QORMathVector farthest = first;
    for (const int t : _region) {
      for (const int point : _mesh.corners[t]) points.push_back(point);
      if (!_mesh.IsNeedle(t) && std::abs(_mesh.normals[t] * first) < std::abs(farthest * first))
        farthest = _mesh.normals[t];
    }
    std::sort(points.begin(), points.end());
    if (std::abs(farthest * first) > Mesh::CosLeastTurn ||
        std::unique(points.begin(), points.end()) - points.begin() < 2 * form.GetNbFreedoms())
      return false;
    // A sphere turns in all directions; strips side by side may have their corners on one, too.
    const QORMathVector across = (first ^ farthest).Normalized();
    return form.kind != QORPolyGeometricForm::Sphere ||
           std::any_of(_region.begin(), _region.end(),
                       [&](int t) { return std::abs(_mesh.normals[t] * across) > SinLeastTurn; });
  }

  Mesh& _mesh;
  std::vector<int> _mark;  ///< in which round of growing a triangle was met
  int _round = 0;

  // Of the current seed.
  std::vector<int> _best, _tried;
  std::vector<PolyForm> _triedForms;
  PolyForm _bestForm;
  bool _bestMayGrow = false;

  // Of the current try; kept for their memory.
  std::vector<int> _region, _larger, _numbers;
  std::vector<QORMathPoint> _points, _onFacets;
  std::vector<QORMathVector> _facetNormals;
};

void GrowOverAll(Mesh& mesh) {
  Grower grower(mesh);
  grower.GrowFromSeeds([](int) { return true; });
  // A form may have failed because it ran on into a neighbour that has a region of its own by now.
  grower.GrowFromSeeds([&](int t) {
    return std::ranges::any_of(mesh.neighbours[t], [&](const Neighbour& next) {
      return next.isSmooth && mesh.regionOf[next.triangle];
    });
  });
}

/// Whether hardly any of what is not flat lies on a form.
bool IsFree(const Mesh& mesh) {
  double recognised = 0, free = 0;
  for (int t = 0; t < mesh.Size(); ++t)
    if (const int region = mesh.regionOf[t]; !region)
      free += mesh.areas[t];
    else if (mesh.forms[region - 1].kind != QORPolyGeometricForm::Plane)
      recognised += mesh.areas[t];
  return recognised < LeastRecognised * (recognised + free);
}

}  // namespace

void Poly::GrowRegions(PolySegmentedMesh& mesh) {
  GrowOverAll(mesh);
  if (!IsFree(mesh)) return;
  // Either it is a free surface, or a file with few decimals. The numbers do not tell any more once a model
  // has been turned or scaled, but then the forms show at a rougher tolerance.
  std::vector<int> regionOf(mesh.Size());
  std::vector<PolyForm> forms;
  regionOf.swap(mesh.regionOf), forms.swap(mesh.forms);
  mesh.tolerance = RoughTolerance;
  GrowOverAll(mesh);
  if (IsFree(mesh)) regionOf.swap(mesh.regionOf), forms.swap(mesh.forms);
}
