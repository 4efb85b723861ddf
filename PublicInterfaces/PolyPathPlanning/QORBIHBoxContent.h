#pragma once

#include "QORBIHContent.h"

/// A box that is occupied as a whole.
class QOR_EXPORT QORBIHBoxContent : public QORBIHContent {
 public:
  QORBIHBoxContent(const Box& box, double tolerance) : QORBIHContent(box, tolerance) {}

  Ptr Copy(const Box& box) override { return zul::MakeShared<QORBIHBoxContent>(box, _tolerance); }
  virtual void GetBox(Box& box) const { box = _box; }
};
