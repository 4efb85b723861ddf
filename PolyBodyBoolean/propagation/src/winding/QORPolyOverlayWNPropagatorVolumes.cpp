// Numbering the volumes. A side that is first met from within gets a new index; indices that turn out to name
// the same volume form a group, and in the end the smallest of each group stands for it.

#include <algorithm>

#include "PolyOverlayIterators.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

// An index of 0 means that the side has no number yet; the callers rely on this.
unsigned Load(const QORPolyOverlayFace* face, int triangle, bool back) {
  return back ? GetTriangleBackVolume(face, triangle) : GetTriangleFrontVolume(face, triangle);
}

// An untouched face holds one pair of indices for all its triangles, so `triangle` is ignored
// there. Other faces keep a pair per triangle, in a table made at the first write.
void Store(QORPolyOverlayFace* face, int triangle, bool back, unsigned volume) {
  if (face->IsUntouched()) return back ? face->SetBackVolume(volume) : face->SetFrontVolume(volume);
  TrianglePairTable* const table =
      face->volumePairs ? face->volumePairs.get() : face->CreateVolumePairTable();
  back ? table->SetFirst(triangle, volume) : table->SetSecond(triangle, volume);
}

}  // namespace

// A new index is its own position in `_volumeGroups` and starts as a group of one. The list must
// already have an entry 0, or the first index would read as unnumbered.
unsigned QORPolyOverlayWNPropagator::GetOrCreateVolumeIndex(Face* face, int triangle, Side side) {
  if (const unsigned volume = Load(face, triangle, side == Back)) return volume;
  const auto volume = static_cast<unsigned>(_volumeGroups.size());
  _volumeGroups.push_back(volume);
  Store(face, triangle, side == Back, volume);
  return volume;
}

// A side that has a number keeps it; only the groups are joined, and `FlagVolumeIndices` rewrites
// the side later.
void QORPolyOverlayWNPropagator::SetVolumeIndex(Face* face, int triangle, Side side, unsigned volume) {
  if (const unsigned former = Load(face, triangle, side == Back))
    UniteVolumeIndices(former, volume);
  else
    Store(face, triangle, side == Back, volume);
}

// Links lead only to smaller indices, so the walk ends. It shortens the path as it goes: with 5 ->
// 3 -> 1, entry 5 is set to 1.
unsigned QORPolyOverlayWNPropagator::FindVolumeGroup(unsigned volume) {
  while (_volumeGroups[volume] != volume) {
    _volumeGroups[volume] = _volumeGroups[_volumeGroups[volume]];
    volume = _volumeGroups[volume];
  }
  return volume;
}

void QORPolyOverlayWNPropagator::UniteVolumeIndices(unsigned a, unsigned b) {
  if (a == b) return;
  // Joining the heads moves whole groups. With heads 2 and 5, entry 5 becomes 2, and all that led
  // to 5 now leads to 2.
  a = FindVolumeGroup(a);
  b = FindVolumeGroup(b);
  _volumeGroups[std::max(a, b)] = std::min(a, b);
}

// Must run after the last union, since a later one could change the head of a group already
// written to the sides.
HRESULT QORPolyOverlayWNPropagator::FlagVolumeIndices() {
  const auto settle = [&](Face* face, int triangle) {
    if (!Accepts(face, triangle)) return true;
    for (const bool back : {true, false}) {
      const unsigned volume = Load(face, triangle, back);
      // An accepted triangle with an unnumbered side makes the whole call fail.
      if (volume == 0) return false;
      if (const unsigned group = FindVolumeGroup(volume); group != volume) Store(face, triangle, back, group);
    }
    return true;
  };
  for (Face* face : CollectFaceCells(_overlay)) {
    if (face->IsUntouched()) {
      if (face->mesh->GetNbTriangles() > 0 && !settle(face, 0)) return E_FAIL;
      continue;
    }
    const PlainSheets& sheets = _sheets[face->id];
    for (int sheet = 0; sheet < sheets.GetNbSheets(); ++sheet) {
      const std::span<const int> triangles = sheets.GetTriangles(sheet);
      // Only the first triangle of a sheet is checked and settled; its pair then overwrites those
      // of the others.
      if (!settle(face, triangles[0])) return E_FAIL;
      const auto [back, front] = face->volumePairs->Get(triangles[0]);
      for (const int triangle : triangles) {
        face->volumePairs->SetFirst(triangle, back);
        face->volumePairs->SetSecond(triangle, front);
      }
    }
  }
  return S_OK;
}
