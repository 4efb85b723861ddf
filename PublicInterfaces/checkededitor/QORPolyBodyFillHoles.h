#pragma once

#include <memory>

#include "QORPolyBodyCheckedEditor.h"

class QORProgressCallback;

/// Closes the holes in the triangles of a checked editor, with triangles on the holes' own points that clash
/// with nothing. A hole is triangulated in a plane that fits its points or, failing that, its surroundings;
/// so this suits holes that are flat or small, and `QORPolyHoleFilling` the others. On a body a hole may lie
/// between faces: the one that has most of its points gets the patch, and is joined to the others by new
/// edges.
///
/// The holes are found once, by the constructor. The editor has to outlive the operator.
class QOR_EXPORT QORPolyBodyFillHoles {
 public:
  using Bar = QORPolyBodyCheckedEditor::Bar;
  using Bars = QORPolyBodyCheckedEditor::IteratorPtr<Bar>;
  using Points = QORPolyBodyCheckedEditor::IteratorPtr<QORPolyBodyCheckedEditor::Handle<0>>;
  using Triangles = QORPolyBodyCheckedEditor::IteratorPtr<QORPolyBodyCheckedEditor::Handle<2>>;
  using Holes = QORPolyBodyCheckedEditor::IteratorPtr<Points>;

  /// A hole is simple when each of its points has two of its bars.
  enum HoleTopology : int { AllHoles = 0, SimpleHoles = 1, NonSimpleHoles = 2 };

  explicit QORPolyBodyFillHoles(QORPolyBodyCheckedEditor& editor);
  ~QORPolyBodyFillHoles();
  QORPolyBodyFillHoles(const QORPolyBodyFillHoles&) = delete;
  QORPolyBodyFillHoles& operator=(const QORPolyBodyFillHoles&) = delete;

  /// Tries every hole, and tells the editor's observers of the new triangles. S_OK when all are closed or
  /// there is none, S_FALSE when some are or a part of one is, E_FAIL when none is. `triangles`, unless null,
  /// takes over all that have been made since it was last asked for.
  HRESULT FillAllHoles(Triangles* triangles) const;
  /// Fills the hole at a bar, unless the surface around it lies over it in the plane. **The observers do not
  /// hear of it.** S_FALSE when it was filled before, and then no triangles are given, or when only some of
  /// its loops could be closed.
  HRESULT FillHole(const Bar& bar, Triangles* triangles);

  /// The points of the hole at a bar: along its triangles from the smallest on if the hole is one chain, else
  /// in ascending order. S_FALSE, and no points, when it is filled.
  HRESULT GetHoleIterator(const Bar& bar, Points& points) const;
  /// The same for each hole of that kind that is not filled.
  HRESULT GetHolesIterator(Holes& holes, HoleTopology topology) const;
  /// Hands over the open bars that the constructor found, each as it lies in its triangle. A second call
  /// gives none.
  HRESULT GetOpenBarIterator(Bars& bars) const;

  /// Without the check, patches stay whatever they clash with.
  HRESULT SetIntersectionCheckMode(bool check);
  /// `FillAllHoles` reports after each hole. When the callback, which is counted and may be null, refuses, it
  /// ends with E_ABORT; the holes that are filled by then stay so.
  HRESULT SetProgressCallback(QORProgressCallback* callback);

 private:
  class Impl;
  std::unique_ptr<Impl> _impl;
};
