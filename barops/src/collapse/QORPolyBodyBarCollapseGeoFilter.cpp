#include <array>
#include <cmath>

#include "QORPolyBodyBarCollapseFilterSet.h"

namespace {

/// See `QORPolyBodyBarCollapse::Filter::CreateGeoFilter`.
class QORPolyBodyBarCollapseGeoFilter final : public QORPolyBodyBarCollapse::Filter {
 public:
  QORPolyBodyBarCollapseGeoFilter(double normalAngle, double featureAngle, double shapeAngle)
      : _normalCosine(std::cos(normalAngle)),
        _featureCosine(std::cos(featureAngle)),
        _shapeSine(std::sin(shapeAngle)) {}

  bool IsVertexLock(int, const QORPolyCell& cell) override { return cell.GetDimension() == 0; }

  bool IsEligibleBarToCollapse(const QORIPolyBodyBarCache::Bar_Data& bar, bool keepFirst, double ratio,
                               const QORMathPoint& point) override {
    const bool moves = BarOps::Moves(keepFirst, ratio), isOnEdge = bar.cell && bar.cell->CastToEdge();
    const auto passes = [&](const QORPolyFace& face, int survivor, int removed) {
      if (!keepFirst) std::swap(survivor, removed);
      _mesh = face.GetMesh();
      if (!_mesh) return false;
      ReadStar(removed, _atRemoved);
      if (!StaysInShape(_atRemoved, survivor, point)) return false;
      ReadStar(survivor, _atSurvivor);
      if (moves && !StaysInShape(_atSurvivor, removed, point)) return false;
      const int nbCommon = CountCommonNeighbors();
      if (nbCommon > (isOnEdge ? 1 : 2) || WouldDoubleATriangle()) return false;
      if (!isOnEdge && WouldChangeABareBorder(removed, nbCommon)) return false;
      if (isOnEdge || !(_featureCosine > -1)) return true;
      return IsSmooth(_atRemoved, survivor) && (!moves || IsSmooth(_atSurvivor, removed));
    };
    return BarOps::HoldsInAllFaces(bar, passes) && !BarOps::WouldPinchAcrossFaces(bar);
  }

 private:
  /// A triangle around a vertex, by the corners after and before that vertex.
  struct Wedge {
    int after, before;
  };
  /// A vertex with its triangles.
  struct Star {
    QORMathPoint center;
    std::vector<Wedge> wedges;
  };

  QORMathPoint PositionOf(int vertex) const {
    QORMathPoint position;
    _mesh->GetVertexPosition(vertex, position);
    return position;
  }

  void ReadStar(int vertex, Star& star) {
    star.center = PositionOf(vertex);
    star.wedges.clear();
    _mesh->GetTriangleNeighborsOfVertex(vertex, _triangles);
    for (const int triangle : _triangles) {
      int a, b, c;
      _mesh->GetTriangle(triangle, a, b, c);
      star.wedges.push_back(a == vertex ? Wedge{b, c} : b == vertex ? Wedge{c, a} : Wedge{a, b});
    }
  }

  /// More of them than the bar has triangles would pinch the surface: the link condition.
  int CountCommonNeighbors() {
    const auto list = [](const Star& star, std::vector<int>& neighbors) {
      neighbors.clear();
      for (const Wedge& wedge : star.wedges) {
        neighbors.push_back(wedge.after);
        neighbors.push_back(wedge.before);
      }
      std::sort(neighbors.begin(), neighbors.end());
      neighbors.erase(std::unique(neighbors.begin(), neighbors.end()), neighbors.end());
    };
    list(_atSurvivor, _ofSurvivor);
    list(_atRemoved, _ofRemoved);
    return static_cast<int>(std::ranges::count_if(
        _ofRemoved, [this](int vertex) { return std::ranges::binary_search(_ofSurvivor, vertex); }));
  }

