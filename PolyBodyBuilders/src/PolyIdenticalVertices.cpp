/*
 * Maps vertex numbers to the first vertex that counts as the same, judged by a position key and,
 * if given, by further words. The constructor settles the origin before any lookup. Joining by key
 * can turn a triangle over, so one variant starts from that result, compares it with a weld of the
 * positions themselves and takes back the groups that do harm.
 */
#include "PolyIdenticalVertices.h"

#include <algorithm>

#include "PolyMeshArrays.h"
#include "PolyWeld.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"

using namespace Poly::Builders;

namespace {

constexpr double MostSizesAway = 100;  ///< from there on, single precision leaves it less than five digits

/// A position, and the further words of its vertex.
struct Entry {
  PolyIdenticalVertices::Key key;
  int vertex;
  std::span<const std::uint32_t> words;

  bool operator==(const Entry& other) const {
    return key == other.key && std::ranges::equal(words, other.words);
  }
  std::size_t GetHash() const {
    using Comparator = PolyIdenticalVertices::Comparator;
    return Comparator::Hash(key) + 3 * Comparator::Hash(words);
  }
};

}  // namespace

PolyIdenticalVertices::PolyIdenticalVertices(const QORIPolyMesh& mesh) : _mesh(mesh) {
  QORMathBox box;  // vertices without triangles have no say
  QORMathPoint a, b, c;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    if (SUCCEEDED(mesh.GetTrianglePoints(triangle, a, b, c))) box.AddInside({a, b, c});
  const double size = box.GetDiagonal().Norm();
  // A box from 1000 to 1001 on each axis has the diagonal 1.73 and lies more than 100 of these
  // away from zero, so the origin moves to 998.27. Seen from there, its coordinates run from 1.73
  // to 2.73.
  if (size > 0 && !box.IsContaining({}, MostSizesAway * size))
    _origin = box.GetLow() - QORMathVector(size, size, size);
}

QORRawCollint PolyIdenticalVertices::GetAllVertices() const {
  QORRawCollint vertices(_mesh.GetNbVertices());
  for (const int vertex : QORIPolySurfaceVertexIterator(_mesh)) vertices.Append(vertex);
  return vertices;
}

std::vector<int> PolyIdenticalVertices::FindPoints() const { return FindFirstOfSame(GetAllVertices()); }

std::vector<int> PolyIdenticalVertices::FindPointsWithoutFolds() const {
  const QORRawCollint vertices = GetAllVertices();
  std::vector<QORMathPoint> positions(vertices.Size());
  for (int place = 0; place < vertices.Size(); ++place)
    positions[place] = Poly::PositionOf(_mesh, vertices[place + 1]);
  const std::vector<int> welded = Poly::WeldPoints(positions);
  std::vector<int> equal = Poly::GetIdentityMap(_mesh), firsts(positions.size());
  for (int place = 0; place < vertices.Size(); ++place) {
    int& first = firsts[welded[place]];
    // Vertex numbers start at 1, so 0 means that the group has no first vertex yet.
    if (first == 0) first = vertices[place + 1];
    equal[vertices[place + 1]] = first;
  }

  std::vector<int> points = FindPoints();
  if (points == equal) return points;
  const std::vector<int> joined = points;
  const auto getNormal = [&](const std::array<int, 3>& corners) {
    const QORMathPoint a = Poly::PositionOf(_mesh, corners[0]);
    return (Poly::PositionOf(_mesh, corners[1]) - a) ^ (Poly::PositionOf(_mesh, corners[2]) - a);
  };
  std::vector<bool> isApart(points.size());  // by point
  const Poly::TriangleList corners = Poly::ReadCorners(_mesh, equal);
  // Taking one group apart can turn over a triangle beside it, hence the repetition. It ends
  // because a triangle found here has a corner that is still moved, so each further round takes at
  // least one more group apart.
  for (bool hasFold = true; hasFold;) {
    hasFold = false;
    for (const std::array<int, 3>& triangle : corners) {
      const std::array<int, 3> moved{points[triangle[0]], points[triangle[1]], points[triangle[2]]};
      const bool isGone = moved[0] == moved[1] || moved[1] == moved[2] || moved[2] == moved[0];
      // Triangles that collapse to a bar or a line are no folds; only a reversed normal counts.
      if (moved == triangle || isGone || getNormal(moved) * getNormal(triangle) >= 0) continue;
      hasFold = true;
      // Marked by the number from before any change, so that all members of a group go back
      // together.
      for (const int corner : triangle) isApart[joined[corner]] = true;
    }
    for (const int vertex : vertices)
      if (isApart[joined[vertex]]) points[vertex] = equal[vertex];
  }
  return points;
}

std::vector<int> PolyIdenticalVertices::FindFirstOfSame(const QORRawCollint& vertices,
                                                        std::span<const std::uint32_t> words) const {
  std::vector<int> firsts = Poly::GetIdentityMap(_mesh);
  // Also keeps the division below from dividing by zero.
  if (vertices.IsEmpty()) return firsts;
  // The words lie in the order of `vertices`, equally many for each; without words the key alone
  // decides.
  const std::size_t nbWords = words.size() / vertices.Size();
  std::vector<Entry> entries(vertices.Size());
  Poly::ForEachIndex(entries.size(), Poly::AllThreads, [&](int place) {
    const int vertex = vertices[place + 1];
    entries[place] = {KeyOf(Poly::PositionOf(_mesh, vertex)), vertex,
                      words.subspan(place * nbWords, nbWords)};
  });
  const std::vector<int> welded = Poly::Weld(
      entries, [](const Entry& entry) { return entry.GetHash(); }, Poly::AllThreads);
  for (int place = 0; place < vertices.Size(); ++place)
    firsts[vertices[place + 1]] = entries[welded[place]].vertex;
  return firsts;
}
