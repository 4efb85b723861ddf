#include <cstdio>

#include "HolePatches.h"
#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBody.h"
#include "QORPolyBodyFillHoles.h"
#include "QORPolyHoleFilling.h"
#include "QORTolerance.h"

namespace {

constexpr char Help[] = R"(fillholes IN RESULT

Closes the holes of a mesh and keeps all its triangles.

A hole in a curved surface gets a patch from the advancing front, which continues the surface. A
hole with a flat rim that has corners, lies in a plane or ends a tube, a cone or a rounded edge
gets a lid from the checked editor. Rims in one plane, as of a block and of the bores in it, get
one face between them, and the bores stay open. Rims that face each other and are alike, as of a
bore without its wall, get a wall.
All goes through the editor, which refuses what would cross the surface; a hole then gets the other
filler, next a tauter patch, and then one on the points of its rim alone. Only when all that fails
is a patch kept that crosses something, if possible only other pieces of the surface, and the
program says so.)";

/// How a patch is faired: as a thin plate that continues the surface, or as a membrane that spans the rim.
enum class Fairing { Plate, Membrane };

/// Grows a patch for a hole, adds its inner points to the mesh and returns its triangles, which are not added
/// yet.
Patch GrowPatch(Hole& hole, Fairing fairing, QORPolyMeshImpl& mesh) {
  // The front leaves a patch that bulges, and many passes would make it too flat: its triangles are larger
  // than those around it.
  constexpr int NbPlatePasses = 15, NbMembranePasses = 100;
  constexpr double LargestBulge = 0.4;  // of the rim's diagonal
  constexpr double SmallestMovePerSide = 1e-3;
  QORPolyHoleFilling front;
  front.SetNbMaxIteFirst(fairing == Fairing::Membrane ? NbMembranePasses : 0);
  front.SetNbMaxIteSecond(fairing == Fairing::Plate ? NbPlatePasses : 0);
  front.SetEpsChange(SmallestMovePerSide * hole[0].Length() / hole[0].GetNbNodes());

  // The front works in a mesh of its own, in which a vertex that the rims pass twice stands once.
  const auto grown =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true));
  std::vector<int> inMesh{0};
  std::map<int, int> inGrown;
  for (Rim& rim : hole) {
    for (int node = 0; node < rim.GetNbNodes(); ++node) {
      int& vertex = inGrown[rim.vertices[node]];
      if (vertex == 0 && SUCCEEDED(grown->AddVertex(rim.GetPosition(node), vertex)))
        inMesh.push_back(rim.vertices[node]);
      rim.SetMeshIndex(node, vertex);
    }
    front.AddBoundary(rim);
  }
  if (FAILED(front.Run(*grown)) || front.GetNbOpenSides() > 0) return {};

  for (int vertex = static_cast<int>(inMesh.size()); vertex <= grown->GetNbVertices(); ++vertex) {
    QORMathPoint position;
    grown->GetVertexPosition(vertex, position);
    if (!hole[0].IsNear(position, LargestBulge)) return {};
    Check(mesh.AddVertex(position, inMesh.emplace_back()), "adding a point");
  }
  Patch patch;
  for (int triangle = 1, a, b, c; SUCCEEDED(grown->GetTriangle(triangle, a, b, c)); ++triangle)
    patch.push_back({inMesh[a], inMesh[b], inMesh[c]});
  return patch;
}

/// Closes the holes of a mesh in rounds; each takes what the one before has left open.
class Closer {
 public:
  explicit Closer(const Mesh& mesh) {
    Edit(*ToPolyMesh(mesh));
    FindHoles();
    _nbHoles = _nbOpen;
    AddWalls();
    AddPatches(Fairing::Plate, Holes::Curved);
    if (_nbOpen > 0 && SUCCEEDED(QORPolyBodyFillHoles(*_editor).FillAllHoles(nullptr))) FindHoles();
    SpanRims(Holes::BetweenFaces);
    AddPatches(Fairing::Membrane, Holes::All);
    SpanRims(Holes::All);
    _nbCrossing += SpanRimsThroughOthers();
    AddPatches(Fairing::Membrane, Holes::AllEvenIfCrossing);
  }

  const QORIPolyMesh& GetResult() const { return *_editor->GetBody()->GetFace(1)->GetMesh(); }
  void Report() const {
    std::printf("%zu holes, %zu stay open; %zu patches cross the surface\n", _nbHoles, _nbOpen, _nbCrossing);
  }

 private:
  enum class Holes { Curved, BetweenFaces, All, AllEvenIfCrossing };

  void Edit(const QORIPolyMesh& mesh) { _editor = MakeEditor(mesh); }

