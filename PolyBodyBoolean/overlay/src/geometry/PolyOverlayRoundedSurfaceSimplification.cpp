// Shows the surface around the cuts to the simplifier of exact booleans, and notes what that has changed. The
// two speak different languages. The overlay has vertices in the meshes of many faces, tied to each other,
// and the simplifier one list of points and triangles. So each place gets one number, each triangle the
// direction that it had before rounding, and each face a number of its own. Edges inside a face, and points
// at which an edge of the result ends, are marked to stay. Afterwards the way back tells for each vertex onto
// which one it has gone. The cost is linear in the triangles of the surface, and n log n in those at the
// cuts.
//
// Two things are refused, since other ways to cut deal better with them: faces that lie in one plane but for
// rounding and have cut each other, and *films*, shells no thicker than rounding.

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>

#include "PolyBoolean3DRoundedPoints.h"
#include "PolyBoolean3DSimplifier.h"
#include "PolyDisjointSets.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayRoundedSurface.h"
#include "QORAssert.h"
#include "QORPolyCell.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

using Poly::Boolean3D::CutSurface;

namespace {

bool IsGone(const std::array<int, 3>& corners) {
  return corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0];
}

/// Returns true for a vertex that may lie on an edge of the result.
bool MayBeOnEdge(const QORPolyOverlayFace& face, int vertex) {
  return face.GetTip(vertex) || face.vertexCells->Find(vertex);
}

bool IsOnBodyVertex(const QORPolyOverlayFace& face, int vertex) {
  QORPolyCell* const cell = face.vertexCells->Find(vertex);
  return cell && cell->CastToVertex();
}

/// Returns a key that is the same for all vertices which the overlay has tied to this one.
Tip GetClusterKey(const QORPolyOverlayCell& cell, int vertex) {
  QORPolyOverlayTip* const tip = cell.GetTip(vertex);
  return tip ? Tip(GetMinTip(tip)) : MakeTipKey(&cell, vertex);
}

}  // namespace

class RoundedSurface::Simplification {
 public:
  explicit Simplification(RoundedSurface& surface) : _surface(surface) {}

  /// Returns false if faces that lie on each other but for rounding have cut each other, or enclose a film.
  bool Run(Poly::ThreadMode mode) {
    FindParts();
    if (_near.empty()) return true;
    NumberPoints();
    DescribeTriangles();
    DescribePoints();
    if (!FindEdges() || HasFilm()) return false;
    const std::vector<Corners> before = _cut.corners;
    const std::vector<int> targets = Poly::Boolean3D::SimplifyWithinFaces(_cut, mode);
    NoteChanges(before, targets);
    return true;
  }

 private:
  /// Where the near triangles of one face stand.
  struct Range {
    std::size_t begin, end;
  };

  /// A side of a near triangle, which begins at that corner.
  struct Side {
    int low, high;  ///< its ends
    int face;
    unsigned cell;
    bool isOnEdge;
    std::size_t triangle;
    int corner;
    auto operator<=>(const Side&) const = default;
  };

  const Part& GetPart(std::size_t i) const { return _surface._parts[_near[i]]; }
  template <class Visit>
  void ForEachFace(const Visit& visit) const {
    for (Range range{0, 0}; range.begin < _near.size(); range.begin = range.end) {
      const QORPolyOverlayFace* const face = GetPart(range.begin).face;
      while (range.end < _near.size() && GetPart(range.end).face == face) ++range.end;
      visit(*face, range);
    }
  }

