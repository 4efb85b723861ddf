#pragma once

#include <memory>
#include <span>
#include <vector>

#include "QORIPolyCurve.h"
#include "QORIPolyMesh.h"
#include "QORPolyBars.h"
#include "QORPolySupportLayer.h"
#include "QORPolyVertexFaceLayer.h"

/// The working model of the body builders: one triangle mesh, decorated with what cuts it into the cells of a
/// body. Triangles with the same face number make a face (0: none yet), chains of bars make edges, and a
/// vertex has a normal and coordinates for each face around it.
///
/// Where a face meets itself along a seam, as a label does that goes once around a tube, a vertex has several
/// of them for one face: one for each side of the seam.
///
/// All numbers are those of the mesh, which must not be compacted meanwhile. Before `Init`, operations answer
/// E_FAIL and questions 0 or null.
class QOR_EXPORT QORPolyDecoMeshBars : public QORPolyRefCounted {
 public:
  enum VertexType {
    OrdinaryVertex = 0,
    ChainVertex = 2,  ///< inside a chain of bars between two nodes of the zipper
    PolyVertex = 3    ///< stands for a vertex of a body, or touches several faces
  };
  using Wires = QORRawColl<zul::SharedPtr<QORIPolyCurve>>;

  QORPolyDecoMeshBars();
  ~QORPolyDecoMeshBars() override;
  QORPolyDecoMeshBars(const QORPolyDecoMeshBars&) = delete;
  QORPolyDecoMeshBars& operator=(const QORPolyDecoMeshBars&) = delete;

  /// Begins anew with an empty mesh of its own, which has normals, texture coordinates and UV pairs.
  HRESULT Init();
  /// Begins anew with the caller's mesh, which is held and edited in place. E_FAIL for null.
  HRESULT Init(QORIPolyMesh* mesh);
  /// Begins anew with a copy of the other's mesh and of all its decorations, under the same numbers.
  HRESULT InitAsCopyOf(const QORPolyDecoMeshBars& other);
  /// Lets go of everything but the wires.
  void Clear();

  // ---- its parts; no reference is added ----

  QORIPolyMesh* GetPolyMesh() const;
  QORPolyBars* GetPolyBars() const;
  /// Loose curves that wait to be laid onto the mesh.
  Wires& GetWires() { return _wires; }
  const Wires& GetWires() const { return _wires; }
  QORPolySurfaceFacetSupportLayer* GetFacetSupportLayer() const;  ///< the face of each triangle
  QORPolyBarsBarSupportLayer* GetBarSupportLayer() const;         ///< what each bar stands for
  QORPolyMeshVertexNNormalsLayer* GetNNormalsLayer() const;
  QORPolyMeshVertexNTexCoordsLayer* GetNTexCoordsLayer() const;
  QORPolyMeshVertexNUVsLayer* GetNUVsLayer() const;
  // The mesh's own layers, with one value for each vertex; null when it has none.
  QORIPolySurfaceVertexNormalLayer* GetNormalLayer() const;
  QORIPolySurfaceVertexTextureCoordLayer* GetTexCoordLayer() const;
  QORIPolySurfaceVertexUVLayer* GetUVLayer() const;

  // ---- filling ----

  HRESULT AddVertex(const QORMathPoint& position, int& vertex);
  HRESULT AddBar(int first, int second, int& bar, int support);
  HRESULT AddTriangle(int a, int b, int c, int& triangle, int face);
  HRESULT SetVertexNormal(int vertex, const QORMathVector& normal, int face);
  HRESULT SetVertexUV(int vertex, const QORMathPoint2D& pair, int face);
  HRESULT SetVertexType(int vertex, int type);

  // ---- questions ----

  int GetVertexType(int vertex) const;
  /// The faces of the triangles around the vertex, each once and ascending; 0 counts as a face.
  HRESULT GetVertexFaces(int vertex, QORRawCollint& faces) const;
  int GetNbVertexFaces(int vertex) const;
  /// The only face around the vertex, else 0.
  int GetVertexFace(int vertex) const;
  /// The only face beside the bar; 0 between two faces, or with more than two triangles.
  int GetBarFace(int bar) const;
  /// Under which vertex the layers by face hold what the triangle has at this one: another one, which has
  /// gone into it, where the triangle lies on a further side of a seam.
  int GetVertexOfSide(int vertex, int triangle) const;
  /// The highest face number, at least 0.
  HRESULT GetMaxKeyForTriangles(int& face) const;
  HRESULT GetCopyOfFacetSupportLayer(QORPolySurfaceFacetSupportLayer& copy) const;

  // ---- edits ----

  /// The triangles and bars of `removed` go over to `kept`, with its values for their faces and its being a
  /// `PolyVertex`. Those that hold both vanish, and so does `removed`. Where the face of a triangle has other
  /// values at `kept`, a seam arises.
  HRESULT MergeVertices(int kept, int removed);
  /// The same for many at once, and much faster: vertex v goes into `kept[v]`, which itself stays. The list
  /// has an entry for every number from 0 to the mesh's highest one.
  HRESULT MergeVertices(std::span<const int> kept);
  /// Cuts the triangles on the line from `a` (0) to `b` (1) at `t`. The new vertex has the blend of what both
  /// have; normals are not normalised. Bars are left as they are.
  HRESULT SplitBar(int a, int b, double t, int& vertex);

 private:
  friend class QORPolyDecoMeshObserver;
  struct Parts;
  void InitPrivate(zul::SharedPtr<QORIPolyMesh> mesh);
  /// The mesh has cut the triangle in two, which have its face and lie on the same sides of seams.
  void PassToHalves(int triangle, int first, int second);

  std::unique_ptr<Parts> _parts;
  Wires _wires;
};
