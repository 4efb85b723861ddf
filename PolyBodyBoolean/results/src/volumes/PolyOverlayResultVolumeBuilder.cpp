/*
 * Turns the faces of a result into the volumes of a body. `AddFace` files each face under the
 * volumes on its two sides, `Merge` joins volumes and drops those that are not kept, and
 * `BuildVolumes` splits what remains into shells and adds them to the body. `_faces` goes from
 * volume to face and `_sides` from face to volumes, so a change to one has to be made in the other
 * too. `AddVertex` reads the record that `Merge` makes of merged volumes and so has to come after
 * it.
 */
#include "PolyOverlayResultVolumeBuilder.h"

#include <limits>

#include "PolyComparePoints.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayVolume.h"

namespace PolyOverlay {

namespace {

/// Stands for the volume on a side of a face when the result does not keep that volume.
constexpr int DroppedVolume = -1;

// Starts at the greatest possible height, so that the first vertex replaces it.
QORMathPoint GetLowestPoint(const Shell& shell) {
  QORMathPoint lowest(0, 0, std::numeric_limits<double>::max());
  for (const QORPolyFace* face : shell)
    for (const int vertex : QORIPolySurfaceVertexIterator(*face->GetMesh())) {
      QORMathPoint position;
      face->GetMesh()->GetVertexPosition(vertex, position);
      if (Poly::CompareBelowAbove(position, lowest) < 0) lowest = position;
    }
  return lowest;
}

/// Returns the position of the shell that reaches lowest; that of the first shell when two reach equally low.
std::size_t FindOuterShell(const std::vector<Shell>& shells) {
  if (shells.size() < 2) return 0;
  // The outer shell encloses the others, so none of them can reach lower.
  std::size_t outer = 0;
  bool isTied = false;
  QORMathPoint lowest = GetLowestPoint(shells[0]);
  for (std::size_t i = 1; i < shells.size(); ++i) {
    const QORMathPoint point = GetLowestPoint(shells[i]);
    const int order = Poly::CompareBelowAbove(point, lowest);
    if (order > 0) continue;
    isTied = order == 0;
    outer = i;
    lowest = point;
  }
  return isTied ? 0 : outer;
}

}  // namespace

void ResultVolumeBuilder::AddFace(QORPolyFace* result, const QORPolyOverlayFace* face, int triangle,
                                  int orientation) {
  unsigned back = face->back, front = face->front;
  // A face with `volumePairs` has its volumes by triangle, so the given triangle decides.
  if (face->volumePairs) GetTriangleSideVolumes(face, triangle, back, front);
  const std::pair sides(static_cast<int>(back), static_cast<int>(front));
  // `emplace` leaves an existing entry alone. If both sides have the same volume, the first
  // orientation stays, which does no harm because `BuildVolume` passes 0 for such a face.
  _faces[sides.first].emplace(result, orientation);
  _faces[sides.second].emplace(result, -orientation);
  _sides.emplace(result, sides);
}

void ResultVolumeBuilder::AddVertex(QORPolyVertex* vertex, int volume) {
  _vertices[FindRepresentativeId(volume, _mergedInto)].push_back(vertex);
}

HRESULT ResultVolumeBuilder::Merge(const QORMapOfIntToInt& representatives, const QORSetOfInt& keptVolumes,
                                   const QORSetOfInt& volumesWithoutFiliation) {
  // The origins serve the observer alone. A failure here is returned at the end, after the volumes
  // have been merged all the same.
  const HRESULT code = _assembly.observer ? GetVolumeFiliation(_assembly.overlay, _origins) : S_OK;
  // Done before merging, or these volumes would hand their origins on to their targets.
  for (const int volume : volumesWithoutFiliation) _origins.erase(volume);

  for (unsigned i = 0; i < representatives.Size(); ++i) {
    const int volume = representatives.GetKey(i), target = FindRepresentativeId(volume, representatives);
    if (volume != target) MergeInto(volume, target);
  }
  for (auto entry = _faces.begin(); entry != _faces.end();) {
    if (keptVolumes.Contains(entry->first)) {
      ++entry;
      continue;
    }
    // The face may still bound a volume on its other side, so it stays in `_sides` with this side
    // marked as dropped. This must come before `erase`, which destroys the list being read.
    for (const auto& use : entry->second) RenameSide(use.first, entry->first, DroppedVolume);
    entry = _faces.erase(entry);
  }
  return code;
}

// Say a face has volume 3 on one side and 2 on the other, with orientations 1 and -1. Merging 3
// into 2 adds them up to 0 and makes both sides 2, so the face no longer bounds the volume but
// lies within it.
void ResultVolumeBuilder::MergeInto(int volume, int target) {
  _mergedInto.Update(volume, target);
  if (const auto faces = _faces.extract(volume))
    for (const auto& [face, orientation] : faces.mapped()) {
      _faces[target][face] += orientation;
      RenameSide(face, volume, target);
    }
  if (const auto origins = _origins.extract(volume))
    for (QORPolyOverlayVolume* origin : origins.mapped()) _origins[target].Insert(origin);
}

void ResultVolumeBuilder::RenameSide(const QORPolyFace* face, int volume, int newVolume) {
  std::pair<int, int>& sides = _sides.at(face);
  if (sides.first == volume) sides.first = newVolume;
  if (sides.second == volume) sides.second = newVolume;
}

HRESULT ResultVolumeBuilder::BuildVolumes() {
  for (const auto& [id, faces] : _faces)
    if (const HRESULT code = BuildVolume(id, faces); FAILED(code)) return code;
  return S_OK;
}

HRESULT ResultVolumeBuilder::BuildVolume(int id, const VolumeFaces& faces) {
  std::vector<Shell> shells;
  Shell fullFaces;
  bool isClosed = true;
  HRESULT code = GetFullFacesAndShells(*_assembly.overlay.GetArithmetic(), id, faces, _sides, shells,
                                       fullFaces, isClosed);
  // A volume whose shells do not close is left out, and unless the call failed, the code lets
  // `BuildVolumes` go on with the next one.
  if (FAILED(code) || !isClosed) return code;

  QORPolyBody& body = *_assembly.body;
  QORPolyVolume* const volume = body.MakeVolume();
  if (!volume) return E_FAIL;
  const auto add = [&](const Shell& shell, Poly::OrbitQualifier qualifier) {
    // A body counts a face as +1 when its normal points out of the volume.
    for (QORPolyFace* face : shell) {
      const int orientation = qualifier == Poly::BothSidesOrbit ? 0 : -faces.at(face);
      // Keeps the earliest failure while the remaining faces are still added.
      code = FirstFailure(code, body.VolumeAddFace(volume, face, orientation, qualifier));
    }
  };
  add(fullFaces, Poly::BothSidesOrbit);
  const std::size_t outer = FindOuterShell(shells);
  // `FindOuterShell` returns 0 even without shells, as when a volume has nothing but full faces,
  // hence the test.
  if (!shells.empty()) add(shells[outer], Poly::OuterOrbit);
  for (std::size_t i = 0; i < shells.size(); ++i)
    if (i != outer) add(shells[i], Poly::InnerOrbit);
  for (QORPolyVertex* vertex : _vertices[id]) code = FirstFailure(code, body.VolumeAddVertex(volume, vertex));

  // The observer hears of a volume only once its faces and vertices have been added without
  // failure.
  if (_assembly.observer && SUCCEEDED(code)) {
    const std::vector<QORPolyOverlayCell*> cells(_origins[id].begin(), _origins[id].end());
    _assembly.observer->BeginVolume();
    NotifyCellEnd(*_assembly.observer, volume, CollectOperandCellsFromSet(cells));
  }
  return code;
}

}  // namespace PolyOverlay
