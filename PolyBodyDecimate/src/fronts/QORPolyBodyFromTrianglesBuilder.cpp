/*
 * Collects single triangles in a bar graph and turns them into a body on request. Corners that are
 * the same after rounding to float share a node, and repeated triangles of a face are skipped.
 * AddTriangle opens the graph and its first face, NewFace directs later triangles to another face,
 * and GetPolyBody can be called repeatedly, with more triangles added in between.
 */
#include "QORPolyBodyFromTrianglesBuilder.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "QORPolyBody.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphBodyBuilder.h"
#include "QORPolyBodyBarGraphStitcher.h"

using TrianglesBuilder = QORPolyBodyFromTrianglesBuilder;

TrianglesBuilder::QORPolyBodyFromTrianglesBuilder() = default;
TrianglesBuilder::~QORPolyBodyFromTrianglesBuilder() = default;

HRESULT TrianglesBuilder::AddTriangle(const QORMathPoint points[3], int&) {
  std::array<float, 3> keys[3];
  for (int i = 0; i < 3; ++i)
    for (int axis = 0; axis < 3; ++axis) {
      // The negated test also refuses NaN; 1e39 fails too, being beyond the float range.
      if (!(std::abs(points[i][axis]) <= std::numeric_limits<float>::max())) return E_INVALIDARG;
      keys[i][axis] = static_cast<float>(points[i][axis]);
    }
  if (keys[0] == keys[1] || keys[1] == keys[2] || keys[2] == keys[0]) return E_INVALIDARG;
  if (!_graph) {
    _graph = std::make_unique<QORPolyBodyBarGraph>(1, 1);
    NewFace();
  }

  int nodes[3], bars[3] = {};
  for (int i = 0; i < 3; ++i) {
    int& node = _nodes[keys[i]];
    if (!_graph->IsNodeValid(node)) {
      _graph->AddFaceNode(_face, node);
      // The first corner to use a node sets its exact position; later ones that round to the same
      // floats take it over.
      _graph->SetPosition(node, points[i]);
    }
    nodes[i] = node;
  }
  // Starting at the smallest node makes the key independent of the first corner but keeps the
  // direction: 7, 3, 5 and 5, 7, 3 both become 3, 5, 7, while 7, 5, 3 becomes 3, 7, 5.
  std::rotate(nodes, std::ranges::min_element(nodes), nodes + 3);
  if (!_triangles.insert({_face, nodes[0], nodes[1], nodes[2]}).second) return S_FALSE;
  // Each triangle has bars of its own until they are stitched.
  for (int i = 0; i < 3; ++i) {
    // A zero in bars stands for a neighbour not made yet; at i = 2 both neighbours are known.
    const int next = (i + 1) % 3;
    if (const HRESULT result =
            _graph->AddFaceBar(_face, bars[(i + 2) % 3], nodes[i], nodes[next], bars[next], bars[i]);
        FAILED(result))
      return result;
    _graph->SetAdjacentFace(nodes[i], bars[i], _face);
  }
  return S_OK;
}

HRESULT TrianglesBuilder::NewFace() {
  if (!_graph) return E_INVALIDARG;
  _face = _graph->AddCell(QORPolyBodyBarGraph::Face);
  return S_OK;
}

HRESULT TrianglesBuilder::GetPolyBody(QORPolyBody*& body, double angle) {
  body = nullptr;
  if (!_graph) return E_FAIL;
  // Stitching parts the current face, so it works on a copy: later triangles still join that face.
  QORPolyBodyBarGraph graph = *_graph;
  zul::SharedPtr<QORPolyBody> built;
  HRESULT result = QORPolyBodyBarGraphStitcher().Run(graph, false, false, {angle, false}, true, false);
  if (SUCCEEDED(result)) result = QORPolyBodyBarGraphBodyBuilder(false, true, false).Run(graph, built);
  body = built.Detach();
  return result;
}
