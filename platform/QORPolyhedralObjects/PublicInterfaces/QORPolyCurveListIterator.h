/*
 * Steps an index through a vector of shared pointers, so the curves live at least as long as the
 * iterator.
 */
#pragma once

#include <vector>

#include "QORIPolyCurveIterator.h"

/// Walk over a list of curves, which it holds.
class QOR_EXPORT QORPolyCurveListIterator final : public QORIPolyCurveIterator {
 public:
  explicit QORPolyCurveListIterator(std::vector<zul::SharedPtr<QORIPolyCurve>> curves)
      : _curves(std::move(curves)) {}
  void Begin() override { _position = 0; }
  bool End() const override { return _position >= _curves.size(); }
  QORIPolyCurveIterator& operator++() override {
    ++_position;
    return *this;
  }
  // Past the end this is null; otherwise no reference is added for the caller.
  QORIPolyCurve* Get() const override { return End() ? nullptr : _curves[_position].get(); }

 private:
  std::vector<zul::SharedPtr<QORIPolyCurve>> _curves;
  std::size_t _position = 0;
};
