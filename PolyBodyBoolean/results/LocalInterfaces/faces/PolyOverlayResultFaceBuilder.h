#pragma once

#include <span>
#include <vector>

#include "PolyOverlayResultServices.h"
#include "PolyOverlayRoundedSurface.h"
#include "QORPolyOverlayBodyBuilder.h"

namespace PolyOverlay {

class ResultVolumeBuilder;

/// Makes the faces of a result with their meshes, notes in the overlay where each triangle went, and reports
/// the faces to the observer.
class ResultFaceBuilder {
 public:
  using TriangleToAdd = QORPolyOverlayBodyBuilder::TriangleToAdd;

  /// `volumes` is told on which volumes each face borders; it may be null.
  ResultFaceBuilder(ResultAssembly& assembly, ResultVolumeBuilder* volumes);

  /// Vertices whose tips coincide become one, and triangles that lose a corner so are left out. S_FALSE, and
  /// no face, when none is left.
  HRESULT BuildFromTriangles(QORPolyOverlayFace* face, std::span<const TriangleToAdd> triangles,
                             bool sameOrientation);
  /// A frozen mesh is shared with the operand, unless it has to be turned over or the result is to be
  /// editable.
  HRESULT BuildFromMesh(QORPolyOverlayFace* face, int orientation, bool sameOrientation);

 private:
  /// A triangle of the new mesh and the one of the overlay face that it is.
  struct Image {
    int triangle, source, orientation;
  };

  void ForgetFace();
  int GetRepresentative(int vertex);
  HRESULT AddVertex(QORPolyMeshImpl& mesh, int vertex, int orientation);
  HRESULT InsertTriangle(QORPolyMeshImpl& mesh, const TriangleToAdd& triangle);
  void RecordSharedVertices(const QORPolyFace* result);
  QORPolyFace* MakeFace(QORPolyMeshImpl& mesh, const Image& first, bool sameOrientation);

  void Report(QORPolyFace* result);
  void ReportTriangles(QORPolyBodyNaryObserver& observer, const QORIPolyMesh& mesh) const;
  std::vector<Origin> CollectOrigins(std::vector<Origin>& everywhere) const;
  bool IsNeedle(int triangle) const;
  void ReportUneditedSurface(QORPolyFace* result, const Origin& origin) const;
  int FindResultVertex(const QORPolyOverlayFace* other, int vertex) const;

  ResultAssembly& _assembly;
  ResultVolumeBuilder* _volumes;
  const bool _isEditable;      ///< the meshes of the result are not frozen
  const double _slackOfLines;  ///< how far points may lie off a line on which they count

  // The face that is being built. The two tables go by the vertices of `_face`, hold 0 for those that were
  // not met, and are as long as the largest face needed them.
  QORPolyOverlayFace* _face = nullptr;
  bool _keepsNumbers = false;  ///< the new mesh has the numbers of `_face`, and the tables are not used
  std::vector<int> _representatives;  ///< the lowest vertex of the face at the same place
  std::vector<int> _resultVertices;   ///< of the representatives
  std::vector<int> _metVertices;
  std::vector<int> _sharedVertices;  ///< those of them that may come to lie on an edge or a vertex
  const RoundedSurface::Changes* _changes = nullptr;  ///< of `_face`
  std::vector<Image> _images;
  std::vector<Image> _goneTriangles;  ///< their bars and origins are still those of the face
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> _normals;  ///< of the new mesh
};

/// Returns the lowest vertex of the face whose tip coincides with that of the given one; 0 for one without a
/// tip.
int GetLowestCoincidentVertex(const QORPolyOverlayFace* face, int vertex);

}  // namespace PolyOverlay