  /// Takes the triangles that were cut, and those at their corners.
  void FindParts() {
    const auto& parts = _surface._parts;
    _isTouched.resize(_surface._points.size());
    for (std::size_t i = 0; i < parts.size(); ++i)
      for (const int corner : _surface._corners[i]) _isTouched[corner] |= parts[i].isCut;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (std::ranges::none_of(_surface._corners[i], [&](int corner) { return _isTouched[corner]; }))
        continue;
      _near.push_back(static_cast<int>(i));
      parts[i].face->mesh->GetTriangle(parts[i].triangle, _vertices.emplace_back().data());
    }
  }

  /// Gives numbers to the points of these triangles. Where two vertices of one face have been rounded to one
  /// position, points that the overlay has not tied stay two.
  void NumberPoints() {
    std::vector<std::pair<const QORPolyOverlayFace*, int>> seen(_surface._points.size());
    std::vector<char> isShared(_surface._points.size());
    for (std::size_t i = 0; i < _near.size(); ++i)
      for (int k = 0; k < 3; ++k) {
        const int place = _surface._corners[_near[i]][k];
        const std::pair vertex(GetPart(i).face, _vertices[i][k]);
        if (seen[place].first == vertex.first && seen[place] != vertex) isShared[place] = true;
        seen[place] = vertex;
      }

    std::vector<int> numbers(_surface._points.size(), -1);
    std::map<std::pair<int, Tip>, int> numbersOfShared;
    for (std::size_t i = 0; i < _near.size(); ++i) {
      Corners& corners = _cut.corners.emplace_back();
      for (int k = 0; k < 3; ++k) {
        const QORPolyOverlayFace& face = *GetPart(i).face;
        const int place = _surface._corners[_near[i]][k], vertex = _vertices[i][k];
        int& number =
            isShared[place]
                ? numbersOfShared.try_emplace({place, GetClusterKey(face, vertex)}, -1).first->second
                : numbers[place];
        if (number < 0) {
          number = static_cast<int>(_places.size());
          _places.push_back(place);
          _vertexAt.push_back({&face, vertex});
        }
        corners[k] = number;
      }
    }
  }

  void DescribeTriangles() {
    std::vector<QORMathVector> normals;
    ForEachFace([&](const QORPolyOverlayFace& face, Range range) {
      // All pieces of a triangle have its direction, but rounding may have turned the thin ones over.
      normals.assign(face.mesh->GetMaxTriangleIndex() + 1, {});
      const auto normalAt = [&](std::size_t i) -> QORMathVector& {
        return normals[face.GetOriginTriangle(GetPart(i).triangle)];
      };
      for (std::size_t i = range.begin; i < range.end; ++i) {
        const auto& [a, b, c] = _surface._corners[_near[i]];
        const auto& points = _surface._points;
        normalAt(i) += (points[b] - points[a]) ^ (points[c] - points[a]);
      }
      for (std::size_t i = range.begin; i < range.end; ++i) {
        const bool isTurned = GetPart(i).isTurned;
        const QORMathVector direction = normalAt(i).Normalized();
        _cut.directions.push_back(isTurned ? -direction : direction);
        _cut.faces.push_back(2 * static_cast<int>(face.id) + isTurned);
        if (isTurned)
          std::swap(_cut.corners[i][1], _cut.corners[i][2]), std::swap(_vertices[i][1], _vertices[i][2]);
      }
    });
  }

  void DescribePoints() {
    for (const int place : _places) _cut.points.push_back({_surface._points[place], {}, true, false});
    for (std::size_t i = 0; i < _near.size(); ++i)
      for (int k = 0; k < 3; ++k) {
        const QORPolyOverlayFace& face = *GetPart(i).face;
        CutSurface::Point& point = _cut.points[_cut.corners[i][k]];
        point.mayGo = point.mayGo && GetPart(i).isCut;
        point.isEnd = point.isEnd || IsOnBodyVertex(face, _vertices[i][k]);
        const Poly::Exact::Point* const exact = face.exact ? face.exact->Find(_vertices[i][k]) : nullptr;
        if (!exact || point.rounded != QORMathVector()) continue;
        const Poly::Exact::IntervalCoordinates bounds = exact->GetIntervalCoordinates();
        for (int axis = 0; axis < 3; ++axis) point.rounded[axis] = bounds[axis].lower != bounds[axis].upper;
      }
  }

  /// Finds the edges that lie within one face, and the points at which a border between two faces passes from
  /// one cell of an operand to another: there an edge of the result ends. Returns false if such a border is
  /// only there because two faces that lie on each other but for rounding have cut each other.
  bool FindEdges() {
    std::vector<Side> sides;
    for (std::size_t i = 0; i < _near.size(); ++i)
      for (int k = 0; k < 3; ++k) {
        const QORPolyOverlayFace& face = *GetPart(i).face;
        int a = _vertices[i][k], b = _vertices[i][(k + 1) % 3];
        const auto [low, high] = std::minmax<int>(_cut.corners[i][k], _cut.corners[i][(k + 1) % 3]);
        if (!MayBeOnEdge(face, a) || !MayBeOnEdge(face, b)) continue;
        const QORPolyOverlayCell* const owner = face.GetOwnerOfBar(a, b);
        sides.push_back({low, high, _cut.faces[i], owner->id, owner != &face, i, k});
      }
    std::ranges::sort(sides);
    std::vector<std::tuple<int, int, unsigned>> cells;  // of a point, in a face
    for (auto first = sides.begin(); first != sides.end();) {
      const auto end = std::find_if(first, sides.end(), [&](const Side& side) {
        return side.low != first->low || side.high != first->high;
      });
      if (first->face != end[-1].face) {
        if (end - first == 2 && HaveCutWithinRounding(*first, end[-1])) return false;
        for (; first != end; ++first)
          for (const int point : {first->low, first->high})
            cells.push_back({point, first->face, first->cell});
      } else if (first->isOnEdge) {
        _cut.innerEdges.push_back({first->low, first->high});
        _cut.points[first->low].isEnd = _cut.points[first->high].isEnd = true;
      }
      first = end;
    }
    std::ranges::sort(cells);
    for (std::size_t i = 1; i < cells.size(); ++i) {
      const auto& [point, face, cell] = cells[i];
      const auto& [lastPoint, lastFace, lastCell] = cells[i - 1];
      if (point == lastPoint && face == lastFace && cell != lastCell) _cut.points[point].isEnd = true;
    }
    return true;
  }

  /// Returns true if the two triangles of a border have cut each other, although their planes are the same
  /// but for rounding.
  bool HaveCutWithinRounding(const Side& side, const Side& other) const {
    const QORMathVector &normal = _cut.directions[side.triangle],
                        &otherNormal = _cut.directions[other.triangle];
    const bool haveDirections = normal * otherNormal != 0;  // a triangle that has lost its area has none
    return haveDirections && (normal ^ otherNormal).Norm() <= GetAngleOfRounding() && IsInsideOrigin(side) &&
           IsInsideOrigin(other);
  }
  /// Returns true if the triangles on both sides were cut from one.
  bool IsInsideOrigin(const Side& side) const {
    const QORPolyOverlayFace& face = *GetPart(side.triangle).face;
    const Corners& vertices = _vertices[side.triangle];
    int first = 0, second = 0;
    return SUCCEEDED(face.mesh->GetTriangleNeighborsOfBar(vertices[side.corner],
                                                          vertices[(side.corner + 1) % 3], first, second)) &&
           first != 0 && second != 0 && face.GetOriginTriangle(first) == face.GetOriginTriangle(second);
  }

  /// Returns true if a whole shell is no thicker than rounding. Solids that touch leave such ones.
  bool HasFilm() const {
    struct Shell {
      double volume = 0, area = 0;
      bool isWhole = true;  ///< all triangles at its points are near
    };
    const Poly::Boolean3D::RoundedPoints points(_cut.points);
    Poly::DisjointSets sets(static_cast<int>(points.Size()));
    for (const auto& [a, b, c] : _cut.corners) {
      sets.Unite(a, b);
      sets.Unite(a, c);
    }
    std::vector<Shell> shells(points.Size());
    for (const auto& [a, b, c] : _cut.corners) {
      const int first = sets.Find(a);
      Shell& shell = shells[first];
      const QORMathVector normal = points.NormalOf(a, b, c);
      shell.volume += normal * points.Between(first, a) / 6;
      shell.area += normal.Norm() / 2;
      for (const int point : {a, b, c}) shell.isWhole = shell.isWhole && _isTouched[_places[point]];
    }
    for (std::size_t i = 0; i < shells.size(); ++i)
      if (const auto& [volume, area, isWhole] = shells[i];
          isWhole && area > 0 && 2 * std::fabs(volume) <= area * points[static_cast<int>(i)].slack)
        return true;
    return false;
  }

  void NoteChanges(const std::vector<Corners>& before, const std::vector<int>& targets) {
    std::vector<Place> places(_places.size());
    ForEachFace([&](const QORPolyOverlayFace& face, Range range) {
      for (std::size_t i = range.begin; i < range.end; ++i)
        for (int k = 0; k < 3; ++k) places[before[i][k]] = {&face, _vertices[i][k]};
      const auto vertexAt = [&](int point) {
        QOR_ASSERT(places[point].face == &face);
        return places[point].vertex;
      };
      Changes changes;
      for (std::size_t i = range.begin; i < range.end; ++i) {
        for (int k = 0; k < 3; ++k)
          if (const int point = before[i][k], vertex = _vertices[i][k];
              targets[point] != point && MayBeOnEdge(face, vertex)) {
            changes.vertices.Insert(vertex, vertexAt(targets[point]));
            _surface._targets.Insert(GetClusterKey(face, vertex), _vertexAt[targets[point]]);
          }
        const Corners& corners = _cut.corners[i];
        if (corners == before[i]) continue;
        Corners vertices = {};
        if (!IsGone(corners))
          for (int k = 0; k < 3; ++k) vertices[k] = vertexAt(corners[k]);
        if (GetPart(i).isTurned) std::swap(vertices[1], vertices[2]);
        changes.triangles.Insert(GetPart(i).triangle, vertices);
        for (int k = 0; k < 3; ++k)
          _surface._corners[_near[i]][k] = IsGone(corners) ? -1 : _places[corners[k]];
        _surface._parts[_near[i]].isUnproven = true;
      }
      if (!changes.triangles.IsEmpty()) _surface._changes.Insert(face.id, std::move(changes));
    });
  }

  RoundedSurface& _surface;
  std::vector<int> _near;          ///< their numbers among the parts of the surface
  std::vector<Corners> _vertices;  ///< of these triangles, in their faces
  std::vector<char> _isTouched;    ///< by point of the surface: a triangle at it was cut
  CutSurface _cut;
  // By point of `_cut`:
  std::vector<int> _places;      ///< the point of the surface
  std::vector<Place> _vertexAt;  ///< one of its vertices
};

bool RoundedSurface::Simplify(Poly::ThreadMode mode) {
  Weld(mode);
  return Simplification(*this).Run(mode);
}

const RoundedSurface::Place* RoundedSurface::FindTarget(const QORPolyOverlayCell& cell, int vertex) const {
  return _targets.IsEmpty() ? nullptr : _targets.Find(GetClusterKey(cell, vertex));
}

}  // namespace PolyOverlay
