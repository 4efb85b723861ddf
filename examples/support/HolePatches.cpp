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
  return neighbors[0].empty() || neighbors[0] != neighbors[1];
}

/// A piece of a mesh that hangs together by bars, with an editor of its own.
class Shell {
 public:
  void AddTriangle(const QORIPolyMesh& mesh, int triangle) {
    int corners[3], number;
    mesh.GetTriangle(triangle, corners);
    for (int& corner : corners) {
      const auto [own, isNew] = _own.try_emplace(corner, 0);
      if (isNew) {
        QORMathPoint position;
        mesh.GetVertexPosition(corner, position);
        Check(_mesh->AddVertex(position, own->second), "copying a point");
        _vertices.push_back(corner);
      }
      corner = own->second;
    }
    Check(_mesh->AddTriangle(corners[0], corners[1], corners[2], number), "copying a triangle");
  }

  /// Spans a rim by triangles that cross nothing of the shell, and returns them in the points of the whole
  /// mesh.
  Patch Span(Loop rim) {
    if (!_editor) _editor = MakeEditor(*_mesh);
    for (int& vertex : rim) vertex = _own.at(vertex);
    Patch patch = SpanRim(rim, *_editor);
    for (auto& points : patch)
      for (Point& point : points) point = _vertices[point.GetValue()];
    return patch;
  }

 private:
  zul::SharedPtr<QORPolyMeshImpl> _mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::unique_ptr<Editor> _editor;
  std::map<int, int> _own;        ///< points of the mesh, by those of the whole mesh
  std::vector<int> _vertices{0};  ///< the way back
};

}  // namespace

std::unique_ptr<Editor> MakeEditor(const QORIPolyMesh& mesh) {
  return std::make_unique<Editor>(mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating);
}

Patch CutFace(const Hole& hole) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const auto [u, v] = hole[0].GetViewAxes();
  QORPolyPolygon2D polygon;
  QORPolyPolygonWNBuilder2D builder(arithmetic, polygon);
  std::map<int, QORPolyVertex2D*> corners;
  std::set<std::pair<Point, Point>> sides;
  for (const Rim& rim : hole) {
    for (int node = 0; node < rim.GetNbNodes(); ++node) {
      QORPolyVertex2D*& corner = corners[rim.vertices[node]];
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
  if (FAILED(builder.Run({})) || QORPolyTriangulateOper2D(arithmetic).Run(polygon) != S_OK) return {};

  Patch patch;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
    std::array<QORPolyVertex2D*, 3> at;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*face, at)) return {};
    const auto& points = patch.emplace_back(std::array<Point, 3>{
        Poly::GetAttribute(at[0]), Poly::GetAttribute(at[1]), Poly::GetAttribute(at[2])});
    for (int k = 0; k < 3; ++k) sides.erase({points[k], points[(k + 1) % 3]});
  }
  // Where rims cross themselves or each other, some of their sides bound nothing.
  return sides.empty() ? patch : Patch();
}

Patch SpanWall(const Hole& hole) {
  int first = 0;
  if (hole.size() != 2 || !hole[0].BoundsWallWith(hole[1], first)) return {};
  Patch patch;
  const Loop &near = hole[0].vertices, &far = hole[1].vertices;
  const std::size_t nbNodes = near.size();
  for (std::size_t node = 0; node < nbNodes; ++node) {
    const std::size_t next = (node + 1) % nbNodes;
    const Point a = near[node], b = near[next], c = far[(first + nbNodes - node) % nbNodes],
                d = far[(first + nbNodes - next) % nbNodes];
    patch.push_back({b, a, c});
    patch.push_back({b, c, d});
  }
  return patch;
}

std::size_t AddPatch(const Patch& patch, std::size_t mostCrossing, Editor& editor) {
  std::vector<Editor::Handle<2>> added;
  for (const auto& points : patch) {
    Editor::Handle<2> triangle;
    if (Fits(points, editor) && FAILED(editor.AddTriangle(points.data(), triangle)) && mostCrossing-- > 0)
      editor.ForceAddTriangle(points.data(), triangle);
    if (!triangle) {
      for (const Editor::Handle<2> made : added) editor.RemoveTriangle(made);
      return added.size();
    }
    added.push_back(triangle);
  }
  return added.size();
}

Patch SpanRim(const Loop& rim, Editor& editor) {
  // The hole lies on the right of its rim.
  const std::vector<Point> points(rim.rbegin(), rim.rend());
  const int nbPoints = static_cast<int>(points.size());
  std::vector<QORMathPoint> positions(points.size());
  for (int i = 0; i < nbPoints; ++i) editor.GetPointPosition(points[i], positions[i]);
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
      editor.RemoveTriangle(made);
      test->second = true;
    }
    return test->second;
  });
  constexpr double MostTriangles = 5e7;  // the filler compares so many in about half a second
  for (double nbCompared = 0; nbCompared < MostTriangles; nbCompared += std::pow(nbPoints, 3) / 6) {
    const auto spanned = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    if (FAILED(filler.Run()) || FAILED(filler.GetResult(*spanned, nullptr))) return {};
    Patch patch;
    std::vector<std::array<int, 3>> nodes;
    for (int triangle = 1, a, b, c; SUCCEEDED(spanned->GetTriangle(triangle, a, b, c)); ++triangle) {
      nodes.push_back({a - 1, b - 1, c - 1});
      patch.push_back({points[a - 1], points[b - 1], points[c - 1]});
    }
    const std::size_t nbAdded = AddPatch(patch, 0, editor);
    if (nbAdded == patch.size()) return patch;
    tested[nodes[nbAdded]] = false;  // it crosses other triangles of the patch
  }
  return {};
}

std::size_t SpanRimsWithinShells(const std::vector<Loop>& rims, Editor& editor) {
  const QORIPolyMesh& mesh = *editor.GetBody()->GetFace(1)->GetMesh();
  Poly::DisjointSets pieces(mesh.GetMaxTriangleIndex() + 1);
  QORRawCollint onBar;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (int k = 0; k < 3; ++k) {
      mesh.GetTriangleNeighborsOfBar(corners[k], corners[(k + 1) % 3], onBar);
      for (const int other : onBar) pieces.Unite(triangle, other);
    }
  }
  std::vector<int> atRim;
  for (const Loop& rim : rims)
    for (std::size_t i = 0; i < rim.size(); ++i) {
      mesh.GetTriangleNeighborsOfBar(rim[i], rim[(i + 1) % rim.size()], onBar);
      if (i == 0) atRim.push_back(onBar[1]);
      pieces.Unite(atRim.back(), onBar[1]);
    }
  std::map<int, Shell> shells;
  for (const int triangle : atRim) shells[pieces.Find(triangle)];
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    if (const auto shell = shells.find(pieces.Find(triangle)); shell != shells.end())
      shell->second.AddTriangle(mesh, triangle);

  std::size_t nbAdded = 0;
  for (std::size_t i = 0; i < rims.size(); ++i) {
    const Patch patch = shells[pieces.Find(atRim[i])].Span(rims[i]);
    if (!patch.empty() && AddPatch(patch, patch.size(), editor) == patch.size()) ++nbAdded;
  }
  return nbAdded;
}
