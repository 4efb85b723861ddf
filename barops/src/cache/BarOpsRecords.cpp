/*
 * Turns triangle sides, or the bars of another cache, into records with computed data and offers
 * them to a cache. A side is first resolved to one name, the smaller end before the larger and the
 * edge or face it lies in, so that the same bar is found again from either side. Then a record is
 * taken from the cache, filled by the manager, and either added or given back.
 */
#include "BarOpsRecords.h"

#include "BarOpsBars.h"
#include "PolyStopQuestion.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"

namespace BarOps {
namespace {

// A use without a face does not stand in the way, nor does an edge without uses.
bool IsEditable(const QORPolyEdge& edge) {
  return std::ranges::all_of(edge.GetUses(), [](const QORPolyEdge::Use& use) {
    return !use.face || Poly::IsFullyEditable(use.face->GetSurface());
  });
}

// A side inside the face keeps its surface vertex numbers: corners 9 and 4 give {4, 9, face}. One
// on an edge takes the edge's own numbers instead, so that the faces sharing the edge arrive at
// the same bar. If one of those faces cannot be edited, the result is false and `bar` stays as it
// was.
bool Resolve(int a, int b, QORPolyFace& face, const QORIPolySurfaceVertexCellLayer& places,
             QORPolyBodyBarLight& bar) {
  QORPolyEdge* edge = nullptr;
  int first, second;
  if (!Poly::IsBarOnAnEdge(places, a, b, edge, first, second))
    bar = {std::min(a, b), std::max(a, b), &face};
  else if (IsEditable(*edge))
    bar = {std::min(first, second), std::max(first, second), edge};
  else
    return false;
  return true;
}

HRESULT AddBarsOfFace(QORPolyFace& face, BarDataManager& manager, QORIPolyBodyBarCache& cache,
                      const SquareLengths& lengths) {
  const auto places = face.GetSurfaceVertexCellLayer();
  const QORIPolyMesh& mesh = *face.GetMesh();
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    Poly::GoOnOrStop();
    int corners[3];
    QORMathPoint points[3];
    mesh.GetTriangle(triangle, corners);
    mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]);
    for (int side = 0; side < 3; ++side) {
      const int next = (side + 1) % 3;
      if (!lengths.Contain(points[side].SquareDistanceTo(points[next]))) continue;
      // A side shared by two triangles comes up twice; `ComputeDataAndAdd` passes over it once the
      // cache has it.
      if (QORPolyBodyBarLight bar; Resolve(corners[side], corners[next], face, *places, bar))
        if (const HRESULT result = ComputeDataAndAdd(bar, manager, cache); FAILED(result)) return result;
    }
  }
  return S_OK;
}

}  // namespace

Bar_Data* MakeBarData(int first, int second, QORPolyCell* cell, QORIPolyBodyBarCache& cache) {
  if (!cell || cell->GetDimension() < 1) return nullptr;
  Bar_Data* const bar = cache.New();
  static_cast<QORPolyBodyBarLight&>(*bar) = {std::min(first, second), std::max(first, second), cell};
  // `New` may hand out a used record, whose old data must not show through.
  bar->data = {};
  return bar;
}

bool ResolveFaceBar(int a, int b, QORPolyFace& face, QORPolyBodyBarLight& bar) {
  return Resolve(a, b, face, *face.GetSurfaceVertexCellLayer(), bar);
}

Bar_Data* MakeFaceBarData(int a, int b, QORPolyFace& face, QORIPolyBodyBarCache& cache) {
  QORPolyBodyBarLight bar;
  return ResolveFaceBar(a, b, face, bar) ? MakeBarData(bar.first, bar.second, bar.cell, cache) : nullptr;
}

HRESULT ComputeDataAndAdd(const QORPolyBodyBarLight& bar, BarDataManager& manager,
                          QORIPolyBodyBarCache& cache) {
  Poly::GoOnOrStop();
  // Callers may give the ends in either order; (7, 3) and (3, 7) must find the same record.
  const QORPolyBodyBarLight key(std::min(bar.first, bar.second), std::max(bar.first, bar.second), bar.cell);
  Bar_Data* const record = cache.Find(key) ? nullptr : MakeBarData(key.first, key.second, key.cell, cache);
  // Nothing to do is no error: the bar is known already, or its cell is missing or a mere vertex.
  if (!record) return S_OK;
  const HRESULT result = manager.ComputeData(*record);
  // Either way the record is out of our hands afterwards, as `Add` frees one that an observer
  // refuses. Such a refusal still counts as success.
  if (FAILED(result))
    cache.Free(record);
  else
    cache.Add(record);
  return FAILED(result) ? result : S_OK;
}

HRESULT FillCacheFromBody(const QORPolyBody& body, BarDataManager& manager, QORIPolyBodyBarCache& cache,
                          QORIPolyBodyBarCache* source, const SquareLengths& lengths) {
  HRESULT result = S_OK;
  // Bars from a source are copied into new records with fresh data, and `lengths` is not applied
  // to them. Without a source, going through the faces finds the bars on edges too, since these
  // are sides of triangles.
  if (source) {
    for (const auto bars = Own(source->GetIterator()); !bars->End() && SUCCEEDED(result); bars->Next())
      if (const Bar_Data& bar = *bars->Get(); bar.cell && bar.cell->GetBody() == &body)
        result = ComputeDataAndAdd(bar, manager, cache);
    return result;
  }
  for (QORPolyFace* const face : body.GetFaces())
    if (SUCCEEDED(result) && Poly::IsFullyEditable(face->GetSurface()))
      result = AddBarsOfFace(*face, manager, cache, lengths);
  return result;
}

}  // namespace BarOps
