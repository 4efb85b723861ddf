#include "QORPolyMeshSegmentOper.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyForm.h"
#include "PolyUnion.h"
#include "QORMathBox.h"

namespace {

const double CosSharp = std::cos(0.61);   ///< facets that turn by more than 35 degrees meet at an edge
const double CosOnForm = std::cos(0.44);  ///< between a facet and the form at its corners, 25 degrees at most
const double CosSame = std::cos(0.0035);  ///< facets that turn by less than 0.2 degrees lie in one plane
constexpr std::size_t LeastPlane = 8;     ///< fewer triangles may be a strip of something curved
constexpr std::size_t LeastLarge = 200;   ///< smaller curved regions must turn by ...
const double CosLeastTurn = std::cos(0.17);  ///< ... 10 degrees, ...
const double SinLeastTurn = std::sin(0.05);  ///< ... and spheres by 3 degrees across that

class Segmentation {
 public:
  explicit Segmentation(QORPolyDecoMeshBars& mesh) : _mesh(mesh), _nbTriangles(mesh.triangles.size()) {
    MeasureTriangles();
    FindNeighbours();
  }

  void Run(std::vector<QORPolyGeometricForm>& forms) {
    std::vector<bool> isHopeless(_nbTriangles);
    for (const int seed : GetSeeds()) {
      if (_regionOf[seed] || isHopeless[seed] || IsNeedle(seed)) continue;
      if (!GrowBest(seed)) {
        // Whatever true form is close has triangles farther from here to begin with.
        for (const int t : _tried) isHopeless[t] = true;
        for (const Neighbour& next : _neighbours[seed])
          if (next.isSmooth) isHopeless[next.triangle] = true;
        continue;
      }
      _forms.push_back(_bestForm);
      for (const int t : _best) _regionOf[t] = static_cast<int>(_forms.size());
    }
    DissolveStrips();
    NumberTheRest();
    for (int t = 0; t < _nbTriangles; ++t) _mesh.triangles[t].face = _regionOf[t];
    for (const PolyForm& form : _forms) forms.push_back(form.GetGeometricForm());
  }

 private:
  struct Neighbour {
    int triangle = -1;  ///< -1: none, or more than one
    bool isSmooth = false;
  };

  const QORMathPoint& Corner(int t, int i) const {
    return _mesh.positions[_mesh.points[_mesh.triangles[t].vertices[i]]];
  }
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
    // Coordinates may have gone through single precision.
    _tolerance = 1e-5 * box.GetDiagonal().Norm() + std::ldexp(largest, -20);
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

  void FindNeighbours() {
    _neighbours.resize(_nbTriangles);
    const PolyBarTriangles table(_mesh.NbVertices(), _mesh.triangles,
                                 [&](const auto& triangle) { return _mesh.PointsOf(triangle); });
    table.ForEachBar([&](int, int, std::span<const PolyBarTriangles::Side> sides) {
      if (sides.size() != 2) return;
      const PolyBarTriangles::Side &a = sides[0], &b = sides[1];
      // Two that run the same way along the bar have opposite normals for the same surface.
      const double turn = _normals[a.triangle] * _normals[b.triangle] * (a.isForward == b.isForward ? -1 : 1);
      const bool isSmooth = turn >= CosSharp || IsNeedle(a.triangle) || IsNeedle(b.triangle);
      _neighbours[a.triangle][a.corner] = {b.triangle, isSmooth};
      _neighbours[b.triangle][b.corner] = {a.triangle, isSmooth};
    });
    _regionOf.assign(_nbTriangles, 0);
    _mark.assign(_nbTriangles, 0);
  }

