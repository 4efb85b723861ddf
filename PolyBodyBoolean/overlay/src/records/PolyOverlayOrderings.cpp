/*
 * Defines when contacts and their sides are equal, how contacts are ordered, and how both are
 * hashed. Contacts go by their supports, whichever side these are on, and segments also by their
 * ends in either direction. Sides go by support and exact position. Equality and hash belong
 * together: what compares equal must hash alike, so a change to one needs a look at the other.
 */
#include "PolyOverlayOrderings.h"

#include <bit>
#include <cstdint>
#include <utility>

#include "PolyOverlayRecords.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {
namespace {

// A missing support counts as 0. Stored elements have ids from 2 upwards, so the two cannot be
// confused.
unsigned IdOf(const QORPolyOverlayElement* element) { return element ? element->id : 0; }

/// The ids of the two supports, the larger first.
std::pair<unsigned, unsigned> SupportIds(const QORPolyOverlayContact* contact) {
  const unsigned a = IdOf(contact->GetSupport(0));
  const unsigned b = IdOf(contact->GetSupport(1));
  // Supports 7 and 12 give the pair 12, 7 whichever side they are on.
  return {std::max(a, b), std::min(a, b)};
}

/// A hash of two ids in either order, in which every bit depends on both.
unsigned HashUnorderedPair(unsigned a, unsigned b) {
  constexpr std::uint64_t goldenRatio = 0x9e3779b97f4a7c15u;
  // Sorting first makes 3, 8 and 8, 3 the same. The products carry differences into the high bits,
  // and the shifts bring them down again, which matters because a hash table picks its bucket by
  // the low bits.
  const std::uint64_t mixed = PairHash(std::max(a, b), std::min(a, b)) * goldenRatio;
  return static_cast<unsigned>(((mixed ^ mixed >> 32) * goldenRatio) >> 32);
}

bool HasBothSupports(const QORPolyOverlaySegment* segment) {
  return segment->side[0].support && segment->side[1].support;
}

/// The two ends of a segment, in the order of their supports.
std::pair<const QORPolyOverlayPoint*, const QORPolyOverlayPoint*> OrderedEnds(
    const QORPolyOverlaySegment* segment) {
  if (CompareBySupports(segment->begin, segment->end) < 0) return {segment->begin, segment->end};
  return {segment->end, segment->begin};
}

unsigned HashOfEnd(const QORPolyCopoint* side) { return side ? PositionHash(side->GetPosition()) : 0; }

}  // namespace

bool CellLess(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) { return a && b && a->id < b->id; }

bool ElementLess(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  return a && b && a->id < b->id;
}

bool HaveSameSupports(const QORPolyOverlayContact* a, const QORPolyOverlayContact* b) {
  if (a == b) return true;
  const QORPolyOverlayElement* const a0 = a->GetSupport(0);
  const QORPolyOverlayElement* const a1 = a->GetSupport(1);
  const QORPolyOverlayElement* const b0 = b->GetSupport(0);
  const QORPolyOverlayElement* const b1 = b->GetSupport(1);
  return (a0 == b0 && a1 == b1) || (a0 == b1 && a1 == b0);
}

bool HaveSameSupportsAsSegment(const QORPolyOverlayPoint* point, const QORPolyOverlaySegment* segment) {
  // Both supports are required, since otherwise a point and a segment that share one support and
  // lack the other would match.
  return point->side[0].support && point->side[1].support && HaveSameSupports(point, segment);
}

int CompareBySupports(const QORPolyOverlayContact* a, const QORPolyOverlayContact* b) {
  const auto idsOfA = SupportIds(a);
  const auto idsOfB = SupportIds(b);
  // The larger ids decide and the smaller ones break ties: 12, 7 comes before 12, 9, and both
  // before 13, 1.
  return (idsOfA > idsOfB) - (idsOfA < idsOfB);
}

