#pragma once

#include "PolySet.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// Turns over a **sheet** of a body bar graph: all that hangs together with a bar through fans.
class QORPolyBodyBarGraphFaceFlip {
 public:
  class Observer {
   public:
    virtual ~Observer() = default;
    /// For each bar of the sheet but the first.
    virtual void ReactToFlipBar(int bar) = 0;
  };

  /// S_FALSE when the sheet is that bar alone.
  static HRESULT Flip(QORPolyBodyBarGraph& graph, int bar, Observer* observer = nullptr);
  /// The bars of the sheet, the given one first.
  static QORSetOfInt GetSheet(const QORPolyBodyBarGraph& graph, int bar);
};
