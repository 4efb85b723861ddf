#include "PolyIdenticalVertices.h"

#include <algorithm>

#include "PolyMeshArrays.h"
#include "PolyWeld.h"
#include "QORIPolyMeshTriangleIterator.h"

using namespace Poly::Builders;

namespace {

constexpr double MostSizesAway = 100;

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
  if (size > 0 && !box.IsContaining({}, MostSizesAway * size))
    _origin = box.GetLow() - QORMathVector(size, size, size);
}

QORRawCollint PolyIdenticalVertices::GetAllVertices() const {
  QORRawCollint vertices(_mesh.GetNbVertices());
  for (const int vertex : QORIPolySurfaceVertexIterator(_mesh)) vertices.Append(vertex);
  return vertices;
}

std::vector<int> PolyIdenticalVertices::FindPoints() const { return FindFirstOfSame(GetAllVertices()); }

std::vector<int> PolyIdenticalVertices::FindFirstOfSame(const QORRawCollint& vertices,
                                                        std::span<const std::uint32_t> words) const {
  std::vector<int> firsts = Poly::GetIdentityMap(_mesh);
  if (vertices.IsEmpty()) return firsts;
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
