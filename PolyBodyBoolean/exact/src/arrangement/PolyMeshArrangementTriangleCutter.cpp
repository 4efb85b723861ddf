#include "PolyMeshArrangementTriangleCutter.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "PolyExceptionHR.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORExpInterval.h"
#include "QORMathPoint2D.h"

namespace Poly::MeshArrangement {

namespace {

/// A point in the projection of the graph.
using Place = std::array<QORExpInterval, 2>;

/// In the order of the sweep: -1, +1, or 0 when the intervals do not tell.
int CompareInSweep(const Place& a, const Place& b) {
  for (int i = 0; i < 2; ++i) {
    if (a[i].upper < b[i].lower) return -1;
    if (a[i].lower > b[i].upper) return 1;
    if (a[i].lower != b[i].upper || a[i].upper != b[i].lower) return 0;  // else both are the same number
  }
  return 0;
}

/// +1 or -1, depending on the diagonal that makes a convex quadrangle Delaunay, or 0 when that is so close
/// that the graph may see it differently.
int ChooseDiagonal(const Place* const (&corners)[4]) {
  QORMathPoint2D at[4];
  for (int k = 0; k < 4; ++k)
    for (int i = 0; i < 2; ++i) at[k][i] = 0.5 * ((*corners[k])[i].lower + (*corners[k])[i].upper);
  const QORMathVector2D u = at[0] - at[3], v = at[1] - at[3], w = at[2] - at[3];
  const double determinant = u.SquareNorm() * (v ^ w) + v.SquareNorm() * (w ^ u) + w.SquareNorm() * (u ^ v);
  // The determinant has 12 products of four lengths, and another corner in place of the last doubles these.
  const double size = 2 * std::max({std::fabs(u.x), std::fabs(u.y), std::fabs(v.x), std::fabs(v.y),
                                    std::fabs(w.x), std::fabs(w.y)});
  const double doubt = 5e-14 * (size * size) * (size * size);
  if (!(doubt > DBL_MIN && std::fabs(determinant) > doubt)) return 0;
  return determinant > 0 ? 1 : -1;
}

}  // namespace

std::optional<int> TriangleCutter::FindCase(int triangle, CutEnds& ends) const {
  const std::span<const int> contacts = _contacts.GetContacts(triangle);
  if (contacts.size() != 1 || _mesh.multiplicities[triangle] == WindingPair()) return {};
  const Contact& contact = _contacts[contacts[0]];
  const int side = contact.GetSide(triangle);
  if (contact.count != 2 || contact.GetCommonEdge(side, 0, 1) >= 0) return {};

  const MeshAccess::Projection axes = _mesh.ChooseProjection(triangle);
  Place places[5];
  for (int k = 0; k < 3; ++k)
    for (int i = 0; i < 2; ++i) places[k][i] = _mesh.Corner(triangle, k)[axes[i]];
  int edges[2];
  for (int end = 0; end < 2; ++end) {
    if (contact.points[end].GetKind(side) != QORPolyIntersectionPoint::Edge) return {};
    edges[end] = contact.points[end].GetNumber(side);
    ends[end] = contact.MakePointKey(_mesh, end);
    const Exact::IntervalCoordinates at = VertexPoint(_mesh, ends[end]).Get().GetIntervalCoordinates();
    const Place &from = places[edges[end]], &to = places[(edges[end] + 1) % 3];
    for (int i = 0; i < 2; ++i) places[3 + end][i] = from[i].lower == to[i].lower ? from[i] : at[axes[i]];
  }

  int result = 2 * (3 * edges[0] + edges[1]) + (_mesh.GetTurn(triangle, axes) > 0);
  for (int a = 0; a < 5; ++a)
    for (int b = 0; b < a; ++b) {
      const int order = CompareInSweep(places[a], places[b]);
      if (order == 0) return {};
      result = 2 * result + (order > 0);
    }
  const int first = edges[1] == (edges[0] + 1) % 3 ? 0 : 1;  // the end after which the cut-off corner comes
  const int from = edges[first];
  const int diagonal =
      ChooseDiagonal({&places[from], &places[3 + first], &places[4 - first], &places[(from + 2) % 3]});
  if (diagonal == 0) return {};
  return 2 * result + (diagonal > 0);
}

void TriangleCutter::Cut(int triangle, std::vector<Piece>& pieces, std::vector<VertexKey>& keys) {
  CutEnds ends;
  const std::optional<int> found = FindCase(triangle, ends);
  const Pattern* const known = found ? _patterns.Find(*found) : nullptr;
  if (!known) {
    const std::size_t firstPiece = pieces.size();
    _triangulator.TriangulateTriangle(triangle);
    _triangulator.Collect(pieces, keys);
    if (!found) return;
    Pattern pattern;
    if (pieces.size() != firstPiece + pattern.size()) ThrowExceptionHR(E_FAIL);
    const std::array<int, 3>& corners = _mesh.corners[triangle];
    for (std::size_t i = 0; i < pattern.size(); ++i)
      for (int k = 0; k < 3; ++k) {
        const int corner = pieces[firstPiece + i].corners[k];
        const VertexKey key = corner < 0 ? keys[~corner] : VertexKey::OfInput(corner);
        pattern[i][k] = key == ends[0]   ? 3
                        : key == ends[1] ? 4
                                         : std::ranges::find(corners, corner) - corners.begin();
      }
    ThrowIfFailed(_patterns.Insert(*found, pattern));
    return;
  }

  int numbers[5];
  std::ranges::copy(_mesh.corners[triangle], numbers);
  bool isNumbered[2] = {};
  for (const auto& corners : *known) {
    Piece piece{{}, _mesh.multiplicities[triangle], triangle};
    for (int k = 0; k < 3; ++k) {
      const int corner = corners[k];
      if (const int end = corner - 3; end >= 0 && !std::exchange(isNumbered[end], true)) {
        numbers[corner] =
            ends[end].kind == VertexKey::Input ? ends[end].elements[0] : ~static_cast<int>(keys.size());
        if (numbers[corner] < 0) keys.push_back(ends[end]);
      }
      piece.corners[k] = numbers[corner];
    }
    pieces.push_back(piece);
  }
}

}  // namespace Poly::MeshArrangement
