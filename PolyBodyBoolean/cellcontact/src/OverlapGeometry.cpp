/*
 * Turns the merged contact of one face into meshes with borders, and into curves. BuildOverlapGeo
 * lets SupportFinder sort the border by the bars and triangles it lies on, and TriangleContext2D
 * then cuts the triangles that the border touches into pieces, in tasks that may run in parallel.
 * Those pieces and the wholly covered triangles go to BuildOverlapMesh. Until then borders and
 * curves name their points by place in the merge result; BuildPointTable renumbers them and so
 * must come last.
 */
#include "OverlapGeometry.h"

#include <algorithm>

#include "ContactCurves.h"
#include "PolyCellContactElementSupport.h"
#include "PolyForEachRange.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "TriangleContext2D.h"

namespace PolyOverlay::CellContact {

namespace {

using MergeResult = TriangleOverlap::OverlapMergeResult;

constexpr std::size_t TrianglesPerTask = 100;

template <class Element, class Value>
void Append(Poly::Map<const Element*, std::vector<Value>>& map, const Element* element, Value value) {
  // The empty list gives a new element its entry; this relies on Insert leaving the list of a
  // known element as it is.
  map.Insert(element, {});
  map.Find(element)->push_back(value);
}

/// Finds the elements on which the boundary lies, and the triangles that are covered in part only, or on
/// whose sides it ends.
class SupportFinder {
 public:
  explicit SupportFinder(const MergeResult& merged) : _merged(merged) {}

  void Run() {
    // A stretch without a count bounds no covered part, so it cuts no triangle.
    for (int i = 0; i < std::ssize(_merged.bars); ++i)
      if (_merged.bars[i].count != 0) AddBar(i);
    // Sorting brings equal triangles together for the next line, and BuildOverlapGeo searches this
    // list by id.
    std::ranges::sort(triangles, {}, &QORPolyOverlayTriangle::id);
    triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
  }

  BoundarySupports supports;
  std::vector<const QORPolyOverlayTriangle*> triangles;

 private:
  void AddBar(int number) {
    const MergeResult::OverlapBar& bar = _merged.bars[number];
    const ContactPoint &first = _merged.points[bar.first], &second = _merged.points[bar.second];
    AddPoint(bar.first);
    AddPoint(bar.second);
    bool isPartial = true;
    int direction = 0;
    // A point without a tip lies inside a triangle, and a stretch that ends there lies in that
    // triangle. With two tips the support has to be looked up.
    const QORPolyOverlayElement* support = first.Tip ? second.Triangle : first.Triangle;
    if (first.Tip && second.Tip)
      support = FetchOverlayElementSupport(*first.Tip, *second.Tip, *_merged.face, isPartial, direction);
    if (!support) return;
    if (const QORPolyOverlayBar* const host = support->AsBar()) {
      Append(supports.onBars, host, {number, direction});
      // A stretch from end to end of the bar leaves the triangles beside it uncut. A shorter one
      // ends within their side, so they must be split there.
      if (isPartial) AddTrianglesAround(host);
    } else if (const QORPolyOverlayTriangle* const triangle = support->AsTriangle()) {
      Append(supports.onTriangles, triangle, number);
      triangles.push_back(triangle);
    }
  }

  void AddPoint(int number) {
    if (!_merged.points[number].Tip) return;
    // The border may meet the bar in this point alone. The triangles on both sides still need it
    // as a corner, or their pieces would not fit together.
    const QORPolyOverlayElement* const host = GetExplicitTip(_merged.points[number].Tip);
    const QORPolyOverlayBar* const bar = host ? host->AsBar() : nullptr;
    if (!bar) return;
    // Stretches that follow each other share a point, so the same number can come here again.
    if (const std::vector<int>* const known = supports.pointsOnBars.Find(bar);
        known && std::ranges::find(*known, number) != known->end())
      return;
    Append(supports.pointsOnBars, bar, number);
    AddTrianglesAround(bar);
  }

