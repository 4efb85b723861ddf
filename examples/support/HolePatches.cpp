/*
 * Makes triangles that close holes and adds them to a mesh through an editor that can refuse them.
 * CutFace and SpanWall only compute a patch from the rims, whereas SpanRim tries its triangles in
 * the editor and leaves the patch it returns added there. AddPatch is the shared step that adds a
 * whole patch or takes it back. AddPatchesThroughOthers first tries each patch on a copy of the
 * piece it belongs to, then lets it cross the rest of the mesh.
 */
#include "HolePatches.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "PolyDisjointSets.h"
#include "Program.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFillNonPlanarHole.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORTolerance.h"

namespace {

/// Whether the triangle would be new, and at most the second on each of its bars.
bool Fits(const std::array<Point, 3>& points, const Editor& editor) {
  std::vector<Editor::Handle<2>> neighbors[3];
  for (int k = 0; k < 3; ++k) {
    Editor::IteratorPtr<Editor::Handle<2>> onBar;
    Check(editor.GetTriangleNeighbors({points[k], points[(k + 1) % 3]}, onBar), "reading a bar");
    neighbors[k] = ToVector(onBar);
    if (neighbors[k].size() > 1) return false;
  }
  // Each bar has at most one triangle here. If the first two bars have the same one, it contains
  // all three corners, so the new triangle would be its double.
  return neighbors[0].empty() || neighbors[0] != neighbors[1];
}

/// A piece of a mesh that hangs together by bars, with an editor of its own.
class Shell {
 public:
  int AddPoint(const QORIPolyMesh& mesh, int vertex) {
    // The map starts a vertex at 0, which means not copied yet, so triangles that share a vertex
    // also share its copy.
    int& own = _own[vertex];
    QORMathPoint position;
    mesh.GetVertexPosition(vertex, position);
    if (own == 0) Check(_mesh->AddVertex(position, own), "copying a point");
    return own;
  }
  void AddTriangle(const QORIPolyMesh& mesh, int triangle) {
    int corners[3], number;
    mesh.GetTriangle(triangle, corners);
    for (int& corner : corners) corner = AddPoint(mesh, corner);
    Check(_mesh->AddTriangle(corners[0], corners[1], corners[2], number), "copying a triangle");
  }

  /// Whether the patch, given in the points of the whole mesh, crosses nothing of the shell.
  bool Takes(Patch patch) {
    // The editor is made once and kept, so a patch that was accepted stays in it and later patches
    // are tested against it, too. The points of the patch must have been copied before, or the
    // lookup below throws.
    if (!_editor) _editor = MakeEditor(*_mesh);
    for (auto& points : patch)
      for (Point& point : points) point = _own.at(point.GetValue());
    return AddPatch(patch, 0, *_editor) == patch.size();
  }

 private:
  zul::SharedPtr<QORPolyMeshImpl> _mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::unique_ptr<Editor> _editor;
  std::map<int, int> _own;  ///< points of the mesh, by those of the whole mesh
};

}  // namespace

std::unique_ptr<Editor> MakeEditor(const QORIPolyMesh& mesh) {
  return std::make_unique<Editor>(mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating);
}

Patch CutFace(const Hole& hole) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  // The axes of the first rim serve for all rims, so that they share one picture plane.
  const auto [u, v] = hole[0].GetViewAxes();
  QORPolyPolygon2D polygon;
  QORPolyPolygonWNBuilder2D builder(arithmetic, polygon);
  std::map<int, QORPolyVertex2D*> corners;
  std::set<std::pair<Point, Point>> sides;
  for (const Rim& rim : hole) {
    for (int node = 0; node < rim.GetNbNodes(); ++node) {
      QORPolyVertex2D*& corner = corners[rim.vertices[node]];
      // A vertex that occurs again, in this rim or another, keeps its first corner.
      if (corner) continue;
      Check(builder.AddVertex({rim.GetPosition(node)[u], rim.GetPosition(node)[v]}, corner),
            "adding a corner");
      Poly::SetAttribute(corner, rim.vertices[node]);
    }
    for (int node = 0; node < rim.GetNbNodes(); ++node) {
      // The hole lies on the right of its rim.
      const int start = rim.vertices[(node + 1) % rim.GetNbNodes()], end = rim.vertices[node];
      QORPolyBar2D* side;
      Check(builder.AddBar(corners[start], corners[end], 1, side), "adding a side");
      sides.emplace(start, end);
    }
  }
  // The triangulation must return S_OK itself; another success code also yields no patch.
  if (FAILED(builder.Run({})) || QORPolyTriangulateOper2D(arithmetic).Run(polygon) != S_OK) return {};

  Patch patch;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
    std::array<QORPolyVertex2D*, 3> at;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*face, at)) return {};
    const auto& points = patch.emplace_back(std::array<Point, 3>{
        Poly::GetAttribute(at[0]), Poly::GetAttribute(at[1]), Poly::GetAttribute(at[2])});
    // Sides are stored with their direction, so only a triangle that runs along a side the same
    // way removes it. Diagonals that are no sides erase nothing.
    for (int k = 0; k < 3; ++k) sides.erase({points[k], points[(k + 1) % 3]});
  }
  // Where rims cross themselves or each other, some of their sides bound nothing.
  return sides.empty() ? patch : Patch();
}