  /// All triangles, ordered by where they lie.
  std::vector<int> GetSeeds() const {
    std::vector<std::pair<QORMathPoint, int>> centers(_nbTriangles);
    for (int t = 0; t < _nbTriangles; ++t) {
      // The same sum in whatever order the corners stand.
      std::array<QORMathPoint, 3> corners{Corner(t, 0), Corner(t, 1), Corner(t, 2)};
      const auto isBefore = [](const QORMathPoint& p, const QORMathPoint& q) {
        return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
      };
      std::sort(corners.begin(), corners.end(), isBefore);
      centers[t] = {corners[0] + corners[1] + corners[2], t};
    }
    std::sort(centers.begin(), centers.end(), [](const auto& a, const auto& b) {
      return std::tie(a.first.x, a.first.y, a.first.z, a.second) <
             std::tie(b.first.x, b.first.y, b.first.z, b.second);
    });
    std::vector<int> seeds;
    seeds.reserve(_nbTriangles);
    for (const auto& center : centers) seeds.push_back(center.second);
    return seeds;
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
    TryCones(seed);
    TryWithNeighbours(seed, QORPolyGeometricForm::Sphere);
    if (_best.empty()) return false;
    while (Improve(seed, _bestForm, _best) > 0) {
    }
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

  void TryCones(int seed) {
    // Facets around the seed that lie in other planes.

    // Facets around the seed that lie in other planes.
    std::vector<int> turned;
    const auto addTurned = [&](int t) {
      for (int side = 0; side < 3; ++side) {
        const Neighbour& next = _neighbours[t][side];
        if (next.isSmooth && next.triangle != seed && !_regionOf[next.triangle] && !IsNeedle(next.triangle) &&
            std::find(turned.begin(), turned.end(), next.triangle) == turned.end())
          turned.push_back(next.triangle);
      }
    };
    addTurned(seed);
    for (std::size_t i = 0, nbNear = turned.size(); i < nbNear; ++i) addTurned(turned[i]);
    std::erase_if(turned, [&](int t) { return std::abs(_normals[t] * _normals[seed]) >= CosSame; });

    PolyForm form;
    int nbTries = 0;
    for (std::size_t i = 0; i < turned.size(); ++i)
      for (std::size_t j = i + 1; j < turned.size(); ++j) {
        const int a = turned[i], b = turned[j];
        if (std::abs(_normals[a] * _normals[b]) >= CosSame || WasTried(QORPolyGeometricForm::Cone, a, b) ||
            !PolyForm::Cone({Corner(seed, 0), Corner(a, 0), Corner(b, 0)},
                            {_normals[seed], Oriented(a, seed), Oriented(b, seed)}, form) ||
            !IsOn(seed, form) || !IsOn(a, form) || !IsOn(b, form))
          continue;
        Try(seed, form);
        if (++nbTries == 2)
          return;  // on a true cone the first one is right; elsewhere there is no end to them
      }
  }
  /// Whether a form of that kind led from the seed to both triangles.
  bool WasTried(QORPolyGeometricForm::Kind kind, int a, int b) const {
    return std::any_of(_triedForms.begin(), _triedForms.end(), [&](const PolyForm& form) {
      return form.kind == kind && IsOn(a, form) && IsOn(b, form);
    });
  }
  /// The normal of a triangle close to another one, turned to the same side.
  QORMathVector Oriented(int t, int other) const {
    return _normals[t] * _normals[other] < 0 ? -_normals[t] : _normals[t];
  }

  bool IsOn(int t, const PolyForm& form) const {
    QORMathVector normal;
    for (int i = 0; i < 3; ++i)
      if (std::abs(form.DistanceTo(Corner(t, i), normal)) > _tolerance ||
          (!IsNeedle(t) && std::abs(normal * _normals[t]) < CosOnForm))
        return false;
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
    _points.clear();
    const std::size_t step = 1 + region.size() / 40;
    for (std::size_t i = 0; i < region.size(); i += step)
      for (int k = 0; k < 3; ++k) _points.push_back(Corner(region[i], k));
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
    while (Improve(seed, form, _region) > _region.size() / 8) {
    }
    _triedForms.push_back(form);
    _tried.insert(_tried.end(), _region.begin(), _region.end());
    if (_region.size() > _best.size() + _best.size() / 8 && IsTrue(form)) {
      _best = _region;
      _bestForm = form;
    }
  }

  /// Whether the region is more than a place where some surface comes close to the form.
  bool IsTrue(const PolyForm& form) const {
    const bool isPlane = form.kind == QORPolyGeometricForm::Plane, isSmall = _region.size() < LeastLarge;
    if (isPlane && _region.size() < LeastPlane) return false;
    std::size_t nbClose = 0;
    QORMathVector normal;
    for (const int t : _region) {
      double farthest = 0;
      for (int i = 0; i < 3; ++i)
        farthest = std::max(farthest, std::abs(form.DistanceTo(Corner(t, i), normal)));
      nbClose += farthest <= _tolerance / 16;
    }
    if (10 * nbClose < 9 * _region.size()) return false;
    if (isPlane || !isSmall) return true;

    // A few points lie on some curved form by chance, and so does any small smooth patch, nearly.
    std::vector<int> points;
    const QORMathVector& first = _normals[_region.front()];
    QORMathVector farthest = first;
    for (const int t : _region) {
      for (const int point : _mesh.PointsOf(_mesh.triangles[t])) points.push_back(point);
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

  /// Strips of one kind that follow each other at slight turns are what a larger curved surface consists of.
  void DissolveStrips() {
    std::vector<double> area(_forms.size() + 1);
    std::vector<std::pair<int, int>> pairs;
    for (int t = 0; t < _nbTriangles; ++t) {
      area[_regionOf[t]] += _areas[t];
      for (const Neighbour& next : _neighbours[t])
        if (next.isSmooth && _regionOf[t] && _regionOf[next.triangle] &&
            _regionOf[next.triangle] != _regionOf[t])
          pairs.emplace_back(_regionOf[t], _regionOf[next.triangle]);
    }
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    std::vector<int> nbAlike(_forms.size() + 1);
    for (const auto& [region, other] : pairs)
      nbAlike[region] += _forms[region - 1].kind == _forms[other - 1].kind && area[other] * 4 > area[region];

    std::vector<int> numbers(_forms.size() + 1);
    std::vector<PolyForm> forms;
    for (std::size_t region = 1; region < numbers.size(); ++region) {
      if (nbAlike[region] > 1) continue;
      forms.push_back(_forms[region - 1]);
      numbers[region] = static_cast<int>(forms.size());
    }
    for (int& region : _regionOf) region = numbers[region];
    _forms = std::move(forms);
  }

  /// Each part of the rest without an edge in it is a region: a plane if it is one, else a free form.
  void NumberTheRest() {
    PolyUnion parts(_nbTriangles);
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
    PlaceNeedles();
  }

  /// Needles belong to what lies across their longest side, or else across any side.
  void PlaceNeedles() {
    std::vector<int> needles;
    for (int t = 0; t < _nbTriangles; ++t)
      if (!_regionOf[t]) needles.push_back(t);
    const auto sideLength = [&](int t, int side) {
      return Corner(t, side).SquareDistanceTo(Corner(t, (side + 1) % 3));
    };
    while (!needles.empty()) {
      std::vector<std::pair<int, int>> found;  // all of one round at once, so that the order does not matter
      for (const int t : needles) {
        double longest = -1;
        int region = 0;
        for (int side = 0; side < 3; ++side) {
          const int next = _neighbours[t][side].triangle;
          if (next < 0 || !_regionOf[next] || sideLength(t, side) <= longest) continue;
          longest = sideLength(t, side);
          region = _regionOf[next];
        }
        if (region) found.emplace_back(t, region);
      }
      if (found.empty()) {  // nothing else is there
        _forms.emplace_back();
        found.emplace_back(needles.front(), static_cast<int>(_forms.size()));
      }
      for (const auto& [t, region] : found) _regionOf[t] = region;
      std::erase_if(needles, [&](int t) { return _regionOf[t] != 0; });
    }
  }

  QORPolyDecoMeshBars& _mesh;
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
  std::vector<QORMathPoint> _points;
  std::vector<PolyForm> _triedForms;
  PolyForm _bestForm;
};

}  // namespace

void QORPolyMeshSegmentOper::Run(QORPolyDecoMeshBars& mesh, std::vector<QORPolyGeometricForm>& forms) {
  forms.clear();
  Segmentation(mesh).Run(forms);
}
