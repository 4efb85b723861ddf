#pragma once

#include "QORBIHBoxContent.h"

/// What lies near a triangle within a box. Unless that is about the whole box, it expands into boxes over the
/// cells of a grid, seen along the axis nearest to the triangle's normal. The cells are as wide as the
/// tolerance; a triangle that would have very many gets wider ones first, each of which expands in its turn.
class QOR_EXPORT QORBIHTriangleContent : public QORBIHBoxContent {
 public:
  using Triangle = std::array<QORMathPoint, 3>;

  QORBIHTriangleContent(const Triangle& triangle, const Box& box, double tolerance);

  Ptr Copy(const double* box) override;
  void Expand() override;

 private:
  Triangle _triangle;
};
