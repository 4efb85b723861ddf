/*
 * Finds which part of one body's surface lies inside the other body. After Start, AddTriangle
 * takes each cut triangle and lets its cuts decide the sides of its corners; BuildRegion then
 * spreads the inside from those corners over the uncut triangles. Vertices are shared by position,
 * which lets the search pass from one mesh to another.
 */
#include "CrossedSurface.h"

#include "BodyNodes.h"
#include "QORAssert.h"

namespace Poly::Interferences {

void CrossedSurface::Start(QORPolyInterfDecoratedPolyBody& body, double parameterTolerance) {
  _body = &body;
  _tolerance = parameterTolerance;
  _crossing.RemoveAll();
  _inner.RemoveAll();
  _vertices.RemoveAll();
  _cutEdges.clear();
  _knownCutEdges.RemoveAll();
}

unsigned CrossedSurface::AddVertex(const Triangle& triangle, int corner) {
  _vertices.Insert(triangle.mesh->GetCorners(triangle)[corner], {triangle.mesh, triangle.vertices[corner]});
  return FindVertex(triangle, corner);
}

unsigned CrossedSurface::FindVertex(const Triangle& triangle, int corner) const {
  // The pointer difference is a valid index only while the map keeps its values contiguous, in the
  // order used by GetValue.
  const Vertex* const vertex = _vertices.Find(triangle.mesh->GetCorners(triangle)[corner]);
  QOR_ASSERT(vertex);
  return static_cast<unsigned>(vertex - &_vertices.GetValue(0));
}

void CrossedSurface::Decide(unsigned index, int side, double parameter) {
  Vertex& vertex = _vertices.GetValue(index);
  // The cut nearest to the vertex decides, and Outside wins near ties. With a tolerance of 0.001
  // and a stored 0.5, Outside at 0.5005 replaces it, but Inside at 0.4995 does not.
  if (vertex.parameter <= parameter + (side < 0 ? _tolerance : -_tolerance)) return;
  vertex.side = side < 0 ? Inside : Outside;
  vertex.parameter = parameter;
}

void CrossedSurface::AddTriangle(const Triangle& triangle, const EdgeCuts& cuts) {
  _crossing.Insert(&triangle);
  const unsigned corners[3] = {AddVertex(triangle, 0), AddVertex(triangle, 1), AddVertex(triangle, 2)};
  for (int k = 0; k < 3; ++k) {
    if (cuts.kinds[k] == EdgeCuts::None) continue;
    const int next = (k + 1) % 3;
    Decide(corners[k], cuts.sides[k], cuts.parameters[k]);
    // The parameter runs from corner k, so a cut at 0.25 is 0.75 away from the other end.
    Decide(corners[next], cuts.sides[next], 1 - cuts.parameters[k]);
    if (cuts.kinds[k] == EdgeCuts::Crossing && _knownCutEdges.Insert({&triangle, k}) == S_OK)
      _cutEdges.push_back({&triangle, k});
  }
}

void CrossedSurface::BuildRegion() {
  std::vector<unsigned> waiting;
  bool isAnyDecided = false;
  for (unsigned i = 0; i < _vertices.Size(); ++i) {
    if (_vertices.GetValue(i).side == Inside) waiting.push_back(i);
    isAnyDecided |= _vertices.GetValue(i).side != Undecided;
  }
  // No edge of an undecided vertex is cut, so it lies on the same side as each of its neighbours.
  const auto spread = [&](const TriangleAtPoint& found) {
    const Triangle& triangle =
        _body->GetCorrespondingSurface(found.leaf)->CastAsDecoMesh()->GetCorrespondingTriangle(found.index);
    // Inner triangles are handled once. Crossing ones are kept out of _inner but still pass the
    // inside on to their undecided corners.
    if (!_crossing.Contains(&triangle) && _inner.Insert(&triangle) != S_OK) return;
    for (int corner = 0; corner < 3; ++corner) {
      const unsigned neighbour = AddVertex(triangle, corner);
      if (_vertices.GetValue(neighbour).side != Undecided) continue;
      _vertices.GetValue(neighbour).side = Inside;
      waiting.push_back(neighbour);
    }
  };
  while (!waiting.empty()) {
    const Vertex vertex = _vertices.GetValue(waiting.back());
    waiting.pop_back();
    ForEachTriangleAt(_body->GetCorrespondingNode(), vertex.mesh->GetVertexOriginCoordinate(vertex.index),
                      spread);
  }
  // Vertices that the inside never reached are outside, provided that some cut decided a side at
  // all.
  for (unsigned i = 0; isAnyDecided && i < _vertices.Size(); ++i)
    if (_vertices.GetValue(i).side == Undecided) _vertices.GetValue(i).side = Outside;
}

}  // namespace Poly::Interferences
