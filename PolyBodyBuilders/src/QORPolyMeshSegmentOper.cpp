#include "QORPolyMeshSegmentOper.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <span>

#include "PolyFreeParts.h"
#include "PolyGrowRegions.h"

using namespace Poly::Builders;

namespace {

using Mesh = PolySegmentedMesh;
using Neighbour = Mesh::Neighbour;

const double CosTangent = std::cos(0.01);   ///< forms that meet at less have no crease there
const double CosFineTurn = std::cos(0.05);  ///< between the facets of a fine mesh
constexpr std::size_t LeastStrips = 6;      ///< so many in a row are no faces of their own
constexpr double LeastContact = 0.2;        ///< the share of its border that a strip has with the next one
constexpr double LeastSurrounded = 0.6;     ///< the share of its border along which an island runs on
constexpr std::size_t LeastRoughFace = 8;   ///< fewer triangles may be a crumb of a rough surface
constexpr double LeastAbsorbed =
    0.5;  ///< more than this share of their border crumbs have with what takes them
constexpr std::size_t MostNarrowRows = 6;  ///< of quadrangles across a narrow region

/// Takes back the regions that are there by chance, and finds one for every triangle.
class Completion {
 public:
  explicit Completion(Mesh& mesh) : _mesh(mesh) {}

  void Run() {
    DissolveStrips();
    NumberTheRest();
    // What lay between islands may be one next.
    for (int round = 0; round < 2 && DissolveIslands(); ++round) NumberTheRest();
    while (AbsorbCrumbs(false) || AbsorbCrumbs(true)) {
    }
    PlaceNeedles();
  }

 private:
  struct Extent {
    std::size_t nbTriangles = 0, nbSides = 0;  ///< the latter on its border
    double area = 0, border = 0;
    bool IsNarrow() const { return nbTriangles <= MostNarrowRows * nbSides; }
  };

  QORPolyGeometricForm::Kind KindOf(int region) const { return _mesh.forms[region - 1].kind; }

  /// `act(t, side, length)` for each side on the border of a region.
  template <class Act>
  void ForEachBorderSide(Act act) const {
    for (int t = 0; t < _mesh.Size(); ++t)
      for (int side = 0; side < 3 && _mesh.regionOf[t]; ++side)
        if (const int next = _mesh.neighbours[t][side].triangle;
            next < 0 || _mesh.regionOf[next] != _mesh.regionOf[t])
          act(t, side, _mesh.Corner(t, side).DistanceTo(_mesh.Corner(t, (side + 1) % 3)));
  }

  std::vector<Extent> MeasureRegions() const {
    std::vector<Extent> extents(_mesh.forms.size() + 1);
    for (int t = 0; t < _mesh.Size(); ++t) {
      ++extents[_mesh.regionOf[t]].nbTriangles;
      extents[_mesh.regionOf[t]].area += _mesh.areas[t];
    }
    ForEachBorderSide([&](int t, int, double length) {
      ++extents[_mesh.regionOf[t]].nbSides;
      extents[_mesh.regionOf[t]].border += length;
    });
    return extents;
  }

  /// A long row of strips of like size that lie alongside each other at slight creases is one larger free
  /// surface. So is a row of short cylinders whose axes turn from one to the next, as along a bent rounding.
  void DissolveStrips() {
    const std::vector<Extent> extents = MeasureRegions();
    std::map<std::pair<int, int>, double> creases;  // their lengths, by the regions beside them
    ForEachBorderSide([&](int t, int side, double length) {
      const Neighbour& next = _mesh.neighbours[t][side];
      if (!next.isSmooth || _mesh.regionOf[next.triangle] < _mesh.regionOf[t]) return;
      const int one = _mesh.regionOf[t], other = _mesh.regionOf[next.triangle];
      const PolyForm &form = _mesh.forms[one - 1], &otherForm = _mesh.forms[other - 1];
      const QORMathPoint& corner = _mesh.Corner(t, side);
      const bool isCrease = std::abs(form.GetNormalAt(corner) * otherForm.GetNormalAt(corner)) < CosTangent;
      const bool isBend = KindOf(one) == QORPolyGeometricForm::Cylinder &&
                          KindOf(other) == QORPolyGeometricForm::Cylinder &&
                          std::abs(form.direction * otherForm.direction) < CosTangent;
      if (isCrease || isBend) creases[{one, other}] += length;
    });
    Poly::DisjointSets rows(static_cast<int>(extents.size()));
    for (const auto& [regions, length] : creases) {
      const auto [one, other] = regions;
      const auto [smaller, larger] = std::minmax(extents[one].area, extents[other].area);
      if ((KindOf(one) == QORPolyGeometricForm::Plane) == (KindOf(other) == QORPolyGeometricForm::Plane) &&
          larger <= Mesh::UnlikeAreas * smaller &&
          length > LeastContact * std::max(extents[one].border, extents[other].border))
        rows.Unite(one, other);
    }
    std::vector<std::size_t> lengths(extents.size());
    for (const int row : rows.FindAll()) ++lengths[row];
    Dissolve([&](int region) { return lengths[rows.Find(region)] >= LeastStrips; });
  }

