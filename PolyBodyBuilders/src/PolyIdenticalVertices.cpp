#include "PolyIdenticalVertices.h"

#include <algorithm>

#include "PolyForEachRange.h"
#include "PolyMeshArrays.h"
#include "PolySet.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

constexpr double MostSizesAway = 100;
constexpr int VerticesPerShare = 1 << 15;

/// A position, and where the further words of its vertex stand.
struct Entry {
  PolyIdenticalVertices::Key key;
  int place;
};

struct EntryComparator {
  using Comparator = PolyIdenticalVertices::Comparator;
  std::span<const std::uint32_t> words;
  std::size_t nbWords;  ///< of each vertex

  std::span<const std::uint32_t> WordsOf(const Entry& entry) const {
    return words.subspan(entry.place * nbWords, nbWords);
  }
  bool Equal(const Entry& a, const Entry& b) const {
    return Comparator::Equal(a.key, b.key) && (!nbWords || std::ranges::equal(WordsOf(a), WordsOf(b)));
  }
  std::size_t Hash(const Entry& entry) const {
    return Comparator::Hash(entry.key) + 3 * Comparator::Hash(WordsOf(entry));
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
  const EntryComparator comparator{words, words.size() / vertices.Size()};
  // One table for millions of vertices would wait for memory at each of them; those of the shares fit the
  // cache.
  std::vector<std::vector<Entry>> shares(std::bit_ceil(1u + vertices.Size() / VerticesPerShare));
  for (int place = 0; place < vertices.Size(); ++place) {
    const Entry entry{KeyOf(Poly::PositionOf(_mesh, vertices[place + 1])), place};
    shares[Comparator::Hash(entry.key) & (shares.size() - 1)].push_back(entry);
  }
  Poly::ForEachRange(shares.size(), 1, [&](std::size_t share, std::size_t, unsigned) {
    Poly::Set<Entry, EntryComparator> known(comparator);
    if (FAILED(known.Reserve(static_cast<unsigned>(shares[share].size())))) throw std::bad_alloc();
    for (const Entry& entry : shares[share]) {
      const Entry* first = nullptr;
      if (known.Insert(entry, &first) == S_FALSE)
        firsts[vertices[entry.place + 1]] = vertices[first->place + 1];
    }
  });
  return firsts;
}
