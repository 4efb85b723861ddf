/*
 * Finds the contacts between given tips, bars or triangles and the triangles of a tree, then
 * registers them or passes them to a callback. GetContacts prepares one ThreadState per thread,
 * Search fills these in parallel, and HandOut merges them on the calling thread. The search
 * collects records and leaves registration to HandOut, so the callbacks run one after another.
 * Elements that the detector refuses as its first side are put aside in the search and handled
 * before the contacts. A failed search hands out nothing.
 */
#include "PolyOverlayContactOperator.h"

#include <algorithm>
#include <atomic>
#include <deque>

#include "DetectionChunks.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayContactRegistration.h"
#include "PolyOverlayFlatTriangles.h"
#include "PolyOverlayPermanentPropagationObserver.h"
#include "PolyOverlayTipPlaces.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "TriangleSieve.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

template <class Element>
using GeometryOf = std::conditional_t<
    std::is_same_v<Element, Tip>, TipGeometryRecord,
    std::conditional_t<std::is_same_v<Element, Bar>, BarGeometryRecord, TriangleGeometryRecord>>;

/// The trees take a tip or a bar as a triangle that repeats its last corner.
template <int NbVertices>
std::array<QORMathPoint, 3> AsTriangle(const GeometryRecord<NbVertices>& record) {
  // The index is held to the last corner: a tip gives corners 0, 0, 0, a bar 0, 1, 1 and a
  // triangle 0, 1, 2.
  return {record.positions[0], record.positions[std::min(1, NbVertices - 1)],
          record.positions[NbVertices - 1]};
}

// The given triangles may be in the tree as well, so a triangle can come back as its own
// candidate. A tip or bar is no triangle, so for them the answer is false at compile time.
template <class Element>
bool IsItself(const Element& element, const Triangle& other) {
  if constexpr (std::is_same_v<Element, Triangle>) return element == other;
  return false;
}

// Tells which contacts count towards MaxNbContacts. One point that is neither registered nor a
// shared vertex is enough; contacts made up of known points are free.
bool HasNewPoint(const ContactRecord& record) {
  return std::any_of(record.points.begin(), record.points.end(), [](const ContactPointRecord& point) {
    return !point.registered && !point.isSharedVertex;
  });
}

}  // namespace

// What one thread works with, so that the search needs no locks. The alignment keeps the states of
// two threads off a common 64-byte cache line.
template <class Element, class Other>
struct alignas(64) ContactOperator<Element, Other>::ThreadState {
  explicit ThreadState(const QORPolyBodyOverlay& overlay) : detector(overlay) {}

  // It keeps the side set last between calls, so two threads cannot share one.
  QORPolyOverlayContactDetector detector;
  QORPolyOverlayTriangleKDTree::Candidates candidates;
  std::deque<ContactRecord> contacts;
  std::vector<Element> flatElements;
  TriangleSieve::Found near;
};

// By default the filter lets all pairs pass and a degenerate element is passed over with S_OK.
template <class Element, class Other>
ContactOperator<Element, Other>::ContactOperator(QORPolyBodyOverlay& overlay)
    : _overlay(overlay),
      _filter([](const Element&, const Other&) { return true; }),

      _onDegenerate([](QORPolyBodyOverlay&, const Element&) { return S_OK; }) {
  // Triangles are the exception: a degenerate one gets its contacts from a separate routine, which
  // HandOut calls outside the parallel search.
  if constexpr (std::is_same_v<Element, Triangle>)
    _onDegenerate = [this](QORPolyBodyOverlay& owner, const Triangle& triangle) {
      return AddDegenerateTriangleContacts(owner, triangle, PermanentMode);
    };
}

template <class Element, class Other>
HRESULT ContactOperator<Element, Other>::GetContacts(KeySet<Element>& elements,
                                                     const QORPolyOverlayTriangleKDTree& tree,
                                                     const Condition& condition, double tolerance,
                                                     bool clearAfter) {
  // The braces make a span over the set's own storage and not a copy, so the set may be emptied
  // only after the call. It is emptied on failure too.
  const HRESULT code = GetContacts({elements.begin(), elements.end()}, tree, condition, tolerance);
  if (clearAfter) elements.RemoveAll();
  return code;
}

