#include "QORPolyBodyDistance.h"

#include <algorithm>
#include <cmath>

#include "DeviationSurface.h"
#include "PolyForEachRange.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyVertexDistanceLayerIterator.h"

HRESULT QORPolyBodyDistance::Initialize(QORPolyBody* first, QORPolyBody* second) {
  if (_layer || !first || !second) return E_FAIL;
  const auto layer = zul::MakeShared<QORPolyBodyVertexDistanceLayer>(*first, _refinementLimit);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(second);
  zul::SharedPtr<QORPolyBody> copy;
  if (FAILED(layer->GetPolyBody(copy)) || !tree || !tree->GetRoot()) return E_FAIL;
  _layer = layer, _tree = tree;
  return S_OK;
}

void QORPolyBodyDistance::Reboot() {
  _layer.Reset(), _tree.Reset();
  _minimum = _maximum = -1;
}

HRESULT QORPolyBodyDistance::Run(Poly::ThreadMode mode) {
  if (!_layer) return E_FAIL;
  struct Vertex {
    int face, number;
    double distance;
  };
  std::vector<Vertex> vertices;
  zul::SharedPtr<QORPolyBody> body;
  _layer->GetPolyBody(body);
  for (QORPolyBodyVertexDistanceLayerIterator walk(*body); !walk.End(); walk.Next()) {
    Vertex& vertex = vertices.emplace_back();
    walk.Get(vertex.face, vertex.number);
  }
  if (vertices.empty()) return S_FALSE;

  const DeviationSurface surface(*_tree);
  const auto measure = [&](std::size_t begin, std::size_t end, unsigned) {
    DeviationSurface::Place place;  // of the vertex before, which is often a neighbour
    for (std::size_t i = begin; i < end; ++i) {
      Vertex& vertex = vertices[i];
      QORMathPoint p;
      body->GetFace(vertex.face)->GetMesh()->GetVertexPosition(vertex.number, p);
      surface.FindNearest(p, HUGE_VAL, place);
      vertex.distance = std::sqrt(place.square);
      _layer->SetData(vertex.face, vertex.number, vertex.distance, place.point,
                      place.corners ? QORPolyBodyVertexDistanceLayer::OnBorder
                                    : QORPolyBodyVertexDistanceLayer::InTriangle,
                      place.triangle,
                      place.leaf->GetAttribute()->CastAsPolyAttribute()->GetOwnerFace()->GetIndex());
    }
  };
  Poly::ForEachRange(vertices.size(), 256, measure, mode);
  const auto [least, most] =
      std::minmax_element(vertices.begin(), vertices.end(),
                          [](const Vertex& a, const Vertex& b) { return a.distance < b.distance; });
  _minimum = least->distance, _maximum = most->distance;
  return S_OK;
}
