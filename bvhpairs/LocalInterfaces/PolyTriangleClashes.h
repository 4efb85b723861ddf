#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyBoxBoxIterator.h"
#include "QORPolyTriangleIntersector.h"

/// Triangles where they are placed, each with its box.
struct PolyPlacedTriangles {
  std::vector<std::array<QORMathPoint, 3>> corners;
  std::vector<QORMathBox> boxes;

  void Clear() { corners.clear(), boxes.clear(); }
  void Add(const QORIPolyMesh& mesh, int triangle, const QORMathTransformation& placement);
};

/// Tests lists of triangles against each other, always in the same memory.
class PolyTriangleClashes {
 public:
  using Segment = std::array<QORMathPoint, 2>;

  /// Whether any triangle of one list meets one of the other. With `segments`, those along which triangles
  /// cross are appended; without, the first two that meet end the test.
  bool Find(const PolyPlacedTriangles& first, const PolyPlacedTriangles& second,
            std::vector<Segment>* segments);
  /// How many pairs were ever tested.
  std::int64_t GetNbTrianglePairs() const { return _nbTrianglePairs; }

 private:
  QORPolyBoxBoxIterator _pairs;
  QORPolyTriangleIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  std::int64_t _nbTrianglePairs = 0;
};
