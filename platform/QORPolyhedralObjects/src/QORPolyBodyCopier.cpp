/*
 * Copies a body cell by cell into a new or an existing one, moved by a transformation if there is
 * one, and tells an observer where the copies come from. Faces go first, then vertices, edges and
 * volumes, since each cell looks up the twins of lower or earlier kinds that it is tied to. A
 * checkpoint takes back the added cells if a step fails, and the unary observer hears of origins
 * only once all cells are there.
 */
#include "QORPolyBodyCopier.h"

#include "BodySurgery.h"
#include "GeometryCopier.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyCheckpoint.h"
#include "QORPolyBodyCopierIndicesObserver.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"

using namespace Poly::Bodies;

/// Adds the twin of one cell after the other to a body, with the same flags, and then tells where they come
/// from.
class QORPolyBodyCopier::CellCopier {
 public:
  // For an observer of indices the geometry is shared at first, whatever the implementation asked
  // for. The copy then starts with the numbers of the source, and RecordIndices can close the gaps
  // itself and keep the former numbers.
  CellCopier(int implementation, const QORPolyBody& source, const QORMathTransformation* transformation,
             QORPolyBody& target, QORPolyBodyUnaryObserver* observer)
      : _implementation(implementation),
        _source(source),
        _body(target),
        _observer(observer),
        _indices(dynamic_cast<QORPolyBodyCopierIndicesObserver*>(observer)),
        _geometry(_indices ? Shared : implementation, transformation) {}

  /// After a failure the target has the cells that it had.
  bool Run(const Filter* filter, bool keepsTags) {
    _filter = filter;
    _keepsTags = keepsTags;
    // Each early return below destroys it while it still holds the body, which removes the cells
    // added so far. Only the call of Keep at the end lets them stay.
    QORPolyBodyCheckpoint checkpoint(_body);
    // The order matters: a vertex needs the twins of its faces, an edge those of its faces and
    // vertices, and a volume those of its faces and vertices. Volumes are passed over if the
    // target has no list for them.
    if (!AddAll(_source.GetFaces()) || !AddAll(_source.GetVertices()) || !AddAll(_source.GetEdges()) ||
        (_body.HasVolumeList() && !AddAll(_source.GetVolumes())))
      return false;
    // The cells left the last tag at that of the one copied last, which need not be the highest
    // that the source gave out. New cells of the copy must go on from the source's own count.
    if (keepsTags) _body._lastTag = _source._lastTag;
    _body.NoteSimpleShape(_source.GetSimpleShape());
    // Has to come before TellOrigins, which reads the former numbers that are filled in here.
    if (_indices) RecordIndices();
    if (_observer) TellOrigins();
    checkpoint.Keep();
    return true;
  }

 private:
  /// The numbers in the source of the vertices and triangles of a mesh whose gaps were closed.
  struct FormerNumbers {
    std::vector<int> vertices, triangles;
  };

  // ---- copying ----

  template <class Cell>
  bool AddAll(std::span<Cell* const> cells) {
    for (const Cell* const cell : cells) {
      // The slot is made before the filter is asked. A cell that is left out keeps a null there,
      // and the places go on matching the indices of the source's cells.
      QORPolyCell*& twin = _twins[cell->GetDimension()].emplace_back();
      if (_filter && (*_filter)(*cell)) continue;
      // A new cell takes the tag after the last one, so a cell with tag 7 gets its tag again if
      // the last is set to 6.
      if (_keepsTags) _body._lastTag = cell->GetTag() - 1;
      if (!Add(*cell, twin)) return false;
      twin->SetFlags(cell->GetFlags());
    }
    return true;
  }

  /// Null for a cell that was left out.
  template <class Cell>
  Cell* TwinOf(const Cell* cell) const {
    if (!cell) return nullptr;
    const std::vector<QORPolyCell*>& twins = _twins[cell->GetDimension()];
    // Indices start at 1: the twin of the cell with index 3 is at place 2.
    const auto position = static_cast<std::size_t>(cell->GetIndex());
    // The list is too short for cells that were not gone through, such as volumes if the target
    // has no list for them. They give null like those left out by the filter.
    return position <= twins.size() ? static_cast<Cell*>(twins[position - 1]) : nullptr;
  }

