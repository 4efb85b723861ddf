/*
 * Adds patches to a mesh while an editor with the same triangles tests each one for clashes. A
 * triangle goes to the editor first, and the mesh gets a patch only when all of it has been
 * accepted, so the two stay alike. Disjoint sets tell which vertices belong to one connected
 * piece, because only clashes within a piece count. If a patch is refused, the smallest-area
 * search can run again without the triangle at fault.
 */
#include "PatchAdder.h"

#include <algorithm>
#include <map>
#include <utility>

#include "QORIPolyMesh.h"
#include "QORPolyFillNonPlanarHole.h"
#include "QORPolyMeshImpl.h"
#include "QORTolerance.h"

namespace Poly::Holes {

namespace {

Patch ToVertices(const HoleRim& rim, Patch places) {
  for (Triangle& triangle : places)
    for (int& corner : triangle) corner = rim.vertices[corner];
  return places;
}

}  // namespace

PatchAdder::PatchAdder(QORIPolyMesh& mesh, DisjointSets pieces)
    : _mesh(mesh),
      _editor(mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating),
      _pieces(std::move(pieces)) {}

int PatchAdder::AddVertex(const QORMathPoint& position) {
  int vertex = 0;
  CheckedEditor::Point point;
  _mesh.AddVertex(position, vertex);
  _editor.AddPoint(*_editor.GetBody()->GetFace(1), position, point);
  // Mesh, editor and sets are addressed by the same vertex numbers, so they have to grow together.
  _pieces.Add();
  return vertex;
}

bool PatchAdder::AddToEditor(const Triangle& triangle, bool mayCross, CheckedEditor::Triangle& added) {
  const CheckedEditor::Triple points{triangle[0], triangle[1], triangle[2]};
  // A bar that already has two triangles cannot take a third.
  for (int k = 0; k < 3; ++k)
    if (_editor.GetTriangleNbrsOfBar(CheckedEditor::GetSide(points, k)).size() > 1) return false;
  int nbClashes = 0;
  if (FAILED(_editor.AddTriangle(points, added, &nbClashes))) return false;
  const auto isInPiece = [&](CheckedEditor::Triangle other) {
    CheckedEditor::Triple corners;
    _editor.GetTrianglePoints(other, corners);
    return _pieces.Find(static_cast<int>(corners[0].GetValue())) == _pieces.Find(triangle[0]);
  };
  // Clashes with other pieces are accepted. One corner is enough to tell the piece of a triangle,
  // since its corners are always united.
  const bool isRefused =
      nbClashes > 0 && !mayCross &&
      std::ranges::any_of(_editor.GetSpatialIndex().GetClashingTriangles(added), isInPiece);
  if (isRefused) _editor.RemoveTriangle(added, &nbClashes);
  _editor.CommitCache();
  return !isRefused;
}

std::size_t PatchAdder::TryToAdd(const Patch& patch, bool mayCross) {
  // Uniting comes first, so that triangles of the patch that cross each other, or any piece it
  // joins, are found as clashes within one piece.
  for (const Triangle& triangle : patch)
    for (const int corner : triangle) _pieces.Unite(corner, patch[0][0]);
  std::vector<CheckedEditor::Triangle> added;
  for (const Triangle& triangle : patch) {
    CheckedEditor::Triangle made;
    if (!AddToEditor(triangle, mayCross, made)) {
      int nbClashes = 0;
      for (const CheckedEditor::Triangle other : added) _editor.RemoveTriangle(other, &nbClashes);
      _editor.CommitCache();
      // The triangles are gone from the editor, but their number is still the place of the refused
      // one in the patch. Success returns the size of the patch instead.
      return added.size();
    }
    added.push_back(made);
  }
  int number = 0;
  for (const auto& [a, b, c] : patch) _mesh.AddTriangle(a, b, c, number);
  return patch.size();
}

Patch PatchAdder::SpanSmallest(const HoleRim& rim,
                               const std::function<bool(const Triangle&)>& accepts) const {
  const int count = static_cast<int>(rim.vertices.size());
  std::vector<QORMathPoint> positions(rim.vertices.size());
  for (int i = 0; i < count; ++i) _mesh.GetVertexPosition(rim.vertices[i], positions[i]);
  const auto isFree = [&](int i, int j) {
    // Neighbours on the rim are joined by a side that already has its one triangle. With 5
    // vertices these are places that differ by 1, and 0 and 4, which close the loop. Other chords
    // must be new to the mesh.
    return j - i == 1 || j - i == count - 1 ||
           CountTrianglesAtBar(_mesh, rim.vertices[i], rim.vertices[j]) == 0;
  };
  QORPolyFillNonPlanarHole filler;
  filler.SetBoundaryData(count, positions.data(), nullptr);
  filler.SetTriangleFilter([&](int i, int j, int k) {
    return isFree(i, j) && isFree(j, k) && isFree(i, k) && accepts({i, j, k});
  });
  const auto spanned = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  if (FAILED(filler.Run()) || FAILED(filler.GetResult(*spanned, nullptr))) return {};
  Patch patch;
  for (int triangle = 1, a, b, c; SUCCEEDED(spanned->GetTriangle(triangle, a, b, c)); ++triangle)
    patch.push_back({a - 1, b - 1, c - 1});
  return patch;
}

bool PatchAdder::AddSmallest(const HoleRim& rim) {
  // The filler often asks for the same triangles again.
  std::map<Triangle, bool> isPossible;
  const auto accepts = [&](const Triangle& places) {
    const auto [test, isNew] = isPossible.try_emplace(places, false);
    if (!isNew) return test->second;
    CheckedEditor::Triangle made;
    // Only a trial: the triangle is taken out again at once, so each one is tested against the
    // mesh alone and not against the rest of its patch.
    test->second = AddToEditor(ToVertices(rim, {places})[0], false, made);
    int nbClashes = 0;
    if (test->second) _editor.RemoveTriangle(made, &nbClashes);
    _editor.CommitCache();
    return test->second;
  };
  // Where two triangles of a patch cross each other, the next one does without the second.
  constexpr int MostPatches = 20;
  for (int i = 0; i < MostPatches; ++i) {
    const Patch places = SpanSmallest(rim, accepts);
    if (places.empty()) return false;
    const std::size_t nbAdded = TryToAdd(ToVertices(rim, places), false);
    if (nbAdded == places.size()) return true;
    // If 3 of 5 triangles went in, places[3] is the one that was refused.
    isPossible[places[nbAdded]] = false;
  }
  return false;
}

bool PatchAdder::CloseCrack(const HoleRim& rim) {
  constexpr double Narrow = 0.002;  // the width over the length
  const Patch patch = ToVertices(rim, SpanSmallest(rim, [](const Triangle&) { return true; }));
  double area = 0;
  for (const auto& [a, b, c] : patch) {
    QORMathPoint p, q, r;
    _mesh.GetVertexPosition(a, p);
    _mesh.GetVertexPosition(b, q);
    _mesh.GetVertexPosition(c, r);
    area += ((q - p) ^ (r - p)).Norm() / 2;
  }
  // A crack has two long sides, so half the rim is about its length, and the area over the length
  // is its width. At length 100 the limit is 0.002 * 100 * 100 = 20: a gap 0.1 wide has area 10
  // and is closed, one 0.3 wide has 30 and is not.
  const double length = rim.length / 2;
  return !patch.empty() && area < Narrow * length * length && TryToAdd(patch, true) == patch.size();
}

}  // namespace Poly::Holes
