#include "CloseHoles.h"

#include <algorithm>
#include <cmath>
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

/// A hole, and what may close it.
struct Hole : HoleRim {
  explicit Hole(const HoleRim& rim) : HoleRim(rim) {}
  double GetDistanceTo(const Hole& other) const {
    return box.GetBoxCenter().DistanceTo(other.box.GetBoxCenter());
  }
  Patch patch;
};

/// How the surface around a flat rim meets a lid.
struct Slopes {
  Slopes(const OpenSurface& surface, const HoleRim& rim) {
    constexpr double Level = 0.14;  // a sine; the cosine is `Continuing`
    for (std::size_t i = 0; i < rim.vertices.size(); ++i) {
      const QORMathVector side =
          surface.At(rim.vertices[(i + 1) % rim.vertices.size()]) - surface.At(rim.vertices[i]);
      const double sine = rim.beyond[i] * (side ^ rim.normal).Normalized();
      fallsOff = fallsOff || sine > Level;
      rises = rises || sine < -Level;
    }
  }
  bool fallsOff = false;  ///< somewhere, as at the end of a pin
  bool rises = false;     ///< somewhere, as at the bottom of a recess
};

/// Spans a wall from each rim in the midst of a flat face to the nearest other rim, and takes both out of the
/// list. Two recesses without a bottom are one passage, too.
void AddWalls(const OpenSurface& surface, std::vector<Hole>& holes, PatchAdder& adder) {
  const auto mayEndWall = [](const Hole& hole) { return hole.isFlat && hole.vertices.size() > 3; };
  for (std::size_t i = 0; i < holes.size(); ++i) {
    const Hole& hole = holes[i];
    if (!mayEndWall(hole)) continue;
    const Slopes slopes(surface, hole);
    if (slopes.fallsOff) continue;
    std::pair end(std::numeric_limits<double>::max(), i);
    for (std::size_t j = 0; j < holes.size(); ++j)
      if (mayEndWall(holes[j]) && !holes[j].IsInPlaneOf(surface, hole) &&
          !(slopes.rises && Slopes(surface, holes[j]).fallsOff))
        end = std::min(end, std::pair(hole.GetDistanceTo(holes[j]), j));
    if (end.second == i) continue;
    const Patch wall = SpanWall(surface, hole, holes[end.second]);
    if (!IsTold(surface, wall) || !adder.Add(wall)) continue;
    holes.erase(holes.begin() + std::max(i, end.second));
    holes.erase(holes.begin() + std::min(i, end.second));
    i = -1;
  }
}

/// Whether hardly any two triangles at a vertex of the rim lie in one plane.
bool IsInScan(const OpenSurface& surface, const HoleRim& rim) {
  constexpr int ByChance = 8;  // at one vertex of so many
  const auto isAtFace = [&](int vertex) {
    const std::vector<QORMathVector> normals = surface.GetNormalsAround(vertex);
    for (std::size_t i = 0; i < normals.size(); ++i)
      for (std::size_t j = 0; j < i; ++j)
        if (normals[i] * normals[j] > InOnePlane) return true;
    return false;
  };
  return ByChance * std::ranges::count_if(rim.vertices, isAtFace) < std::ssize(rim.vertices);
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

/// Lets the advancing front make a patch, and adds its new vertices to the mesh.
Patch GrowPatch(const OpenSurface& surface, const HoleRim& rim, QORIPolyMesh& mesh) {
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
    mesh.AddVertex(position, vertices.emplace_back());
  }
  Patch patch;
  for (int triangle = 1, a, b, c; SUCCEEDED(grown->GetTriangle(triangle, a, b, c)); ++triangle)
    patch.push_back({vertices[a - 1], vertices[b - 1], vertices[c - 1]});
  return patch;
}

void CloseInScan(const OpenSurface& surface, std::vector<Hole>& holes, QORIPolyMesh& mesh) {
  if (holes.empty()) return;
  const int nbVertices = mesh.GetMaxVertexIndex();
  // The editor adds no vertices, so those of all patches come first.
  for (Hole& hole : holes) hole.patch = GrowPatch(surface, hole, mesh);
  PatchAdder adder(mesh);
  for (const Hole& hole : holes)
    if (!adder.Add(hole.patch)) adder.AddSmallest(hole);
  for (int vertex = mesh.GetMaxVertexIndex(); vertex > nbVertices; --vertex)
    if (surface.GetNormalsAround(vertex).empty()) mesh.RemoveVertex(vertex);
}

}  // namespace

HRESULT CloseHoles(QORIPolyMesh& mesh, QORProgressCallback* progress, int& nbOpenSides) {
  const auto goesOn = [&](double percent) { return !progress || progress->SetProgress(percent, 100); };
  const OpenSurface surface(mesh);
  std::vector<Hole> holes;
  for (const HoleRim& rim : FindHoleRims(surface)) holes.emplace_back(rim);
  nbOpenSides = static_cast<int>(FindFreeSides(mesh).size());
  if (holes.empty()) return S_OK;
  if (!std::ranges::all_of(holes, [](const Hole& hole) { return std::isfinite(hole.length); }))
    return E_INVALIDARG;

  std::ranges::sort(holes, std::greater(), [](const Hole& hole) { return hole.box.GetDiagonal().Norm(); });
  for (Hole& hole : holes) {
    hole.patch = SpanRim(surface, hole);
    if (!goesOn(50.0 * (&hole - holes.data()) / std::ssize(holes))) return E_ABORT;
  }
  for (std::size_t i = 0; i < holes.size(); ++i)
    for (std::size_t j = holes.size() - 1; j > i; --j)
      if (holes[i].box.IsIntersecting(holes[j].box, Flatness * holes[i].length) &&
          MergePatches(surface, holes[j].patch, holes[i].patch, holes[i].length))
        holes.erase(holes.begin() + j);

  QORPolyMeshCheckpoint checkpoint(mesh, false);
  {
    PatchAdder adder(mesh);
    AddWalls(surface, holes, adder);
    std::erase_if(holes,
                  [&](const Hole& hole) { return IsTold(surface, hole.patch) && adder.Add(hole.patch); });
  }
  if (!goesOn(70)) return E_ABORT;
  std::erase_if(holes, [&](const Hole& hole) { return !IsInScan(surface, hole); });
  CloseInScan(surface, holes, mesh);
  if (!goesOn(100)) return E_ABORT;
  nbOpenSides = static_cast<int>(FindFreeSides(mesh).size());
  checkpoint.Keep();
  return S_OK;
}

}  // namespace Poly::Holes
