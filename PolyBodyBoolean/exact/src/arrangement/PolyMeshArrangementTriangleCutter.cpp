#include "PolyMeshArrangementTriangleCutter.h"

#include <algorithm>
#include <atomic>
#include <cfloat>
#include <cmath>
#include <cstdint>

#include "PolyExceptionHR.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORExpInterval.h"
#include "QORMathPoint2D.h"

namespace Poly::MeshArrangement {

namespace {

/// The corners of the three pieces, by their places in `Case::points`, three bits for each. 0: not known yet.
using Pattern = std::uint32_t;
constexpr int NbPieces = 3, BitsOfCorner = 3;

/// By case, for all threads. Whoever learns a case learns the same.
std::atomic<Pattern>& PatternOf(int number) {
  static std::atomic<Pattern> patterns[1 << 12];  // two bits, and one for each two of the five points
  return patterns[number];
}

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

auto TriangleCutter::FindCase(int triangle) const -> Case {
  const std::span<const int> contacts = _contacts.GetContacts(triangle);
  if (contacts.size() != 1 || _mesh.multiplicities[triangle] == WindingPair()) return {};
  const Contact& contact = _contacts[contacts[0]];
  const int side = contact.GetSide(triangle);
  if (contact.count != 2 || contact.GetCommonEdge(side, 0, 1) >= 0) return {};
  for (int end = 0; end < 2; ++end)
    if (contact.points[end].GetKind(side) != QORPolyIntersectionPoint::Edge) return {};

  // Around the triangle from the corner before the cut: corner, end, corner, end, corner.
  const int edges[2] = {contact.points[0].GetNumber(side), contact.points[1].GetNumber(side)};
  const int first = edges[1] == (edges[0] + 1) % 3 ? 0 : 1;
  const MeshAccess::Projection axes = _mesh.ChooseProjection(triangle);
  Case result;
  Place places[5];
  for (int k = 0; k < 3; ++k) {
    const int corner = (edges[first] + k) % 3;
    result.points[2 * k] = VertexKey::OfInput(_mesh.corners[triangle][corner]);
    for (int i = 0; i < 2; ++i) places[2 * k][i] = _mesh.Corner(triangle, corner)[axes[i]];
  }
  for (const int k : {1, 3}) {
    result.points[k] = contact.MakePointKey(_mesh, k == 1 ? first : 1 - first);
    const VertexPoint point(_mesh, result.points[k]);
    const Exact::IntervalCoordinates at = point.Get().GetIntervalCoordinates();
    const Place &from = places[k - 1], &to = places[k + 1];
    for (int i = 0; i < 2; ++i) places[k][i] = from[i].lower == to[i].lower ? from[i] : at[axes[i]];
  }

  const int diagonal = ChooseDiagonal({&places[0], &places[1], &places[3], &places[4]});
  if (diagonal == 0) return {};
  int number = 2 * (_mesh.GetTurn(triangle, axes) > 0) + (diagonal > 0);
  for (int a = 0; a < 5; ++a)
    for (int b = 0; b < a; ++b) {
      const int order = CompareInSweep(places[a], places[b]);
      if (order == 0) return {};
      number = 2 * number + (order > 0);
    }
  result.number = number;
  return result;
}

void TriangleCutter::Cut(int triangle, std::vector<Piece>& pieces, std::vector<VertexKey>& keys) {
  const Case found = FindCase(triangle);
  const Pattern pattern =
      found.number == Case::Unknown ? 0 : PatternOf(found.number).load(std::memory_order_relaxed);
  if (pattern == 0) {
    const std::size_t firstPiece = pieces.size();
    _triangulator.TriangulateTriangle(triangle);
    _triangulator.Collect(pieces, keys);
    if (found.number != Case::Unknown) Learn(found, std::span(pieces).subspan(firstPiece), keys);
    return;
  }

  int numbers[5];
  bool isNumbered[5] = {};
  for (int i = 0; i < NbPieces; ++i) {
    Piece piece{{}, _mesh.multiplicities[triangle], triangle};
    for (int k = 0; k < 3; ++k) {
      const int corner = pattern >> BitsOfCorner * (3 * i + k) & 7;
      if (!std::exchange(isNumbered[corner], true)) {
        const VertexKey& key = found.points[corner];
        numbers[corner] = key.kind == VertexKey::Input ? key.elements[0] : ~static_cast<int>(keys.size());
        if (numbers[corner] < 0) keys.push_back(key);
      }
      piece.corners[k] = numbers[corner];
    }
    pieces.push_back(piece);
  }
}

void TriangleCutter::Learn(const Case& found, std::span<const Piece> pieces,
                           const std::vector<VertexKey>& keys) {
  if (pieces.size() != NbPieces) ThrowExceptionHR(E_FAIL);
  Pattern pattern = 0;
  for (int i = 0; i < NbPieces; ++i)
    for (int k = 0; k < 3; ++k) {
      const int corner = pieces[i].corners[k];
      const VertexKey key = corner < 0 ? keys[~corner] : VertexKey::OfInput(corner);
      const Pattern place = std::ranges::find(found.points, key) - found.points.begin();
      pattern |= place << BitsOfCorner * (3 * i + k);
    }
  PatternOf(found.number).store(pattern, std::memory_order_relaxed);
}

}  // namespace Poly::MeshArrangement
