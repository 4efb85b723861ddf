#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "QORPolyBVHTreeNodePositionedBoxesAttribute.h"
#include "QORPolyBoxBoxIterator.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::Clashes {

/// Tests lists of triangles against each other, always in the same memory.
class PolyTriangleClashes {
 public:
  using Segment = std::array<QORMathPoint, 2>;

  /// Whether any triangle of one list meets one of the other. With `segments`, those along which triangles
  /// cross are appended; without, the first two that meet end the test.
  bool Find(const QORPolyBVHTreeNodePositionedBoxesAttribute& first,
            const QORPolyBVHTreeNodePositionedBoxesAttribute& second, std::vector<Segment>* segments);
  /// How many pairs were ever tested.
  std::int64_t GetNbTrianglePairs() const { return _nbTrianglePairs; }

 private:
  QORPolyBoxBoxIterator _pairs;
  QORPolyTriangleIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  std::int64_t _nbTrianglePairs = 0;
};

}  // namespace Poly::Clashes
