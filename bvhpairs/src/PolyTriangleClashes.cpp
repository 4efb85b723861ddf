#include "PolyTriangleClashes.h"

#include "QORPolyTriangleClashSegment.h"

void PolyPlacedTriangles::Add(const QORIPolyMesh& mesh, int triangle,
                              const QORMathTransformation& placement) {
  std::array<QORMathPoint, 3>& t = corners.emplace_back();
  mesh.GetTrianglePoints(triangle, t[0], t[1], t[2]);
  for (QORMathPoint& corner : t) corner = placement * corner;
  boxes.emplace_back(t[0], t[1], t[2]);
}

bool PolyTriangleClashes::Find(const PolyPlacedTriangles& first, const PolyPlacedTriangles& second,
                               std::vector<Segment>* segments) {
  bool clash = false;
  for (_pairs.Init(first.boxes, second.boxes); !_pairs.IsDone(); _pairs.Next()) {
    int i, j;
    _pairs.GetCurrentPair(i, j);
    ++_nbTrianglePairs;
    const QORPolyTriangleClashSegment found(first.corners[i].data(), second.corners[j].data(), _intersector);
    clash |= found.IsIntersecting();
    if (clash && !segments) return true;
    if (const QORMathPoint* ends = found.GetSegment()) segments->push_back({ends[0], ends[1]});
  }
  return clash;
}
