#pragma once

#include <algorithm>

#include "QORBIHContent.h"

/// A box that is occupied as a whole.
class QOR_EXPORT QORBIHBoxContent : public QORBIHContent {
 public:
  QORBIHBoxContent(const Box& box, double tolerance) : QORBIHContent(box, tolerance) {}

  Ptr Copy(const double* box) override { return zul::MakeShared<QORBIHBoxContent>(ToBox(box), _tolerance); }
  virtual void GetBox(double* box) const { std::ranges::copy(_box, box); }
};
