/*
 * Joins the bars of a mesh into lines that are as long as the bars agree. The ends of the bars are
 * collected first, then chained by `JoinBars`, which asks `goesOn` whether two bars that meet have
 * the same support and the same faces beside them. Each chain becomes one line of surface
 * vertices.
 */
#include "QORPolyCurvesFromBarsBuilder.h"

#include <algorithm>

#include "JoinBars.h"

HRESULT QORPolyCurvesFromBarsBuilder::Build(QORIPolyMesh& mesh, const QORPolySurfaceFacetSupportLayer& faces,
                                            const QORPolyBars& bars,
                                            const QORPolyBarsBarSupportLayer& supports,
                                            std::vector<Curve>& curves) {
  std::vector<std::pair<int, int>> ends;
  for (int bar = 1; bar <= bars.GetMaxBarIndex(); ++bar) {
    int a, b;
    if (FAILED(bars.GetBar(bar, a, b))) continue;
    // One bad end fails the whole build, before a curve has been added.
    if (!mesh.IsVertex(a) || !mesh.IsVertex(b)) return E_FAIL;
    ends.emplace_back(a, b);
  }
  const auto facesBeside = [&](int a, int b) {
    QORRawCollint triangles;
    mesh.GetTriangleNeighborsOfBar(a, b, triangles);
    std::vector<int> beside;
    for (const int triangle : triangles) beside.push_back(faces.Get(triangle));
    // Sorting makes the order of the triangles irrelevant: 3 1 and 1 3 compare equal. Duplicates
    // stay, so a bar inside face 2 (2 2) differs from one on its border (2).
    std::sort(beside.begin(), beside.end());
    return beside;
  };
  const auto supportOf = [&](int a, int b) { return supports.Get(bars.FindBar(a, b)); };
  const auto goesOn = [&](int before, int vertex, int after) {
    return supportOf(before, vertex) == supportOf(vertex, after) &&
           facesBeside(before, vertex) == facesBeside(vertex, after);
  };
  for (const BarChain& chain : JoinBars(ends, goesOn)) {
    const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(&mesh));
    for (const int vertex : chain.points) line->AppendSurfaceVertex(vertex);
    // A ring names its first vertex again at the end, so that the closing bar is part of the line.
    if (chain.isRing) line->AppendSurfaceVertex(chain.points.front());
    // The first bar can speak for the chain, because `goesOn` asks for equal supports.
    curves.push_back({line, supportOf(chain.points[0], chain.points[1]), chain.isRing});
  }
  return S_OK;
}
