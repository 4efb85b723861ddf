#pragma once

#include <array>
#include <vector>

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// The border of a patch: its segments in the order of CompareContacts, each with the next patch that the
/// same segment bounds. `for (QORPolyOverlaySegment* segment : patch->border)` walks the segments.
class SmallSortedMap {
 public:
  unsigned Size() const { return _size; }
  bool IsEmpty() const { return _size == 0; }
  QORPolyOverlaySegment* operator[](unsigned position) const { return begin()[position]; }
  QORPolyOverlaySegment* const* begin() const {
    return _size <= NbInline ? _fewSegments.data() : _manySegments.data();
  }
  QORPolyOverlaySegment* const* end() const { return begin() + _size; }

  /// Enters the segment without a next patch, unless it is there already.
  void Insert(QORPolyOverlaySegment* segment);
  void Erase(const QORPolyOverlaySegment* segment);
  void Clear() { _size = 0; }
  /// Returns where the next patch of the segment is kept, or null when the segment is not in the border.
  QORPolyOverlayPatch** Find(const QORPolyOverlaySegment* segment);
  QORPolyOverlayPatch* const* Find(const QORPolyOverlaySegment* segment) const;
  /// Takes the segments of `other`, without their next patches.
  void CopySegmentsFrom(const SmallSortedMap& other);

 private:
  /// Two triangles overlap in a polygon of at most six sides; only cuts make longer borders.
  static constexpr unsigned NbInline = 6;

  QORPolyOverlaySegment** Segments() {
    return _size <= NbInline ? _fewSegments.data() : _manySegments.data();
  }
  QORPolyOverlayPatch** Patches() { return _size <= NbInline ? _fewPatches.data() : _manyPatches.data(); }
  void Resize(unsigned size);

  unsigned _size = 0;
  std::array<QORPolyOverlaySegment*, NbInline> _fewSegments{};
  std::array<QORPolyOverlayPatch*, NbInline> _fewPatches{};
  std::vector<QORPolyOverlaySegment*> _manySegments;
  std::vector<QORPolyOverlayPatch*> _manyPatches;
};

}  // namespace PolyOverlay
