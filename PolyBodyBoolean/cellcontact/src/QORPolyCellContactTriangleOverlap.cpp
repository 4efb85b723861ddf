/*
 * Gathers the places where triangles and bars meet cells, and turns them into one record for each
 * pair of touching cells. Contacts are first added per triangle and per bar;
 * ComputeOverlapContactInfo then runs the queries on several threads, merges what they found by
 * cell pair and filters the records; the iterators come last and visit the kept ones. Faces are
 * handled before edges, and both stages share the record list, in which the first record of a pair
 * wins.
 */
#include "QORPolyCellContactTriangleOverlap.h"

#include <algorithm>
#include <atomic>

#include "CellTipLists.h"
#include "ContactMeasures.h"
#include "EdgeContactQuery.h"
#include "FaceOverlapQuery.h"
#include "OverlapGeometry.h"
#include "PolyCellContactCells.h"
#include "PolyForEachRange.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayMeshUtilities.h"
#include "PolyOverlayOrderings.h"
#include "QORAssert.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;
using namespace PolyOverlay::CellContact;

namespace {

constexpr std::size_t ItemsPerTask = 100;
/// A contact that covers so much of its cell counts as a full one.
constexpr double FullRatio = 0.9;

template <class Element, class Item>
Item& GetOrAddItem(Element* element, std::vector<Item>& items, Poly::Map<int, int>& index) {
  // The index maps an element's id to its position in `items`, which stays valid when the vector
  // grows. The returned reference does not: it holds only until the next item is added.
  const int id = static_cast<int>(element->id);
  if (index.Insert(id, static_cast<int>(items.size())) == S_OK) items.push_back({element, {}});
  return items[*index.Find(id)];
}

/// Runs a query for each thread over the items, and returns the first failure by their order.
template <class Query, class Item>
HRESULT RunQueries(std::vector<Query>& queries, std::vector<Item>& items,
                   const QORPolyExactArithmetic& arithmetic, Poly::ThreadMode mode) {
  // One code for each task, rounded up: 250 items give (250 + 99) / 100 = 3 codes, and no items
  // give none.
  std::vector<HRESULT> codes((items.size() + ItemsPerTask - 1) / ItemsPerTask, S_OK);
  const auto run = [&](std::size_t begin, std::size_t end, unsigned thread) {
    // Counts on ranges that begin at multiples of ItemsPerTask: the one from 200 writes to slot 2,
    // and no two ranges share a slot.
    HRESULT& code = codes[begin / ItemsPerTask];
    for (std::size_t i = begin; i < end && SUCCEEDED(code); ++i)
      code = queries[thread].Compute(arithmetic, items[i]);
  };
  Poly::ForEachRange(items.size(), ItemsPerTask, run, mode);
  // A task stops at its first failure while the others go on, so the code returned does not depend
  // on which thread was faster.
  const auto failure = std::ranges::find_if(codes, [](HRESULT code) { return FAILED(code); });
  return failure == codes.end() ? S_OK : *failure;
}

}  // namespace

QORPolyCellContactTriangleOverlap::QORPolyCellContactTriangleOverlap(
    QORPolyBodyOverlay& overlay, const QORPolyBodyCellContactOptions& options)
    : _overlay(overlay), _options(options) {}

QORPolyCellContactTriangleOverlap::~QORPolyCellContactTriangleOverlap() = default;

// Notes that the triangle meets the cell at these tips. A null argument is a failure, but a cell
// adjacent to the triangle's own gives S_FALSE and stores nothing.
HRESULT QORPolyCellContactTriangleOverlap::AddTriangleContact(QORPolyOverlayTriangle* triangle,
                                                              QORPolyOverlayCell* cell, const Tips& tips) {
  if (!triangle || !cell) return E_FAIL;
  if (AreAdjacentCells(triangle->cell, cell)) return S_FALSE;
  GetOrInsertCell(GetOrAddItem(triangle, _triangles, _triangleIndex).cells, cell).lists.push_back(tips);
  return S_OK;
}

