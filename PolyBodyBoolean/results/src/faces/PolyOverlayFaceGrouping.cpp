// The non-manifold bars are strung into chains. Along each chain every sheet of triangles that meets it opens
// a group of its own; then the groups grow over the rest of the face until they meet.
#include "PolyOverlayFaceGrouping.h"

#include <algorithm>
#include <deque>
#include <map>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultFaceBuilder.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

using TriangleToAdd = QORPolyOverlayBodyBuilder::TriangleToAdd;

class FaceGrouping {
 public:
  FaceGrouping(QORPolyOverlayFace* face, std::vector<TriangleToAdd>& triangles,
               const QORPolyOverlayBodyBuilder::TriangleTest& isInResult)
      : _face(face), _triangles(triangles), _isInResult(isInResult) {}

  HRESULT Run() {
    FindNonManifoldBars();
    if (_nonManifold.empty()) return S_FALSE;
    for (TriangleToAdd& triangle : _triangles) _added.Insert(triangle.triangle, &triangle);
    for (const auto& entry : _nonManifold) AddSegment(entry.second.first, entry.second.second);

    for (const std::vector<int>& chain : FindChains()) SeedAlong(chain);
    std::deque<TriangleToAdd*> seeded;
    for (TriangleToAdd& triangle : _triangles)
      if (triangle.group) seeded.push_back(&triangle);
    Flood(std::move(seeded),
          !_face->GetOverlay().GetOptions().IsOverlayChangeActive(OverlayLevel::NoNMGrowth));
    for (TriangleToAdd& triangle : _triangles) {
      if (triangle.group) continue;
      triangle.group = ++_nbGroups;
      Flood({&triangle}, true);
    }
    std::stable_sort(_triangles.begin(), _triangles.end(),
                     [](const TriangleToAdd& a, const TriangleToAdd& b) { return a.group < b.group; });
    return _result;
  }

 private:
  /// Two vertices of the face.
  using Ends = std::pair<int, int>;

  /// Returns the vertex that stands for all those of the face whose tips coincide; 0 for one that has no tip
  /// and lies on no edge.
  int FindReference(int vertex) const {
    const int lowest = GetLowestCoincidentVertex(_face, vertex);
    return lowest || !_face->vertexCells->Find(vertex) ? lowest : vertex;
  }
  Ends GetKey(int a, int b) const { return std::minmax({FindReference(a), FindReference(b)}); }

  void FindNonManifoldBars() {
    struct Census {
      Ends bar;
      int count, sum;
    };
    Poly::Map<Ends, Census> bars;
    for (const TriangleToAdd& triangle : _triangles) {
      int references[3] = {FindReference(triangle.vertices[0]), FindReference(triangle.vertices[1]), 0};
      if (references[0] || references[1]) references[2] = FindReference(triangle.vertices[2]);
      for (int i = 0; i < 3; ++i) {
        const int a = references[i], b = references[(i + 1) % 3];
        if (!a || !b || a == b) continue;
        const Ends key = std::minmax(a, b);
        bars.Insert(key, {{triangle.vertices[i], triangle.vertices[(i + 1) % 3]}, 0, 0});
        Census& census = *bars.Find(key);
        ++census.count;
        census.sum += (a < b) == (triangle.orientation >= 0) ? 1 : -1;
      }
    }
    for (unsigned i = 0; i < bars.Size(); ++i)
      if (const Census& census = bars.GetValue(i); census.count > 2 || (census.count == 2 && census.sum != 0))
        _nonManifold.emplace(bars.GetKey(i), census.bar);
  }

  /// Returns the reference vertices of each run of non-manifold bars that does not branch.
  std::vector<std::vector<int>> FindChains() const {
    std::map<int, std::vector<int>> neighbours;
    for (const auto& entry : _nonManifold) {
      neighbours[entry.first.first].push_back(entry.first.second);
      neighbours[entry.first.second].push_back(entry.first.first);
    }
    std::vector<std::vector<int>> chains;
    Poly::Set<Ends> chained;
    const auto extend = [&](std::vector<int>& chain) {
      for (;;) {
        const std::vector<int>& around = neighbours.at(chain.back());
        if (around.size() != 2) return;
        const int next = around[around[0] == chain[chain.size() - 2]];
        if (chained.Insert(std::minmax({chain.back(), next})) != S_OK) return;
        chain.push_back(next);
      }
    };
    for (const auto& entry : _nonManifold) {
      if (chained.Insert(entry.first) != S_OK) continue;
      std::vector<int>& chain = chains.emplace_back(std::vector{entry.first.second, entry.first.first});
      extend(chain);
      std::reverse(chain.begin(), chain.end());
      extend(chain);
    }
    return chains;
  }

