#pragma once

#include "QORExport.h"

/// What a QORDynamicKDTree holds: anything with coordinates that stay as they are.
class QOR_EXPORT QORDynamicKDTreePoint {
 public:
  virtual ~QORDynamicKDTreePoint() = default;

  virtual const double& operator[](int index) const = 0;
  virtual unsigned Dimension() const = 0;
};