// Joins the points on a bar to their neighbours along it and notes each cell that two of them
// share. The caller's copoints are left sorted along the bar. A null bar or fewer than two points
// is no error.
HRESULT QORPolyCellContactTriangleOverlap::AddBarContacts(QORPolyOverlayBar* bar,
                                                          std::vector<QORPolyCopoint*>& copoints) {
  if (!bar || copoints.size() < 2) return S_OK;
  struct Place {
    double parameter;
    QORPolyOverlayTip* tip;
    QORPolyCopoint* copoint;
  };
  std::vector<Place> places;
  for (QORPolyCopoint* const copoint : copoints) {
    QORPolyOverlayTip* const tip = copoint->support ? copoint->support->AsTip() : nullptr;
    double parameters[2];
    if (!tip || FAILED(GetTipParametersOnBar(tip, bar, parameters))) return E_FAIL;
    places.push_back({parameters[1], tip, copoint});
  }
  // Stable, so points with equal parameters keep the order in which they were given.
  std::ranges::stable_sort(places, {}, &Place::parameter);
  std::ranges::transform(places, copoints.begin(), &Place::copoint);

  // Points at one place make a group. With three groups or more the last one is also joined to the first.
  std::vector<std::size_t> starts;
  // Parameters are compared exactly. For 0, 0.5, 0.5, 1 the starts are 0, 1, 3, and the 4 appended
  // below closes the last group.
  for (std::size_t i = 0; i < places.size(); ++i)
    if (i == 0 || places[i].parameter != places[i - 1].parameter) starts.push_back(i);
  const std::size_t nbGroups = starts.size();
  if (nbGroups < 2) return S_OK;
  starts.push_back(places.size());
  EdgeBarCellContact& item = GetOrAddItem(bar, _bars, _barIndex);
  // Two groups make one pair, which the way back would only repeat. Three make the pairs 0-1, 1-2
  // and 2-0.
  for (std::size_t group = 0; group < (nbGroups == 2 ? 1 : nbGroups); ++group) {
    const std::size_t next = (group + 1) % nbGroups;
    for (std::size_t i = starts[group]; i < starts[group + 1]; ++i)
      for (std::size_t j = starts[next]; j < starts[next + 1]; ++j) {
        QORPolyOverlayCell* const cell = FindCommonCell(places[i].copoint, places[j].copoint);
        if (!cell || AreAdjacentCells(bar->cell, cell)) continue;
        // Ordered by element, so two tips give the same entry whichever comes first on the bar.
        const auto [first, second] = std::minmax(places[i].tip, places[j].tip, ElementLess);
        GetOrInsertCell(item.cells, cell).lists.push_back({first, second});
      }
  }
  return S_OK;
}

// Runs the face stage and then the edge stage. Each stage has one query per thread, picked by
// thread number, so the threads share no results until the merge.
HRESULT QORPolyCellContactTriangleOverlap::ComputeOverlapContactInfo(bool) {
  HRESULT code = CompleteElementIncidences(_overlay);
  if (FAILED(code)) return code;
  const QORPolyExactArithmetic& arithmetic = *_overlay.GetArithmetic();
  const int nbThreads = Poly::GetNbThreadsForCPUIntensiveUsage();
  {
    // The block ends the life of the face queries before those for the edges are made.
    FaceQueries queries;
    queries.reserve(nbThreads);
    for (int i = 0; i < nbThreads; ++i) queries.emplace_back(_options);
    code = RunQueries(queries, _triangles, arithmetic, _overlay.GetThreadMode());
    if (SUCCEEDED(code)) code = MergeFaceResults(queries);
    if (FAILED(code)) return code;
  }
  EdgeQueries queries(nbThreads, EdgeContactQuery(_options));
  code = RunQueries(queries, _bars, arithmetic, _overlay.GetThreadMode());
  return FAILED(code) ? code : MergeEdgeResults(queries);
}

// Leaves one record per pair, in the order of the pairs. The sort is stable and `unique` keeps the
// first, so a record already in the list wins over one appended later. Nothing found is lost with
// the others, since they hold just the pair here; the filters collect the geometry from the
// queries.
void QORPolyCellContactTriangleOverlap::SortRecords() {
  std::ranges::stable_sort(_records, {}, &CellPairContact::cells);
  const auto isSame = [](const CellPairContact& a, const CellPairContact& b) { return a.cells == b.cells; };
  _records.erase(std::unique(_records.begin(), _records.end(), isSame), _records.end());
  QOR_ASSERT(std::ranges::all_of(_records, [](const CellPairContact& record) {
    return record.cells.Cells[0] != record.cells.Cells[1];
  }));
}

/// Runs the filter on all records. When one fails, those that follow are left as they are.
template <class Filter>
HRESULT QORPolyCellContactTriangleOverlap::FilterRecords(const Filter& filter) {
  // Shared by all threads. When several records fail, the code that is returned depends on their
  // timing.
  std::atomic<HRESULT> failure = S_OK;
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end && SUCCEEDED(failure.load()); ++i)
      if (const HRESULT code = filter(_records[i]); FAILED(code)) failure = code;
  };
  Poly::ForEachRange(_records.size(), 1, run, _overlay.GetThreadMode());
  return failure;
}

HRESULT QORPolyCellContactTriangleOverlap::MergeFaceResults(const FaceQueries& queries) {
  _records.clear();
  for (const FaceOverlapQuery& query : queries)
    for (const auto& [pair, sides] : query.results) _records.emplace_back(pair);
  SortRecords();
  for (const CellPairContact& record : _records)
    for (const QORPolyOverlayCell* const cell : record.cells.Cells) {
      const QORPolyOverlayFace* const face = cell->AsFace();
      // Each face is measured once by its id, and here rather than in the filter, which runs on
      // several threads and only looks the faces up.
      if (!face || _faces.contains(face->id)) continue;
      const auto& measured = _faces[face->id] = std::make_unique<MeasuredFace>(*face);
      if (const HRESULT code = measured->GetCode(); FAILED(code)) return code;
    }
  return FilterRecords([&](CellPairContact& record) { return FilterFaceContact(queries, record); });
}