Patch SpanWall(const Hole& hole) {
  const Rim &near = hole[0], &far = hole[1];
  const QORMathVector way = far.GetCenter() - near.GetCenter();
  // Moves the near node by the way between the centers first, so that the gap tells how far two
  // nodes are from facing each other, not how high the wall is.
  const auto getGap = [&](int node, int facing) {
    return (near.GetPosition(node) + way).DistanceTo(far.GetPosition(facing));
  };
  // The nodes of both rims side by side, up to the first ones again. The rims run in opposite directions.
  const int nbNear = near.GetNbNodes(), nbFar = far.GetNbNodes();
  int first = 0;
  for (int node = 1; node < nbFar; ++node)
    if (getGap(0, node) < getGap(0, first)) first = node;
  std::vector<int> here, there;
  for (int i = 0; i <= nbNear; ++i) here.push_back(i % nbNear);
  // With 4 far nodes and first = 1 this gives 1, 0, 3, 2, 1.
  for (int i = 0; i <= nbFar; ++i) there.push_back((first + nbFar - i) % nbFar);

  // Walks along both, always over the shorter bridge.
  Patch patch;
  for (int a = 0, b = 0; a < nbNear || b < nbFar;) {
    const Point from = near.vertices[here[a]], to = far.vertices[there[b]];
    // Each step advances one rim by one node and makes one triangle, so rims of 4 and 4 nodes give
    // 8. The tests of a and b come first to keep the lookups one node ahead within the lists.
    if (b == nbFar || (a < nbNear && getGap(here[a + 1], there[b]) <= getGap(here[a], there[b + 1])))
      patch.push_back({near.vertices[here[++a]], from, to});
    else
      patch.push_back({from, to, far.vertices[there[++b]]});
  }
  return patch;
}

std::size_t AddPatch(const Patch& patch, std::size_t mostCrossing, Editor& editor) {
  std::vector<Editor::Handle<2>> added;
  for (const auto& points : patch) {
    Editor::Handle<2> triangle;
    // A triangle that does not fit is never forced and uses up none of the allowed crossings. At 0
    // the count wraps round, but it is not read again, since the refusal ends the function below.
    if (Fits(points, editor) && FAILED(editor.AddTriangle(points.data(), triangle)) && mostCrossing-- > 0)
      editor.ForceAddTriangle(points.data(), triangle);
    if (!triangle) {
      // Triangles are added in order, so the number of those made is also the index of the refused
      // one, by which SpanRim finds it.
      for (const Editor::Handle<2> made : added) editor.RemoveTriangle(made);
      return added.size();
    }
    added.push_back(triangle);
  }
  return added.size();
}