  /// Whether the side parts two narrow curved regions as the rings of a torus are parted, in either
  /// direction: along an arc, and with hardly a turn.
  bool LiesBetweenBands(int t, int side, const std::vector<Extent>& extents) const {
    const int next = _mesh.neighbours[t][side].triangle;
    if (_mesh.areas[next] > Mesh::UnlikeAreas * _mesh.areas[t]) return false;
    const QORMathVector along = (_mesh.Corner(t, (side + 1) % 3) - _mesh.Corner(t, side)).Normalized();
    int nbCylinders = 0;
    for (const int region : {_mesh.regionOf[t], _mesh.regionOf[next]}) {
      if (!region || !extents[region].IsNarrow() || KindOf(region) == QORPolyGeometricForm::Plane)
        return false;
      if (KindOf(region) != QORPolyGeometricForm::Cylinder) continue;
      if (std::abs(along * _mesh.forms[region - 1].direction) > 0.5) return false;
      ++nbCylinders;
    }
    // A short pin with a coarse round end is none.
    return std::abs(_mesh.normals[t] * _mesh.normals[next]) >
           (nbCylinders == 1 ? CosFineTurn : Mesh::CosLeastTurn);
  }

  /// A small or narrow region that runs on into free forms nearly all around, with triangles like
  /// theirs, is a piece of them; so is a band among other bands of something turned. Then the free forms are
  /// dissolved, too, to be numbered anew.
  bool DissolveIslands() {
    const std::vector<Extent> extents = MeasureRegions();
    const auto isFree = [&](int region) { return region && KindOf(region) == QORPolyGeometricForm::Other; };
    std::vector<double> runsOn(extents.size());  // along such a length
    ForEachBorderSide([&](int t, int side, double length) {
      const auto [next, isSmooth] = _mesh.neighbours[t][side];
      if (isSmooth && _mesh.areas[t] <= Mesh::UnlikeAreas * _mesh.areas[next] &&
          (isFree(_mesh.regionOf[next]) || LiesBetweenBands(t, side, extents)))
        runsOn[_mesh.regionOf[t]] += length;
    });
    const auto isIsland = [&](int region) {
      const Extent& extent = extents[region];
      return !isFree(region) && (extent.nbTriangles < Mesh::LeastLarge || extent.IsNarrow()) &&
             runsOn[region] > LeastSurrounded * extent.border;
    };
    bool any = false;
    for (int region = 1; region < std::ssize(extents); ++region) any |= isIsland(region);
    if (any) Dissolve([&](int region) { return isFree(region) || isIsland(region); });
    return any;
  }

  /// Makes the triangles of some regions free again.
  template <class Test>
  void Dissolve(Test test) {
    std::vector<int> numbers(_mesh.forms.size() + 1);
    std::vector<PolyForm> forms;
    for (int region = 1; region < static_cast<int>(numbers.size()); ++region) {
      if (test(region)) continue;
      forms.push_back(_mesh.forms[region - 1]);
      numbers[region] = static_cast<int>(forms.size());
    }
    for (int& region : _mesh.regionOf) region = numbers[region];
    _mesh.forms = std::move(forms);
  }