template <class Element, class Other>
HRESULT ContactOperator<Element, Other>::GetContacts(std::span<const Element> elements,
                                                     const QORPolyOverlayTriangleKDTree& tree,
                                                     const Condition& condition, double tolerance) {
  // Search indexes this by thread id, so there must be as many states as ForEachInChunks has ids:
  // one without multithreading.
  std::vector<ThreadState> states(CountThreadSlots(_overlay), ThreadState(_overlay));
  for (ThreadState& state : states) {
    // After a cut most pairs touch in one known point, whose registration would add nothing.
    state.detector.SetDropKnownPoint(!_onContact);
    state.detector.DefersFlatnessTest = true;
    // Runs last, so the caller can override the settings above. It has to treat all detectors
    // alike, since Search reads the tolerance of the first one on behalf of all.
    condition(state.detector);
  }
  // Exceptions from the threads end here as a code. Handing out has not begun then, so no callback
  // has run.
  const HRESULT code = Poly::CodeOf([&] { Search(elements, tree, tolerance, states); });
  if (FAILED(code)) return code;
  if (!PermanentMode ||
      !_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IterativePermanentMigration))
    return HandOut(states);
  // Must exist before the first contact is handed out and live until its result is read. Its
  // failure takes precedence over the code of HandOut.
  const auto propagation = MakePermanentPropagationObserver(_overlay);
  const HRESULT handed = HandOut(states);
  return FAILED(propagation->GetResult()) ? propagation->GetResult() : handed;
}

/// Finds the contacts of all elements, each thread into its own state.
template <class Element, class Other>
void ContactOperator<Element, Other>::Search(std::span<const Element> elements,
                                             const QORPolyOverlayTriangleKDTree& tree, double tolerance,
                                             std::vector<ThreadState>& states) const {
  std::unique_ptr<TriangleSieve> sieve;
  // The sieve is for exact search: it is made only for triangles, and only if both the range of
  // the search and the detector's tolerance are zero.
  if constexpr (std::is_same_v<Element, Triangle>)
    if (tolerance == 0 && states[0].detector.GetTolerance() == 0)
      sieve = std::make_unique<TriangleSieve>(_overlay, tree, elements, /*dropsKnownContacts=*/!_onContact);
  std::atomic<std::size_t> nbFound = 0;
  ForEachInChunks(_overlay, elements.size(), [&](std::size_t i, unsigned thread) {
    ThreadState& state = states[thread];
    const std::size_t nbBefore = state.contacts.size();
    // The sieve may lack a triangle, in which case the tree is asked as usual.
    if (sieve && sieve->Get(i))
      ProcessSieved(*sieve, i, state);
    else
      ProcessElement(elements[i], tree, tolerance, state);
    // Counts just the records this element has added. The shared counter is left alone when there
    // are none, which spares the threads contention.
    if (const auto nbNew =
            std::count_if(state.contacts.begin() + nbBefore, state.contacts.end(), HasNewPoint))
      nbFound += nbNew;
    // Exactly MaxNbContacts is still allowed. The throw ends the loop, and GetContacts returns
    // E_FAIL with nothing handed out.
    if (nbFound > MaxNbContacts) ThrowExceptionHR(E_FAIL);
  });
}

