#include "PatchAdder.h"

#include <map>

#include "QORIPolyMesh.h"
#include "QORPolyBody.h"
#include "QORPolyFillNonPlanarHole.h"
#include "QORPolyMeshImpl.h"
#include "QORTolerance.h"

namespace Poly::Holes {

PatchAdder::PatchAdder(QORIPolyMesh& mesh)
    : _mesh(mesh), _editor(mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating) {}

std::size_t PatchAdder::TryToAdd(const Patch& patch) {
  const QORIPolyMesh& edited = *_editor.GetBody()->GetFace(1)->GetMesh();
  const auto isFull = [&](int a, int b) { return CountTrianglesAtBar(edited, a, b) > 1; };
  std::vector<QORPolyBodyCheckedEditor::Handle<2>> added;
  for (const auto& [a, b, c] : patch) {
    const QORPolyBodyCheckedEditor::Handle<0> points[]{a, b, c};
    QORPolyBodyCheckedEditor::Handle<2> triangle;
    if (isFull(a, b) || isFull(b, c) || isFull(c, a) || FAILED(_editor.AddTriangle(points, triangle))) {
      for (const auto made : added) _editor.RemoveTriangle(made);
      return added.size();
    }
    added.push_back(triangle);
  }
  int triangle = 0;
  for (const auto& [a, b, c] : patch) _mesh.AddTriangle(a, b, c, triangle);
  return patch.size();
}

bool PatchAdder::AddSmallest(const HoleRim& rim) {
  const int count = static_cast<int>(rim.vertices.size());
  std::vector<QORMathPoint> positions(rim.vertices.size());
  for (int i = 0; i < count; ++i) _mesh.GetVertexPosition(rim.vertices[i], positions[i]);
  const auto isFree = [&](int i, int j) {
    return j - i == 1 || j - i == count - 1 ||
           CountTrianglesAtBar(_mesh, rim.vertices[i], rim.vertices[j]) == 0;
  };
  // The filler asks only for triangles that would make the patch smaller, and often for the same ones again.
  std::map<Triangle, bool> isPossible;
  QORPolyFillNonPlanarHole filler;
  filler.SetBoundaryData(count, positions.data(), nullptr);
  filler.SetTriangleFilter([&](int i, int j, int k) {
    const auto [test, isNew] = isPossible.try_emplace({i, j, k}, false);
    if (!isNew || !isFree(i, j) || !isFree(j, k) || !isFree(i, k)) return test->second;
    const QORPolyBodyCheckedEditor::Handle<0> points[]{rim.vertices[i], rim.vertices[j], rim.vertices[k]};
    QORPolyBodyCheckedEditor::Handle<2> made;
    test->second = SUCCEEDED(_editor.AddTriangle(points, made));
    if (test->second) _editor.RemoveTriangle(made);
    return test->second;
  });
  // Where two triangles of a patch cross each other, the next one does without the second.
  constexpr int MostPatches = 20;
  for (int i = 0; i < MostPatches; ++i) {
    const auto spanned = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    if (FAILED(filler.Run()) || FAILED(filler.GetResult(*spanned, nullptr))) return false;
    Patch nodes, patch;
    for (int triangle = 1, a, b, c; SUCCEEDED(spanned->GetTriangle(triangle, a, b, c)); ++triangle) {
      nodes.push_back({a - 1, b - 1, c - 1});
      patch.push_back({rim.vertices[a - 1], rim.vertices[b - 1], rim.vertices[c - 1]});
    }
    const std::size_t nbAdded = TryToAdd(patch);
    if (nbAdded == patch.size()) return true;
    isPossible[nodes[nbAdded]] = false;
  }
  return false;
}

}  // namespace Poly::Holes