  /// Each part of the rest is a free form, unless it consists of a few flat sides: those are regions of their
  /// own.
  void NumberTheRest() {
    std::vector<bool> isFree(_mesh.Size());
    for (int t = 0; t < _mesh.Size(); ++t) isFree[t] = !_mesh.regionOf[t];
    // As a rule the second round dissolves what the first one did.
    if (isFree != _wasFree) _freeParts = Poly::FindFreeParts(_mesh);
    _wasFree = std::move(isFree);
    const Poly::DisjointSets& parts = _freeParts;
    std::vector<std::vector<int>> members(_mesh.Size());  // by the first triangle of the part
    for (int t = 0; t < _mesh.Size(); ++t)
      if (!_mesh.regionOf[t] && !_mesh.IsNeedle(t)) members[parts.Find(t)].push_back(t);
    for (std::vector<int>& part : members) {
      if (part.empty()) continue;
      const std::size_t nbForms = _mesh.forms.size();
      if (CutIntoFlatSides(part, parts)) continue;
      _mesh.forms.resize(nbForms);
      _mesh.forms.emplace_back();
      for (const int t : part) _mesh.regionOf[t] = static_cast<int>(nbForms) + 1;
    }
  }

  /// Gives each flat side of a part a region, beginning with the largest triangle. Returns false if that part
  /// is no row of flat sides: there are too many of them, or they are the strips of a coarse round. Changes
  /// the order of the triangles.
  bool CutIntoFlatSides(std::vector<int>& part, const Poly::DisjointSets& parts) {
    const auto isLater = [&](int a, int b) {
      return std::pair(_mesh.areas[a], b) < std::pair(_mesh.areas[b], a);
    };
    std::ranges::make_heap(part, isLater);  // as a rule only a few are needed in order
    std::vector<int> side;
    std::vector<double> areas;
    const std::size_t firstForm = _mesh.forms.size();
    for (auto last = part.end(); last != part.begin(); --last) {
      const int first = part.front();
      std::ranges::pop_heap(part.begin(), last, isLater);
      if (_mesh.regionOf[first]) continue;
      if (areas.size() + 1 == LeastStrips) return false;
      _mesh.forms.push_back(PolyForm::Plane(_mesh.Corner(first, 0), _mesh.normals[first]));
      const int region = static_cast<int>(_mesh.forms.size());
      side.assign(1, first);
      _mesh.regionOf[first] = region;
      for (std::size_t i = 0; i < side.size(); ++i)
        for (const Neighbour& next : _mesh.neighbours[side[i]])
          if (next.isSmooth && !_mesh.regionOf[next.triangle] &&
              (parts.Find(next.triangle) == parts.Find(first) || _mesh.IsNeedle(next.triangle)) &&
              _mesh.IsOn(next.triangle, _mesh.forms.back())) {
            _mesh.regionOf[next.triangle] = region;
            side.push_back(next.triangle);
          }
      areas.push_back(0);
      for (const int t : side) {
        areas.back() += _mesh.areas[t];
        if (_mesh.IsNeedle(t)) _mesh.regionOf[t] = 0;  // it only led from one triangle to the next
      }
    }
    return !IsRound(areas, std::span(_mesh.forms).subspan(firstForm));
  }

  /// Whether flat sides are the strips of something round: three or more, of like size, and no two parallel,
  /// as the bends all go one way.
  static bool IsRound(const std::vector<double>& areas, std::span<const PolyForm> planes) {
    const auto [smallest, largest] = std::ranges::minmax(areas);
    if (areas.size() < 3 || largest > Mesh::UnlikeAreas * smallest) return false;
    for (std::size_t i = 0; i < planes.size(); ++i)
      for (std::size_t j = 0; j < i; ++j)
        if (std::abs(planes[i].direction * planes[j].direction) > CosTangent) return false;
    return true;
  }