template <class Element, class Other>
void ContactOperator<Element, Other>::ProcessElement(const Element& element,
                                                     const QORPolyOverlayTriangleKDTree& tree,
                                                     double tolerance, ThreadState& state) const {
  GeometryOf<Element> own;
  ThrowIfFailed(FillGeometryRecord(_overlay, element, own));
  // Side 0 stays set for all candidates below; only side 1 changes from pair to pair.
  if (!IsDone(state.detector.SetSide(0, own))) {
    state.flatElements.push_back(element);
    return;
  }
  const int skippedOperand = _skipsOwnOperand ? own.cell->operand->index : -1;
  ThrowIfFailed(tree.FindCandidates(AsTriangle(own).data(), tolerance, skippedOperand, state.candidates));

  TriangleGeometryRecord other;
  for (const Triangle& candidate : state.candidates.keys) {
    // The filter needs just the keys, so it runs before the geometry of the candidate is fetched.
    if (!_filter(element, candidate) || IsItself(element, candidate)) continue;
    ThrowIfFailed(FillGeometryRecord(_overlay, candidate, other));
    if (!own.box.IsIntersecting(other.box, tolerance)) continue;
    ContactRecord record;
    if (IsDone(state.detector.SetSide(1, other)) && IsDone(state.detector.ComputeContact(record)))
      state.contacts.push_back(std::move(record));
  }
}

/// The same for a triangle that the sieve has, and for its pairs with later elements in either order.
template <class Element, class Other>
void ContactOperator<Element, Other>::ProcessSieved(const TriangleSieve& sieve, std::size_t number,
                                                    ThreadState& state) const {
  // Tips and bars never have a sieve, but the instantiations below compile this method for them
  // too, so its body must vanish there.
  if constexpr (std::is_same_v<Element, Triangle>) {
    const SievedTriangle& own = *sieve.Get(number);
    if (!IsDone(state.detector.SetSide(0, own))) {
      state.flatElements.push_back(own.GetKey());
      return;
    }
    // Sets both sides each time, because the reversed order of a pair overwrites side 0.
    const auto test = [&](const SievedTriangle& first, const SievedTriangle& second) {
      ContactRecord record;
      if (_filter(first.GetKey(), second.GetKey()) && IsDone(state.detector.SetSide(0, first)) &&
          IsDone(state.detector.SetSide(1, second)) && IsDone(state.detector.ComputeContact(record)))
        state.contacts.push_back(std::move(record));
    };
    sieve.FindNear(number, _skipsOwnOperand, state.near);
    for (const TriangleSieve::Near& near : state.near.triangles) {
      test(own, *near.triangle);
      // The other triangle is in the list too but will not look back at this one. If A comes
      // before B, the turn of A tests (A, B) and (B, A), and the turn of B tests neither.
      if (near.isElement) test(*near.triangle, own);
    }
  }
}

// Pointers are sorted in place of the records, which stay where they are; the states must
// therefore not change until the end.
template <class Element, class Other>
HRESULT ContactOperator<Element, Other>::HandOut(std::vector<ThreadState>& states) {
  std::vector<Element> flatElements;
  std::vector<ContactRecord*> contacts;
  for (ThreadState& state : states) {
    flatElements.insert(flatElements.end(), state.flatElements.begin(), state.flatElements.end());
    for (ContactRecord& record : state.contacts) contacts.push_back(&record);
  }
  // Which thread took which element varies from run to run. Sorting makes the order of the calls
  // below follow from the data.
  std::sort(flatElements.begin(), flatElements.end());
  std::sort(contacts.begin(), contacts.end(),
            [](const ContactRecord* a, const ContactRecord* b) { return *a < *b; });

  // S_FALSE remains if there is nothing to hand out. Otherwise the code of the last call is
  // returned, not a sum of all; a failure ends the work at once.
  HRESULT code = S_FALSE;
  for (const Element& element : flatElements)
    if (FAILED(code = _onDegenerate(_overlay, element))) return code;
  TipPlaces places(_overlay);
  for (ContactRecord* record : contacts) {
    // A callback replaces registration altogether. Registration writes into the record, which is
    // why it is not const.
    code = _onContact ? _onContact(*record) : RegisterContact(*record, _overlay, PermanentMode, &places);
    if (FAILED(code)) return code;
  }
  return code;
}

// The members are defined in this file, so another pair of types needs its own line here to link.
template class ContactOperator<Tip, Triangle>;
template class ContactOperator<Bar, Triangle>;
template class ContactOperator<Triangle, Triangle>;

}  // namespace Poly::Overlay
