#pragma once

#include "QORExport.h"
#include "QORMathPoint.h"

class QORPolyBodyBarGraphHoleIteratorImpl;

/// Walks over the bars of one hole. Once the hole is stitched, or the stitcher finalized, it has none. Past
/// the end all numbers are 0 and positions lie at the origin.
class QOR_EXPORT QORPolyBodyBarGraphHoleBarIterator {
 public:
  QORPolyBodyBarGraphHoleBarIterator(const QORPolyBodyBarGraphHoleBarIterator&) = delete;
  QORPolyBodyBarGraphHoleBarIterator& operator=(const QORPolyBodyBarGraphHoleBarIterator&) = delete;

  QORPolyBodyBarGraphHoleBarIterator& Begin() {
    _position = 1;
    return *this;
  }
  QORPolyBodyBarGraphHoleBarIterator& operator++() {
    ++_position;
    return *this;
  }
  bool End() const { return _position > Size(); }
  int Size() const;

  unsigned GetBarIndex() const;
  int GetBarType() const;                      ///< a `QORPolyBodyBarGraph::Type`
  unsigned GetEdgeIndex() const;               ///< the tag of the bar's edge; 0 for a face bar
  unsigned GetFaceIndex() const { return 0; }  ///< a hole is not tied to one face
  unsigned GetNode0() const;
  unsigned GetNode1() const;
  QORMathPoint GetNode0Position() const { return GetPosition(GetNode0()); }
  QORMathPoint GetNode1Position() const { return GetPosition(GetNode1()); }

 private:
  friend class QORPolyBodyBarGraphHoleIteratorImpl;
  friend class QORPolyBodyStitcher;

  QORPolyBodyBarGraphHoleBarIterator(const QORPolyBodyBarGraphHoleIteratorImpl& holes, int hole)
      : _holes(holes), _hole(hole) {}
  QORMathPoint GetPosition(unsigned node) const;

  const QORPolyBodyBarGraphHoleIteratorImpl& _holes;
  const int _hole;
  int _position = 1;
  bool _isStitched = false;
};
