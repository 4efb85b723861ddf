/*
 * Finds the holes of a body once, at construction, as loops of open bars, and closes them on
 * request with triangles in fitted planes. Each hole is known by its index, which links its bars,
 * its filled flag and the lookup from bar to hole. Filling may change the handles of points, so
 * the place of each point is remembered: a bar from the caller is translated back to the former
 * handles to find its hole, and the bars of a hole are translated forward before it is filled. New
 * triangles pile up until they are handed over to a caller.
 */
#include "QORPolyBodyFillHoles.h"

#include <map>

#include "CheckedEditorImpl.h"
#include "HoleLoopBuilder.h"
#include "HolePlanes.h"
#include "PlanarHoleFilling.h"
#include "QORProgressCallback.h"

using namespace Poly::CheckedEditor;

namespace {

// In a simple hole each point ends exactly two bars. Where two loops touch, the shared point
// counts 4 and the hole is not simple.
bool IsSimple(const std::vector<Bar>& bars) {
  std::map<Point, int> nbBars;
  for (const Bar& bar : bars)
    for (const Point end : {bar.first, bar.second}) ++nbBars[end];
  return std::all_of(nbBars.begin(), nbBars.end(), [](const auto& entry) { return entry.second == 2; });
}

/// Returns the points along the bars if these are one chain, else in ascending order.
std::vector<Point> GetPointsInOrder(const std::vector<Bar>& bars) {
  const std::vector<Point> ascending = GetEnds(bars);
  std::map<Point, Point> successors;
  // A point with two different successors leaves no single way on, so the walk is given up.
  for (const Bar& bar : bars)
    if (successors.try_emplace(bar.first, bar.second).first->second != bar.second) return ascending;
  std::vector<Point> walk;
  // Extracting each successor ends the walk when it comes back to the start: 1-2, 2-3, 3-1 gives
  // 1, 2, 3. With two separate loops the walk covers only one, falls short of the number of
  // points, and the ascending order is used. The list of bars must not be empty.
  for (Point point = ascending.front(); successors.contains(point);
       point = successors.extract(point).mapped())
    walk.push_back(point);
  return walk.size() == ascending.size() ? walk : ascending;
}

}  // namespace

class QORPolyBodyFillHoles::Impl {
 public:
  explicit Impl(Editor& editor_);

  /// Returns -1 when the bar belongs to no hole.
  int FindHole(const Bar& bar) const;
  /// The bars of a hole under the handles that their points have now.
  std::vector<Bar> GetBars(int hole) const;
  /// S_FALSE when some loops of the hole were closed and others not.
  HRESULT Fill(int hole, bool checksFolds);
  // Without a receiver the triangles are kept, and come out with the next call that has one.
  void HandOver(Triangles* triangles) {
    if (triangles) *triangles = MakeIterator(std::exchange(madeTriangles, {}));
  }

  Editor& editor;
  std::vector<Bar> openBars;
  // These bars keep the handles from construction. Once a hole has been filled they may be out of
  // date, so edits must go through GetBars.
  std::vector<std::vector<Bar>> holes;
  std::vector<bool> isFilled;
  int nbSimpleHoles = 0;  ///< the first so many did not have to be cut out of a group
  std::vector<Triangle> madeTriangles;
  bool checksIntersections = true;
  zul::SharedPtr<QORProgressCallback> progress;

 private:
  void FindHoles();
  std::vector<Bar> GrowGroup(std::map<Bar, Bar>& rest) const;
  bool IsClosed(const std::vector<Bar>& bars) const;
  void FillInPlanes(const std::vector<Bar>& bars, PlanarHoleFilling& filling) const;

  // Keyed by the normalised bar, so that a caller may name a bar in either direction.
  std::map<Bar, int> _holeOfBar;
  // Closing a hole may give new handles to points of other holes, but their places stay.
  std::map<Point, Place> _placeOfPoint;
  std::map<std::pair<unsigned, int>, Point> _pointOfPlace;  ///< by the tag of the face and the vertex
};

// The open bars are read through the editor, so the editor must stay declared before them.
QORPolyBodyFillHoles::Impl::Impl(Editor& editor_) : editor(editor_), openBars(editor.GetOpenBars(true)) {
  FindHoles();
  // A bar that lies in two holes stays with the one of lower index, as try_emplace does not
  // overwrite.
  for (int hole = 0; hole < std::ssize(holes); ++hole)
    for (const Bar& bar : holes[hole]) _holeOfBar.try_emplace(Normalized(bar), hole);
  isFilled.resize(holes.size());

  std::vector<Place> places;
  for (const Point point : GetEnds(openBars)) {
    editor.GetPointPlaces(point, places);
    _placeOfPoint[point] = places.front();
    _pointOfPlace[{places.front().face->GetTag(), places.front().index}] = point;
  }
}