  /// A few triangles that a rough surface turns away from their neighbours are no face. They go to the free
  /// form that has most of their border, if its triangles are like theirs: a small flat side of a designed
  /// part lies among larger ones, or ends at other forms as well. With `together`, crumbs that lie side by
  /// side go as one. All go at once, so that the order does not matter.
  bool AbsorbCrumbs(bool together) {
    const std::vector<Extent> extents = MeasureRegions();
    const auto isCrumb = [&](int region) {
      return region && extents[region].nbTriangles < LeastRoughFace &&
             (KindOf(region) == QORPolyGeometricForm::Plane || KindOf(region) == QORPolyGeometricForm::Other);
    };
    const auto regionBeyond = [&](int t, int side) {
      const int next = _mesh.neighbours[t][side].triangle;
      return next < 0 ? 0 : _mesh.regionOf[next];
    };
    Poly::DisjointSets groups(static_cast<int>(extents.size()));
    if (together)
      ForEachBorderSide([&](int t, int side, double) {
        if (isCrumb(_mesh.regionOf[t]) && isCrumb(regionBeyond(t, side)))
          groups.Unite(_mesh.regionOf[t], regionBeyond(t, side));
      });
    std::vector<std::size_t> sizes(extents.size());
    for (int region = 1; region < std::ssize(extents); ++region)
      sizes[groups.Find(region)] += extents[region].nbTriangles;

    std::vector<double> around(extents.size());
    std::map<std::pair<int, int>, double> borders;  // of groups with free forms
    ForEachBorderSide([&](int t, int side, double length) {
      const int group = groups.Find(_mesh.regionOf[t]), other = regionBeyond(t, side);
      if (!isCrumb(_mesh.regionOf[t]) || groups.Find(other) == group) return;
      around[group] += length;
      if (!other || isCrumb(other) || KindOf(other) != QORPolyGeometricForm::Other) return;
      const auto [smaller, larger] =
          std::minmax(_mesh.areas[t], _mesh.areas[_mesh.neighbours[t][side].triangle]);
      if (larger <= Mesh::UnlikeAreas * smaller) borders[{group, other}] += length;
    });
    std::vector<int> into(extents.size());
    for (const auto& [regions, length] : borders)  // only one can have more than half
      if (sizes[regions.first] < LeastRoughFace && length > LeastAbsorbed * around[regions.first])
        into[regions.first] = regions.second;
    if (std::ranges::all_of(into, [](int region) { return region == 0; })) return false;
    for (int& region : _mesh.regionOf)
      if (const int taker = into[groups.Find(region)]) region = taker;
    Dissolve([&](int region) { return into[groups.Find(region)] != 0; });  // there is nothing left of these
    return true;
  }

  /// Needles belong to what lies across their longest side, or else across any side. All that are next to a
  /// region go at once, so that the order does not matter.
  void PlaceNeedles() {
    const auto regionBeside = [&](int t) {
      double largestSquare = -1;
      int region = 0;
      for (int side = 0; side < 3; ++side) {
        const int next = _mesh.neighbours[t][side].triangle;
        const double square = _mesh.Corner(t, side).SquareDistanceTo(_mesh.Corner(t, (side + 1) % 3));
        if (next < 0 || !_mesh.regionOf[next] || square <= largestSquare) continue;
        largestSquare = square;
        region = _mesh.regionOf[next];
      }
      return region;
    };
    std::vector<std::pair<int, int>> front, next;  // needles and their regions
    std::vector<bool> isMet(_mesh.Size());
    const auto place = [&] {
      while (!front.empty()) {
        for (const auto& [t, region] : front) _mesh.regionOf[t] = region;
        next.clear();
        for (const auto& placed : front)
          for (const Neighbour& beside : _mesh.neighbours[placed.first]) {
            const int t = beside.triangle;
            if (t < 0 || _mesh.regionOf[t] || isMet[t]) continue;
            isMet[t] = true;
            next.emplace_back(t, regionBeside(t));
          }
        front.swap(next);
      }
    };
    for (int t = 0; t < _mesh.Size(); ++t)
      if (const int region = _mesh.regionOf[t] ? 0 : regionBeside(t)) front.emplace_back(t, region);
    place();
    for (int t = 0; t < _mesh.Size(); ++t) {
      if (_mesh.regionOf[t]) continue;
      _mesh.forms.emplace_back();  // nothing but needles here
      front.assign(1, {t, static_cast<int>(_mesh.forms.size())});
      place();
    }
  }

  Mesh& _mesh;
  // Of the last time that the rest was numbered.
  std::vector<bool> _wasFree;
  Poly::DisjointSets _freeParts;
};

}  // namespace

void QORPolyMeshSegmentOper::Run(const QORIPolyMesh& mesh, std::span<const int> points,
                                 Poly::DisjointSets& partition, QORPolySegmentLayer* segments) {
  PolySegmentedMesh segmented(mesh, points);
  Poly::GrowRegions(segmented);
  Completion(segmented).Run();

  partition = Poly::DisjointSets(mesh.GetMaxTriangleIndex() + 1);
  std::vector<int> members(segmented.forms.size());  // one triangle of each region
  for (int t = 0; t < segmented.Size(); ++t) {
    int& member = members[segmented.regionOf[t] - 1];
    if (!member) member = segmented.triangles[t];
    partition.Unite(member, segmented.triangles[t]);
  }
  for (std::size_t i = 0; segments && i < members.size(); ++i)
    segments->SetGeometricForm(partition.Find(members[i]),
                               segmented.frame.ToModel(segmented.forms[i]).GetGeometricForm());
}
