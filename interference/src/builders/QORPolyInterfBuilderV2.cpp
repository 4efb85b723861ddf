/*
 * Splits what is near or clashing between two bodies into connected groups of triangles and makes
 * a record of each. A new pair joins the groups it is near to and merges them if there are
 * several; the groups lie in stretches, whose boxes dismiss distant ones quickly.
 * EndProcessPolyBodies empties the stretches, reports contacts and clearances at once and holds
 * clashes back in _held. EndProcessInputs then works out their penetration together, because they
 * share a reference, and reports them.
 */
#include "QORPolyInterfBuilderV2.h"

#include <algorithm>

#include "QORPolyInterfBVHDescent.h"
#include "QORPolyInterfDepthPenetrationOperator.h"
#include "TriangleMaps.h"

using namespace Poly::Interferences;

namespace {

/// An inclusion has no regions, so there is nothing that a complete test could tell apart.
BuilderSettings WithPlainInclusion(BuilderSettings settings) {
  settings.inclusion.isComplete = false;
  return settings;
}

}  // namespace

QORPolyInterfBuilderV2::QORPolyInterfBuilderV2(const Settings& settings, const QORTolerance& tolerance)
    : QORIPolyInterfBuilder(WithPlainInclusion(settings), tolerance) {}

// ---- groups ----

bool QORPolyInterfBuilderV2::IsPairInGroup(const Triangle& first, const Triangle& second,
                                           const Group& group) const {
  const QORPolyInterfFaceTriangleSets* const sides = group.triangles.sides;
  // Both triangles have to be near their own side of the group. The box test comes first because
  // it is the cheapest.
  return sides[1].GetBox().IsIntersecting(second.box) && sides[0].IsTriangleNearSet(first, _scaledEpsilon) &&
         sides[1].IsTriangleNearSet(second, _scaledEpsilon);
}

bool QORPolyInterfBuilderV2::IsPairInGroups(const Triangle& first, const Triangle& second,
                                            QORIPolyInterference::InterferenceType type) const {
  return std::ranges::any_of(_stretches, [&](const Stretch& stretch) {
    return stretch.MayHold(first, second) && std::ranges::any_of(stretch.groups, [&](const Group& group) {
             return group.type == type && IsPairInGroup(first, second, group);
           });
  });
}

QORPolyInterfBuilderV2::Group& QORPolyInterfBuilderV2::AddPairToGroups(
    const Triangle& first, const Triangle& second, QORIPolyInterference::InterferenceType type) {
  // The first group that takes the pair receives it, and each further one is merged into it and
  // erased. If a pair touches two groups that were apart until now, one group is left afterwards.
  // The pointers survive the erasing because the groups are nodes of a list.
  Group* receiving = nullptr;
  Stretch* home = nullptr;
  for (Stretch& stretch : _stretches) {
    if (!stretch.MayHold(first, second)) continue;
    for (auto group = stretch.groups.begin(); group != stretch.groups.end();) {
      const bool takesPair = group->type == type && IsPairInGroup(first, second, *group);
      if (takesPair && receiving) {
        MergeGroups(*receiving, *group);
        group = stretch.groups.erase(group);
        continue;
      }
      if (takesPair) receiving = &*group, home = &stretch;
      ++group;
    }
  }
  if (!receiving) {
    // A new group goes to the latest stretch until that one is full, which keeps groups found one
    // after another together.
    if (_stretches.empty() || _stretches.back().groups.size() == Stretch::MostGroups)
      _stretches.emplace_back();
    home = &_stretches.back();
    receiving = &home->groups.emplace_back(Group{type});
  }
  receiving->triangles.Add(first, second);
  // The box of the whole group is added, since it may have absorbed triangles from other
  // stretches. A stretch that lost a group keeps its larger box, which costs a needless look but
  // misses nothing.
  for (const int side : {0, 1}) home->boxes[side].AddInside(receiving->triangles.sides[side].GetBox());
  return *receiving;
}

