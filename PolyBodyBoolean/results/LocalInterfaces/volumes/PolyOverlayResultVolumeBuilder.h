#pragma once

#include <map>
#include <vector>

#include "PolyOverlayResultAssembly.h"
#include "PolyOverlayShells.h"
#include "PolyOverlayVolumeFiliation.h"

namespace PolyOverlay {

/// Gives a result one volume for each overlay volume that its faces bound.
class ResultVolumeBuilder {
 public:
  explicit ResultVolumeBuilder(ResultAssembly& assembly) : _assembly(assembly) {}

  /// Enters a face under the overlay volumes on the two sides of one of its triangles. The orientation is -1
  /// when the face is turned over against that triangle.
  void AddFace(QORPolyFace* result, const QORPolyOverlayFace* face, int triangle, int orientation);
  void AddVertex(QORPolyVertex* vertex, int volume);

  /// Makes each volume one with its representative, and drops those that are not kept.
  HRESULT Merge(const QORMapOfIntToInt& representatives, const QORSetOfInt& keptVolumes,
                const QORSetOfInt& volumesWithoutFiliation);

  /// The edges must be there. A volume whose faces do not close is left out.
  HRESULT BuildVolumes();

 private:
  void MergeInto(int volume, int target);
  void RenameSide(const QORPolyFace* face, int volume, int newVolume);
  HRESULT BuildVolume(int id, const VolumeFaces& faces);

  ResultAssembly& _assembly;
  std::map<int, VolumeFaces> _faces;
  FaceSides _sides;
  std::map<int, std::vector<QORPolyVertex*>> _vertices;
  VolumeFiliation _origins;
  QORMapOfIntToInt _mergedInto;
};

}  // namespace PolyOverlay
