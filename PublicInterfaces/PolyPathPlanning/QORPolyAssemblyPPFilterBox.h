/*
 * Accepts or refuses a placement by one point alone: it carries the anchor through the placement
 * and tests where it lands, so the rest of the part may stick out of the box.
 */
#pragma once

#include "QORMathBox.h"
#include "QORPolyOBB.h"
#include "QORPolyPPConfigurationFilter.h"

/// Keeps a point of the moving part, its anchor, inside a box.
class QOR_EXPORT QORPolyAssemblyPPFilterBox : public QORPolyPPConfigurationFilter {
 public:
  QORPolyAssemblyPPFilterBox(const QORMathPoint& anchor, const QORMathOBB& box)
      : _anchor(anchor), _box(box) {}
  QORPolyAssemblyPPFilterBox(const QORMathPoint& anchor, const QORMathBox& box);

  bool Filter(const QORMathTransformation& placement) override {
    // Only the anchor is transformed, never the box: an anchor at (1, 0, 0) under a pure shift by
    // (2, 0, 0) is tested at (3, 0, 0).
    return _box.IsContaining(placement * _anchor);
  }
  zul::SharedPtr<QORPolyPPConfigurationFilter> Clone() const override {
    return zul::MakeShared<QORPolyAssemblyPPFilterBox>(*this);
  }
  FilterTypeEnum GetType() const override { return Box; }
  const QORMathPoint& GetAnchor() const { return _anchor; }
  const QORPolyOBB& GetBox() const { return _box; }

 private:
  QORMathPoint _anchor;  ///< in the part's own frame
  QORPolyOBB _box;
};