// Takes one bar out of the rest, which must not be empty, and then each open bar that can be
// reached from it over shared ends.
std::vector<Bar> QORPolyBodyFillHoles::Impl::GrowGroup(std::map<Bar, Bar>& rest) const {
  std::vector<Bar> group{rest.extract(rest.begin()).mapped()};
  std::set<Point> searched;
  // The group grows while it is walked. An index and copied ends remain valid when push_back moves
  // the elements, which iterators would not.
  for (std::size_t i = 0; i < group.size(); ++i)
    for (const Point end : {group[i].first, group[i].second}) {
      if (!searched.insert(end).second) continue;
      for (const Triangle triangle : editor.GetTriangleNeighbors(end))
        for (const Bar& side : editor.GetTriangleBars(triangle)) {
          if (side.first != end && side.second != end) continue;
          if (const auto taken = rest.extract(side)) group.push_back(taken.mapped());
        }
    }
  return group;
}

void QORPolyBodyFillHoles::Impl::FindHoles() {
  std::map<Bar, Bar> rest;  // by the normalised bar
  for (const Bar& bar : openBars) rest.try_emplace(Normalized(bar), bar);
  std::vector<std::vector<Bar>> tangled;
  while (!rest.empty()) {
    // A plain loop has as many points as bars. Two triangular loops that touch in one point have 6
    // bars but 5 points, and go to the tangled groups.
    std::vector<Bar> group = GrowGroup(rest);
    (GetEnds(group).size() == group.size() ? holes : tangled).push_back(std::move(group));
  }
  // Must be taken before the tangled groups are split, because their loops are appended behind the
  // simple holes.
  nbSimpleHoles = static_cast<int>(holes.size());
  for (const std::vector<Bar>& group : tangled) {
    HoleLoopBuilder builder(group, holes);
    builder.SplitIntoLoops();
    for (std::vector<Bar>& leftover : builder.GetLoops()) holes.push_back(std::move(leftover));
  }
}

// A point may have several places, and the first one known from construction gives its former
// handle. If none is known, the handle is used as it is.
int QORPolyBodyFillHoles::Impl::FindHole(const Bar& bar) const {
  const auto getFormerHandle = [this](Point point) {
    std::vector<Place> places;
    editor.GetPointPlaces(point, places);
    for (const Place& place : places)
      if (const auto found = _pointOfPlace.find({place.face->GetTag(), place.index});
          found != _pointOfPlace.end())
        return found->second;
    return point;
  };
  const auto found = _holeOfBar.find(MakeBar(getFormerHandle(bar.first), getFormerHandle(bar.second)));
  return found == _holeOfBar.end() ? -1 : found->second;
}

std::vector<Bar> QORPolyBodyFillHoles::Impl::GetBars(int hole) const {
  std::vector<Bar> bars;
  for (const Bar& bar : holes[hole])
    bars.emplace_back(editor.GetFacePoint(_placeOfPoint.at(bar.first)),
                      editor.GetFacePoint(_placeOfPoint.at(bar.second)));
  return bars;
}

// A bar is open while exactly one triangle uses it.
bool QORPolyBodyFillHoles::Impl::IsClosed(const std::vector<Bar>& bars) const {
  return std::none_of(bars.begin(), bars.end(),
                      [this](const Bar& bar) { return editor.GetTriangleNbrsOfBar(bar).size() == 1; });
}

// Works in two passes. The first uses a plane through the points of the hole; bars that still have
// a single triangle get a second try in a plane taken from those triangles. Failures are not
// reported, since Fill judges by the triangles made.
void QORPolyBodyFillHoles::Impl::FillInPlanes(const std::vector<Bar>& bars,
                                              PlanarHoleFilling& filling) const {
  QORMathPlane plane;
  if (FAILED(FitPlaneThroughPoints(editor, GetEnds(bars), plane))) return;
  filling.FillInPlane(bars, plane);

  std::vector<Bar> rest;
  std::vector<Triangle> around;
  for (const Bar& bar : bars)
    if (const std::vector<Triangle> triangles = editor.GetTriangleNbrsOfBar(bar); triangles.size() == 1) {
      rest.push_back(bar);
      around.push_back(triangles.front());
    }
  if (SUCCEEDED(FitPlaneFromTriangles(editor, around, plane))) filling.FillInPlane(rest, plane);
}

// A hole of three points is closed directly, others in planes. Without data from the preparation
// there is no face to fill into and no topology to mend.
HRESULT QORPolyBodyFillHoles::Impl::Fill(int hole, bool checksFolds) {
  const std::vector<Bar> bars = GetBars(hole);
  const std::vector<Point> points = GetEnds(bars);
  const auto data = editor.PrepareToFillHole(points);
  PlanarHoleFilling filling(editor, {data ? data->fillFace : nullptr, checksIntersections, checksFolds});
  if (points.size() == 3)
    filling.FillTriangle({points[0], points[1], points[2]});
  else
    FillInPlanes(bars, filling);
  if (filling.GetTriangles().empty()) return E_FAIL;

  madeTriangles.insert(madeTriangles.end(), filling.GetTriangles().begin(), filling.GetTriangles().end());
  // Asked before the topology is mended, because that may give the points new handles and make
  // these bars stale.
  const bool isClosed = IsClosed(bars);
  if (const HRESULT result = data ? editor.FixTopologyAfterFillingLoop(*data, filling.GetLoops()) : S_OK;
      FAILED(result))
    return result;
  if (isClosed) isFilled[hole] = true;
  return isClosed ? S_OK : S_FALSE;
}