  bool Add(const QORPolyFace& face, QORPolyCell*& added) {
    QORPolyFace* const twin = _body.MakeFace(_geometry.Copy(face.GetSurface()).get());
    if (twin) twin->SetRelativeOrientation(face.GetRelativeOrientation());
    // Null ends the whole copy, so in a finished copy a face without a twin is one that the filter
    // left out.
    added = twin;
    return added != nullptr;
  }

  bool Add(const QORPolyVertex& vertex, QORPolyCell*& added) {
    QORPolyVertex* const twin = _body.NewVertex();
    added = twin;
    for (const auto& use : vertex.GetPointUses())
      if (QORPolyFace* const face = TwinOf(use.face)) {
        // The number is taken over as it is, which rests on the copied mesh still having the
        // numbers of the source. Gaps are closed only later, in RecordIndices.
        const int place = QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex();
        const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
            QORPolySurfaceVertex::New(face->GetSurface(), place));
        if (FAILED(_body.FaceAddVertex(face, twin, point.get()))) return false;
      } else if (!use.face && !AddFreePoint(*use.point, *twin)) {
        return false;
      }
    const QORIPolyPoint* const point = Poly::GetPoint(&vertex);
    // Only if no use was carried over does the twin get a free copy of the source's point, so that
    // it keeps its place in space. A source vertex without a point stays without one.
    if (point && twin->_points.empty() && !AddFreePoint(*point, *twin))
      return false;  // its faces were left out
    // Told after the points are in, so that observers see a finished vertex.
    BodySurgery::Tell(_body, &QORPolyBodyObserver::ReactToMakeVertex, *twin);
    return true;
  }

  bool AddFreePoint(const QORIPolyPoint& point, QORPolyVertex& twin) const {
    const auto copy = _geometry.Copy(point);
    if (copy) twin._points.push_back({nullptr, copy});
    return static_cast<bool>(copy);
  }

  bool Add(const QORPolyEdge& edge, QORPolyCell*& added) {
    // An end vertex that was left out is passed on as null, so the twin may lack a start or an
    // end.
    QORPolyEdge* const twin = _body.NewEdge(TwinOf(edge.GetStartVertex()), TwinOf(edge.GetEndVertex()));
    added = twin;
    for (const auto& use : edge.GetUses()) {
      QORPolyFace* const face = TwinOf(use.face);
      // A use on a face that was left out is dropped, while a use that has no face in the source
      // goes on and keeps its side and orbit.
      if (use.face && !face) continue;
      const auto curve = _geometry.Copy(use.curve.get());
      if (!curve) return false;
      if (!face)
        twin->_uses.push_back({.face = nullptr, .curve = curve, .side = use.side, .orbit = use.orbit});
      else if (FAILED(_body.FaceAddEdge(face, twin, curve.get(), use.side)))
        return false;
    }
    if (twin->_uses.empty() && !edge.GetUses().empty()) {  // its faces were left out: it becomes a wire
      // One curve is enough, however many uses the edge had, since a wire has no faces to run
      // along.
      const auto curve = _geometry.CopyFreeCurve(*Poly::GetCurve(&edge));
      if (!curve) return false;
      twin->_uses.push_back({.face = nullptr, .curve = curve, .side = 0, .orbit = 1});
    }
    BodySurgery::Tell(_body, &QORPolyBodyObserver::ReactToMakeEdge, *twin);
    return true;
  }

  bool Add(const QORPolyVolume& volume, QORPolyCell*& added) {
    QORPolyVolume* const twin = _body.MakeVolume();
    added = twin;
    // A face that was left out is skipped, so the twin can have fewer face uses than its origin
    // and need not enclose anything.
    for (const auto& use : volume.GetFaceUses())
      if (QORPolyFace* const face = TwinOf(use.face))
        _body.VolumeAddFace(twin, face, use.orientation, use.qualifier);
    for (const QORPolyVertex* const vertex : volume.GetVertices())
      _body.VolumeAddVertex(twin, TwinOf(vertex));
    return true;
  }

  // ---- telling ----

  template <class Cell, class Visit>
  void ForEachTwin(std::span<Cell* const> cells, Visit visit) {
    for (Cell* const cell : cells)
      if (Cell* const twin = TwinOf(cell)) visit(*cell, *twin);
  }

  void RecordIndices() {
    const auto record = [](QORMapOfIntToInt& map, const std::vector<int>& former) {
      // Place i holds the former number of vertex or triangle i + 1. With former numbers 1, 2 and
      // 5 the map leads from 1 to 1, from 2 to 2 and from 5 to 3.
      for (std::size_t i = 0; i < former.size(); ++i) map.Update(former[i], static_cast<int>(i) + 1);
    };
    ForEachTwin(_source.GetFaces(), [&](QORPolyFace& face, QORPolyFace& twin) {
      // Kept beyond this step, because TellMesh must name origins by their old numbers when the
      // mesh already has the new ones.
      FormerNumbers& former = _former[&face];
      Poly::CompactFace(_body, twin, &former.vertices, &former.triangles);
      // Makes up for the shared copying chosen in the constructor. It follows the compaction,
      // which still has to renumber the mesh.
      if (_implementation == Compact) BodySurgery::Freeze(twin);
      record(_indices->_vertices[&face], former.vertices);
      record(_indices->_triangles[&face], former.triangles);
    });
    ForEachTwin(_source.GetEdges(), [&](QORPolyEdge& edge, QORPolyEdge& twin) {
      // The entry is made even for an edge without curves, so a later look-up gives an empty map
      // and not null.
      QORMapOfIntToInt& map = _indices->_vertices[&edge];
      ForEachCurveVertex(edge, twin, [&map](int origin, int vertex) { map.Update(origin, vertex); });
    });
    const auto recordCell = [this](QORPolyCell& cell, QORPolyCell& twin) {
      _indices->_cells.Update(&cell, &twin);
    };
    ForEachTwin(_source.GetVertices(), recordCell);
    ForEachTwin(_source.GetEdges(), recordCell);
    ForEachTwin(_source.GetFaces(), recordCell);
    ForEachTwin(_source.GetVolumes(), recordCell);
  }

  // Walks both curves side by side and pairs their vertices by place. This needs as many vertices
  // in the same order on both, while their numbers may differ.
  template <class Visit>
  static void ForEachCurveVertex(const QORPolyEdge& edge, const QORPolyEdge& twin, Visit visit) {
    if (twin.GetUses().empty()) return;
    QORPolyCurveVertexIterator origin(*Poly::GetCurve(&edge));
    for (const int vertex : QORPolyCurveVertexIterator(*Poly::GetCurve(&twin))) {
      visit(origin.Get(), vertex);
      ++origin;
    }
  }

  void TellOrigins() {
    QORPolyBodyUnaryObserver& observer = *_observer;
    const bool withGeometry = observer.RequestGeometryEvents();
    ForEachTwin(_source.GetVertices(), [&](QORPolyVertex& vertex, QORPolyVertex& twin) {
      // Without geometry events the vertex is still begun and ended, but with a null origin.
      const QORPolyCellPoint origin{&vertex, QORPolyMeshPointDef(1)};
      observer.BeginVertex(withGeometry ? &origin : nullptr);
      observer.EndVertex(&twin, &vertex);
    });
    ForEachTwin(_source.GetEdges(), [&](QORPolyEdge& edge, QORPolyEdge& twin) {
      observer.BeginEdge();
      if (withGeometry) TellCurve(edge, twin);
      observer.EndEdge(&twin, &edge);
    });
    ForEachTwin(_source.GetFaces(), [&](QORPolyFace& face, QORPolyFace& twin) {
      observer.BeginFace();
      if (withGeometry) TellMesh(face, *twin.GetMesh());
      observer.EndFace(&twin, &face);
    });
    ForEachTwin(_source.GetVolumes(), [&](QORPolyVolume& volume, QORPolyVolume& twin) {
      observer.BeginVolume();
      observer.EndVolume(&twin, &volume);
    });
  }

  void TellCurve(QORPolyEdge& edge, const QORPolyEdge& twin) const {
    const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
    ForEachCurveVertex(edge, twin, [&](int from, int vertex) {
      // On an open curve with vertices 1 to 4, number 1 comes from the start vertex, 4 from the
      // end vertex, and 2 and 3 from the edge itself. An end without a body vertex falls back to
      // the edge too.
      QORPolyVertex* const end = from == curve->GetFirstVertex() ? edge.GetStartVertex()
                                 : from == curve->GetLastVertex() && !curve->IsClosed() ? edge.GetEndVertex()
                                                                                        : nullptr;
      const QORPolyCellPoint origin = end ? QORPolyCellPoint{end, QORPolyMeshPointDef(1)}
                                          : QORPolyCellPoint{&edge, QORPolyMeshPointDef(from)};
      _observer->AppendCurveVertex(vertex, &origin);
    });
  }

  /// A vertex comes from the lowest cell that has it.
  void TellMesh(QORPolyFace& face, const QORIPolyMesh& copy) {
    const FormerNumbers* const former = _indices ? &_former[&face] : nullptr;
    const auto places = face.GetSurfaceVertexCellLayer();
    for (const int vertex : QORIPolySurfaceVertexIterator(copy)) {
      QORPolyCell* cell;
      int number;
      // The layer belongs to the source's face and knows its numbers only, so a vertex of a
      // compacted mesh is turned back first. With former numbers 1, 2 and 5, vertex 3 of the copy
      // asks for 5.
      places->GetCell(former ? former->vertices[vertex - 1] : vertex, cell, number);
      const QORPolyCellPoint origin{cell, QORPolyMeshPointDef(number)};
      _observer->AddSurfaceVertex(vertex, &origin);
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(copy))
      _observer->AddTriangle(triangle, &face, former ? former->triangles[triangle - 1] : triangle);
  }

  const int _implementation;
  const QORPolyBody& _source;
  QORPolyBody& _body;
  QORPolyBodyUnaryObserver* const _observer;
  QORPolyBodyCopierIndicesObserver* const _indices;  ///< the same observer, if it is of that class
  GeometryCopier _geometry;
  const Filter* _filter = nullptr;
  bool _keepsTags = false;
  std::vector<QORPolyCell*> _twins[4];  ///< by dimension, in the order of the source's cells
  std::unordered_map<const QORPolyFace*, FormerNumbers> _former;
};