Patch SpanRim(const Rim& rim, Editor& editor) {
  // The hole lies on the right of its rim.
  const std::vector<Point> points(rim.vertices.rbegin(), rim.vertices.rend());
  const int nbPoints = static_cast<int>(points.size());
  std::vector<QORMathPoint> positions(points.size());
  for (int i = 0; i < nbPoints; ++i) editor.GetPointPosition(points[i], positions[i]);
  // A side of the rim may already have its one triangle of the mesh, any other bar must have none.
  // The first and last points form a side as well: of 5 points, 0 and 4 differ by 4. A point that
  // the rim passes twice makes no bar with itself, and a bar that cannot be read counts as full.
  const auto isFull = [&](int a, int b) {
    const bool isSide = std::abs(a - b) == 1 || std::abs(a - b) == nbPoints - 1;
    Editor::IteratorPtr<Editor::Handle<2>> onBar;
    return points[a] == points[b] || FAILED(editor.GetTriangleNeighbors({points[a], points[b]}, onBar)) ||
           ToVector(onBar).size() > (isSide ? 1 : 0);
  };

  // The filler asks only for triangles that would make a patch smaller, and often for the same ones again.
  std::map<std::array<int, 3>, bool> tested;
  QORPolyFillNonPlanarHole filler;
  filler.SetBoundaryData(nbPoints, positions.data(), nullptr);
  filler.SetTriangleFilter([&](int a, int b, int c) {
    const auto [test, isNew] = tested.try_emplace({a, b, c}, false);
    Editor::Handle<2> made;
    if (isNew && !isFull(a, b) && !isFull(b, c) && !isFull(a, c) &&
        SUCCEEDED(editor.AddTriangle(std::array{points[a], points[b], points[c]}.data(), made))) {
      // Taken back at once, so each candidate is tested against the mesh alone and not against the
      // others. Crossings within a patch show only when AddPatch adds it as a whole.
      editor.RemoveTriangle(made);
      test->second = true;
    }
    return test->second;
  });
  constexpr double MostTriangles = 5e7;  // the filler compares so many in about half a second
  // An attempt counts as about the number of triples of points: 200 points give 1.33 million,
  // which allows 38 attempts, while 1000 points allow only one.
  for (double nbCompared = 0; nbCompared < MostTriangles; nbCompared += std::pow(nbPoints, 3) / 6) {
    const auto spanned = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    if (FAILED(filler.Run()) || FAILED(filler.GetResult(*spanned, nullptr))) return {};
    Patch patch;
    std::vector<std::array<int, 3>> nodes;
    for (int triangle = 1, a, b, c; SUCCEEDED(spanned->GetTriangle(triangle, a, b, c)); ++triangle) {
      // The filler's mesh counts from 1, the points from 0. The nodes run parallel to the patch.
      nodes.push_back({a - 1, b - 1, c - 1});
      patch.push_back({points[a - 1], points[b - 1], points[c - 1]});
    }
    // Asked before the patch is added, so there is nothing to take back.
    if (!rim.Tells(*spanned)) return {};
    const std::size_t nbAdded = AddPatch(patch, 0, editor);
    if (nbAdded == patch.size()) return patch;
    // A stored false is returned without a new trial, which keeps the next run from using this
    // triangle again.
    tested[nodes[nbAdded]] = false;  // it crosses other triangles of the patch
  }
  return {};
}

std::size_t AddPatchesThroughOthers(const std::vector<Patch>& patches, Editor& editor) {
  const QORIPolyMesh& mesh = *editor.GetBody()->GetFace(1)->GetMesh();
  // Triangle numbers serve directly as indices, so the highest one needs a place, too.
  Poly::DisjointSets pieces(mesh.GetMaxTriangleIndex() + 1);
  QORRawCollint around;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (int k = 0; k < 3; ++k) {
      mesh.GetTriangleNeighborsOfBar(corners[k], corners[(k + 1) % 3], around);
      for (const int other : around) pieces.Unite(triangle, other);
    }
  }
  std::vector<int> atPatch(patches.size());
  for (std::size_t i = 0; i < patches.size(); ++i)
    for (const auto& points : patches[i])
      for (const Point point : points) {
        mesh.GetTriangleNeighborsOfVertex(point.GetValue(), around);
        for (const int triangle : around) {
          // 0 stands for no triangle found yet. The first one found represents the patch, and all
          // others at its corners are united with it, so a patch between several pieces makes them
          // one shell.
          if (atPatch[i] == 0) atPatch[i] = triangle;
          pieces.Unite(atPatch[i], triangle);
        }
      }
  std::map<int, Shell> shells;
  // Creates an empty shell for each piece that a patch touches; only these are filled with
  // triangles below.
  for (const int triangle : atPatch) shells[pieces.Find(triangle)];
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    if (const auto shell = shells.find(pieces.Find(triangle)); shell != shells.end())
      shell->second.AddTriangle(mesh, triangle);

  // Corners without a triangle were not copied along with the triangles, but Takes needs them all.
  for (std::size_t i = 0; i < patches.size(); ++i)
    for (const auto& points : patches[i])
      for (const Point point : points) shells[pieces.Find(atPatch[i])].AddPoint(mesh, point.GetValue());

  std::size_t nbAdded = 0;
  // The first test allows no crossing within the shell. Only then is the patch added to the whole
  // mesh, where each of its triangles may cross something, as that can only be another piece or an
  // earlier patch.
  for (std::size_t i = 0; i < patches.size(); ++i)
    if (shells[pieces.Find(atPatch[i])].Takes(patches[i]) &&
        AddPatch(patches[i], patches[i].size(), editor) == patches[i].size())
      ++nbAdded;
  return nbAdded;
}
