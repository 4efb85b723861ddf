#pragma once

#include <vector>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyDecoMeshBars.h"
#include "Soup.h"

/// Adds the soup as one face, and tells the number of its point 0; the others follow.
inline int AddFace(QORPolyDecoMeshBars& decorated, const test::Soup& soup, int face) {
  if (!decorated.GetPolyMesh()) decorated.Init();
  const int first = decorated.GetPolyMesh()->GetMaxVertexIndex() + 1;
  int number;
  for (const QORMathPoint& point : soup.points) decorated.AddVertex(point, number);
  for (const auto& [a, b, c] : soup.triangles)
    decorated.AddTriangle(first + a, first + b, first + c, number, face);
  return first;
}

/// The unit square of the vertices 1 to 4, with a triangle of each face beside its diagonal from 1 to 3.
inline zul::SharedPtr<QORPolyDecoMeshBars> Square(int one, int other) {
  const auto decorated = zul::MakeShared<QORPolyDecoMeshBars>();
  AddFace(*decorated, {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}}}, one);
  int triangle;
  decorated->AddTriangle(1, 3, 4, triangle, other);
  return decorated;
}

using Ends = std::vector<std::pair<int, int>>;
inline void AddBars(QORPolyDecoMeshBars& decorated, const Ends& bars, int support = 1) {
  int bar;
  for (const auto& [first, second] : bars) decorated.AddBar(first, second, bar, support);
}
inline Ends BarsOf(const QORPolyDecoMeshBars& decorated) {
  Ends ends;
  for (int bar = 1, a, b; bar <= decorated.GetPolyBars()->GetMaxBarIndex(); ++bar)
    if (SUCCEEDED(decorated.GetPolyBars()->GetBar(bar, a, b))) ends.emplace_back(a, b);
  return ends;
}

/// Those of all triangles, in their order.
inline std::vector<int> FacesOf(const QORPolyDecoMeshBars& decorated) {
  std::vector<int> faces;
  for (const int triangle : QORIPolyMeshTriangleIterator(decorated.GetPolyMesh()))
    faces.push_back(decorated.GetFacetSupportLayer()->Get(triangle));
  return faces;
}
