// A triangle lives in one face, but the points of a hole may lie on several. So one face is chosen to get the
// patch, and each point that it lacks is given a vertex there for the time being; the point keeps its handle.
// Once the hole is filled, edges and body vertices are made along the seam, which turn those vertices into
// lasting places of their points. That changes handles, so the seam is worked on by places alone.

#include <new>

#include "ImplFromBody.h"
#include "QORIPolyMesh.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::CheckedEditor {
namespace {

QORPolyCell* GetCellAt(const Place& place, int& number) {
  QORPolyCell* cell = nullptr;
  place.face->GetSurfaceVertexCellLayer()->GetCell(place.index, cell, number);
  return cell;
}

bool IsInsideFace(const Place& place) {
  int number;
  return GetCellAt(place, number) == place.face;
}

zul::SharedPtr<QORPolySurfaceVertex> MakePoint(const Place& place) {
  return zul::SharedPtr<QORPolySurfaceVertex>::Attach(
      QORPolySurfaceVertex::New(place.face->GetSurface(), place.index));
}

}  // namespace

struct ImplFromBody::FillData final : QPBCEFillHolesData {
  explicit FillData(ImplFromBody& editor_) : editor(editor_) {}

  ~FillData() override {
    try {
      SettleCopies();
    } catch (const std::bad_alloc&) {
      // The hole was not filled; vertices without triangles stay in the face.
    }
    EndCopies();
  }

  /// Removes the vertices that the patch did not need, and gives the others normals.
  void SettleCopies() {
    QORIPolyMesh& mesh = *fillFace->GetMesh();
    const auto normals = mesh.GetVertexNormalLayer();
    QORRawCollint triangles;
    for (const int vertex : copies) {
      QORMathVector normal;
      mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
      if (triangles.IsEmpty())
        mesh.RemoveVertex(vertex);
      else if (normals && SUCCEEDED(QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, vertex, normal)))
        normals->Set(vertex, normal);
    }
    copies.clear();
  }

  void EndCopies() {
    editor._fillFace = nullptr;
    editor._copies.clear();
    editor._copiedPoints.clear();
  }

  ImplFromBody& editor;
  std::vector<int> copies;  ///< vertices of the fill face
  int nbOldTriangles = 0;   ///< higher numbers of the fill face belong to the patch
};

/// A bar between the patch and a triangle that was there before, with the places of its ends in both.
struct ImplFromBody::SeamBar {
  Place inPatch[2], outside[2];
};

std::unique_ptr<QPBCEFillHolesData> ImplFromBody::PrepareToFillHole(const std::vector<Point>& points) {
  std::map<std::uint64_t, int> nbPlaces;  // by the number of the face
  std::vector<Place> places;
  for (const Point point : points) {
    GetPointPlaces(point, places);
    for (const Place& place : places) ++nbPlaces[MakeHandle(place.face, 0)];
  }
  const auto isShared = [this](Point point) { return IsShared(point); };
  if (nbPlaces.empty() || (nbPlaces.size() == 1 && std::none_of(points.begin(), points.end(), isShared)))
    return nullptr;

  auto data = std::make_unique<FillData>(*this);
  const auto most = std::max_element(nbPlaces.begin(), nbPlaces.end(),
                                     [](const auto& a, const auto& b) { return a.second < b.second; });
  data->fillFace = _fillFace = GetCell(most->first)->CastToFace();
  data->nbOldTriangles = _fillFace->GetMesh()->GetMaxTriangleIndex();
  for (const Point point : points) {
    GetPointPlaces(point, places);
    if (std::any_of(places.begin(), places.end(), [this](const Place& p) { return p.face == _fillFace; }))
      continue;
    QORMathPoint position;
    Point copy;
    if (FAILED(GetPointPosition(point, position)) || FAILED(AddPoint(*_fillFace, position, copy))) continue;
    GetPointPlaces(copy, places);
    const int vertex = data->copies.emplace_back(places.front().index);
    _copies[point] = vertex;
    _copiedPoints[vertex] = point;
  }
  return data;
}

std::vector<ImplFromBody::SeamBar> ImplFromBody::FindSeam(const FillData& data,
                                                          const std::vector<Point>& loop) const {
  std::vector<SeamBar> seam;
  for (std::size_t k = 0; k < loop.size(); ++k) {
    const Point ends[2] = {loop[k], loop[(k + 1) % loop.size()]};
    SeamBar bar;
    for (const Triangle triangle : GetTriangleNbrsOfBar({ends[0], ends[1]})) {
      TriangleRecord record;
      GetTriangleRecord(triangle, record);
      const bool isNew =
          record.face == data.fillFace && GetFaceAndIndex(triangle).index > data.nbOldTriangles;
      for (const int end : {0, 1})
        (isNew ? bar.inPatch : bar.outside)[end] = {record.corners[FindCorner(record.points, ends[end])],
                                                    record.face};
    }
    if (bar.inPatch[0].face && bar.outside[0].face) seam.push_back(bar);
  }
  return seam;
}

