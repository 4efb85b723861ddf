#pragma once

#include "QORIPolySurface.h"
#include "QORSharedPtr.h"

class QORPolyInterferenceDecoratedSurface;

/// Walk over some surfaces of a decorated body, as they were when it was made.
template <class Element>
class QORIDecoPBIterator {
 public:
  virtual ~QORIDecoPBIterator() = default;
  virtual void Begin() = 0;
  virtual QORIDecoPBIterator& operator++() = 0;
  virtual bool End() const = 0;
  virtual Element operator*() const = 0;
};

/// The decorated surfaces stay the body's.
using QORIDecoPBDecoratedSurfaceIterator = QORIDecoPBIterator<QORPolyInterferenceDecoratedSurface*>;
/// Each surface comes with a reference of its own.
using QORIDecoPBSurfaceIterator = QORIDecoPBIterator<zul::SharedPtr<QORIPolySurface>>;
