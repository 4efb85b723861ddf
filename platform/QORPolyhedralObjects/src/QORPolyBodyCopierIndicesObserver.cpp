/*
 * Hands out the maps that the copier fills, from numbers in the source to numbers in the copy.
 * Faces and edges share one table for vertices, keyed by the source's cell, and a cell without an
 * entry gives null.
 */
#include "QORPolyBodyCopierIndicesObserver.h"

namespace {

const QORMapOfIntToInt* Find(const std::unordered_map<const QORPolyCell*, QORMapOfIntToInt>& maps,
                             const QORPolyCell* cell) {
  const auto found = maps.find(cell);
  return found == maps.end() ? nullptr : &found->second;
}

}  // namespace

const QORMapOfIntToInt* QORPolyBodyCopierIndicesObserver::GetFaceVertexIndicesMap(
    const QORPolyFace* face) const {
  return Find(_vertices, face);
}

const QORMapOfIntToInt* QORPolyBodyCopierIndicesObserver::GetFaceTriangleIndicesMap(
    const QORPolyFace* face) const {
  return Find(_triangles, face);
}

const QORMapOfIntToInt* QORPolyBodyCopierIndicesObserver::GetEdgeVertexIndicesMap(
    const QORPolyEdge* edge) const {
  return Find(_vertices, edge);
}
