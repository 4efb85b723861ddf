#pragma once

#include <atomic>
#include <cstdint>

#include "PolyBodyInternals.h"
#include "QORPolyEdge.h"
#include "QORPolyFace.h"
#include "QORPolyLayerList.h"
#include "QORPolyVertex.h"
#include "QORPolyVolume.h"

class QORIPolySurfaceVertexLine;
class QORPolyBodyNativeAttributes;
class QORPolyBodyObserver;
class QORPolySurfaceVertex;

/// A polyhedral body: volumes, faces, edges and vertices with their geometry.
///
/// Cells are numbered from 1 in order of creation, each kind by itself. An operation that answers null or a
/// negative code changed nothing. Any number of threads may read while nobody edits.
class QOR_EXPORT QORPolyBody final : public QORPolyRefCounted {
 public:
  /// An empty body; without a list of volumes it cannot have any.
  explicit QORPolyBody(bool withVolumes = false);
  static zul::SharedPtr<QORPolyBody> New(bool withVolumes = false);
  /// With attributes for sag, tolerance and kind.
  static zul::SharedPtr<QORPolyBody> NewNative(bool withVolumes = false);
  ~QORPolyBody() override;
  QORPolyBody(const QORPolyBody&) = delete;
  QORPolyBody& operator=(const QORPolyBody&) = delete;

  // ---- cells; the lists are in order of creation ----

  std::span<QORPolyVolume* const> GetVolumes() const { return _volumes; }
  std::span<QORPolyFace* const> GetFaces() const { return _faces; }
  std::span<QORPolyEdge* const> GetEdges() const { return _edges; }
  std::span<QORPolyVertex* const> GetVertices() const { return _vertices; }
  int GetNbVolumes() const { return static_cast<int>(_volumes.size()); }
  int GetNbFaces() const { return static_cast<int>(_faces.size()); }
  int GetNbEdges() const { return static_cast<int>(_edges.size()); }
  int GetNbVertices() const { return static_cast<int>(_vertices.size()); }
  /// Null when the position, from 1, is out of range.
  QORPolyVolume* GetVolume(int position) const { return At(_volumes, position); }
  QORPolyFace* GetFace(int position) const { return At(_faces, position); }
  QORPolyEdge* GetEdge(int position) const { return At(_edges, position); }
  QORPolyVertex* GetVertex(int position) const { return At(_vertices, position); }
  /// Null when there is no such cell (any more).
  QORPolyCell* FindCell(int dimension, unsigned tag) const;
  bool HasVolumeList() const { return _hasVolumes; }

  // ---- building ----

  /// The body counts the surface and copies nothing: later edits of a mesh show in the face.
  QORPolyFace* MakeFace(QORIPolySurface* surface);
  /// A free vertex; the point may be null.
  QORPolyVertex* MakeVertex(QORIPolyPoint* point = nullptr);
  QORPolyVertex* MakeFaceVertex(QORPolyFace* face, QORPolySurfaceVertex* point);
  /// A wire; the vertices may be null.
  QORPolyEdge* MakeEdge(QORIPolyCurve* curve, QORPolyVertex* start = nullptr, QORPolyVertex* end = nullptr);
  /// An edge on the border of a face. The curve is complete, runs from start to end and lies on the face's
  /// surface. `side` 3: the face lies on both sides.
  QORPolyEdge* MakeFaceEdge(QORPolyFace* face, QORPolyVertex* start, QORPolyVertex* end, QORIPolyCurve* curve,
                            int side = 0);
  QORPolyVolume* MakeVolume();

  /// The vertex lies on this face too, there. 1 when it has this very point already.
  HRESULT FaceAddVertex(QORPolyFace* face, QORPolyVertex* vertex, QORPolySurfaceVertex* point);
  /// The edge borders this face too, along this curve, which has as many vertices as the edge's others and
  /// runs the same way. `side` 3: the face lies on both sides.
  HRESULT FaceAddEdge(QORPolyFace* face, QORPolyEdge* edge, QORIPolyCurve* curve, int side = 0);
  /// Orientation +1: the face's normal points out of the volume.
  HRESULT VolumeAddFace(QORPolyVolume* volume, QORPolyFace* face, int orientation,
                        int qualifier = Poly::OuterOrbit);
  /// The vertex lies inside the volume. S_FALSE when it is in a volume already.
  HRESULT VolumeAddVertex(QORPolyVolume* volume, QORPolyVertex* vertex);

