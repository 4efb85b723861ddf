/*
 * Works out the winding numbers on both sides of the sheets and joins sides that face the same
 * space into regions. Sheet s has side 2s at its back and 2s + 1 in front; the back's numbers are
 * stored, and the front's follow by adding the jump. Reach spreads numbers over the ties from
 * AddTurn; Solve starts from the zeros at infinity and also arranges turns in which sheets lie on
 * each other. Turns and ties must be added before the first Reach, which sorts them once.
 */
#include "PolyOverlaySpaceGraph.h"

#include <algorithm>
#include <set>

#include "PolySortUnique.h"

namespace PolyOverlay {

namespace {

/// There are no bits for the operands from the 33rd on; the answer for these is that of `others`.
bool HasBit(unsigned operands, int operand, bool others) {
  return operand < 32 ? operands >> operand & 1 : others;
}

}  // namespace

// ---- Numbers

int Windings::Get(int operand) const {
  for (const Item& item : _items)
    if (item.operand == operand) return item.value;
  return 0;
}

// Keeps the items sorted by operand and free of zeros, so an empty list means 0 throughout. Adding
// 3 for operand 1 to {0:1, 2:1} appends the item and rotates it into place: {0:1, 1:3, 2:1}.
void Windings::Add(int operand, int value) {
  if (value == 0) return;
  Item* const place = std::ranges::lower_bound(_items, operand, {}, &Item::operand);
  if (place == _items.end() || place->operand != operand) {
    // Kept as an offset, since push_back may move the items and leave the pointer dangling.
    const auto position = place - _items.begin();
    _items.push_back({operand, value});
    std::rotate(_items.begin() + position, _items.end() - 1, _items.end());
  } else if (place->value += value; place->value == 0) {
    std::copy(place + 1, _items.end(), place);
    _items.pop_back();
  }
}

void Windings::Add(const Windings& other, int sign) {
  for (const Item& item : other) Add(item.operand, sign * item.value);
}

// Zeros are not stored, so whatever is not 1 counts, 2 as well as -1. With a mask of 0 nothing
// counts; with another one the operands from the 33rd on count too.
bool Windings::HasOverlap(unsigned operands) const {
  return std::ranges::any_of(_items, [=](const Item& item) {
    return item.value != 1 && HasBit(operands, item.operand, operands != 0);
  });
}

// ---- The graph

SpaceGraph::SpaceGraph(std::vector<Windings> jumps, unsigned toleratedOperands)
    : _jumps(std::move(jumps)),
      _backs(_jumps.size()),
      _isKnown(_jumps.size()),
      _toleratedOperands(toleratedOperands),
      _pieces(static_cast<int>(_jumps.size())),
      _regions(2 * static_cast<int>(_jumps.size()) + FirstSide) {}

bool SpaceGraph::Contradict(const Windings& a, const Windings& b) const {
  Windings difference = a;
  difference.Add(b, -1);
  return std::ranges::any_of(difference, [&](const Windings::Item& item) {
    return !HasBit(_toleratedOperands, item.operand, false);
  });
}

Windings SpaceGraph::GetNumbers(int side) const {
  Windings numbers = _backs[side / 2];
  if (side % 2) numbers.Add(_jumps[side / 2]);
  return numbers;
}

// Entering at the back adds the jump, entering in front takes it away: with jump 1, side 4 gives
// +1 and side 5 gives -1.
void SpaceGraph::Step(const Crossing& crossing, Windings& numbers) const {
  if (crossing.enter != crossing.leave) numbers.Add(_jumps[crossing.enter / 2], crossing.enter % 2 ? -1 : 1);
}

// True if an operand is negative somewhere and positive nowhere; one with -1 on one side and 1 on
// another is not reported.
bool SpaceGraph::HasOperandInsideOut() const {
  std::set<int> above, below;
  for (int side = 0; side < 2 * std::ssize(_jumps); ++side)
    for (const Windings::Item& item : GetNumbers(side))
      if (!HasBit(_toleratedOperands, item.operand, false))
        (item.value > 0 ? above : below).insert(item.operand);
  return !std::ranges::includes(above, below);
}

bool SpaceGraph::HasOverlap(unsigned operands) const {
  for (int side = 0; side < 2 * std::ssize(_jumps); ++side)
    if (GetNumbers(side).HasOverlap(operands)) return true;
  return false;
}

bool SpaceGraph::HasMisplacedOperand() const {
  for (const Way& line : _lines) {
    Windings met;
    for (const Crossing& crossing : line) {
      Windings step;
      Step(crossing, step);
      for (const Windings::Item& item : step) {
        // Of two sheets that lie on each other, the line meets first the one at which the number falls, and
        // the graph may have them the other way round.
        const bool isEntered = met.Get(item.operand) == 0 && item.value > 0;
        if (isEntered && !HasBit(_toleratedOperands, item.operand, false) &&
            GetNumbers(crossing.enter).Get(item.operand) != 0)
          return true;
        // Counts meetings instead of adding the jump, so the count cannot fall back to 0 and make
        // a later meeting look like the first.
        met.Add(item.operand, 1);
      }
    }
  }
  return false;
}

void SpaceGraph::Tie(int a, int b) {
  _regions.Unite(a + FirstSide, b + FirstSide);
  _pieces.Unite(a / 2, b / 2);
  const std::pair<int, int> tie = std::minmax(a, b);
  if (_ties.empty() || _ties.back() != tie) _ties.push_back(tie);
}

// Takes the ring of sheets around a bar. Neighbours are tied at once if neither lies on another
// sheet: of four sheets with 0 on 1, just 2 and 3 are tied. The other places wait in _doubtful, as
// the order within a stack is uncertain.
void SpaceGraph::AddTurn(const Way& turn, double parting) {
  const std::size_t count = turn.size();
  // A lone sheet ends here, so its two sides meet around the bar and are one region; a jump that
  // is not tolerated makes this a border.
  if (count == 1) {
    _regions.Unite(turn[0].enter + FirstSide, turn[0].leave + FirstSide);
    _hasBorder |= Contradict(_jumps[turn[0].enter / 2], {});
    return;
  }
  const auto at = [&](std::size_t i) -> const Crossing& { return turn[i % count]; };
  for (std::size_t i = 0; i < count; ++i)
    if (!at(i + count - 1).liesOnNext && !at(i).liesOnNext && !at(i + 1).liesOnNext)
      Tie(at(i).leave, at(i + 1).enter);
  if (std::ranges::none_of(turn, &Crossing::liesOnNext)) return;
  // What lies on each other stays together.
  const auto gap = std::ranges::find(turn, false, &Crossing::liesOnNext);
  _doubtful.push_back({turn, parting});
  Way& way = _doubtful.back().way;
  // Starts behind a gap so that no stack runs over the end: flags {1, 0, 0, 1} give the order 2,
  // 3, 0, 1 with the stacks {2} and {3, 0, 1}.
  if (gap != turn.end()) std::rotate(way.begin(), way.begin() + (gap + 1 - turn.begin()), way.end());
}

// Stores the ties in both directions and indexes them by sheet: those of sheet s run from
// _firstTies[s] up to _firstTies[s + 1]. Counts of 2, 0 and 3 give 0, 2, 2, 5. The extra entry
// keeps the index from being empty, which tells Reach that sorting is done.
void SpaceGraph::SortTies() {
  _firstTies.assign(_jumps.size() + 1, 0);
  const std::size_t count = _ties.size();
  for (std::size_t i = 0; i < count; ++i) _ties.emplace_back(_ties[i].second, _ties[i].first);
  Poly::SortUnique(_ties);
  for (const auto& [a, b] : _ties) ++_firstTies[a / 2 + 1];
  for (std::size_t i = 0; i < _jumps.size(); ++i) _firstTies[i + 1] += _firstTies[i];

  _doubtfulOf.resize(_doubtful.empty() ? 0 : _jumps.size());
  for (int turn = 0; turn < std::ssize(_doubtful); ++turn)
    for (const Crossing& crossing : _doubtful[turn].way) _doubtfulOf[crossing.enter / 2].push_back(turn);
}

// Goes breadth first, with reached as both result and queue. A sheet that is already known keeps
// its numbers; a mismatch there sets _hasContradiction and the walk goes on.
void SpaceGraph::Reach(int side, const Windings& numbers, std::vector<int>& reached) {
  if (_firstTies.empty()) SortTies();
  const auto fix = [&](int at, const Windings& found) {
    const int sheet = at / 2;
    if (_isKnown[sheet]) {
      _hasContradiction |= Contradict(found, GetNumbers(at));
      return;
    }
    _isKnown[sheet] = true;
    _backs[sheet] = found;
    if (at % 2) _backs[sheet].Add(_jumps[sheet], -1);
    reached.push_back(sheet);
  };
  std::size_t next = reached.size();
  fix(side, numbers);
  for (; next < reached.size(); ++next)
    for (int i = _firstTies[reached[next]]; i < _firstTies[reached[next] + 1]; ++i)
      fix(_ties[i].second, GetNumbers(_ties[i].first));
}

// ---- Solving

void SpaceGraph::Carry(int side, const Windings& numbers) {
  _reached.clear();
  Reach(side, numbers, _reached);
  if (_doubtful.empty()) return;
  for (const int sheet : _reached)
    for (const int turn : _doubtfulOf[sheet]) {
      // The heap yields the greatest parting first. Negating the index lets the lower turn win
      // among equals, as -1 is greater than -3.
      _next.emplace_back(_doubtful[turn].parting, -turn);
      std::ranges::push_heap(_next);
    }
}

/// Returns true if the way can meet the sheet next when it comes with these numbers.
bool SpaceGraph::Fits(const Crossing& crossing, const Windings& numbers, bool mayOverlap) const {
  const int sheet = crossing.enter / 2;
  if (_isKnown[sheet]) return !Contradict(GetNumbers(crossing.enter), numbers);
  if (mayOverlap || _jumps[sheet].IsZero()) return true;
  Windings beyond = numbers;
  Step(crossing, beyond);
  return !beyond.HasOverlap();
}

/// Lets crossings that lie on each other change places until all of them fit. Returns false if that fails.
bool SpaceGraph::Arrange(std::span<Crossing> way, Windings numbers, bool mayOverlap) const {
  // Takes the first crossing of a stack that fits and does not go back on a choice. If 1 arrives
  // and the steps are +1 and -1, the first would give 2, so the second moves ahead and the numbers
  // run 1, 0, 1. A failure may leave the way partly rearranged, so callers pass a copy.
  for (std::size_t next = 0, end = 0; next < way.size(); ++next) {
    if (end <= next) {
      // Found once per stack, because the rotation below moves the liesOnNext flags along with
      // their crossings.
      for (end = next + 1; end < way.size() && way[end - 1].liesOnNext;) ++end;
    }
    const auto fits = [&](const Crossing& crossing) { return Fits(crossing, numbers, mayOverlap); };
    const auto first = way.begin() + next, found = std::find_if(first, way.begin() + end, fits);
    if (found == way.begin() + end) return false;
    std::rotate(first, found, found + 1);
    Step(*first, numbers);
  }
  return true;
}

/// Returns true if the turn can be brought to agree with what is known, and then carries that on. A known
/// sheet may have its place in the turn, or come first among those on which it lies.
bool SpaceGraph::SolveTurn(const Way& turn, bool mayOverlap) {
  Windings passed, beforeGroup;
  for (const Crossing& crossing : turn) Step(crossing, passed);
  if (Contradict(std::exchange(passed, {}), {})) return false;
  for (std::size_t i = 0; i < turn.size(); Step(turn[i++], passed)) {
    if (i == 0 || !turn[i - 1].liesOnNext) beforeGroup = passed;
    if (!_isKnown[turn[i].enter / 2]) continue;
    // Taking off the change gives the numbers at the start of the way. If two stacked sheets step
    // by +1 and the second is known to have 0 on entry, its own place gives -1 and coming first
    // gives 0.
    for (const Windings& change : {passed, beforeGroup}) {
      Windings numbers = GetNumbers(turn[i].enter);
      numbers.Add(change, -1);
      Way way = turn;
      if (!Arrange(way, numbers, mayOverlap)) continue;
      for (std::size_t k = 0; k < way.size(); Step(way[k++], numbers)) {
        if (!_isKnown[way[k].enter / 2]) Carry(way[k].enter, numbers);
        _regions.Unite(way[k].leave + FirstSide, way[(k + 1) % way.size()].enter + FirstSide);
      }
      return true;
    }
  }
  return false;
}

/// Solves the doubtful turns that what is known has come to, the clearest ones first. Those that would let an
/// operand overlap itself come last.
void SpaceGraph::SolveTurns() {
  // Turns that fail without overlap wait here until _next is empty. Solving one may refill _next
  // through Carry, and those turns then go first again.
  std::vector<std::pair<double, int>> overlapping;
  for (;;) {
    const bool mayOverlap = _next.empty();
    std::vector<std::pair<double, int>>& heap = mayOverlap ? overlapping : _next;
    if (heap.empty()) return;
    std::ranges::pop_heap(heap);
    const std::pair<double, int> next = heap.back();
    heap.pop_back();
    DoubtfulTurn& turn = _doubtful[-next.second];
    if (turn.isSolved) continue;
    turn.isSolved = SolveTurn(turn.way, mayOverlap);
    if (turn.isSolved || mayOverlap) continue;
    overlapping.push_back(next);
    std::ranges::push_heap(overlapping);
  }
}

/// The first time only what is met in a certain order gets its numbers from the line.
void SpaceGraph::SolveLine(const Way& line, bool isLast) {
  Windings numbers;
  int before = Infinity - FirstSide;
  Way group;
  for (const Crossing& next : line) {
    group.push_back(next);
    if (next.liesOnNext) continue;
    if (group.size() > 1 && isLast) {
      Way arranged = group;
      if (Arrange(arranged, numbers, false)) group = arranged;
    }
    for (const Crossing& crossing : group) {
      if (group.size() > 1 && !isLast) {
        Step(crossing, numbers);
        continue;
      }
      if (!_isKnown[crossing.enter / 2]) Carry(crossing.enter, numbers);
      if (isLast && !Contradict(GetNumbers(crossing.enter), numbers))
        _regions.Unite(before + FirstSide, crossing.enter + FirstSide);
      before = crossing.leave;
      // Read from the graph, not stepped, so the walk goes on from what is known even where the
      // line disagreed with it.
      numbers = GetNumbers(before);
    }
    group.clear();
  }
}

// The first pass uses just the crossings of certain order, so that turns are solved from these
// before stacks on the lines are arranged. Solving turns after each line lets the next line build
// on them.
void SpaceGraph::Solve() {
  for (const Way& line : _lines) SolveLine(line, false);
  SolveTurns();
  for (const Way& line : _lines) {
    SolveLine(line, true);
    SolveTurns();
  }
  for (const DoubtfulTurn& turn : _doubtful)
    _hasContradiction |= !turn.isSolved && !SolveTurn(turn.way, true);

  _regionNumbers.resize(_regions.Size());
  unsigned nbRegions = 0;
  // Numbers the regions from 1 by their lowest member, which the loop meets before the others:
  // lowest members 1, 2, 1, 4 give 1, 2, 1, 3.
  for (int member = Infinity; member < _regions.Size(); ++member) {
    const int region = _regions.Find(member);  // its lowest member
    _regionNumbers[member] = region == member ? ++nbRegions : _regionNumbers[region];
  }
}

}  // namespace PolyOverlay