void QORPolyInterfBuilderV2::MergeGroups(Group& receiving, Group& absorbed) {
  // The smaller one is copied, so that no triangle is copied often.
  if (absorbed.triangles.sides[0].GetCount() > receiving.triangles.sides[0].GetCount())
    std::swap(receiving, absorbed);
  // A swap exchanges the contents, not the list nodes, so the caller can still erase the absorbed
  // group and keep its pointer to the receiving one.
  receiving.triangles.AddAll(absorbed.triangles);
  if (absorbed.clashing) {
    if (!receiving.clashing) receiving.clashing.emplace();
    receiving.clashing->AddAll(*absorbed.clashing);
  }
  receiving.flags.bits |= absorbed.flags.bits;
  receiving.isDiscarded |= absorbed.isDiscarded;
  receiving.segments.insert(receiving.segments.end(), absorbed.segments.begin(), absorbed.segments.end());
  if (absorbed.closest) receiving.Offer(*absorbed.closest);
}

// ---- contacts ----

Answer QORPolyInterfBuilderV2::BeginNearBodies() {
  const double sum = RaiseAccuracies();
  _squareContact = sum * sum;
  // One descent serves contacts and clearances, so the wider limit applies: a sum of 0.2 and a
  // clearance of 5 give 5, and without a clearance it is 0.2.
  _descent->SetTriangleBoxTolerance(std::max(sum, _settings.clearanceDistance));
  return Answer::Enter;
}

void QORPolyInterfBuilderV2::AddContact(Triangle& first, Triangle& second, const Approach& approach) {
  Group& group = AddPairToGroups(first, second, QORIPolyInterference::Contact);
  // The flags are looked at after the pair was added, because a merge may have completed them. The
  // test is then no longer needed.
  if (!group.flags.AreAllSet()) IsOffsetTrianglePairClashing(first, second, approach.square, group.flags);
  group.Offer(approach);
  if (_settings.detectsInclusion) _tester.RecordCouple(first, second);
  std::optional<Segment> segment;
  if (_settings.curves) GetTriangleIntersectionSegment({first, second}, segment);
  if (segment) group.segments.push_back(*segment);
}

// ---- records ----

void QORPolyInterfBuilderV2::FillTriangleMaps(const Group& group, QORPolyInterferenceImpl& record) const {
  if (!_settings.fullResult) return;
  // Without triangles noted as clashing, the whole group counts as interfering and nothing
  // remains. If 2 of 5 triangles on a side are noted, these 2 are interfering and the other 3
  // remaining.
  const QORPolyInterfTrianglePairSets& interfering = group.clashing ? *group.clashing : group.triangles;
  const auto mapRemaining = [&](int side) {
    std::vector<const Triangle*> triangles = group.triangles.sides[side].GetTriangles();
    std::erase_if(triangles,
                  [&](const Triangle* triangle) { return interfering.sides[side].Contains(*triangle); });
    return MakeTriangleMap(triangles);
  };
  record.SetFirstInterferingTriangles(MakeTriangleMap(interfering.sides[0].GetTriangles()));
  record.SetSecondInterferingTriangles(MakeTriangleMap(interfering.sides[1].GetTriangles()));
  record.SetFirstRemainingTriangles(mapRemaining(0));
  record.SetSecondRemainingTriangles(mapRemaining(1));
  SetPositions(record);
}

std::unique_ptr<QORPolyClashInterf> QORPolyInterfBuilderV2::MakeClash(const Group& group) const {
  auto record = NewRecord<QORPolyClashInterf>();
  for (const Segment& segment : group.segments) record->AddIntersectionSegment(segment[0], segment[1]);
  FillTriangleMaps(group, *record);
  return record;
}

