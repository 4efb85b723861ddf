#pragma once

#include <algorithm>
#include <vector>

#include "PolyExactPoint.h"
#include "QORIPolyLayer.h"

namespace Poly::Exact {

/// The exact point of each vertex of a mesh, null where none was set. Any number of threads may read it, or
/// set points of vertices that it already covers.
class PointLayer final : public QORIPolyLayer {  // spare
 public:
  static zul::SharedPtr<PointLayer> New() { return zul::SharedPtr<PointLayer>::Attach(new PointLayer); }
  static QORPolyClassId ClassID() { return QORPolyClassId("98E79DAE-8D38-11EE-B9D1-0242AC120002"); }
  QORPolyClassId GetClassId() const override { return ClassID(); }

  zul::SharedPtr<Point> Get(int vertex) const {
    return vertex >= 1 && static_cast<std::size_t>(vertex) <= _points.size() ? _points[vertex - 1] : nullptr;
  }
  /// Vertices count from 1. Covers all vertices up to this one as well.
  void Set(int vertex, zul::SharedPtr<Point> point) {
    if (static_cast<std::size_t>(vertex) > _points.size()) _points.resize(vertex);
    _points[vertex - 1] = std::move(point);
  }

  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new PointLayer(*this));
  }
  void Compact(const QORRawCollint& vertices, const QORRawCollint& /*triangles*/) override {
    std::vector<zul::SharedPtr<Point>> points;
    const int count = std::min(vertices.Size(), static_cast<int>(_points.size()));
    for (int old = 1; old <= count; ++old) {
      const std::size_t now = vertices[old];
      if (now > points.size()) points.resize(now);
      if (now > 0) points[now - 1] = std::move(_points[old - 1]);
    }
    _points = std::move(points);
  }

 private:
  PointLayer() = default;

  std::vector<zul::SharedPtr<Point>> _points;
};

}  // namespace Poly::Exact
