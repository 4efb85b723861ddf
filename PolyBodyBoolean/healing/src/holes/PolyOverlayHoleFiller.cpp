/*
 * Fills hole cycles with triangles and gathers them in one output mesh. Groups of outlines in one
 * plane are filled together first, then the remaining cycles one by one. Each fill is built in a
 * mesh of its own, checked against the sheet that may already span the hole, and then copied to
 * the output. The map from tips to output vertices lasts from one fill to the next, so that fills
 * share vertices along common bars; a filler must therefore stay with one output mesh.
 * ConnectFillToBars ties the vertices of the finished face to the tips they came from.
 */
#include "PolyOverlayHoleFiller.h"

#include <algorithm>

#include "PolyHWOEngineOptions.h"
#include "PolyOverlayCurrentFill.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFillOneHole.h"
#include "PolyOverlayFlatCycles.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayPermanentTriangles.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

double GetArea(const QORPolyMeshImpl& mesh) {
  double area = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint a, b, c;
    mesh.GetTrianglePoints(triangle, a, b, c);
    area += ((b - a) ^ (c - a)).Norm() / 2;
  }
  return area;
}

}  // namespace

// The output stays null, if it was so, when no fill has been appended.
HRESULT HoleFiller::FillAllHoles(Mesh& output) {
  std::vector<HoleCycle> cycles;
  const HRESULT code = FindHoleCycles(_overlay, _options, cycles);
  return FAILED(code) ? code : FillCycles(cycles, output);
}

HRESULT HoleFiller::FillHolesAlongBars(const TipPairSet& borders, const TipPairSet& others, Mesh& output) {
  std::vector<HoleCycle> cycles;
  const HRESULT code = FindHoleCyclesFromBars(_overlay, _options, cycles, borders, others);
  return FAILED(code) ? code : FillCycles(cycles, output);
}

HRESULT HoleFiller::FillCycles(const std::vector<HoleCycle>& cycles, Mesh& output) {
  std::vector<bool> areFilled(cycles.size());
  if (const HRESULT code = FillFlatFaces(cycles, areFilled, output); FAILED(code)) return code;
  // S_OK is 0 and S_FALSE is 1, so the result becomes S_FALSE as soon as one cycle is left without
  // a fill. Failures have returned before they are merged in.
  HRESULT result = S_OK;
  // Each cycle gets an equal part of the progress: of four cycles, the third runs from 50 to 75.
  // The lower bound of 1 avoids a division by zero.
  const double share = 100.0 / std::max<std::size_t>(cycles.size(), 1);
  for (std::size_t i = 0; i < cycles.size(); ++i) {
    if (areFilled[i]) continue;
    const auto progress = zul::MakeShared<QORProgressCallback>(_progress.get(), share * i, share * (i + 1));
    const Mesh fill = Mesh::Attach(QORPolyMeshImpl::New());
    std::vector<int> vertices;
    HRESULT code = AddBoundaryVertices(cycles[i], *fill, vertices);
    if (SUCCEEDED(code)) code = FillOneHole(_overlay, cycles[i], *fill, _options, vertices, progress.get());
    // A negative limit means none. A fill that just reaches the limit is left out, too.
    if (code == S_OK && _options.GetMaxArea() >= 0 && GetArea(*fill) >= _options.GetMaxArea()) code = S_FALSE;
    if (code == S_OK && IsWanted(cycles[i], *fill)) code = Append(cycles[i], *fill, output);
    if (FAILED(code)) return code;
    result |= code;
  }
  return result;
}

HRESULT HoleFiller::FillFlatFaces(const std::vector<HoleCycle>& cycles, std::vector<bool>& areFilled,
                                  Mesh& output) {
  // Under a limit on area or length no group is filled. S_FALSE is no failure, so the caller goes
  // on to fill each cycle by itself.
  if (_options.GetMaxArea() >= 0 || _options.GetMaxLength() >= 0) return S_FALSE;
  const double rounding = Poly::HWO::RoundingOfFiles * _overlay.GetBox().GetDiagonal().Norm();
  for (const std::vector<int>& group : FindCyclesInOnePlane(_overlay, cycles, rounding)) {
    std::vector<HoleCycle> outlines;
    // Strings the outlines together, so that vertex numbers run on through the group: after an
    // outline of 4 tips, the first tip of the next becomes vertex 5.
    HoleCycle all;
    for (const int number : group) {
      const HoleCycle& outline = outlines.emplace_back(TurnAgainstSheet(_overlay, cycles[number]));
      all.insert(all.end(), outline.begin(), outline.end());
    }
    const Mesh fill = Mesh::Attach(QORPolyMeshImpl::New());
    std::vector<int> vertices;
    HRESULT code = AddBoundaryVertices(all, *fill, vertices);
    if (SUCCEEDED(code)) code = FillFlatCycles(_overlay, outlines, *fill, vertices);
    if (code == S_OK && IsWanted(all, *fill)) code = Append(all, *fill, output);
    if (FAILED(code)) return code;
    // A group whose fill was not wanted counts as filled, too, and its cycles are not tried again
    // singly. After S_FALSE they are.
    if (code == S_OK)
      for (const int number : group) areFilled[number] = true;
  }
  return S_OK;
}

