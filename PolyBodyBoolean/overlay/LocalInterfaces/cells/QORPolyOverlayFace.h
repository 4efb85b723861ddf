#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayBarTable.h"
#include "PolyOverlayRecordsByNumber.h"
#include "PolyOverlayTriangleIndexMap.h"
#include "QORPolyFace.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayCell.h"

class QORIPolySurfaceVertexLine;
class QORPolySurfaceVertex;

namespace PolyOverlay {

class ExactVertexCache;
class FaceMeshObserver;
class TriangleBoxTable;
class TriangleListTable;
class TrianglePairTable;
class TrianglePointTable;
class TriangleStateTable;

/// The winding number of a whole face for one operand.
struct SideRecord {
  int back = 0;        ///< on the side to which the normal points
  bool fixed = false;  ///< whether it has been set
  bool backExcluded = false, frontExcluded = false;
};

}  // namespace PolyOverlay

/// The overlay's image of a face of an operand: its mesh in the overlay's frame, the records on it, and what
/// the stages find out about its triangles.
///
/// While the face is untouched, its face-wide values stand for all triangles; afterwards tables hold them.
/// Read them through `PolyOverlayTriangleState.h`, which knows where to look. Tables are made on first use,
/// so make them before a parallel stage starts.
///
/// To edit the mesh, call `RebuildEditableMesh` and use the mesh's own operations: records and tables follow.
/// Edits that reach other faces go through `QORPolyOverlayOperandEditor`.
class QORPolyOverlayFace final : public QORPolyOverlayCell {
 public:
  enum FaceFlag : unsigned {
    HasTriangleMarks = 0x100,  ///< a flood mark has been set since they were last cleared
    Inside = 0x200,
    Outside = 0x400,
    HasOneNormal = 0x800,    ///< all vertices have the same normal
    HasResultTags = 0x2000,  ///< a triangle has got a result face since they were last reset
    Visited = 0x8000,        ///< a flood has taken the face as a whole
    Reached = 0x10000,
    Flag1 = 0x40000  ///< the face-wide value of `PolyOverlay::IsTriangleFlag1`
  };

  QORPolyOverlayFace(QORPolyOverlayOperand* operand, QORPolyCell* face, QORPolyCell* origin, unsigned id);
  ~QORPolyOverlayFace() override;

  QORPolyFace* GetPolyFace() const { return static_cast<QORPolyFace*>(cell); }
  /// Returns true if some volume lies on both sides of the face.
  bool HasTwinVolumeOrbit() const;
  /// Gives the face an entry for each of so many operands.
  void ResizeOperands(int nbOperands);

  // ---- numbers and records ----

  int GetVertexIndex(const QORPolyOverlayCell* other, int vertex) const override;
  int GetBarIndex(int a, int b) const override { return bars.Find(a, b); }
  int GetOrAddBarIndex(int a, int b) override { return bars.FindOrAdd(a, b); }
  HRESULT GetBarVertices(int bar, int& a, int& b) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override {
    return mesh->GetVertexPosition(vertex, position);
  }
  QORPolyOverlayCell* GetOwnerOfVertex(int& vertex) const override;
  QORPolyOverlayCell* GetOwnerOfBar(int& a, int& b) const override;
  using QORPolyOverlayCell::GetBar;
  using QORPolyOverlayCell::GetOrAddBar;
  QORPolyOverlayTip* GetTip(int vertex) const override;
  QORPolyOverlayBar* GetBar(int bar) const override;
  QORPolyOverlayTip* GetOrAddTip(int vertex) override;
  QORPolyOverlayBar* GetOrAddBar(int bar) override;
  HRESULT AttachTip(QORPolyOverlayTip* tip) override;
  HRESULT DetachTip(QORPolyOverlayTip* tip) override;
  HRESULT AttachBar(QORPolyOverlayBar* bar) override;
  HRESULT DetachBar(QORPolyOverlayBar* bar) override;
  HRESULT DetachAll() override;
  bool IsUntouched() const override;

