#include "CloseHoles.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "HolePatches.h"
#include "PatchAdder.h"
#include "QORIPolyHoleBoundary.h"
#include "QORIPolyMesh.h"
#include "QORPolyHoleFilling.h"
#include "QORPolyMeshCheckpoint.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORProgressCallback.h"

namespace Poly::Holes {

namespace {

/// A hole, what may close it, and how the surface around it meets a flat lid.
struct Hole : HoleRim {
  Hole(const OpenSurface& surface, const HoleRim& rim) : HoleRim(rim) {
    constexpr double Level = 0.14;  // the sine where the cosine is `Continuing`
    for (std::size_t i = 0; i < vertices.size(); ++i) {
      const QORMathVector side = surface.At(vertices[(i + 1) % vertices.size()]) - surface.At(vertices[i]);
      const double sine = beyond[i] * (side ^ normal).Normalized();
      fallsOff = fallsOff || sine > Level;
      rises = rises || sine < -Level;
      isDome = isDome && beyond[i] * normal > Level;
    }
  }

  Patch patch;
  bool isMerged = false;  ///< the patch closes other holes, too
  bool fallsOff = false;  ///< somewhere, as at the end of a pin
  bool rises = false;     ///< somewhere, as at the bottom of a recess
  bool isDome = true;     ///< the surface leans over the hole on all sides
};

/// Returns the nearest rim at which a wall may end that begins at this one, or null.
Hole* FindOtherEnd(const OpenSurface& surface, std::vector<Hole>& holes, const Hole& hole) {
  const auto mayEndWall = [](const Hole& end) { return end.isFlat && end.vertices.size() > 3; };
  if (!mayEndWall(hole) || hole.fallsOff) return nullptr;
  Hole* nearest = nullptr;
  double least = std::numeric_limits<double>::max();
  for (Hole& end : holes) {
    const double distance = hole.box.GetBoxCenter().DistanceTo(end.box.GetBoxCenter());
    if (distance >= least || !mayEndWall(end) || end.IsInPlaneOf(surface, hole)) continue;
    // A lid may be the bottom of a recess, unless there are two that have none.
    if (hole.rises && end.fallsOff) continue;
    least = distance;
    nearest = &end;
  }
  return nearest;
}

/// Spans a wall from each rim in the midst of a flat face to another one, and takes both out of the list. Two
/// recesses without a bottom are one passage, too.
void AddWalls(const OpenSurface& surface, std::vector<Hole>& holes, PatchAdder& adder) {
  // Where rims differ more in length, there may as well be a step between them.
  constexpr double MostNarrowing = 0.4;
  for (std::size_t i = 0; i < holes.size(); ++i) {
    Hole* const end = FindOtherEnd(surface, holes, holes[i]);
    if (!end) continue;
    const auto [shorter, longer] = std::minmax(holes[i].length, end->length);
    const Patch wall = shorter < (1 - MostNarrowing) * longer ? Patch() : SpanWall(surface, holes[i], *end);
    if (IsTold(surface, wall) && adder.Add(wall)) {
      const std::size_t j = end - holes.data();
      holes.erase(holes.begin() + std::max(i, j));
      holes.erase(holes.begin() + std::min(i, j));
      i = -1;
    } else if (!holes[i].rises && end->rises) {
      end->patch.clear();  // something else is missing between the two
    }
  }
}

/// A rim as the advancing front reads it, which has the surface on its left.
struct FrontRim : QORIPolyHoleBoundary {
  FrontRim(const OpenSurface& surface, const HoleRim& rim)
      : QORIPolyHoleBoundary(static_cast<int>(rim.vertices.size())) {
    _adjTriangles.resize(_nbNodes);
    for (int node = 0; node < _nbNodes; ++node) {
      const int vertex = rim.vertices[_nbNodes - 1 - node];
      _positions[node] = surface.At(vertex);
      QORPolyMeshNormalComputer::ComputeVertexNormal(surface.GetMesh(), vertex, _normals[node]);
      QORRawCollint around;
      surface.GetMesh().GetTriangleNeighborsOfVertex(vertex, around);
      for (const int triangle : around) {
        Triangle corners;
        surface.GetMesh().GetTriangle(triangle, corners.data());
        std::rotate(corners.begin(), std::ranges::find(corners, vertex), corners.end());
        _adjTriangles[node].emplace_back(surface.At(corners[1]), surface.At(corners[2]));
      }
    }
  }
};

/// Lets the advancing front make a patch, and adds its new vertices.
Patch GrowPatch(const OpenSurface& surface, const HoleRim& rim, PatchAdder& adder) {
  constexpr int NbPasses = 15;           // Fewer leave a bulge, and many make the patch flat.
  constexpr double SmallestMove = 1e-3;  // of a side
  FrontRim boundary(surface, rim);
  QORPolyHoleFilling front;
  front.SetNbMaxIteSecond(NbPasses);
  front.SetEpsChange(SmallestMove * rim.length / boundary.GetNbNodes());
  front.AddBoundary(boundary);
  const auto grown =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true));
  if (FAILED(front.Run(*grown)) || front.GetNbOpenSides() > 0) return {};