void ImplFromBody::DeleteBorderEdge(const SeamBar& bar) {
  QORPolyEdge* edge;
  int rowA, rowB;
  if (!IsBarOnAnEdge(*bar.outside[0].face->GetSurfaceVertexCellLayer(), bar.outside[0].index,
                     bar.outside[1].index, edge, rowA, rowB) ||
      edge->GetUses().size() != 1)
    return;
  _cells[_cellNumbers[edge->GetTag()] - 1] = nullptr;
  _body->DeleteEdge(edge);
}

QORPolyVertex* ImplFromBody::GetVertexAt(const Place& place) {
  int row;
  QORPolyEdge *first, *second;
  if (QORPolyEdge* const edge = GetCellAt(place, row)->CastToEdge();
      edge && SUCCEEDED(SplitEdge(*_body, edge, row, first, second)))
    Register(*second);
  QORPolyVertex* const vertex = GetCellAt(place, row)->CastToVertex();
  if (vertex) Register(*vertex);
  return vertex;
}

QORPolyVertex* ImplFromBody::JoinSurfaceVertices(const Place& first, const Place& second) {
  QORPolyVertex* vertex = GetVertexAt(first);
  QORPolyVertex* const other = GetVertexAt(second);
  if (vertex && other) return vertex == other ? vertex : nullptr;
  if (!vertex) vertex = other;
  for (const Place& place : {first, second}) {
    if (!IsInsideFace(place)) continue;
    if (!vertex)
      vertex = _body->MakeFaceVertex(place.face, MakePoint(place).get());
    else if (FAILED(_body->FaceAddVertex(place.face, vertex, MakePoint(place).get())))
      return nullptr;
  }
  if (vertex) Register(*vertex);
  return vertex;
}

HRESULT ImplFromBody::JoinRun(std::span<const SeamBar> run) {
  const auto makeLine = [&](const Place(SeamBar::*side)[2]) {
    const Place& start = (run.front().*side)[0];
    auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
        QORPolySurfaceVertexLine::New(start.face->GetSurface()));
    line->AppendSurfaceVertex(start.index);
    for (const SeamBar& bar : run) line->AppendSurfaceVertex((bar.*side)[1].index);
    return line;
  };
  QORPolyVertex* const start = JoinSurfaceVertices(run.front().inPatch[0], run.front().outside[0]);
  QORPolyVertex* const end = JoinSurfaceVertices(run.back().inPatch[1], run.back().outside[1]);
  if (!start || !end) return E_FAIL;
  QORPolyEdge* const edge =
      _body->MakeFaceEdge(run.front().inPatch[0].face, start, end, makeLine(&SeamBar::inPatch).get());
  if (!edge) return E_FAIL;
  Register(*edge);
  return _body->FaceAddEdge(run.front().outside[0].face, edge, makeLine(&SeamBar::outside).get(), 0);
}

HRESULT ImplFromBody::FixTopologyAfterFillingLoop(QPBCEFillHolesData& prepared,
                                                  const std::vector<std::vector<Point>>& loops) {
  FillData& data = static_cast<FillData&>(prepared);
  std::vector<SeamBar> seam;
  std::map<Point, int> nbPasses;
  for (const std::vector<Point>& loop : loops) {
    for (const SeamBar& bar : FindSeam(data, loop)) seam.push_back(bar);
    for (const Point point : loop) ++nbPasses[point];
  }
  // Where the seam meets itself, runs end as they do at a vertex.
  std::set<int> meetings;
  for (const SeamBar& bar : seam)
    if (nbPasses[GetFacePoint(bar.inPatch[0])] > 1) meetings.insert(bar.inPatch[0].index);
  data.EndCopies();

  for (const SeamBar& bar : seam) DeleteBorderEdge(bar);
  std::erase_if(seam, [](const SeamBar& bar) {
    return bar.inPatch[0] == bar.outside[0] && bar.inPatch[1] == bar.outside[1];
  });
  const auto continues = [&](const SeamBar& before, const SeamBar& bar) {
    return before.inPatch[1] == bar.inPatch[0] && before.outside[1] == bar.outside[0] &&
           !meetings.contains(bar.inPatch[0].index) && IsInsideFace(bar.inPatch[0]) &&
           IsInsideFace(bar.outside[0]);
  };
  HRESULT result = S_OK;
  for (std::size_t first = 0, end = 0; first < seam.size() && SUCCEEDED(result); first = end) {
    for (++end; end < seam.size() && continues(seam[end - 1], seam[end]);) ++end;
    result = JoinRun(std::span(seam).subspan(first, end - first));
  }
  data.SettleCopies();
  return result;
}

}  // namespace Poly::CheckedEditor
