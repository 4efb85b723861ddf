#include "PolyIdenticalVertices.h"

#include <algorithm>

#include "PolyMeshArrays.h"
#include "PolySet.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

constexpr double MostSizesAway = 100;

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
  const QORMathBox box = Poly::GetBoxOfVertices(mesh);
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
  Poly::Set<Entry, EntryComparator> known({words, words.size() / vertices.Size()});
  known.Reserve(std::min(vertices.Size(), _mesh.GetNbTriangles()));  // loose triangles have six a point
  for (int place = 0; place < vertices.Size(); ++place) {
    const int vertex = vertices[place + 1];
    const Entry* first = nullptr;
    if (FAILED(known.Insert({KeyOf(Poly::PositionOf(_mesh, vertex)), place}, &first))) throw std::bad_alloc();
    firsts[vertex] = vertices[first->place + 1];
  }
  return firsts;
}
