/*
 * Measures how far each vertex of a copy of one body is from the nearest triangle of another.
 * Initialize has the layer make the copy, refined on demand, and builds a tree over the second
 * body. Run then asks a Deviation_Surface on that tree for the place nearest to each vertex, on
 * several threads, and writes the answers into the layer. Initialize has to succeed before Run,
 * and a second Initialize needs a Reboot first. PointTriangleDistance uses none of this state.
 */
#include "QORPolyBodyDistance.h"

#include <algorithm>
#include <cmath>

#include "Deviation_Surface.h"
#include "PolyForEachRange.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyVertexDistanceLayerIterator.h"

namespace {

using Util = QORPolyMathGeoDistanceUtil;

// A point is InTriangle when it lies on the inner side of all three edges, seen along the normal;
// each product may go down to -onEdge.
QORPolyBodyVertexDistanceLayer::Location GetLocation(const QORMathPoint& p,
                                                     const Util::TriangleData& triangle) {
  // A triangle without a normal has no inside, so everything is OnBorder there.
  bool isAbove = triangle.normal != QORMathVector();
  for (int k = 0; k < 3; ++k)
    isAbove &= triangle.inwards[k] * (p - triangle.corners[k]) >= -triangle.onEdge[k];
  return isAbove ? QORPolyBodyVertexDistanceLayer::InTriangle : QORPolyBodyVertexDistanceLayer::OnBorder;
}

}  // namespace

HRESULT QORPolyBodyDistance::Initialize(QORPolyBody* first, QORPolyBody* second) {
  if (_layer || !first || !second) return E_FAIL;
  const auto layer = zul::MakeShared<QORPolyBodyVertexDistanceLayer>(*first, _refinementLimit);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(second);
  zul::SharedPtr<QORPolyBody> copy;
  // The layer has no body if refining would give too many triangles or the copy failed. The
  // members are set only after this check, so a failed call leaves the operator as it was.
  if (FAILED(layer->GetPolyBody(copy)) || !tree || !tree->GetRoot()) return E_FAIL;
  _layer = layer, _tree = tree;
  return S_OK;
}

void QORPolyBodyDistance::Reboot() {
  _layer.Reset(), _tree.Reset();
  _minimum = _maximum = -1;
}

HRESULT QORPolyBodyDistance::Run(Poly::ThreadMode mode) {
  zul::SharedPtr<QORPolyBody> body;
  if (!_layer || FAILED(_layer->GetPolyBody(body))) return E_FAIL;
  struct Vertex {
    int face, number;
    // Stays -1 when no triangle is found within _farthest.
    double distance = -1;
  };
  std::vector<Vertex> vertices;
  // The walk only goes forward one step at a time; the vector lets threads take ranges by index.
  for (QORPolyBodyVertexDistanceLayerIterator walk(*body); !walk.End(); walk.Next()) {
    Vertex& vertex = vertices.emplace_back();
    walk.Get(vertex.face, vertex.number);
  }
  if (vertices.empty()) return S_OK;

  const Deviation_Surface surface(*_tree->GetRoot());
  const auto measure = [&](std::size_t begin, std::size_t end, unsigned) {
    Deviation_Surface::Place place;  // of the vertex before, which is often a neighbour
    // Ranges do not overlap and each vertex has its own record, so the threads write without a
    // lock.
    for (Vertex& vertex : std::span(vertices).subspan(begin, end - begin)) {
      QORMathPoint p;
      body->GetFace(vertex.face)->GetMesh()->GetVertexPosition(vertex.number, p);
      surface.FindNearest(p, _farthest * _farthest, place);
      if (!place.leaf) continue;
      vertex.distance = std::sqrt(place.square);
      _layer->SetData(vertex.face, vertex.number, vertex.distance, place.point, GetLocation(p, place.data),
                      _tree->GetItems(*place.leaf)[place.item].number,
                      QORPolyBVHAttribute::Get(*place.leaf)->GetOwnerFace()->GetIndex());
    }
  };
  Poly::ForEachRange(vertices.size(), 256, measure, mode);
  // One vertex without a place is enough to fail: distances 2, -1 and 5 give a least of -1. The
  // layer keeps what was found for the others.
  const auto [least, most] = std::ranges::minmax(vertices, {}, &Vertex::distance);
  if (least.distance < 0) return E_FAIL;
  _minimum = least.distance, _maximum = most.distance;
  return S_OK;
}

PolyDistanceBBOper_Distance QORPolyBodyDistance::PointTriangleDistance(const QORMathPoint& p,
                                                                       const QORMathPoint& a,
                                                                       const QORMathPoint& b,
                                                                       const QORMathPoint& c) {
  Util::TriangleData triangle;
  triangle.Set(a, b, c);
  const QORMathPoint closest = Util::ClosestPoint(p, triangle).point;
  return {p.SquareDistanceTo(closest), closest, GetLocation(p, triangle)};
}
