#include "PolyOverlayShells.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORPolyCellQueries.h"
#include "QORPolyExactArithmetic.h"

namespace PolyOverlay {

namespace {

/// A face at an edge, as seen along the first bar of the edge.
struct VolumeWing {
  QORPolyFace* face = nullptr;
  QORMathPoint point;
  int orientation = 0;  ///< +1 when the volume lies in the positive direction of turning about the bar
};

/// Finds the first wing that is met when turning about the axis from `own` in the given direction (+1 or -1).
/// Only wings that look back can close the volume. One in the plane of `own` counts as half a turn away.
QORPolyFace* FindFirstWing(const QORPolyExactArithmetic& exact, const QORMathPoint& from,
                           const QORMathPoint& to, const VolumeWing& own, int direction,
                           const std::vector<VolumeWing>& wings) {
  const auto turn = [&](const VolumeWing& a, const VolumeWing& b) {
    return direction * exact.Orientation3D(from, to, a.point, b.point);
  };
  const VolumeWing* best = nullptr;
  int bestHalf = 0;
  for (const VolumeWing& wing : wings) {
    if (wing.face == own.face || wing.orientation == own.orientation) continue;
    const int half = turn(own, wing);
    if (best && (half < bestHalf || (half == bestHalf && turn(*best, wing) >= 0))) continue;
    best = &wing;
    bestHalf = half;
  }
  return best ? best->face : nullptr;
}

}  // namespace

QORMathPoint GetEdgeVertexPosition(const QORPolyEdge* edge, int vertex) {
  QORMathPoint position;
  if (const QORIPolyCurve* curve = Poly::GetCurve(edge)) curve->GetVertexPosition(vertex, position);
  return position;
}

HRESULT GetFaceWingPoint(const QORPolyEdge* edge, const QORPolyFace* face, int v, int w, unsigned which,
                         QORMathPoint& wing, int& orientation, unsigned& nbTriangles) {
  const QORIPolySurfaceVertexLine* line = QORIPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, face));
  const QORIPolyMesh* mesh = face->GetMesh();
  if (!line || !mesh) return E_FAIL;
  const int a = line->GetSurfaceVertex(v), b = line->GetSurfaceVertex(w);
  QORRawCollint triangles;
  if (FAILED(mesh->GetTriangleNeighborsOfBar(a, b, triangles))) return E_FAIL;
  nbTriangles = triangles.Size();
  if (which == 0 || which > nbTriangles) return E_FAIL;

  int corners[3];
  mesh->GetTriangle(triangles[which], corners);
  int third = 0;
  while (corners[third] == a || corners[third] == b) ++third;
  orientation = corners[(third + 1) % 3] == a ? 1 : -1;
  return mesh->GetVertexPosition(corners[third], wing);
}

QORPolyFace* NextFaceAroundEdge(const QORPolyExactArithmetic& exact, QORPolyFace* face,
                                const QORPolyEdge* edge, const VolumeFaces& faces,
                                const std::function<bool(const QORPolyFace*)>& isFull) {
  const auto isCandidate = [&](QORPolyFace* other) { return other && faces.count(other) && !isFull(other); };

  // An ordinary edge leaves no choice. Looking at its triangles would build the neighbourhoods of both
  // meshes.
  const auto uses = edge->GetUses();
  if (uses.size() == 2 && uses[0].side == 0 && uses[1].side == 0) {
    QORPolyFace* const other = uses[0].face == face ? uses[1].face : uses[0].face;
    return isCandidate(other) ? other : nullptr;
  }

  const QORIPolyCurve* curve = Poly::GetCurve(edge);
  const int v = curve ? curve->GetFirstVertex() : 0;
  const int w = v ? curve->GetNextVertex(v) : 0;
  if (!w) return nullptr;

  std::vector<VolumeWing> wings;
  VolumeWing own;
  for (const QORPolyEdge::Use& use : uses) {
    if (!isCandidate(use.face)) continue;
    VolumeWing wing;
    wing.face = use.face;
    // A face that folds back along the edge, or touches itself there, has several triangles on it.
    for (unsigned i = 1, nbTriangles = 1; i <= nbTriangles; ++i) {
      if (FAILED(GetFaceWingPoint(edge, use.face, v, w, i, wing.point, wing.orientation, nbTriangles)))
        return nullptr;
      if (nbTriangles > 1 && use.face == face) return face;
      if (faces.at(use.face) < 0) wing.orientation = -wing.orientation;
      if (use.face == face) own = wing;
      wings.push_back(wing);
    }
  }
  std::stable_sort(wings.begin(), wings.end(), [](const VolumeWing& a, const VolumeWing& b) {
    return QORCellTagComparator()(a.face, b.face);
  });
  return FindFirstWing(exact, GetEdgeVertexPosition(edge, v), GetEdgeVertexPosition(edge, w), own,
                       own.orientation > 0 ? 1 : -1, wings);
}

HRESULT GetFullFacesAndShells(const QORPolyExactArithmetic& exact, int /*volume*/, const VolumeFaces& faces,
                              const FaceSides& sides, std::vector<Shell>& shells, Shell& fullFaces,
                              bool& ok) {
  const std::function<bool(const QORPolyFace*)> isFull = [&](const QORPolyFace* face) {
    const auto found = sides.find(face);
    return found == sides.end() || found->second.first == found->second.second;
  };
  std::vector<QORPolyFace*> walls;
  Poly::Map<const QORPolyFace*, int> numbers;
  for (const auto& entry : faces) {
    if (isFull(entry.first)) {
      fullFaces.push_back(entry.first);
      continue;
    }
    numbers.Insert(entry.first, static_cast<int>(walls.size()));
    walls.push_back(entry.first);
  }

  // A face with several triangles on an edge names itself as the next one there. It hangs together with the
  // faces that name it.
  Poly::DisjointSets sets(static_cast<int>(walls.size()));
  for (int wall = 0; wall < sets.Size(); ++wall)
    for (const QORPolyEdge* edge : walls[wall]->GetEdges()) {
      const QORPolyFace* const next = NextFaceAroundEdge(exact, walls[wall], edge, faces, isFull);
      ok = ok && next;
      if (!ok) return S_OK;
      sets.Unite(wall, *numbers.Find(next));
    }

  std::vector<std::size_t> shellOfSet(walls.size());
  for (int wall = 0; wall < sets.Size(); ++wall) {
    const int set = sets.Find(wall);
    if (set == wall) {
      shellOfSet[set] = shells.size();
      shells.emplace_back();
    }
    shells[shellOfSet[set]].push_back(walls[wall]);
  }
  return S_OK;
}

}  // namespace PolyOverlay
