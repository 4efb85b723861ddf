/*
 * Decimates the faces of a body one at a time and repeats this until the faces that share an edge
 * have lost the same vertices of it. Each face has constraints, a status for each constrained
 * vertex and a switch for flips, and the decimation reports in the same statuses what it removed.
 * After each round, vertices that stayed in one face are locked in the others too, and a face
 * whose constraints grew is due again. Constraints added between runs take effect with the next
 * `Run`.
 */
#include "PolyRemeshingEdgeAgreement.h"

#include <algorithm>

#include "PolyRemeshingGeometry.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshDecimatorForRemeshingOper.h"

namespace Poly::Remeshing {

using Decimator = QORPolyMeshDecimatorForRemeshingOper;

// Places count from 1, so the new place is the size before the append plus one. A vertex that is
// already listed keeps its status, and the answer is false.
bool EdgeAgreement::Constraints::Add(int vertex, int status) {
  if (places.Insert(vertex, vertices.Size() + 1) != S_OK) return false;
  vertices.Append(vertex);
  statuses.Append(status);
  return true;
}

// Returns whether this changed anything. Callers rely on that to make a face due only for a new
// constraint, without which the rounds might not end.
bool EdgeAgreement::Constraints::Lock(int vertex) {
  return Add(vertex, Decimator::Locked) ||
         std::exchange(StatusOf(vertex), Decimator::Locked) != Decimator::Locked;
}

EdgeAgreement::EdgeAgreement(const LooseFaces& loose, const LooseFaces::Faces& faces, bool locksFreeBorders)
    : _loose(loose),
      _faces(faces),
      _locksFreeBorders(locksFreeBorders),
      _constraints(faces.size()),
      _decimated(faces.size()),
      _isDue(faces.size(), true) {
  for (std::size_t face = 0; face < faces.size(); ++face) {
    Constraints& constraints = _constraints[face];
    const auto add = [&](int vertex, int status) {
      if (!constraints.Add(vertex, status)) constraints.Lock(vertex);  // edges meet there
    };
    // For an open polyline 5, 6, 7 the ends are locked and 6 is removable, unless another polyline
    // also has 6. A closed one names its first vertex again at the end.
    for (const MeshWithBoundaries::Polyline& polyline : faces[face].polylines)
      for (std::size_t k = 0; k < polyline.size(); ++k)
        add(polyline[k], k == 0 || k + 1 == polyline.size() ? Decimator::Locked : Decimator::Removable);
    for (const int vertex : faces[face].points) add(vertex, Decimator::Locked);
  }
}

HRESULT EdgeAgreement::Run(const Decimate& decimate) {
  // A round can only add constraints, so the rounds end. A face whose constraints are the same would come out
  // the same.
  while (IsAnyDue()) {
    for (int face = 0; face < static_cast<int>(_faces.size()); ++face) {
      if (!_isDue[face]) continue;
      _isDue[face] = false;
      _constraints[face] = GetConstraints(face);
      // Each attempt starts from the undecimated face, so a vertex that went in an earlier round
      // can stay in this one.
      MeshWithBoundaries& copy = _decimated[face] = _faces[face].Copy();
      if (const HRESULT result = decimate(face, *copy.mesh, _constraints[face]); result != S_OK)
        return result;
      for (MeshWithBoundaries::Polyline& polyline : copy.polylines)
        std::erase_if(polyline, [&](int vertex) { return !copy.mesh->IsVertex(vertex); });
    }
    LockWhatStayed();
    if (!IsAnyDue()) PreventDoubleBars();
  }
  return S_OK;
}

bool EdgeAgreement::IsAnyDue() const { return std::find(_isDue.begin(), _isDue.end(), true) != _isDue.end(); }

void EdgeAgreement::PreventDoubleBars() {
  QORRawCollint neighbours;
  for (const LooseFaces::Bar& bar : _loose.FindDoubleBars(_decimated)) {
    _faces[bar.face].mesh->GetVertexNeighborsOfVertex(bar.a, neighbours);
    if (neighbours.Locate(bar.b) != 0) continue;  // the input has it, too
    // As long as all its neighbours stay, only a flip gives a vertex a new bar.
    for (const int neighbour : neighbours)
      if (_constraints[bar.face].Lock(neighbour)) _isDue[bar.face] = true;
    // Flips stop only when all these neighbours were locked before and no other double bar has
    // made the face due in this round.
    if (!_isDue[bar.face]) StopFlips(bar.face);
  }
}

bool EdgeAgreement::StopFlipsAtDoubleBars(const LooseFaces::Faces& results) {
  for (const LooseFaces::Bar& bar : _loose.FindDoubleBars(results)) StopFlips(bar.face);
  return IsAnyDue();
}

// Takes the free vertices nearest to the point in the undecimated mesh; at equal distances the
// lower number goes first. With 3 free vertices and a count of 10 it locks 3. False means that the
// face has nothing left to lock.
bool EdgeAgreement::LockNearest(int face, const QORMathPoint& point, std::size_t count) {
  const QORIPolyMesh& mesh = *_faces[face].mesh;
  Constraints& constraints = _constraints[face];
  std::vector<std::pair<double, int>> free;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (const int* const place = constraints.places.Find(vertex);
        !place || constraints.statuses[*place] != Decimator::Locked)
      free.emplace_back(PositionOf(mesh, vertex).SquareDistanceTo(point), vertex);
  if (free.empty()) return false;
  count = std::min(count, free.size());
  std::ranges::partial_sort(free, free.begin() + count);
  for (std::size_t k = 0; k < count; ++k) constraints.Lock(free[k].second);
  return _isDue[face] = true;
}

void EdgeAgreement::StopFlips(int face) {
  if (std::exchange(_constraints[face].allowsFlips, false)) _isDue[face] = true;
}

// Place k means the same point of the edge in each use, so it is read from the undecimated
// polylines. If a vertex is removed in one face and still there in another, it is locked in both,
// and both are due. One that stayed everywhere is locked as well. Faces that were not run again
// still have the statuses of their last run, which this comparison needs.
void EdgeAgreement::LockWhatStayed() {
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
        if (std::exchange(statusIn(use), Decimator::Locked) != Decimator::Locked) _isDue[use.face] = true;
    }
  }
}

// Removals reported by the last run become mere permissions again, since the next run starts with
// those vertices present. Locks stay.
EdgeAgreement::Constraints EdgeAgreement::GetConstraints(int face) const {
  Constraints constraints = _constraints[face];
  std::replace(constraints.statuses.begin(), constraints.statuses.end(), int{Decimator::Removed},
               int{Decimator::Removable});
  return constraints;
}

}  // namespace Poly::Remeshing
