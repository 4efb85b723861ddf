#pragma once

#include "QORPolyOverlayCoelement.h"

/// A side of a patch.
class QORPolyCopatch : public QORPolyOverlayCoelement {
 public:
  // These two are defined with QORPolyOverlayPatch.
  inline QORPolyOverlayPatch* GetPatch() const;
  inline QORPolyCopatch* GetMate() const;
  QORPolyCopatch* GetNext() const { return static_cast<QORPolyCopatch*>(next); }
};
