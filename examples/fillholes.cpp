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

Where flat faces are missing, it puts them back, also where several adjoin: each is told by four of
its corners at least. Rims in one plane, as of a block and of the bores in it, get one face between
them, and the bores stay open. Rims that face each other and are alike, as of a bore without its
wall, get a wall. A hole in a curved surface gets a patch from the advancing front, which continues
the surface, or from the points of its rim.
Where the rim does not tell what is missing, such as three faces that meet in a lost corner, the hole
stays open, and the program says so. The checked editor refuses patches that would cross the surface;
only those are kept that cross other pieces of it, or close a crack.)";

/// Grows a patch for a hole, adds its inner points to the mesh and returns its triangles, which are not added
/// yet.
Patch GrowPatch(Hole& hole, QORPolyMeshImpl& mesh) {
  // The front leaves a patch that bulges, and many passes would make it too flat: its triangles are larger
  // than those around it.
  constexpr int NbPasses = 15;
  constexpr double LargestBulge = 0.4;  // of the rim's diagonal
  constexpr double SmallestMovePerSide = 1e-3;
  QORPolyHoleFilling front;
  front.SetNbMaxIteFirst(0);
  front.SetNbMaxIteSecond(NbPasses);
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

/// Closes the holes of a mesh whose rims tell what is missing.
class Closer {
 public:
  explicit Closer(const Mesh& mesh) {
    Edit(*ToPolyMesh(mesh));
    FindHoles();
    _nbHoles = _nbOpen;
    AddWalls();
    AddPatches();
    SpanRims();
  }

  const QORIPolyMesh& GetResult() const { return *_editor->GetBody()->GetFace(1)->GetMesh(); }
  void Report() const {
    std::printf("%zu holes, %zu stay open; %zu patches cross the surface\n", _nbHoles, _nbOpen, _nbCrossing);
  }

 private:
  void Edit(const QORIPolyMesh& mesh) { _editor = MakeEditor(mesh); }

  void FindHoles() {
    const QORPolyBodyFillHoles finder(*_editor);
    QORPolyBodyFillHoles::Bars bars;
    QORPolyBodyFillHoles::Holes holes;
    Check(finder.GetOpenBarIterator(bars), "looking for open bars");
    Check(finder.GetHolesIterator(holes, QORPolyBodyFillHoles::AllHoles), "looking for holes");
    std::multimap<int, int> sides;
    for (const Editor::Bar& bar : ToVector(bars)) sides.emplace(bar.first.GetValue(), bar.second.GetValue());
    _loops = FindLoops(GetResult(), std::move(sides));
    _nbOpen = ToVector(holes).size();
  }

  void AddWalls() {
    std::vector<Hole> holes;
    for (const Loop& loop : _loops) holes.push_back({Rim(GetResult(), loop)});
    GatherWalls(holes);
    bool hasWalls = false;
    for (const Hole& hole : holes)
      if (const Patch wall = SpanWall(hole); AddPatch(wall, 0, *_editor) == wall.size()) hasWalls = true;
    if (hasWalls) FindHoles();
  }

  /// Puts back what is missing of flat faces and of curved surfaces.
  void AddPatches() {
    if (_nbOpen == 0) return;
    std::vector<Hole> holes;
    for (std::size_t i = 0; i < _loops.size(); ++i)
      for (const Loop& part : SplitAtFolds(GetResult(), _loops[i])) {
        holes.push_back({Rim(GetResult(), part)});
        holes.back()[0].loop = i;
      }
    holes = GatherIslands(std::move(holes));

    // The editor adds no points, so it gets a new mesh that has those of the patches.
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(&GetResult()));
    std::map<std::size_t, std::vector<Patch>> patches;  // by the loop
    std::vector<Patch> cracks;
    for (Hole& hole : holes) {
      Patch& patch = patches[hole[0].loop].emplace_back();
      const bool lacksMore = std::ranges::any_of(
          holes, [&](const Hole& other) { return hole[0].OpensTo(other[0]) || other[0].OpensTo(hole[0]); });
      if (lacksMore) continue;
      if (IsFace(hole)) {
        patch = CutFace(hole);
      } else if (hole.size() == 1 && !hole[0].GetCrack().empty()) {
        Patch& strip = cracks.emplace_back();
        for (const auto& [a, b, c] : hole[0].GetCrack()) strip.push_back({a, b, c});
      } else if (!hole[0].WantsLid()) {
        patch = GrowPatch(hole, *mesh);
      }
    }
    Edit(*mesh);

    std::vector<Patch> crossing;
    for (const auto& [loop, parts] : patches) {
      if (std::ranges::any_of(parts, &Patch::empty)) continue;
      Patch patch;
      for (const Patch& part : parts) patch.insert(patch.end(), part.begin(), part.end());
      if (AddPatch(patch, 0, *_editor) < patch.size()) crossing.push_back(patch);
    }
    if (!crossing.empty()) _nbCrossing = AddPatchesThroughOthers(crossing, *_editor);
    // The sides of a crack may lie over each other.
    for (const Patch& patch : cracks)
      if (AddPatch(patch, 0, *_editor) < patch.size() &&
          AddPatch(patch, patch.size(), *_editor) == patch.size())
        ++_nbCrossing;
    FindHoles();
  }

  /// Closes holes on the points of their rims alone, where these tell the shape.
  void SpanRims() {
    if (_nbOpen == 0) return;
    for (const Loop& loop : _loops)
      if (const Rim rim(GetResult(), loop); !rim.IsFlat()) SpanRim(rim, *_editor);
    FindHoles();
  }

  std::unique_ptr<Editor> _editor;
  std::vector<Loop> _loops;
  std::size_t _nbHoles = 0, _nbOpen = 0, _nbCrossing = 0;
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
