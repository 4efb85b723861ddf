#pragma once

#include "QORPolyBodySelfClearanceObserver.h"
#include "QORProgressCallback.h"

/// What all checks of a body against itself can be told: who follows them and how they run.
class QOR_EXPORT QORPolySelfCheckSettings {
 public:
  /// What counts as no intersection although nothing joins the triangles.
  enum Tolerated { Nothing, FreeBars, EdgeTriangles };

  /// Null and observers that are there already are ignored.
  void RegisterObserver(QORPolyBodySelfClearanceObserver* observer) { _observers.Register(observer); }
  /// When it refuses, the check ends with E_ABORT.
  void SetProgressCallback(QORProgressCallback* callback) { _progress = callback; }
  /// The check runs on so many threads at most; below 1, on all. Results do not depend on it. Progress is
  /// counted exactly, so the estimate of its total is not needed.
  void ForceNumberOfThreads(int count, int /*progressEstimate*/ = 0) { _nbThreads = count; }
  /// Lets triangles touch in vertices on the border of a face's mesh, as those of faces do that were never
  /// joined.
  void DiscardFreeBars() { _tolerated = FreeBars; }

 protected:
  QORPolyBodySelfClearanceObserver::List _observers;
  zul::SharedPtr<QORProgressCallback> _progress;
  int _nbThreads = -1;
  Tolerated _tolerated = Nothing;
};