  void FindHoles() {
    const QORPolyBodyFillHoles finder(*_editor);
    QORPolyBodyFillHoles::Bars bars;
    QORPolyBodyFillHoles::Holes holes;
    Check(finder.GetOpenBarIterator(bars), "looking for open bars");
    Check(finder.GetHolesIterator(holes, QORPolyBodyFillHoles::AllHoles), "looking for holes");
    std::multimap<int, int> sides;
    for (const Editor::Bar& bar : ToVector(bars)) sides.emplace(bar.first.GetValue(), bar.second.GetValue());
    _nbOpenBars = sides.size();
    _loops = FindLoops(GetResult(), std::move(sides));
    _nbOpen = ToVector(holes).size();
  }

  void AddWalls() {
    std::vector<Hole> holes;
    for (const Loop& loop : _loops) holes.push_back({Rim(GetResult(), loop)});
    GatherWalls(holes);
    bool hasWalls = false;
    for (const Hole& hole : holes)
      if (const Patch wall = SpanWall(hole); !wall.empty())
        hasWalls |= AddPatch(wall, 0, *_editor) == wall.size();
    if (hasWalls) FindHoles();
  }

  void AddPatches(Fairing fairing, Holes which) {
    if (_nbOpen == 0) return;
    std::vector<Hole> holes;
    if (which == Holes::AllEvenIfCrossing) _loops = SplitAtRepeats(_loops);
    for (const Loop& loop : _loops) holes.push_back({Rim(GetResult(), loop)});
    if (which != Holes::AllEvenIfCrossing) holes = GatherIslands(std::move(holes));
    if (which == Holes::Curved)
      std::erase_if(holes, [](const Hole& hole) {
        return hole.size() == 1 && hole[0].WantsLid() && !IsFaceWithInnerRims(hole);
      });
    if (holes.empty()) return;

    // The editor adds no points, so it gets a new mesh that has those of the patches.
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(&GetResult()));
    std::vector<Patch> patches;
    for (Hole& hole : holes)
      patches.push_back(IsFaceWithInnerRims(hole) ? CutFace(hole) : GrowPatch(hole, fairing, *mesh));
    Edit(*mesh);

    std::size_t nbAdded = 0;
    for (std::size_t i = 0; i < holes.size(); ++i) {
      // A patch that mostly crosses closes no hole: it is a second skin over an open sheet. One triangle
      // crosses or does not, so there the rim decides.
      const std::size_t size = patches[i].size();
      std::size_t mostCrossing = 0;
      if (which == Holes::AllEvenIfCrossing)
        mostCrossing = size == 1 && !holes[i][0].IsShore() ? 1 : size / 2;
      // Any other way to close the rims of a face would lay films over its bores.
      else if (IsFaceWithInnerRims(holes[i]))
        mostCrossing = size;
      if (size == 0) continue;
      if (AddPatch(patches[i], 0, *_editor) < size) {
        if (mostCrossing == 0 || AddPatch(patches[i], mostCrossing, *_editor) < size) continue;
        ++_nbCrossing;
      }
      ++nbAdded;
      for (const Rim& rim : holes[i]) _nbOpenBars -= rim.vertices.size();
    }
    if (_nbOpenBars == 0)
      _nbOpen = 0;
    else if (nbAdded > 0)
      FindHoles();
  }

  /// Closes holes on the points of their rims alone.
  void SpanRims(Holes which) {
    if (_nbOpen == 0) return;
    std::vector<Loop> rims = _loops;
    if (which == Holes::BetweenFaces) {
      std::vector<Hole> holes;
      for (const Loop& loop : std::exchange(rims, {})) holes.push_back({Rim(GetResult(), loop)});
      for (const Hole& hole : GatherIslands(std::move(holes)))
        if (hole.size() == 1 && hole[0].LiesBetweenFaces()) rims.push_back(hole[0].vertices);
      if (rims.empty()) return;
    }
    for (const Loop& rim : rims) SpanRim(rim, *_editor);
    FindHoles();
  }

  /// Lets the patches cross other pieces of the surface. Returns how many there are.
  std::size_t SpanRimsThroughOthers() {
    if (_nbOpen == 0) return 0;
    const std::size_t nbAdded = SpanRimsWithinShells(SplitAtRepeats(_loops), *_editor);
    FindHoles();
    return nbAdded;
  }

  std::unique_ptr<Editor> _editor;
  std::vector<Loop> _loops;
  std::size_t _nbHoles = 0, _nbOpenBars = 0, _nbOpen = 0, _nbCrossing = 0;
};

void Run(Arguments& arguments) {
  arguments.Expect(2, 2);
  Mesh mesh = ReadMesh(arguments[0]);
  const auto collapsed = JoinEqualPoints(mesh);
  Stopwatch watch;
  const Closer closer = watch.Time([&] { return Closer(mesh); });

  Mesh result = GetMesh(closer.GetResult());
  for (const auto& corners : collapsed) {
    const int first = static_cast<int>(result.points.size());
    for (const int corner : corners) result.points.push_back(mesh.points[corner]);
    result.triangles.push_back({first, first + 1, first + 2});
  }
  WriteMesh(arguments[1], result);
  closer.Report();
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