  QORPolyOverlayTriangle* GetTriangle(int triangle) const;
  QORPolyOverlayTriangle* GetOrAddTriangle(int triangle);
  HRESULT AttachTriangle(QORPolyOverlayTriangle* triangle);
  HRESULT DetachTriangle(QORPolyOverlayTriangle* triangle);

  /// The number that a triangle, or the one that it was cut from, has in the caller's mesh.
  int GetOriginTriangle(int triangle) const;
  /// The number of a vertex in the caller's mesh; 0 for one that an edit has added.
  int GetOriginVertex(int vertex) const;

  // ---- the border; null or 0 for cells that do not lie on it ----

  int GetVertexIndexOfTip(const PolyOverlay::Tip& key) const;
  QORPolySurfaceVertex* GetFacePointAtVertex(const QORPolyOverlayVertex* vertex) const;
  QORPolySurfaceVertex* GetFacePointAtPolyVertex(const QORPolyVertex* vertex) const;  // spare
  int GetVertexIndexOfVertexCell(const QORPolyOverlayVertex* vertex) const;
  /// The face's line along an edge.
  QORIPolySurfaceVertexLine* GetEdgeLine(const QORPolyOverlayEdge* edge) const;
  QORIPolySurfaceVertexLine* GetEdgeLineOfPolyEdge(const QORPolyEdge* edge) const;
  /// The same line, after the edge has been made editable.
  QORIPolySurfaceVertexLine* GetEdgeLineOfEdgeCell(QORPolyOverlayEdge* edge);  // spare
  /// The vertex of the mesh under a vertex of an edge's curve.
  int GetEdgeVertex(const QORPolyOverlayEdge* edge, int curveVertex) const;

  // ---- editing ----

  /// Returns the mesh for editing, or null after a failure. A mesh that is shared with the caller is replaced
  /// by a copy with the same numbers first; then `mesh`, `neighborhood` and `normals` are other objects.
  QORPolyMeshImpl* RebuildEditableMesh();

  /// Brings the records and tables around a vertex up to date after it has moved, and tells the observers.
  void RefreshAroundVertex(int vertex);
  /// Computes the box, the normal and the flatness of a triangle again, as far as they are stored.
  void RefreshTriangleData(int triangle);

  // ---- winding numbers of the whole face; operands count from 0 ----

  /// The first call fixes the number. Later ones answer S_FALSE when they agree and E_FAIL when they do not.
  HRESULT SetBackWN(int wn, int operandIndex);
  /// The same; `wn` comes back as the number in front.
  HRESULT SetBackWNGetFrontWN(int& wn, int operandIndex);
  /// The same from the other side; `wn` comes back as the number at the back.
  HRESULT SetFrontWN(int& wn, int operandIndex);  // spare
  /// One number for each operand.
  HRESULT SetAllBackWN(std::span<const int> wns);  // spare
  void SetBackSideExcluded(int operandIndex, bool on) { side[operandIndex].backExcluded = on; }
  void SetFrontSideExcluded(int operandIndex, bool on) { side[operandIndex].frontExcluded = on; }
  bool IsBackSideIncluded(int operandIndex) const { return !side[operandIndex].backExcluded; }
  bool IsFrontSideIncluded(int operandIndex) const { return !side[operandIndex].frontExcluded; }
  /// Forgets the numbers of the face and of its triangles. Jumps stay.
  void ResetWN(int operandIndex);
  void ResetAllWN();  // spare

  void SetBackVolume(unsigned volume) { back = volume; }
  void SetFrontVolume(unsigned volume) { front = volume; }
  void ResetVolumes();  // spare

  // ---- tables; those named `Compute` and `Create` replace the one that is there ----

