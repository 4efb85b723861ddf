/*
 * Builds one mesh for each connected patch of the covered part, and the closed borders around it.
 * PatchTriangles numbers the corners of whole triangles and of pieces in common, so that
 * neighbours of either kind share vertices, and then joins triangles that share a side.
 * BuildOverlapMesh copies each patch into a mesh of its own, extracts the border loops and
 * translates their vertices back to places in the merge result.
 */
#include <algorithm>
#include <tuple>

#include "ContactCurves.h"
#include "OverlapGeometry.h"
#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolySurfaceBorderLoopsExtractor.h"

namespace PolyOverlay::CellContact {

namespace {

// A corner that lies within the covered part need not be a point of the merge result, and its
// place is then negative.
struct PatchVertex {
  int point = -1;  ///< its place in the merge result
  QORMathPoint position;
  bool isOnFaceBorder = false;
};

/// The triangles of all patches, and the union of those that share a side.
class PatchTriangles {
 public:
  explicit PatchTriangles(const TriangleOverlap::OverlapMergeResult& merged) : _merged(merged) {}

  // The corners get the numbers they have in the face as keys, the same that AddPiece uses for
  // tips that are mesh vertices. This is what connects pieces to whole triangles.
  void AddWhole(const QORPolyOverlayTriangle* triangle) {
    std::array<int, 3> corners;
    for (int k = 0; k < 3; ++k) {
      corners[k] = GetVertex(triangle->vertex[k],
                             FindPoint(_merged.points, ContactPoint(FindTriangleTip(triangle, k))));
      vertices[corners[k]].position = triangle->corner[k];
      vertices[corners[k]].isOnFaceBorder = FindTriangleTip(triangle, k)->cell != _merged.face;
    }
    triangles.push_back(corners);
  }

  void AddPiece(const PointTriple& points) {
    std::array<int, 3> corners;
    for (int k = 0; k < 3; ++k) {
      const ContactPoint& point = _merged.points[points[k]];
      const bool isMeshVertex = point.Tip && !point.Tip->IsImplicit();
      // The shift by one keeps new points apart from vertex numbers, 0 included: point 0 gets the
      // key -1 and point 4 the key -5.
      corners[k] = GetVertex(isMeshVertex ? _merged.face->GetVertexIndexOfElement(point.Tip) : -1 - points[k],
                             points[k]);
      vertices[corners[k]].position = point.GetPosition();
      vertices[corners[k]].isOnFaceBorder = point.GetDimension() < 2;
    }
    triangles.push_back(corners);
  }

  /// Returns for each triangle the first one of its patch.
  std::vector<int> FindPatches() const {
    // Triangles that meet in a single vertex are not united. Where more than two share a bar, they
    // all join the patch of the first.
    Poly::DisjointSets patches(static_cast<int>(triangles.size()));
    Poly::BarTriangles(triangles, static_cast<int>(vertices.size()))
        .ForEachBar([&](int, int, Poly::BarTriangles::Sides sides) {
          for (const auto& side : sides.subspan(1)) patches.Unite(side.triangle, sides[0].triangle);
        });
    return patches.FindAll();
  }

  std::vector<std::array<int, 3>> triangles;
  std::vector<PatchVertex> vertices;

 private:
  /// The key is the number of the vertex in the face, or a negative number for a new one.
  int GetVertex(int key, int point) {
    // The number is a guess that holds for a new key; for a known one, Locate replaces it with the
    // number given before.
    int number = static_cast<int>(vertices.size());
    if (_numbers.Insert(key, number) == S_OK)
      vertices.push_back({point, {}, false});
    else
      _numbers.Locate(key, number);
    return number;
  }

  const TriangleOverlap::OverlapMergeResult& _merged;
  Poly::Map<int, int> _numbers;
};

}  // namespace

HRESULT BuildOverlapMesh(const TriangleOverlap::OverlapMergeResult& merged,
                         std::span<const QORPolyOverlayTriangle* const> wholeTriangles,
                         std::span<const PointTriple> pieces, OverlapContactGeo& geometry) {
  PatchTriangles source(merged);
  for (const QORPolyOverlayTriangle* const triangle : wholeTriangles) source.AddWhole(triangle);
  for (const PointTriple& piece : pieces) source.AddPiece(piece);

  struct Patch {
    zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    Poly::Map<int, int> numbers;    ///< in the mesh, by number in `source`
    // Entries are added in step with AddVertex. The leading 0 fills the place before the first
    // vertex, as the mesh counts from 1.
    std::vector<int> points = {0};  ///< by number in the mesh
    OverlapRegion region;
  };
  std::vector<Patch> patches;
  std::vector<int> patchOf(source.triangles.size());
  const std::vector<int> firstTriangles = source.FindPatches();
  for (int t = 0; t < std::ssize(source.triangles); ++t) {
    // The first triangle of a patch must come before its others, since they look up the patch
    // through its entry in patchOf.
    if (firstTriangles[t] == t) {
      patchOf[t] = static_cast<int>(patches.size());
      patches.emplace_back();
    }
    // Taken after emplace_back, which may move the patches and would leave an earlier reference
    // dangling.
    Patch& patch = patches[patchOf[firstTriangles[t]]];
    int corners[3], triangle = 0;
    for (int k = 0; k < 3; ++k) {
      const PatchVertex& vertex = source.vertices[source.triangles[t][k]];
      // A vertex where two patches touch gets a number in each of their meshes, since the numbers
      // are kept by patch.
      if (patch.numbers.Locate(source.triangles[t][k], corners[k])) continue;
      if (const HRESULT code = patch.mesh->AddVertex(vertex.position, corners[k]); FAILED(code)) return code;
      patch.numbers.Insert(source.triangles[t][k], corners[k]);
      patch.points.push_back(vertex.point);
      if (vertex.isOnFaceBorder) patch.region.FaceBorderVertices.insert(corners[k]);
    }
    if (const HRESULT code = patch.mesh->AddTriangle(corners[0], corners[1], corners[2], triangle);
        FAILED(code))
      return code;
  }

  for (Patch& patch : patches) {
    patch.mesh->Freeze();
    QORPolySurfaceBorderLoopsExtractor loops(*patch.mesh);
    if (const HRESULT code = loops.Run(); FAILED(code)) return code;
    for (const auto& loop : loops.GetLoops()) {
      QORPolyBodyCellContact::CurveGeo& border = patch.region.Borders.emplace_back();
      border.Closed = true;
      for (const int vertex : loop) {
        // A border vertex must be a point of the merge result, or the border could not be
        // expressed; an inner vertex may lack one.
        if (patch.points[vertex] < 0) return E_FAIL;
        border.Indices.push_back(patch.points[vertex]);
      }
    }
    patch.region.Mesh = patch.mesh;
    geometry.Overlaps.push_back(std::move(patch.region));
  }
  return S_OK;
}

}  // namespace PolyOverlay::CellContact
