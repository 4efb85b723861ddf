#include "PolyGrowRegions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

const double SinLeastTurn = std::sin(0.05);  ///< a small sphere turns by 3 degrees in its second direction
/// A small region whose points lie off their form by more than rounding has to turn by 17 degrees.
const double CosLeastRoughTurn = std::cos(0.3);
constexpr int PatientSeeds = 200;  ///< so many may fail in a row before some are skipped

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
           std::abs(_mesh.normals[t] * _mesh.normals[next.triangle]) < Mesh::CosSame;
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
    for (double before = 1e300, now = farthest(); now > _mesh.GetTolerance() / 100 && now < before / 2;) {
      if (!form.FitTo(_points)) break;
      before = std::exchange(now, farthest());
    }
    return farthest() <= Mesh::MostRounding;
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
        turns |= std::abs(normal * _mesh.normals[seed]) < Mesh::CosSame;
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

  /// The free triangles on the form that hang together with the seed. Returns their area; when that exceeds
  /// `mostArea`, some may be missing.
  double Grow(int seed, const PolyForm& form, double wider, std::vector<int>& region,
              double mostArea = std::numeric_limits<double>::infinity()) {
    region.clear();
    if (!_mesh.IsOn(seed, form, wider)) return 0;
    ++_round;
    _mark[seed] = _round;
    region.push_back(seed);
    double area = 0;
    for (std::size_t i = 0; i < region.size() && area <= mostArea; ++i) {
      area += _mesh.areas[region[i]];
      for (const Neighbour& next : _mesh.neighbours[region[i]]) {
        if (!next.isSmooth || _mesh.regionOf[next.triangle] || _mark[next.triangle] == _round) continue;
        _mark[next.triangle] = _round;
        if (_mesh.IsOn(next.triangle, form, wider)) region.push_back(next.triangle);
      }
    }
    return area;
  }

  /// Fits the form to its region and grows it again, unless that would lose triangles. Tells how many are
  /// new.
  std::size_t Improve(int seed, PolyForm& form, std::vector<int>& region) {
    CollectPoints(region);
    PolyForm better = form;
    if (!better.FitTo(_points)) return 0;
    Grow(seed, better, 1, _larger);
    if (_larger.size() < region.size()) return 0;
    form = better;
    region.swap(_larger);
    return region.size() - _larger.size();
  }

  /// Grows the form, fits it to what it reached, and goes on as long as that leads much farther.
  void Try(int seed, PolyForm form) {
    Grow(seed, form, 1, _region);
    if (_region.size() < 3 && form.kind != QORPolyGeometricForm::Plane) return;
    std::size_t gain;
    do gain = Improve(seed, form, _region);
    while (gain > _region.size() / 8);
    _triedForms.push_back(form);
    _tried.insert(_tried.end(), _region.begin(), _region.end());
    if (_region.size() > _best.size() + _best.size() / 8 && IsTrue(seed, form)) {
      _best = _region;
      _bestForm = form;
      _bestMayGrow = gain > 0;
    }
  }

  bool IsExact(const PolyForm& form) const {
    return std::ranges::all_of(_region, [&](int t) {
      return std::ranges::all_of(_mesh.corners[t], [&](int point) {
        return std::abs(form.DistanceTo(_mesh.positions[point])) <= _mesh.rounding;
      });
    });
  }
  /// Whether the region ends where the form does, and not just where the tolerance is used up: then a wider
  /// one hardly finds more. Where the form runs on into something that comes close to it, the region keeps
  /// only what lies on the form but for rounding, if that is nearly all.
  bool EndsAbruptly(int seed, const PolyForm& form) {
    constexpr double LeastShare = 0.9;
    const double area = AreaOf(_region), mostArea = area / LeastShare;
    if (IsExact(form) || Grow(seed, form, Mesh::Wider, _larger, mostArea) <= mostArea) return true;
    if (Grow(seed, form, 1 / Mesh::Wider, _larger) < LeastShare * area) return false;
    _region.swap(_larger);
    return true;
  }

  /// Whether a flat region is much larger than the free facets that it runs on into. Otherwise it may be a
  /// strip of something curved.
  bool StandsOut() const {
    constexpr double FacetTriangles = 2;
    const double mostArea = AreaOf(_region) / (FacetTriangles * Mesh::UnlikeAreas);
    return std::ranges::all_of(_region, [&](int t) {
      return std::ranges::all_of(_mesh.neighbours[t], [&](const Neighbour& next) {
        return !next.isSmooth || _mesh.regionOf[next.triangle] || _mesh.areas[next.triangle] <= mostArea ||
               std::ranges::find(_region, next.triangle) != _region.end();
      });
    });
  }

  /// Whether a curved form turns on beside the largest triangle of its region. Otherwise that is a flat side,
  /// whose corners lie on a circle with those of the chamfers beside it.
  bool TurnsOn(const PolyForm& form) const {
    const int largest = *std::ranges::max_element(_region, {}, [&](int t) { return _mesh.areas[t]; });
    QORMathVector normals[3];  // of the form, without that at an apex
    int nbNormals = 0;
    double squareWithin = 0;  // of the chord between unit normals, which grows with the angle
    for (int i = 0; i < 3; ++i) {
      if (_mesh.IsApex(largest, i, form)) continue;
      normals[nbNormals] = form.GetNormalAt(_mesh.Corner(largest, i));
      for (int j = 0; j < nbNormals; ++j)
        squareWithin = std::max(squareWithin, (normals[nbNormals] - normals[j]).SquareNorm());
      ++nbNormals;
    }
    const double leastSquare = squareWithin / 4;  // half as far
    const auto liesBeside = [&](int t, int i) {
      const QORMathVector normal = form.GetNormalAt(_mesh.Corner(t, i));
      return !_mesh.IsApex(t, i, form) &&
             std::all_of(normals, normals + nbNormals, [&](const QORMathVector& other) {
               return (normal - other).SquareNorm() > leastSquare;
             });
    };
    return std::ranges::any_of(
        _region, [&](int t) { return liesBeside(t, 0) || liesBeside(t, 1) || liesBeside(t, 2); });
  }

  /// Whether the region is more than a place where some surface comes close to the form.
  bool IsTrue(int seed, const PolyForm& form) {
    const bool isPlane = form.kind == QORPolyGeometricForm::Plane;
    if (!(isPlane ? StandsOut() : TurnsOn(form)) || !EndsAbruptly(seed, form)) return false;
    if (isPlane || _region.size() >= Mesh::LeastLarge) return true;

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
    if (std::abs(farthest * first) > (IsExact(form) ? Mesh::CosLeastTurn : CosLeastRoughTurn) ||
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

}  // namespace

void Poly::GrowRegions(PolySegmentedMesh& mesh) {
  Grower grower(mesh);
  grower.GrowFromSeeds([](int) { return true; });
  // A form may have failed because it ran on into a neighbour that has a region of its own by now.
  grower.GrowFromSeeds([&](int t) {
    return std::ranges::any_of(mesh.neighbours[t], [&](const Neighbour& next) {
      return next.isSmooth && mesh.regionOf[next.triangle];
    });
  });
}