  std::vector<int> vertices(rim.vertices.rbegin(), rim.vertices.rend());
  for (int vertex = boundary.GetNbNodes() + 1; vertex <= grown->GetNbVertices(); ++vertex) {
    QORMathPoint position;
    grown->GetVertexPosition(vertex, position);
    vertices.push_back(adder.AddVertex(position));
  }
  Patch patch;
  for (int triangle = 1, a, b, c; SUCCEEDED(grown->GetTriangle(triangle, a, b, c)); ++triangle)
    patch.push_back({vertices[a - 1], vertices[b - 1], vertices[c - 1]});
  return patch;
}

/// Tries the ways in which a hole may be closed, the likeliest first.
void Close(const OpenSurface& surface, const Hole& hole, PatchAdder& adder) {
  const bool isInScan = surface.IsScan() && !hole.isMerged;
  const auto span = [&] { return IsTold(surface, hole.patch) && adder.Add(hole.patch); };
  const auto grow = [&] { return isInScan && adder.Add(GrowPatch(surface, hole, adder)); };
  // A lid would cut off the top of a ball.
  const bool isClosed = hole.isFlat && hole.isDome ? grow() || span() : span() || grow();
  if (!isClosed && !(isInScan && adder.AddSmallest(hole))) adder.CloseCrack(hole);
}

}  // namespace

HRESULT CloseHoles(QORIPolyMesh& mesh, QORProgressCallback* progress, int& nbOpenSides) {
  const auto goesOn = [&](double percent) { return !progress || progress->SetProgress(percent, 100); };
  const OpenSurface surface(mesh);
  std::vector<Hole> holes;
  for (const HoleRim& rim : FindHoleRims(surface)) holes.emplace_back(surface, rim);
  nbOpenSides = static_cast<int>(FindFreeSides(mesh).size());
  if (holes.empty()) return S_OK;

  std::ranges::sort(holes, std::greater(), [](const Hole& hole) { return hole.box.GetDiagonal().Norm(); });
  for (Hole& hole : holes) {
    hole.patch = SpanRim(surface, hole);
    if (!goesOn(50.0 * (&hole - holes.data()) / std::ssize(holes))) return E_ABORT;
  }
  for (std::size_t i = 0; i < holes.size(); ++i)
    for (std::size_t j = i + 1; j < holes.size(); ++j)
      if (holes[i].box.IsIntersecting(holes[j].box, Flatness * holes[i].length) &&
          MergePatches(surface, holes[j].patch, holes[i].patch, holes[i].length)) {
        holes[i].isMerged = true;
        holes.erase(holes.begin() + j--);
      }

  QORPolyMeshCheckpoint checkpoint(mesh, false);
  const int nbVertices = mesh.GetMaxVertexIndex();
  PatchAdder adder(mesh);
  AddWalls(surface, holes, adder);
  for (const Hole& hole : holes) {
    Close(surface, hole, adder);
    if (!goesOn(50 + 50.0 * (&hole - holes.data() + 1) / std::ssize(holes))) return E_ABORT;
  }
  for (int vertex = mesh.GetMaxVertexIndex(); vertex > nbVertices; --vertex)
    if (surface.GetNormalsAround(vertex).empty()) mesh.RemoveVertex(vertex);
  nbOpenSides = static_cast<int>(FindFreeSides(mesh).size());
  checkpoint.Keep();
  return S_OK;
}

}  // namespace Poly::Holes
