/*
 * Keeps the border of a patch as a small map from segments to patches. The entry for a segment
 * holds the next patch of that segment's chain, so a chain runs through the maps of its patches.
 * Copies take the supports and segments but no links; LinkSegments has to run before the segments
 * know the copy.
 */
#include <algorithm>

#include "PolyOverlayOrderings.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

void SmallSortedMap::Resize(unsigned size) {
  if (size > NbInline) {
    if (_size <= NbInline) {
      _manySegments.assign(_fewSegments.begin(), _fewSegments.end());
      _manyPatches.assign(_fewPatches.begin(), _fewPatches.end());
    }
    _manySegments.resize(size);
    _manyPatches.resize(size);
  } else if (_size > NbInline) {
    std::copy_n(_manySegments.begin(), size, _fewSegments.begin());
    std::copy_n(_manyPatches.begin(), size, _fewPatches.begin());
  }
  _size = size;
}

void SmallSortedMap::Insert(QORPolyOverlaySegment* segment) {
  if (!segment || Find(segment)) return;
  unsigned position = _size;
  Resize(_size + 1);
  // The arrays are fetched after Resize, which may have moved the entries between the inline
  // arrays and the vectors.
  QORPolyOverlaySegment** const segments = Segments();
  QORPolyOverlayPatch** const patches = Patches();
  for (; position > 0 && CompareContacts(segments[position - 1], segment) >= 0; --position) {
    segments[position] = segments[position - 1];
    patches[position] = patches[position - 1];
  }
  segments[position] = segment;
  patches[position] = nullptr;
}

void SmallSortedMap::Erase(const QORPolyOverlaySegment* segment) {
  const auto position = std::find(begin(), end(), segment) - begin();
  if (position == _size) return;
  std::copy(Segments() + position + 1, Segments() + _size, Segments() + position);
  std::copy(Patches() + position + 1, Patches() + _size, Patches() + position);
  Resize(_size - 1);
}

// Compares pointers one by one, so it still works when the order is stale. The returned slot is
// good until the next insertion or removal. A null result means no entry, whereas a slot that
// holds null ends the chain.
QORPolyOverlayPatch** SmallSortedMap::Find(const QORPolyOverlaySegment* segment) {
  const auto position = std::find(begin(), end(), segment) - begin();
  return position == _size ? nullptr : Patches() + position;
}

QORPolyOverlayPatch* const* SmallSortedMap::Find(const QORPolyOverlaySegment* segment) const {
  return const_cast<SmallSortedMap*>(this)->Find(segment);
}

void SmallSortedMap::CopySegmentsFrom(const SmallSortedMap& other) {
  // Without this, copying onto itself would clear the map's own links.
  if (this == &other) return;
  Resize(other._size);
  std::copy(other.begin(), other.end(), Segments());
  std::fill_n(Patches(), _size, nullptr);
}

}  // namespace PolyOverlay

QORPolyOverlayPatch& QORPolyOverlayPatch::operator=(const QORPolyOverlayPatch& other) {
  flags = other.flags;
  for (int i = 0; i < 2; ++i) {
    side[i].support = other.side[i].support;
    side[i].next = side[i].previous = nullptr;
  }
  border.CopySegmentsFrom(other.border);
  return *this;
}

// The order of a border goes stale when a side moves, so the segments are compared as sets.
bool QORPolyOverlayPatch::IsSame(const QORPolyOverlayPatch* other) const {
  // Equal sizes and inclusion one way are enough, since Insert refuses duplicates.
  return PolyOverlay::HaveSameSupports(this, other) && border.Size() == other->border.Size() &&
         std::all_of(border.begin(), border.end(),
                     [&](const auto* segment) { return other->HasSegment(segment); });
}

QORPolyOverlayPatch* QORPolyOverlayPatch::GetNextPatch(const QORPolyOverlaySegment* segment) const {
  QORPolyOverlayPatch* const* const link = border.Find(segment);
  return link ? *link : nullptr;
}

void QORPolyOverlayPatch::LinkSegments() {
  for (QORPolyOverlaySegment* segment : border) segment->LinkPatch(this);
}

// Has to run while the border still holds its segments, because UnlinkPatch takes the follower
// from this patch's own entry.
void QORPolyOverlayPatch::UnlinkSegments() {
  for (QORPolyOverlaySegment* segment : border) segment->UnlinkPatch(this);
}