// Keeps a reference to the implementation of the editor, which must therefore outlive this object.
// Holes that open later are not noticed.
QORPolyBodyFillHoles::QORPolyBodyFillHoles(QORPolyBodyCheckedEditor& editor)
    : _impl(std::make_unique<Impl>(*editor._impl)) {}

QORPolyBodyFillHoles::~QORPolyBodyFillHoles() = default;

HRESULT QORPolyBodyFillHoles::FillAllHoles(Triangles* triangles) const {
  if (!_impl->editor.GetBody()) return E_FAIL;
  bool areAllClosed = true, isAnyFilled = false, isStopped = false;
  for (int hole = 0, count = std::ssize(_impl->holes); hole < count && !isStopped; ++hole) {
    // Only loops cut out of a tangled group are checked for folds: with 3 simple holes, indices 0
    // to 2 go without and index 3 is the first with the check.
    const HRESULT result = _impl->Fill(hole, hole >= _impl->nbSimpleHoles);
    areAllClosed = areAllClosed && result == S_OK;
    isAnyFilled = isAnyFilled || SUCCEEDED(result);
    // A callback that returns false stops the run after the current hole. What was filled stays,
    // and the result is E_ABORT.
    isStopped = _impl->progress && !_impl->progress->SetProgress(hole + 1, count);
  }
  // Observers are told when the filling is over and before HandOver empties the list. Triangles
  // that no longer exist by then are skipped.
  _impl->editor.TellObservers([this](QORPolyBodyCheckedEditor::Observer& observer) {
    for (const Triangle triangle : _impl->madeTriangles)
      if (Triple points; SUCCEEDED(_impl->editor.GetTrianglePoints(triangle, points)))
        observer.ReactToAddTriangle(points.data(), triangle);
  });
  _impl->HandOver(triangles);
  return isStopped ? E_ABORT : areAllClosed ? S_OK : isAnyFilled ? S_FALSE : E_FAIL;
}

// S_FALSE means either that the hole was filled before, and then nothing is handed over, or that
// only a part of its loops could be closed now.
HRESULT QORPolyBodyFillHoles::FillHole(const Bar& bar, Triangles* triangles) {
  const int hole = _impl->FindHole(bar);
  if (hole < 0) return E_FAIL;
  if (_impl->isFilled[hole]) return S_FALSE;
  const HRESULT result = _impl->Fill(hole, true);
  _impl->HandOver(triangles);
  return result;
}

HRESULT QORPolyBodyFillHoles::GetHoleIterator(const Bar& bar, Points& points) const {
  points.Reset();
  const int hole = _impl->FindHole(bar);
  if (hole < 0) return E_FAIL;
  if (_impl->isFilled[hole]) return S_FALSE;
  points = MakeIterator(GetPointsInOrder(_impl->GetBars(hole)));
  return S_OK;
}

HRESULT QORPolyBodyFillHoles::GetHolesIterator(Holes& holes, HoleTopology topology) const {
  if (!_impl->editor.GetBody()) return E_FAIL;
  std::vector<Points> chosen;
  // A simple hole is left out only when non-simple ones are asked for, and the other way round, so
  // a further value of the topology lists both kinds. The old handles will do here, as only the
  // way the bars meet matters.
  for (int hole = 0; hole < std::ssize(_impl->holes); ++hole)
    if (!_impl->isFilled[hole] && topology != (IsSimple(_impl->holes[hole]) ? NonSimpleHoles : SimpleHoles))
      chosen.push_back(MakeIterator(GetPointsInOrder(_impl->GetBars(hole))));
  holes = MakeIterator(std::move(chosen));
  return S_OK;
}

// The list is moved out and so comes out once; after construction nothing else here reads it.
HRESULT QORPolyBodyFillHoles::GetOpenBarIterator(Bars& bars) const {
  if (!_impl->editor.GetBody()) return E_FAIL;
  bars = MakeIterator(std::exchange(_impl->openBars, {}));
  return S_OK;
}

// Read at the start of each fill, so it affects only holes filled afterwards.
HRESULT QORPolyBodyFillHoles::SetIntersectionCheckMode(bool check) {
  _impl->checksIntersections = check;
  return S_OK;
}

HRESULT QORPolyBodyFillHoles::SetProgressCallback(QORProgressCallback* callback) {
  _impl->progress = callback;
  return S_OK;
}
