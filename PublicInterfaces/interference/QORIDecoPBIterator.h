#pragma once

class QORIPolySurface;
class QORPolyInterferenceDecoratedSurface;

/// Walk over some surfaces of a decorated body, as they were when it was made.
template <class Element>
class QORIDecoPBIterator {
 public:
  virtual ~QORIDecoPBIterator() = default;
  virtual void Begin() = 0;
  virtual QORIDecoPBIterator& operator++() = 0;
  virtual bool End() const = 0;
  /// No reference is added.
  virtual Element* operator*() const = 0;
};

using QORIDecoPBDecoratedSurfaceIterator = QORIDecoPBIterator<QORPolyInterferenceDecoratedSurface>;
using QORIDecoPBSurfaceIterator = QORIDecoPBIterator<QORIPolySurface>;
