#pragma once

#include <algorithm>

#include "QORIPolyMesh.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarLight.h"

/// Small questions about the bars of a body.
namespace BarOps {

/// Where the ends lie; false when they cannot be read.
bool GetEnds(const QORPolyBodyBarLight& bar, QORMathPoint& first, QORMathPoint& second);

/// The corner of a triangle that is neither a nor b.
int GetOppositeVertex(const QORIPolyMesh& mesh, int triangle, int a, int b);

/// The vertices that a bar joins to this one, ascending. `triangles` gets the triangles around it.
void GetNeighbors(const QORIPolyMesh& mesh, int vertex, QORRawCollint& triangles,
                  std::vector<int>& neighbors);

/// Whether two vertices on the border of a face are joined by a bar of another face, or at another side of a
/// seam. A further bar between them would pinch the body.
bool AreJoinedElsewhere(const QORPolyFace& face, int a, int b);

/// Whether a collapse of the bar would pinch the body, seen through all faces that its ends lie in: they have
/// a common neighbour that is no corner of a triangle on the bar, or two triangles would come to lie on each
/// other. False for a bar whose ends both lie inside a face.
bool WouldPinchAcrossFaces(const QORPolyBodyBarLight& bar);

/// Calls `test(face, first, second)` for the bar's face, or for each side of a face along its edge, with the
/// ends as vertices of that face's mesh. Stops and returns false as soon as one fails.
template <class Test>
bool HoldsInAllFaces(const QORPolyBodyBarLight& bar, Test test) {
  if (!bar.cell) return true;
  if (QORPolyFace* const face = bar.cell->CastToFace()) return test(*face, bar.first, bar.second);
  const QORPolyEdge* const edge = bar.cell->CastToEdge();
  return !edge || std::ranges::all_of(edge->GetUses(), [&](const QORPolyEdge::Use& use) {
    const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
    return !line || !use.face ||
           test(*use.face, line->GetSurfaceVertex(bar.first), line->GetSurfaceVertex(bar.second));
  });
}

/// Filters with a reference on each, in the order of their adding.
template <class Filter>
class FilterList {
 public:
  /// Null, and one that is there already, change nothing.
  void Add(Filter* filter) {
    if (filter && std::find(_filters.begin(), _filters.end(), filter) == _filters.end())
      _filters.emplace_back(filter);
  }
  void Remove(const Filter* filter) {
    std::erase_if(_filters, [filter](const zul::SharedPtr<Filter>& held) { return held == filter; });
  }
  std::size_t Size() const { return _filters.size(); }

  template <class Test>
  bool All(Test test) const {
    return std::all_of(_filters.begin(), _filters.end(), [&](const auto& filter) { return test(*filter); });
  }
  template <class Test>
  bool Any(Test test) const {
    return std::any_of(_filters.begin(), _filters.end(), [&](const auto& filter) { return test(*filter); });
  }

 private:
  std::vector<zul::SharedPtr<Filter>> _filters;
};

/// Takes over the reference that a factory hands to its caller.
template <class T>
zul::SharedPtr<T> Own(T* made) {
  return zul::SharedPtr<T>::Attach(made);
}

/// Whether bringing all bars of the editable faces to that length would take tens of gigabytes.
bool IsTooFine(const QORPolyBody& body, double length);

}  // namespace BarOps