bool IsSameContact(const QORPolyOverlaySegment* a, const QORPolyOverlaySegment* b) {
  // The supports are compared only if both segments have two. Otherwise the ends alone decide, so
  // a single-sided segment can equal a two-sided one.
  if (HasBothSupports(a) && HasBothSupports(b) && !HaveSameSupports(a, b)) return false;
  return (HaveSameSupports(a->begin, b->begin) && HaveSameSupports(a->end, b->end)) ||
         (HaveSameSupports(a->begin, b->end) && HaveSameSupports(a->end, b->begin));
}

int CompareContacts(const QORPolyOverlaySegment* a, const QORPolyOverlaySegment* b) {
  // The condition is the same as in IsSameContact, so that an order of 0 fits with equality there.
  if (HasBothSupports(a) && HasBothSupports(b))
    if (const int order = CompareBySupports(a, b)) return order;
  const auto endsOfA = OrderedEnds(a);
  const auto endsOfB = OrderedEnds(b);
  const int order = CompareBySupports(endsOfA.first, endsOfB.first);
  return order ? order : CompareBySupports(endsOfA.second, endsOfB.second);
}

// Stored points differ in their supports, so the ids of the ends say all that the ends do. They also stay
// when a side moves.
unsigned HashContact(const QORPolyOverlaySegment* segment) {
  // The supports of the segment itself are left out on purpose: IsSameContact can ignore them, and
  // equal segments would then hash differently.
  return HashUnorderedPair(segment->begin->id, segment->end->id);
}

unsigned PositionHash(const QORMathPoint& position) {
  constexpr unsigned factor = 31;
  unsigned hash = 0;
  for (int axis = 0; axis < 3; ++axis) {
    // 0.0 and -0.0 compare equal but differ in their bits, so both are hashed as 0.0.
    const auto bits = std::bit_cast<std::uint64_t>(position[axis] == 0 ? 0.0 : position[axis]);
    // The shift binds before the exclusive or, which folds the upper half of the bits into the
    // lower. Overflow of the unsigned product simply wraps.
    hash = hash * factor + static_cast<unsigned>(bits >> 32 ^ bits);
  }
  return hash;
}

bool CopointComparator::Equal(const QORPolyCopoint* a, const QORPolyCopoint* b) {
  // Positions must agree exactly, without a tolerance, and null equals only null.
  return a == b || (a && b && a->support == b->support && a->GetPosition() == b->GetPosition());
}

std::size_t CopointComparator::Hash(const QORPolyCopoint* side) {
  return side ? IdOf(side->support) + HashOfEnd(side) : 0;
}

bool CosegmentComparator::Equal(const QORPolyCosegment* a, const QORPolyCosegment* b) {
  if (a == b) return true;
  // Two different sides without a support are not equal, even if their ends agree.
  if (!a || !b || !a->support || a->support != b->support) return false;
  const QORPolyCopoint* const endsOfA[2] = {a->GetBeginCopoint(), a->GetEndCopoint()};
  const QORPolyCopoint* const endsOfB[2] = {b->GetBeginCopoint(), b->GetEndCopoint()};
  if (!endsOfA[0] || !endsOfA[1] || !endsOfB[0] || !endsOfB[1]) return false;
  const auto same = [&](int i, int j) { return CopointComparator::Equal(endsOfA[i], endsOfB[j]); };
  return (same(0, 0) && same(1, 1)) || (same(0, 1) && same(1, 0));
}

std::size_t CosegmentComparator::Hash(const QORPolyCosegment* side) {
  if (!side) return 0;
  // A sum does not depend on the order of the ends, which fits Equal, where they may be swapped.
  return IdOf(side->support) + HashOfEnd(side->GetBeginCopoint()) + HashOfEnd(side->GetEndCopoint());
}

}  // namespace PolyOverlay

unsigned QORPolyOverlayPoint::HashBySupports() const {
  // The value changes with the supports, so a stored point has to be filed again after one of them
  // is replaced.
  return PolyOverlay::HashUnorderedPair(PolyOverlay::IdOf(side[0].support),
                                        PolyOverlay::IdOf(side[1].support));
}

unsigned QORPolyOverlayPatch::Hash() const {
  return PolyOverlay::HashUnorderedPair(PolyOverlay::IdOf(side[0].support),
                                        PolyOverlay::IdOf(side[1].support));
}