  void AddTrianglesAround(const QORPolyOverlayBar* bar) {
    for (const OrientedTriangle& around : EdgeTriangles(bar))
      if (around.face == _merged.face && _merged.coveredTriangles.Contains(around.GetKey()))
        triangles.push_back(around.GetTriangle());
  }

  const MergeResult& _merged;
};

/// Drops the points that no border and no curve uses, and numbers the others anew.
void BuildPointTable(const MergeResult& merged, OverlapContactGeo& geometry) {
  std::vector<int> number(merged.points.size(), -1);
  const auto forEachIndex = [&](const auto& visit) {
    for (OverlapRegion& region : geometry.Overlaps)
      for (auto& border : region.Borders) std::ranges::for_each(border.Indices, visit);
    for (auto& curve : geometry.Curves) std::ranges::for_each(curve.Indices, visit);
  };
  // Here 0 just means used. With four points of which 1 and 3 are used, and an empty geometry, the
  // numbers go from -1, 0, -1, 0 to -1, 0, -1, 1.
  forEachIndex([&](int point) { number[point] = 0; });
  for (std::size_t i = 0; i < number.size(); ++i)
    if (number[i] == 0) {
      number[i] = static_cast<int>(geometry.Points.size());
      geometry.Points.push_back(merged.points[i]);
    }
  forEachIndex([&](int& point) { point = number[point]; });
}

}  // namespace

HRESULT BuildOverlapGeo(const TriangleOverlap& overlap, const MergeResult& merged,
                        OverlapContactGeo& geometry) {
  SupportFinder finder(merged);
  finder.Run();

  const QORPolyBodyOverlay& overlay = overlap.GetOverlay();
  const std::size_t nbTriangles = finder.triangles.size();
  struct Task {
    std::vector<PointTriple> pieces;
    HRESULT code = S_OK;
  };
  // Rounded up: 250 triangles give (250 + 99) / 100 = 3 tasks, for ranges that start at 0, 100 and
  // 200.
  std::vector<Task> tasks((nbTriangles + TrianglesPerTask - 1) / TrianglesPerTask);
  const auto fill = [&](std::size_t begin, std::size_t end, unsigned) {
    Task& task = tasks[begin / TrianglesPerTask];
    TriangleContext2D context(merged, finder.supports, *overlay.GetArithmetic());
    for (std::size_t i = begin; i < end && SUCCEEDED(task.code); ++i)
      task.code = context.FillTriangle(finder.triangles[i], task.pieces);
  };
  Poly::ForEachRange(nbTriangles, TrianglesPerTask, fill,
                     tasks.size() > 1 ? overlay.GetThreadMode() : Poly::CallingThread);
  std::vector<PointTriple> pieces;
  // Joining in the order of the tasks keeps the result independent of which thread ends first.
  for (const Task& task : tasks) {
    if (FAILED(task.code)) return task.code;
    pieces.insert(pieces.end(), task.pieces.begin(), task.pieces.end());
  }

  std::vector<const QORPolyOverlayTriangle*> wholeTriangles;
  // A covered triangle that the finder did not list is not cut by the border, so it goes into the
  // mesh as it is.
  for (const Triangle& key : merged.coveredTriangles)
    if (const QORPolyOverlayTriangle* const triangle = merged.face->GetTriangle(key.triangle))
      if (!std::ranges::binary_search(finder.triangles, triangle->id, {}, &QORPolyOverlayTriangle::id))
        wholeTriangles.push_back(triangle);
  if (const HRESULT code = BuildOverlapMesh(merged, wholeTriangles, pieces, geometry); FAILED(code))
    return code;

  if (overlap.GetOptions().IsAllowedContact(QORPolyBodyCellContactOptions::Curves)) {
    CurveBuilder curves;
    for (const MergeResult::OverlapBar& bar : merged.bars)
      if (bar.count == 0) curves.AddBar(bar.first, bar.second);
    geometry.Curves = curves.Build();
  }
  BuildPointTable(merged, geometry);
  return S_OK;
}

}  // namespace PolyOverlay::CellContact
