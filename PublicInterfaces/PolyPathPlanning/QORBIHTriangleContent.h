#pragma once

#include "QORBIHBoxContent.h"

/// What lies near a triangle within a box. It expands into boxes over the cells of a grid that the triangle
/// touches, seen along the axis nearest to its normal. The cells are as wide as the tolerance; a triangle
/// that would have very many gets wider ones first, each of which expands in its turn. A needle, whose box is
/// at most 2.5 tolerances wide on two axes, has no sub-contents.
class QOR_EXPORT QORBIHTriangleContent : public QORBIHBoxContent {
 public:
  using Triangle = std::array<QORMathPoint, 3>;

  QORBIHTriangleContent(const Triangle& triangle, const Box& box, double tolerance);

  Ptr Copy(const double* box) override;
  void Expand() override;

 private:
  Ptr CopyAs(const Box& box, bool isWideCell) const;

  Triangle _triangle;
  bool _isWideCell = false;  ///< one of those that a large triangle gets first
};
