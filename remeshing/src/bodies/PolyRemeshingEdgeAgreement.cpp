#include "PolyRemeshingEdgeAgreement.h"

#include <algorithm>

#include "QORPolyMeshDecimatorForRemeshingOper.h"

namespace Poly::Remeshing {

using Decimator = QORPolyMeshDecimatorForRemeshingOper;

EdgeAgreement::EdgeAgreement(const LooseFaces& loose, const LooseFaces::Faces& faces, bool locksFreeBorders)
    : _loose(loose), _faces(faces), _locksFreeBorders(locksFreeBorders), _constraints(faces.size()) {
  for (std::size_t face = 0; face < faces.size(); ++face) {
    Constraints& constraints = _constraints[face];
    const auto add = [&](int vertex, int status) {
      if (constraints.places.Insert(vertex, constraints.vertices.Size() + 1) != S_OK) {
        constraints.StatusOf(vertex) = Decimator::Locked;  // edges meet there
        return;
      }
      constraints.vertices.Append(vertex);
      constraints.statuses.Append(status);
    };
    for (const MeshWithBoundaries::Polyline& polyline : faces[face].polylines)
      for (std::size_t k = 0; k < polyline.size(); ++k)
        add(polyline[k], k == 0 || k + 1 == polyline.size() ? Decimator::Locked : Decimator::Removable);
    for (const int vertex : faces[face].points) add(vertex, Decimator::Locked);
  }
}

HRESULT EdgeAgreement::Run(const Decimate& decimate) {
  // A round can only lock vertices, so the rounds end. A face whose locks are the same would come out the
  // same.
  std::vector<bool> isDue(_faces.size(), true);
  while (std::find(isDue.begin(), isDue.end(), true) != isDue.end()) {
    for (int face = 0; face < static_cast<int>(_faces.size()); ++face) {
      if (!isDue[face]) continue;
      isDue[face] = false;
      _constraints[face] = GetConstraints(face);
      if (const HRESULT result = decimate(face, _constraints[face]); result != S_OK) return result;
    }
    LockWhatStayed(isDue);
  }
  return S_OK;
}

void EdgeAgreement::LockWhatStayed(std::vector<bool>& hasChanged) {
  for (const std::vector<LooseFaces::Use>& uses : _loose.GetEdges()) {
    if (uses.size() < 2 && !_locksFreeBorders) continue;
    for (std::size_t k = 0; k < _faces[uses[0].face].polylines[uses[0].item].size(); ++k) {
      const auto statusIn = [&](const LooseFaces::Use& use) -> int& {
        return _constraints[use.face].StatusOf(_faces[use.face].polylines[use.item][k]);
      };
      if (std::ranges::all_of(
              uses, [&](const LooseFaces::Use& use) { return statusIn(use) == Decimator::Removed; }))
        continue;
      for (const LooseFaces::Use& use : uses)
        if (std::exchange(statusIn(use), Decimator::Locked) != Decimator::Locked) hasChanged[use.face] = true;
    }
  }
}

EdgeAgreement::Constraints EdgeAgreement::GetConstraints(int face) const {
  Constraints constraints = _constraints[face];
  std::replace(constraints.statuses.begin(), constraints.statuses.end(), int{Decimator::Removed},
               int{Decimator::Removable});
  return constraints;
}

}  // namespace Poly::Remeshing
