/*
 * Finds the vertices of two bodies that lie within a tolerance of each other once both bodies are
 * placed. The second body's points go into a tree that is cached per body, so repeated calls of
 * `MultiRun` can reuse it, while `Run` drops the cache first. Each vertex of the first body is
 * looked up in that tree, in ranges of 256; the observer hears of the pairs only after that
 * search. `ListObserver` collects the matched vertices and compares their number with the size of
 * each body.
 */
#include "QORPolyBodyVertexMatcher.h"

#include <algorithm>

#include "PolyForEachRange.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyCellQueries.h"

namespace {

// Entry i of both arrays belongs to the same vertex. Since vertices without a readable position
// are left out, i need not be the vertex's place in the body.
struct PlacedVertices {
  std::vector<const QORPolyVertex*> vertices;  ///< those that have a point
  std::vector<QORMathPoint> points;

  PlacedVertices(const QORPolyBody& body, const QORMathTransformation& position) {
    for (const QORPolyVertex* const vertex : body.GetVertices()) {
      const QORIPolyPoint* const point = Poly::GetPoint(vertex);
      QORMathPoint place;
      if (!point || FAILED(point->GetPosition(place))) continue;
      vertices.push_back(vertex);
      points.push_back(position * place);
    }
  }
};

/// Positions of the tree's points within the tolerance, ascending.
void FindNear(const QOR3DPointSetKDTree& points, const QORMathPoint& p, double tolerance,
              std::vector<int>& found) {
  // Tree and root must exist; `MultiRun` returns early when either is null.
  const QORBVHTree& tree = *points.GetTree();
  const double reach = tolerance * (1 + 1e-15);  // a distance may be rounded down to the tolerance
  // Each level leaves one node behind at most, and 2^31 points make fewer than 64 levels.
  const QORBVHNodeConst* left[64] = {tree.GetRoot()};
  for (int count = 1; count > 0;) {
    const QORBVHNodeConst& node = *left[--count];
    if (!QORMathBox(node.GetBox()).IsContaining(p, reach)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left[count++] = &child;
    if (!node.IsLeaf()) continue;
    const auto items = tree.GetItems(node);
    const auto places = points.GetPoints(node);
    for (std::size_t i = 0; i < items.size(); ++i)
      if (places[i].DistanceTo(p) <= tolerance) found.push_back(items[i].number);
  }
  // The traversal order must not show in the order of the matches.
  std::sort(found.begin(), found.end());
}

}  // namespace

/// The vertices of a second body at one position.
class QORPolyVertexMatchCache {
 public:
  QORPolyVertexMatchCache(const QORPolyBody& body_, const QORMathTransformation& position_)
      : body(&body_), position(position_), placed(body_, position_), tree(placed.points) {}

  zul::SharedPtr<const QORPolyBody> body;
  QORMathTransformation position;
  // Must stay declared before `tree`, which is built from its points during initialisation.
  PlacedVertices placed;
  QOR3DPointSetKDTree tree;  ///< over those points
};

// Defined here because destroying the cached entries needs the complete cache class.
QORPolyBodyVertexMatcher::QORPolyBodyVertexMatcher() = default;
QORPolyBodyVertexMatcher::~QORPolyBodyVertexMatcher() = default;

const QORPolyVertexMatchCache& QORPolyBodyVertexMatcher::GetCache(const QORPolyBody& body,
                                                                  const QORMathTransformation& position) {
  // The entry shares ownership of its body, so the address that serves as key cannot pass to
  // another body meanwhile. Only a different position rebuilds the entry; after a change to the
  // body's vertices, call `Run`.
  std::unique_ptr<QORPolyVertexMatchCache>& cache = _caches[&body];
  if (!cache || cache->position != position)
    cache = std::make_unique<QORPolyVertexMatchCache>(body, position);
  return *cache;
}

HRESULT QORPolyBodyVertexMatcher::Run(const QORPolyBody& body1, const QORMathTransformation* position1,
                                      const QORPolyBody& body2, const QORMathTransformation* position2,
                                      double tolerance, Observer* observer) {
  _caches.clear();
  return MultiRun(body1, position1, body2, position2, tolerance, observer);
}

HRESULT QORPolyBodyVertexMatcher::MultiRun(const QORPolyBody& body1, const QORMathTransformation* position1,
                                           const QORPolyBody& body2, const QORMathTransformation* position2,
                                           double tolerance, Observer* observer) {
  if (body1.GetNbVertices() == 0 || body2.GetNbVertices() == 0) return E_INVALIDARG;
  const QORMathTransformation nowhere;
  const QORPolyVertexMatchCache& second = GetCache(body2, position2 ? *position2 : nowhere);
  const PlacedVertices first(body1, position1 ? *position1 : nowhere);
  if (!second.tree.GetTree()) return E_FAIL;
  if (!second.tree.GetTree()->GetRoot()) return S_FALSE;

  // Each range writes only the lists of its own vertices, so no lock is needed.
  std::vector<std::vector<int>> partners(first.points.size());
  const auto match = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) {
      FindNear(second.tree, first.points[i], tolerance, partners[i]);
      // When the bodies share vertices, as when one is compared with itself, a vertex would
      // otherwise count as its own partner.
      std::erase_if(partners[i], [&](int j) { return second.placed.vertices[j] == first.vertices[i]; });
    }
  };
  Poly::ForEachRange(partners.size(), 256, match);

  std::vector<bool> hasPartner(second.placed.points.size());
  // A vertex that could not be placed cannot match, so it rules out S_OK from the start.
  bool allMatched = first.vertices.size() == body1.GetVertices().size() &&
                    second.placed.vertices.size() == body2.GetVertices().size();
  for (std::size_t i = 0; i < partners.size(); ++i) {
    allMatched &= !partners[i].empty();
    for (const int j : partners[i]) {
      hasPartner[j] = true;
      if (observer) observer->Match(body1, *first.vertices[i], body2, *second.placed.vertices[j]);
    }
  }
  return allMatched && std::ranges::find(hasPartner, false) == hasPartner.end() ? S_OK : S_FALSE;
}

QORPolyBodyVertexMatcher::ListObserver::ListObserver(const QORPolyBody& body1, const QORPolyBody& body2,
                                                     QORSetOfPtr& vertices1, QORSetOfPtr& vertices2)
    : _vertices1(vertices1),
      _vertices2(vertices2),
      _nbVertices1(body1.GetNbVertices()),
      _nbVertices2(body2.GetNbVertices()) {
  vertices1.RemoveAll();
  vertices2.RemoveAll();
}

void QORPolyBodyVertexMatcher::ListObserver::Match(const QORPolyBody&, const QORPolyVertex& vertex1,
                                                   const QORPolyBody&, const QORPolyVertex& vertex2) {
  _vertices1.Insert(&vertex1);
  _vertices2.Insert(&vertex2);
}

// With a ratio of 0.75, bodies of 10 and 8 vertices need at least 8 and 6 matched ones. Both sides
// must pass.
bool QORPolyBodyVertexMatcher::ListObserver::AreSimilar(double ratio) const {
  return _nbVertices1 * ratio <= _vertices1.Size() && _nbVertices2 * ratio <= _vertices2.Size();
}
