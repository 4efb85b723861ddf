#include "CloseHoles.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <set>

#include "HolePatches.h"
#include "PatchAdder.h"
#include "QOR3DPointSetKDTree.h"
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
      flattestSide = std::max(flattestSide, beyond[i] * normal);
      sharpestBend = std::max(sharpestBend, GetAngle(beyond[i], normal));
    }
  }

  Patch patch;
  bool isMerged = false;     ///< the patch closes other holes, too
  bool hasWall = false;      ///< a wall leads to another hole, and both are closed
  bool fallsOff = false;     ///< somewhere, as at the end of a pin
  bool rises = false;        ///< somewhere, as at the bottom of a recess
  bool isDome = true;        ///< the surface leans over the hole on all sides
  double flattestSide = -1;  ///< the largest cosine between the surface and a flat lid
  double sharpestBend = 0;   ///< the largest angle between the surface and a flat lid
};

/// Finds where the walls that begin at rims may end.
class WallEnds {
 public:
  WallEnds(const OpenSurface& surface, const std::vector<Hole>& holes)
      : _surface(surface), _holes(holes), _centres(GetCentres(holes)) {}

  /// Returns the number of the nearest rim at which a wall may end that begins at this one, or -1.
  int FindNearest(const Hole& hole) const {
    if (!MayEndWall(hole) || hole.fallsOff || IsFacet(hole)) return -1;
    double square = std::numeric_limits<double>::max();
    return _centres.FindNearest(hole.box.GetBoxCenter(), square, [&](int number) {
      const Hole& end = _holes[number];
      // A lid may be the bottom of a recess, unless there are two that have none. So may a sheet, but a wall
      // between two decks of a ship would lie on its hull.
      return MayEndWall(end) && !(hole.rises && end.fallsOff) && !end.IsInPlaneOf(_surface, hole) &&
             !(_surface.IsInSheet(hole.vertices[0]) && _surface.IsInSheet(end.vertices[0]));
    });
  }

 private:
  static std::vector<QORMathPoint> GetCentres(const std::vector<Hole>& holes) {
    std::vector<QORMathPoint> centres;
    for (const Hole& hole : holes) centres.push_back(hole.box.GetBoxCenter());
    return centres;
  }
  /// Whether a piece of a curved face is missing: somewhere the surface goes on over the lid without an edge,
  /// but nowhere in its plane, as it does around a bore.
  bool IsFacet(const Hole& hole) const {
    return hole.flattestSide > Continuing && hole.flattestSide <= InOnePlane && IsTold(_surface, hole.patch);
  }
  static bool MayEndWall(const Hole& hole) { return !hole.hasWall && hole.vertices.size() > 3; }

  const OpenSurface& _surface;
  const std::vector<Hole>& _holes;
  const QOR3DPointSetKDTree _centres;
};

/// Spans a wall from each rim in the midst of a flat face to another one, and takes both out of the list. Two
/// recesses without a bottom are one passage, too.
void AddWalls(const OpenSurface& surface, std::vector<Hole>& holes, PatchAdder& adder) {
  // Where rims differ more in length, there may as well be a step between them.
  constexpr double MostNarrowing = 0.4;
  const WallEnds ends(surface, holes);
  std::set<int> untried;
  for (int i = 0; i < std::ssize(holes); ++i) untried.insert(untried.end(), i);
  std::vector<std::set<int>> refused(holes.size());  // the rims from which no wall leads to this one
  while (!untried.empty()) {
    const int start = untried.extract(untried.begin()).value(), end = ends.FindNearest(holes[start]);
    if (end < 0) continue;
    const auto [shorter, longer] = std::minmax(holes[start].length, holes[end].length);
    const Patch wall =
        shorter < (1 - MostNarrowing) * longer ? Patch() : SpanWall(surface, holes[start], holes[end]);
    if (IsTold(surface, wall) && adder.Add(wall)) {
      // Those that have tried one of the two may now find another end.
      for (const int closed : {start, end}) {
        holes[closed].hasWall = true;
        untried.merge(refused[closed]);
      }
      continue;
    }
    refused[end].insert(start);
    // Something else is missing there, unless the start is only the border of a sheet.
    if (!holes[start].isBackOfFace && !holes[start].rises && holes[end].rises) holes[end].patch.clear();
  }
  std::erase_if(holes, std::mem_fn(&Hole::hasWall));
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
  if (hole.isBackOfFace) return;
  const bool isInScan = surface.IsScan() && !hole.isMerged;
  // A lid would cut off the top of a ball, with an edge such as the surface has nowhere else. In the place of
  // the last ring of triangles it bends one and a half times as much as they, in that of two rings more than
  // twice. In the place of one ring a dome comes nearer to the ball only among the even triangles of a scan.
  const double mostOfBend = isInScan ? 1 : 2;
  const bool isTop = hole.isFlat && hole.isDome && !hole.isMerged &&
                     hole.sharpestBend > mostOfBend * surface.GetSharpestBend();
  const auto span = [&] { return IsTold(surface, hole.patch) && adder.Add(hole.patch); };
  const auto grow = [&] { return adder.Add(GrowPatch(surface, hole, adder)); };
  const bool isClosed = isTop ? grow() || span() : span() || (isInScan && grow());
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
  PatchAdder adder(mesh, surface.GetPieces());
  // In a scan, holes lie where nothing was measured, and no bore leads from one to the next.
  if (!surface.IsScan()) AddWalls(surface, holes, adder);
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