  TriangleToAdd* FindAdded(const OrientedTriangle& triangle) const {
    TriangleToAdd* const* found = triangle.face == _face ? _added.Find(triangle.triangle) : nullptr;
    return found ? *found : nullptr;
  }

  /// A bar can be crossed when just two triangles of the result lie on it, both of this face. `across` is
  /// then the other one, or null when that is not among those to be grouped.
  bool Cross(const TriangleToAdd& from, int a, int b, TriangleToAdd*& across) const {
    across = nullptr;
    int count = 0;
    for (const OrientedTriangle& around : EdgeOrbit(_face, a, b)) {
      if (!_isInResult(around.GetKey())) continue;
      if (around.face != _face) return false;
      if (around.triangle != from.triangle) across = FindAdded(around);
      ++count;
    }
    return count == 2;
  }

  void SeedAlong(const std::vector<int>& chain) {
    for (std::size_t i = 0; i + 1 < chain.size(); ++i) {
      const Ends bar = _nonManifold.at(std::minmax(chain[i], chain[i + 1]));
      for (const OrientedTriangle& around : EdgeOrbit(_face, bar.first, bar.second))
        if (TriangleToAdd* const seed = FindAdded(around); seed && !seed->group) {
          seed->group = ++_nbGroups;
          Spread(seed, chain, i + 1);
        }
    }
  }

  /// Returns the corner of the triangle that is the vertex or coincides with it.
  int FindCorner(const TriangleToAdd& triangle, int vertex) const {
    const int reference = FindReference(vertex);
    const auto isThere = [&](int corner) {
      return reference ? FindReference(corner) == reference : corner == vertex;
    };
    return static_cast<int>(std::find_if(triangle.vertices, triangle.vertices + 2, isThere) -
                            triangle.vertices);
  }

  /// Hands the group of a triangle on the bar that ends at `chain[at]` on to the triangles of the same sheet
  /// along the rest of the chain, by turning around one vertex of the chain after the other.
  void Spread(TriangleToAdd* triangle, const std::vector<int>& chain, std::size_t at) {
    int behind = FindCorner(*triangle, chain[at - 1]);  // the far end of the bar through which it was entered
    while (at + 1 < chain.size()) {
      const int pivot = FindCorner(*triangle, chain[at]);
      if (pivot == behind) return;
      const int a = triangle->vertices[pivot], b = triangle->vertices[3 - pivot - behind];
      if (FindReference(b) == chain[at + 1]) {
        behind = pivot;
        ++at;
        continue;
      }
      TriangleToAdd* next = nullptr;
      if (_nonManifold.count(GetKey(a, b)) || !Cross(*triangle, a, b, next) || !next || next->group) return;
      next->group = triangle->group;
      triangle = next;
      behind = FindCorner(*triangle, b);
    }
  }

  void Flood(std::deque<TriangleToAdd*> queue, bool mayGrow) {
    for (; !queue.empty(); queue.pop_front()) {
      const TriangleToAdd& triangle = *queue.front();
      for (int i = 0; i < 3; ++i) {
        const int a = triangle.vertices[i], b = triangle.vertices[(i + 1) % 3];
        TriangleToAdd* next = nullptr;
        const bool isCrossable = Cross(triangle, a, b, next);
        if (isCrossable && next && mayGrow && !next->group) {
          next->group = triangle.group;
          queue.push_back(next);
        } else if (!isCrossable || (next && next->group != triangle.group)) {
          AddSegment(a, b);
        }
      }
    }
  }

  void AddSegment(int a, int b) {
    QORPolyOverlayBar* const bar = _face->GetOrAddBar(a, b);
    if (!bar || (!bar->segments && !GetBarSegment(bar))) _result = E_FAIL;
  }

  QORPolyOverlayFace* _face;
  std::vector<TriangleToAdd>& _triangles;
  const QORPolyOverlayBodyBuilder::TriangleTest& _isInResult;
  std::map<Ends, Ends> _nonManifold;      ///< from the references of its ends to a bar of the mesh
  Poly::Map<int, TriangleToAdd*> _added;  ///< by triangle number
  int _nbGroups = 0;
  HRESULT _result = S_OK;
};

}  // namespace

HRESULT GroupAtNonManifoldBars(QORPolyOverlayFace* face, std::vector<TriangleToAdd>& triangles,
                               const QORPolyOverlayBodyBuilder::TriangleTest& isInResult) {
  return FaceGrouping(face, triangles, isInResult).Run();
}

}  // namespace PolyOverlay