// Adds the pairs found by edges. The filter then passes over the face stage's records too, because
// a pair of a face and an edge still has its edge side to be checked. Records dropped earlier stay
// in the list with `keep` off, so the same pair found again here does not bring them back.
HRESULT QORPolyCellContactTriangleOverlap::MergeEdgeResults(const EdgeQueries& queries) {
  for (const EdgeContactQuery& query : queries)
    for (const auto& [pair, sides] : query.results) _records.emplace_back(pair);
  SortRecords();  // Where a pair has a record already, that one stays.
  return FilterRecords([&](CellPairContact& record) { return FilterEdgeContact(queries, record); });
}

// Builds and measures the geometry on each side that is a face. Both sides have to pass, and the
// first one that does not ends the work; sides that are no faces are left to the edge stage.
HRESULT QORPolyCellContactTriangleOverlap::FilterFaceContact(const FaceQueries& queries,
                                                             CellPairContact& record) const {
  const QORPolyBodyCellContactFilter& filter = _options.GetFilter();
  const double tolerance = _options.GetContactTolerance();
  for (int side = 0; side < 2 && record.keep; ++side) {
    const QORPolyOverlayFace* const face = record.cells.Cells[side]->AsFace();
    if (!face) continue;
    OverlapMergeResult merged;
    MergeFaceOverlapSide(queries, record.cells, side, merged);
    OverlapContactGeo& geometry = record.geometries[side];
    if (const HRESULT code = BuildOverlapGeo(*this, merged, geometry); FAILED(code)) return code;
    // Only curves could be left here, so when these are not wanted the measuring is spared.
    if (geometry.Overlaps.empty() && !_options.IsAllowedContact(QORPolyBodyCellContactOptions::Curves)) {
      record.keep = false;
      break;
    }
    ContactSideMeasure& measure = record.measures[side];
    _faces.at(face->id)->Measure(geometry, tolerance, measure);
    // One reason is enough: nearly full cover, borders that the filter keeps, or sufficient
    // extent. The extent is squared, so it is compared with the squared tolerance: at 0.1, a value
    // of 0.02 passes against 0.01.
    const bool keepsOverlaps = !geometry.Overlaps.empty() &&
                               ((measure.ratio >= FullRatio && filter.DoKeepFull(1)) ||
                                filter.DoKeepBorder(2, 1) || measure.squareExtent >= tolerance * tolerance);
    const bool keepsCurves = !geometry.Curves.empty() && (filter.DoKeepBorder(1, 2) || !measure.flag);
    // A side with neither overlaps nor curves drops the record.
    record.keep = keepsOverlaps || keepsCurves;
  }
  return S_OK;
}

// The counterpart for sides that are edges. It drops a record only when three things come
// together: the contact is not kept as a full one, the filter does not keep borders, and the
// measure's flag is set.
HRESULT QORPolyCellContactTriangleOverlap::FilterEdgeContact(const EdgeQueries& queries,
                                                             CellPairContact& record) const {
  const QORPolyBodyCellContactFilter& filter = _options.GetFilter();
  for (int side = 0; side < 2 && record.keep; ++side) {
    const QORPolyOverlayEdge* const edge = record.cells.Cells[side]->AsEdge();
    if (!edge) continue;
    const HRESULT code = MergeEdgeContactSide(queries, record.cells, side, record.geometries[side]);
    if (FAILED(code)) return code;
    ContactSideMeasure& measure = record.measures[side];
    ComputeEdgeSideInfo(*edge, record.geometries[side], _options.GetContactTolerance(), measure);
    const bool isFull = measure.ratio >= FullRatio && filter.DoKeepFull(1);
    if (!isFull && !filter.DoKeepBorder(1, 1) && measure.flag) record.keep = false;
  }
  return S_OK;
}

// Visits the kept records in the order of their pairs. Entry 0 of the array belongs to `Cells[0]`,
// entry 1 to `Cells[1]`.
void QORPolyCellContactTriangleOverlap::IterateOnContactInfo(
    const std::function<void(const CellPair&, const ContactSideMeasure measures[2])>& visit) const {
  for (const CellPairContact& record : _records)
    if (record.keep) visit(record.cells, record.measures);
}

void QORPolyCellContactTriangleOverlap::IterateOnContactGeo(
    const std::function<void(const CellPair&, const OverlapContactGeo geometries[2])>& visit) const {
  for (const CellPairContact& record : _records)
    if (record.keep) visit(record.cells, record.geometries);
}