  PolyOverlay::TriangleIndexMap* GetTriangleIndexTable();
  PolyOverlay::TriangleBoxTable* ComputeTriangleBoxes();      // spare
  PolyOverlay::TrianglePointTable* ComputeTriangleNormals();  // spare
  PolyOverlay::TriangleStateTable* CreateTriangleStateTable();
  PolyOverlay::TriangleStateTable* GetTriangleStateTable() {
    return states ? states.get() : CreateTriangleStateTable();
  }
  PolyOverlay::TrianglePairTable* CreateVolumePairTable();
  PolyOverlay::TriangleListTable* CreateTriangleListTable();
  PolyOverlay::TriangleListTable* GetTriangleListTable() {
    return lists ? lists.get() : CreateTriangleListTable();
  }
  void FreeTriangleBoxes();
  void FreeTriangleNormals();
  void FreeVolumePairs();

  // ---- marks of a flood (see `PolyOverlay::FloodScope`); bar i runs from corner i to the next one ----

  void SetTriangleBarMark(int triangle, int bar);
  bool TestTriangleBarMark(int triangle, int bar) const;
  void ClearTriangleBarMarks(int triangle);  // spare
  void MarkTriangleVisited(int triangle);
  bool IsTriangleVisited(int triangle) const;  ///< does not look at the flag `Visited`
  void ClearTriangleVisited(int triangle);
  /// Clears the marks of all triangles and the flag `Visited`.
  void ClearVisitedFlags();

  /// The face of the result body into which a triangle went. `resultTag` goes before that of the triangle.
  QORPolyFace* GetTriangleResultTag(int triangle) const;
  void SetTriangleResultTag(int triangle, QORPolyFace* tag);
  /// Clears the marks and also forgets the result faces.
  void ResetTriangleMarks();

  /// The exact points of the vertices that have one; made on first use.
  PolyOverlay::ExactVertexCache* GetExactVertexCache();

  zul::SharedPtr<QORPolyMeshImpl> mesh;  ///< the working body's, never null
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> neighborhood;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> normals;  ///< null when the mesh has none
  const QORPolyFacePlaces* vertexCells;  ///< the working body's edge or vertex under each vertex
  std::unique_ptr<PolyOverlay::FaceMeshObserver> listener;  ///< there while the face is editable
  std::unique_ptr<PolyOverlay::ExactVertexCache> exact;

  // Records by their numbers here; those of the border cells are included.
  PolyOverlay::RecordsByNumber<QORPolyOverlayTip> tips;
  PolyOverlay::BarTable bars;
  PolyOverlay::RecordsByNumber<QORPolyOverlayTriangle> triangles;

  // Tables by triangle, null until they are asked for. All of them follow the edits of the mesh.
  std::unique_ptr<PolyOverlay::TriangleIndexMap> rows;
  std::unique_ptr<PolyOverlay::TriangleBoxTable> boxes;
  std::unique_ptr<PolyOverlay::TrianglePointTable> triangleNormals;
  std::unique_ptr<PolyOverlay::TriangleStateTable> states;
  std::unique_ptr<PolyOverlay::TrianglePairTable> volumePairs;  ///< first: at the back; second: in front
  std::unique_ptr<PolyOverlay::TriangleListTable> lists;

  // Face-wide values.
  std::vector<int> jump;  ///< by operand: the winding number in front minus that at the back
  std::vector<PolyOverlay::SideRecord> side;  ///< by operand
  unsigned back = 0, front = 0;               ///< the volumes on both sides, from 1; 0 while unknown
  QORPolyFace* resultTag = nullptr;           ///< the result face, when the face went into it whole
  int filiation[2] = {-1, 1};                 ///< the counts of its `PolyOverlay::FiliationEntry`
  bool kept = false;                          ///< out of play, see `PolyOverlay::IsInPlay`
  bool reversed = false;
  bool enabled = true;
  int resultSide = 0;

 private:
  /// Takes the working face's mesh and layers, and listens to the mesh if it is editable.
  void BindMesh();

  int _nbInitialVertices = 0;  ///< the highest vertex number before any edit
};