std::unique_ptr<QORPolyContactInterf> QORPolyInterfBuilderV2::MakeNearness(const Group& group) const {
  const bool isContact = group.type == QORIPolyInterference::Contact;
  const Settings::Nearness& wishes = isContact ? _settings.contact : _settings.clearance;
  // A clearance record is also a contact record, so both kinds are filled by the same code below.
  std::unique_ptr<QORPolyContactInterf> record =
      isContact ? NewRecord<QORPolyContactInterf>() : NewRecord<QORPolyClearanceInterf>();
  if (wishes.meshes) {
    for (const Triangle* const triangle : group.triangles.sides[0].GetTriangles())
      record->AddFirstObjectTriangle(triangle->mesh->GetCorners(*triangle).data());
    for (const Triangle* const triangle : group.triangles.sides[1].GetTriangles())
      record->AddSecondObjectTriangle(triangle->mesh->GetCorners(*triangle).data());
  }
  // A clearance gets its closest points with the meshes too, whereas a contact gets them only on
  // request.
  if (group.closest && (wishes.closestPoints || (!isContact && wishes.meshes)))
    record->SetTwoPointsInContact(group.closest->points[0], group.closest->points[1]);
  FillTriangleMaps(group, *record);
  return record;
}

Answer QORPolyInterfBuilderV2::EndProcessPolyBodies() {
  std::list<Group> groups;
  // The stretches are emptied before anything is reported, so an early stop leaves no groups
  // behind for the next bodies. Splicing moves the groups without copying their triangles.
  for (Stretch& stretch : std::exchange(_stretches, {})) groups.splice(groups.end(), stretch.groups);
  // The flags of a clash can also come together when groups merge.
  for (const Group& group : groups)
    if (group.flags.AreAllSet()) _tester.MarkIntersection();
  // Asked only after the intersections are marked, because the tester has to know of them. An
  // inclusion replaces all groups of these bodies by a single record.
  if (const QORPolyClashInterf::InclusionStatus status = IsInclusion();
      status != QORPolyClashInterf::NoInclusion) {
    auto record = NewRecord<QORPolyClashInterf>();
    record->SetIsInclusionClash(status);
    return AddInterference(std::move(record));
  }
  for (const Group& group : groups) {
    if (group.isDiscarded) continue;
    if (group.flags.AreAllSet())
      _held.push_back(MakeClash(group));
    else if (AddInterference(MakeNearness(group)) == Answer::Stop)
      return Answer::Stop;
  }
  return Answer::Continue;
}

void QORPolyInterfBuilderV2::SharePenetration() {
  // The first record that gets a way out is the reference. One that gets none is still a clash.
  const QORPolyClashInterf* reference = nullptr;
  for (const std::unique_ptr<QORPolyClashInterf>& record : _held) {
    if (!reference) {
      // Each record is asked for a reference direction until one succeeds; those that failed
      // before it stay without penetration data from here.
      record->AskForReferenceDirection(true);
      if (SUCCEEDED(ComputeDepthPenetration(*record, false))) reference = record.get();
    } else if (_settings.penetrationGranularity != QORIPolyInterference::OnePerObjects) {
      // Here each record gets a depth of its own, computed with the vector and direction of the
      // reference.
      record->SetReferencePenetration(reference->GetReferencePenetrationVector(),
                                      reference->GetReferencePenetrationDirection());
      ComputeDepthPenetration(*record, false);
    } else {
      double depth, squares = 0.0;
      QORMathVector direction, center;
      // With one penetration per couple, depth and direction are taken over unchanged, and just
      // the center is worked out for the record itself.
      reference->GetPenetrationData(depth, &direction[0], &center[0]);
      QORPolyInterfDepthPenetrationOperator::ComputeWeightedCentroid(*record, center, squares);
      record->SetPenetrationData(depth, direction.data(), center.data(),
                                 reference->GetDepthPenetrationDirection());
    }
  }
}

Answer QORPolyInterfBuilderV2::EndProcessInputs() {
  if (_settings.penetration) SharePenetration();
  Answer answer = Answer::Continue;
  // Emptying _held lets the next couple start afresh. The penetration must be complete by now, as
  // each record is given away here.
  for (std::unique_ptr<QORPolyClashInterf>& record : std::exchange(_held, {}))
    answer = AddInterference(std::move(record));
  return answer;
}