  /// Puts another surface under a face. `map` gives the new surface vertex of each old one that an edge or a
  /// vertex uses; without it they keep their numbers. Curves and points stay the same objects, with their
  /// layers and observers.
  HRESULT ReplaceSurface(QORPolyFace* face, QORIPolySurface* surface, const QORRawCollint* map = nullptr);
  /// Gives all edges and vertices of a face to another one, which has them at the mapped surface vertices.
  HRESULT MoveFaceCells(QORPolyFace* from, QORPolyFace* to, const QORRawCollint* map);

  /// A new vertex of an edge, in the bar that ends at the curve vertex `before`. The mesh of each face gets a
  /// vertex without triangles there (`line->GetSurfaceVertex(vertex)`), and the caller replaces the triangles
  /// on the old bar. Observers hear the curves' `PrepareToSplitBar`, the meshes' `ReactToAddVertex` and the
  /// curves' `ReactToSplitBar`. E_FAIL when a mesh is not editable. Also for wires.
  HRESULT InsertEdgeVertex(QORPolyEdge* edge, int before, const QORMathPoint& position, int& vertex);

  // ---- taking apart ----

  HRESULT FaceRemoveVertex(QORPolyFace* face, QORPolyVertex* vertex, const QORIPolyPoint* point);
  HRESULT FaceRemoveEdge(QORPolyFace* face, QORPolyEdge* edge, const QORIPolyCurve* curve);
  HRESULT VolumeRemoveFace(QORPolyVolume* volume, QORPolyFace* face);
  /// As above; the cell is deleted, and the pointer made null, when nothing else uses it.
  HRESULT DeleteFaceVertex(QORPolyFace* face, QORPolyVertex*& vertex, const QORIPolyPoint* point);
  HRESULT DeleteFaceEdge(QORPolyFace* face, QORPolyEdge*& edge, const QORIPolyCurve* curve);
  /// One cell and its uses, never another cell; the pointer becomes null.
  HRESULT DeleteVolume(QORPolyVolume*& volume);
  HRESULT DeleteFace(QORPolyFace*& face);
  HRESULT DeleteEdge(QORPolyEdge*& edge);
  HRESULT DeleteVertex(QORPolyVertex*& vertex);

  // ---- what hangs on the body ----

  /// Null when the body was made without.
  QORPolyBodyNativeAttributes* GetAttributes() const { return _attributes.get(); }
  QORPolyLayerList& GetLayers() { return _layers; }
  const QORPolyLayerList& GetLayers() const { return _layers; }

  /// A number of the last shape, made of the positions of all triangles, in which this body, placed or not,
  /// was proven to meet itself in corners and edges only; 0: none. Whoever asks compares it with the present
  /// shape, so no edit can make it untrue. Copies have it, too. Threads that read the body may note one.
  std::uint64_t GetSimpleShape() const { return _simpleShape.load(std::memory_order_relaxed); }
  void NoteSimpleShape(std::uint64_t number) const { _simpleShape.store(number, std::memory_order_relaxed); }

  /// Observers are not counted and are told in the order of their registration.
  HRESULT RegisterObserver(QORPolyBodyObserver* observer) { return _observers.Add(observer); }
  HRESULT UnregisterObserver(QORPolyBodyObserver* observer) { return _observers.Remove(observer); }

 private:
  template <class Cell>
  static Cell* At(const std::vector<Cell*>& cells, int position) {
    return position >= 1 && position <= static_cast<int>(cells.size()) ? cells[position - 1] : nullptr;
  }
  template <class Cell>
  bool Owns(const Cell* cell) const {
    return cell && cell->GetBody() == this;
  }
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyBodyCheckpoint;
  friend class QORPolyBodyCopier;
  // These tell no observer.
  /// Deletes all cells but the first ones of each kind, which must not know the others.
  void DropCells(std::size_t nbVolumes, std::size_t nbFaces, std::size_t nbEdges, std::size_t nbVertices);
  QORPolyVertex* NewVertex();
  QORPolyEdge* NewEdge(QORPolyVertex* start, QORPolyVertex* end);
  bool CanBorder(const QORPolyFace* face, QORIPolyCurve* curve) const;
  static void RenewOrbits(QORPolyEdge& edge);

  unsigned _lastTag = 0;
  bool _hasVolumes;
  std::vector<QORPolyVolume*> _volumes;
  std::vector<QORPolyFace*> _faces;
  std::vector<QORPolyEdge*> _edges;
  std::vector<QORPolyVertex*> _vertices;
  zul::SharedPtr<QORPolyBodyNativeAttributes> _attributes;
  QORPolyLayerList _layers;
  mutable std::atomic<std::uint64_t> _simpleShape = 0;
  QORPolyObserverList<QORPolyBodyObserver> _observers;
};