/// The tip at position i becomes the vertex i + 1.
HRESULT HoleFiller::AddBoundaryVertices(const HoleCycle& cycle, QORPolyMeshImpl& fill,
                                        std::vector<int>& vertices) const {
  for (const Tip& tip : cycle)
    if (const HRESULT code = fill.AddVertex(GetTipHandlePosition(_overlay, tip), vertices.emplace_back());
        FAILED(code))
      return code;
  return S_OK;
}

// A fill is unwanted if the overlay already has a sheet of similar area within the cycle that
// covers all of it. If the query fails, the fill is wanted.
bool HoleFiller::IsWanted(const HoleCycle& cycle, const QORPolyMeshImpl& fill) const {
  const double area = GetArea(fill);
  KeySet<Triangle> sheet;
  double sheetArea = 0;
  GetCurrentManifoldFill(_overlay, cycle, sheet, sheetArea, SimilarAreas * area);
  if (sheet.IsEmpty() || SimilarAreas * sheetArea <= area) return true;

  // Without a tolerance, rounding alone would part a fill from the sheet in which it lies.
  MeshPatchOverlapQuery query(_overlay, fill, sheet);
  query.distance = 2 * std::max(_overlay.GetOptions().GetOverlayingTolerance(),
                                Poly::HWO::RoundingOfFiles * _overlay.GetBox().GetDiagonal().Norm());
  HRESULT status = S_OK;
  return FindUncoveredTriangle(query, _overlay, &status) || FAILED(status);
}

HRESULT HoleFiller::Append(const HoleCycle& cycle, const QORPolyMeshImpl& fill, Mesh& output) {
  if (!output) output = Mesh::Attach(QORPolyMeshImpl::New());
  std::vector<int> images;
  for (const Tip& tip : cycle) {
    // Vertices are numbered from 1, so 0 stands for a tip not seen before. A vertex that the
    // output mesh already has for the tip is preferred to a new one.
    int& image = _vertexOfTip[tip];
    if (image == 0) image = GetPermanentTipOnMesh(_overlay, tip, output.get()).vertex;
    if (image == 0)
      if (const HRESULT code = output->AddVertex(GetTipHandlePosition(_overlay, tip), image); FAILED(code))
        return code;
    images.push_back(image);
  }
  for (const int triangle : QORIPolyMeshTriangleIterator(fill)) {
    int corners[3], copy = 0;
    fill.GetTriangle(triangle, corners);
    // The corners are looked up by position in the cycle, so the fill may have no vertices besides
    // those of the cycle's tips. If positions 0 and 4 are the same tip, vertices 1 and 5 get one
    // image, and a triangle with both collapses.
    const int a = images[corners[0] - 1], b = images[corners[1] - 1], c = images[corners[2] - 1];
    if (a == b || b == c || c == a) continue;  // The cycle has passed a tip twice.
    if (const HRESULT code = output->AddTriangle(a, b, c, copy); FAILED(code)) return code;
  }
  return S_OK;
}

// The vertex numbers must be those of the mesh in the given face. The implicit elements are added
// in one call, after the last tip has been merged.
HRESULT ConnectFillToBars(QORPolyBodyOverlay& overlay, const std::map<Tip, int>& vertices,
                          QORPolyOverlayFace* fill) {
  std::vector<QORPolyOverlayTip*> tips;
  for (const auto& [key, vertex] : vertices) {
    tips.push_back(fill->GetOrAddTip(vertex));
    if (const HRESULT code = MergePermanentCluster(overlay, GetOrCreateTip(overlay, key), tips.back());
        FAILED(code))
      return code;
  }
  return AddImplicitElementsOnTips(overlay, tips);
}

}  // namespace PolyOverlay