namespace {

void MoveAttributes(QORPolyBodyNativeAttributes& attributes, const QORMathTransformation& transformation) {
  // An isometry keeps lengths, so sag and tolerance stay as they are. Otherwise the largest
  // stretch is used, which keeps them upper bounds in each direction: with stretches of 2 and 3 a
  // sag of 0.1 becomes 0.3.
  if (transformation.IsIsometry()) return;
  for (std::optional<double>* length : {&attributes.sag, &attributes.tolerance})
    if (*length) **length *= transformation.GetLargestStretch();
}

}  // namespace

zul::SharedPtr<QORPolyBody> QORPolyBodyCopier::DoCopy(const QORPolyBody& source,
                                                      const QORMathTransformation* transformation,
                                                      QORPolyBodyUnaryObserver* observer) {
  const auto body = source.GetAttributes() ? QORPolyBody::NewNative(source.HasVolumeList())
                                           : QORPolyBody::New(source.HasVolumeList());
  // Before the faces come: they make the body forget its last check, which says nothing of a copy that was
  // moved or can be edited.
  if (QORPolyBodyNativeAttributes* const attributes = body->GetAttributes()) {
    *attributes = *source.GetAttributes();
    if (transformation) MoveAttributes(*attributes, *transformation);
  }
  body->GetLayers().AddCopies(source.GetLayers().GetAll());
  return CellCopier(_implementation, source, transformation, *body, observer).Run(nullptr, true) ? body
                                                                                                 : nullptr;
}

HRESULT QORPolyBodyCopier::DoCopy(const QORPolyBody& source, const QORMathTransformation* transformation,
                                  QORPolyBody& target, QORPolyBodyUnaryObserver* observer,
                                  const Filter* filter) {
  // Adding to the body that is being walked through would change its lists under the loop.
  if (&source == &target) return E_INVALIDARG;
  // Tags are not kept here, since the target may have cells of its own with the same ones.
  return CellCopier(_implementation, source, transformation, target, observer).Run(filter, false) ? S_OK
                                                                                                  : E_FAIL;
}