  /// The link condition on a border of the mesh that has no edge to guard it: the collapse would join two
  /// stretches of it, close a hole, or leave nothing of a triangle that has no neighbour.
  bool WouldChangeABareBorder(int removed, int nbCommon) const {
    const bool areBothOnBorder =
        _ofSurvivor.size() > _atSurvivor.wedges.size() && _ofRemoved.size() > _atRemoved.wedges.size();
    if (!areBothOnBorder) return false;
    const auto countTrianglesTo = [](const Star& star, int other) {
      return std::ranges::count_if(
          star.wedges, [other](const Wedge& wedge) { return wedge.after == other || wedge.before == other; });
    };
    if (countTrianglesTo(_atSurvivor, removed) != 1 || nbCommon != 1) return true;
    const int apex = *std::ranges::find_first_of(_ofSurvivor, _ofRemoved);
    return countTrianglesTo(_atSurvivor, apex) == 1 && countTrianglesTo(_atRemoved, apex) == 1;
  }

  /// As on a tetrahedron, whose next collapse would leave nothing.
  bool WouldDoubleATriangle() const {
    return std::ranges::any_of(_atRemoved.wedges, [this](const Wedge& wedge) {
      const auto isMirror = [&](const Wedge& other) {
        return other.after == wedge.before && other.before == wedge.after;
      };
      return std::ranges::binary_search(_ofSurvivor, wedge.after) &&
             std::ranges::any_of(_atSurvivor.wedges, isMirror);
    });
  }

  /// Whether the triangles that do not vanish with the bar to `other` allow that their centre goes to
  /// `point`.
  bool StaysInShape(const Star& star, int other, const QORMathPoint& point) const {
    return std::ranges::all_of(star.wedges, [&](const Wedge& wedge) {
      if (wedge.after == other || wedge.before == other) return true;
      const QORMathPoint b = PositionOf(wedge.after), c = PositionOf(wedge.before);
      const QORMathVector before = (b - star.center) ^ (c - star.center), after = (b - point) ^ (c - point);
      const double dot = before * after;
      if (!(dot > 0 && dot * dot > before.SquareNorm() * after.SquareNorm() * _normalCosine * _normalCosine))
        return false;
      const QORMathVector sides[] = {b - star.center, c - b, star.center - c};
      return IsOpen(sides[0], sides[1]) && IsOpen(sides[1], sides[2]) && IsOpen(sides[2], sides[0]);
    });
  }

  bool IsOpen(const QORMathVector& u, const QORMathVector& v) const {
    return (u ^ v).SquareNorm() > u.SquareNorm() * v.SquareNorm() * _shapeSine;
  }

  /// Whether fewer than two of the bars at the centre are sharp, not counting the one to `other`. Sorts the
  /// star into a fan that begins there.
  bool IsSmooth(Star& star, int other) const {
    std::vector<Wedge>& wedges = star.wedges;
    int nbSharp = 0, wanted = other;
    QORMathVector previous;
    for (auto place = wedges.begin(); place != wedges.end() && nbSharp < 2; ++place) {
      const auto found =
          std::find_if(place, wedges.end(), [wanted](const Wedge& wedge) { return wedge.after == wanted; });
      std::iter_swap(place, found != wedges.end()     ? found
                            : place == wedges.begin() ? place
                                                      : wedges.end() - 1);
      const QORMathVector normal =
          (PositionOf(place->after) - star.center) ^ (PositionOf(place->before) - star.center);
      nbSharp += place != wedges.begin() && IsSharp(previous, normal);
      previous = normal;
      wanted = place->before;
    }
    return !wedges.empty() && nbSharp < 2;
  }

  /// Whether the angle between two normals of any length is at least the feature angle.
  bool IsSharp(const QORMathVector& p, const QORMathVector& q) const {
    const double dot = p * q;
    if (_featureCosine * dot < 0) return dot < 0;
    const double sign = dot > 0 ? 1 : -1;
    if (dot == 0 && _featureCosine > 0) return true;
    return !(sign * dot * dot > sign * _featureCosine * _featureCosine * p.SquareNorm() * q.SquareNorm());
  }

  const double _normalCosine, _featureCosine, _shapeSine;

  // Of the test under way.
  const QORIPolyMesh* _mesh = nullptr;
  Star _atSurvivor, _atRemoved;
  QORRawCollint _triangles;
  std::vector<int> _ofSurvivor, _ofRemoved;
};

}  // namespace

QORPolyBodyBarCollapse::Filter* QORPolyBodyBarCollapse::Filter::CreateGeoFilter(double normalAngle,
                                                                                double featureAngle,
                                                                                double shapeAngle) {
  return new QORPolyBodyBarCollapseGeoFilter(normalAngle, featureAngle, shapeAngle);
}
