/*
 * Runs the interference operators on whole scenes and compares their reports with answers known
 * independently. Heap strews bodies at random and Measure finds their distances by brute force;
 * GetDistances boils an operator's list down to one distance per pair, and ExpectSame compares the
 * two. Object ids are the keys on both sides, so a scene must be filled with the ids that the
 * expectation uses. Further tests cover kept caches, failing and stopped runs, observers, filters,
 * objects of several bodies, self-intersections and a decorated body that changes its position.
 */
#include <map>
#include <mutex>
#include <sstream>

#include "PlainDistances.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyClashInterfObserver.h"
#include "QORPolyClearanceInterfObserver.h"
#include "QORPolyInterfCaptureFilter.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORZULOutput.h"
#include "Scenes.h"

namespace {

using namespace test;
using Oper = QORPolyInterferenceOper;
using Record = QORIPolyInterference;

/// The distance of each pair of objects that is reported, 0 for a clash.
using Distances = std::map<std::pair<int, int>, double>;

Distances GetDistances(const QORPolyInterferenceList& list) {
  Distances found;
  // The list counts from 1. With one record per region a pair can turn up more than once, and its
  // least distance stands for it, so a single clash makes it 0. A record that is neither a clash
  // nor of the clearance type makes the cast throw.
  for (int i = 1; i <= list.Size(); ++i) {
    const Record& record = *list[i];
    const double distance = record.GetInterferenceType() == Record::Clash
                                ? 0.0
                                : dynamic_cast<const QORPolyClearanceInterf&>(record).GetMinDistance();
    const std::pair ids(record.GetFirstInterferingObjectId(), record.GetSecondInterferingObjectId());
    found[ids] = found.contains(ids) ? std::min(found[ids], distance) : distance;
  }
  return found;
}

void ExpectSame(const Distances& found, const Distances& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (const auto& [ids, distance] : expected) {
    ASSERT_TRUE(found.contains(ids)) << ids.first << " " << ids.second;
    EXPECT_NEAR(found.at(ids), distance, 1e-9) << ids.first << " " << ids.second;
  }
}

// False lets a pair through, so this filter drops nothing and only makes the operator take its
// path for filtered runs.
struct NoFilter final : QORIPolyInterfInputCoupleFilter {
  bool Filter(int, int) override { return false; }
};

/// Boxes and round bodies, turned at random and strewn in a cube.
struct Heap {
  static constexpr double Clearance = 0.4;
  // Object i has shape i % 4. No shape may reach farther than 1.25 from its own origin, because
  // Measure relies on that; the corner of the first box is at sqrt(1 + 0.25 + 0.04) = 1.136.
  std::vector<Soup> shapes{Box({-1, -0.5, -0.2}, {1, 0.5, 0.2}), Sphere({}, 0.8, 2),
                           Prism(RegularPolygon(7, 0.3), -1.2, 1.2),
                           Box({-0.1, -0.1, -0.1}, {0.1, 0.1, 0.1})};
  std::vector<QORMathTransformation> positions;
  Random random{5};

  explicit Heap(int count) {
    for (int i = 0; i < count; ++i) positions.push_back(Draw(count));
  }
  QORMathTransformation Draw(int count) {
    // The cube's volume is 8 times the count, so the density stays the same however many objects
    // there are: 60 get a side of 7.8, 200 one of 11.7.
    const double side = 2 * std::cbrt(count);
    const QORMathVector place{Uniform(random, 0, side), Uniform(random, 0, side), Uniform(random, 0, side)};
    return QORMathTransformation(place) * RandomMotion(random);
  }
  Soup GetPlaced(std::size_t i) const { return Moved(shapes[i % shapes.size()], positions[i]); }

  enum Placing { InScene, InTree, InVertices };
  // Adds the objects begin to end - 1, each under its index as id, which Measure uses for its keys
  // too. The position enters through the set, through the tree builder or already in the vertices,
  // and the distances must not depend on which.
  void Fill(QORBVHTreeSet& set, std::size_t begin, std::size_t end, Placing placing) const {
    const QORPolyBodyBVHTreeBuilder builder;
    std::vector<zul::SharedPtr<QORBVHTree>> shared;
    for (const Soup& shape : shapes) shared.push_back(builder.Run(MakeBody(shape).get()));
    for (std::size_t i = begin; i < end; ++i) {
      const int id = static_cast<int>(i);
      if (placing == InScene) set.AddTree(id, shared[i % shapes.size()].get(), &positions[i]);
      if (placing == InTree)
        set.AddTree(id, builder.Run(MakeBody(shapes[i % shapes.size()]).get(), &positions[i]).get());
      if (placing == InVertices) set.AddTree(id, builder.Run(MakeBody(GetPlaced(i)).get()).get());
    }
  }

  /// By all pairs of triangles of all pairs of objects whose balls come near.
  Distances Measure() const {
    // An upper bound for twice the reach of a shape from its origin: two objects whose origins are
    // more than 2.5 + 0.4 = 2.9 apart can't be within the clearance and are skipped.
    constexpr double Diameter = 2.5;
    std::vector<Soup> placed;
    for (std::size_t i = 0; i < positions.size(); ++i) placed.push_back(GetPlaced(i));
    Distances near;
    for (std::size_t i = 0; i < placed.size(); ++i)
      for (std::size_t j = i + 1; j < placed.size(); ++j) {
        if ((positions[i].GetVector() - positions[j].GetVector()).Norm() > Diameter + Clearance) continue;
        // Squared distances are compared, and the root is taken only for the result. The outer
        // loop ends once a triangle has given 0, and a pair whose triangle boxes never come near
        // keeps HUGE_VAL and isn't recorded.
        double least = HUGE_VAL;
        for (std::size_t a = 0; a < placed[i].triangles.size() && least > 0; ++a)
          for (std::size_t b = 0; b < placed[j].triangles.size(); ++b) {
            const Triangle p = GetTriangle(placed[i], a), q = GetTriangle(placed[j], b);
            if (QORMathBox(p[0], p[1], p[2]).IsIntersecting(QORMathBox(q[0], q[1], q[2]), Clearance))
              least = std::min(
                  least, QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(p.data(), q.data()));
          }
        if (least <= Clearance * Clearance)
          near[{static_cast<int>(i), static_cast<int>(j)}] = std::sqrt(least);
      }
    return near;
  }
};

TEST(Assembly, PairsEqualBruteForce) {
  const int count = std::max(Cases(200), 40);
  const Heap heap(count);
  const Distances expected = heap.Measure();
  ASSERT_GT(expected.size(), count / 2u);
  NoFilter filter;
  // The remainders mix the settings. Variant 9, for example, has 9 % 4 = 1, the plain operator; it
  // is odd, so one record per region; memory hint 9 % 5 = 4; four threads; the filter; and 9 % 3 =
  // 0, positions given to the set.
  for (int variant = 0; variant < 12; ++variant) {
    SCOPED_TRACE(variant);
    QORPolyInterfClashClearanceOper plain;
    QORPolyInterfClashContactClearanceOper withContacts;
    const auto configure = [&](auto& oper) -> Oper& {
      oper.SetClearanceTolerance(Heap::Clearance);
      oper.ComputeMinDistance(true);
      return oper;
    };
    Oper& oper = variant % 4 < 2 ? configure(plain) : configure(withContacts);
    oper.SetGranularityLevel(variant % 2 ? Record::OnePerRegion : Record::OnePerObjects);
    oper.SetMemoryConsumptionHint(static_cast<Oper::MemoryConsumption>(variant % 5));
    oper.SetMaximalNumberOfThreads(variant < 4 ? 1 : 4);
    // With a filter every pair of triangles has to be visited, which is another road.
    if (variant >= 8) oper.AddInputCoupleFilter(&filter);
    QORBVHTreeSet all;
    heap.Fill(all, 0, count, static_cast<Heap::Placing>(variant % 3));
    ExpectSame(GetDistances(*RunOn(oper, all)), expected);
  }

  QORBVHTreeSet first, second;
  heap.Fill(first, 0, count / 2, Heap::InScene);
  heap.Fill(second, count / 2, count, Heap::InTree);
  // Only pairs with distance 0 and one object from each half remain, for the clash operator
  // reports no clearances and compares the first set with the second. An expected pair has its
  // smaller id first, so that one is from the lower half.
  Distances across = expected;
  std::erase_if(across, [&](const auto& pair) {
    return pair.second > 0 || pair.first.first >= count / 2 || pair.first.second < count / 2;
  });
  for (const auto granularity : {Record::OnePerObjects, Record::OnePerRegion}) {
    QORPolyInterfClashOper oper;
    oper.SetGranularityLevel(granularity);
    oper.SetSecondOperand(&second);
    ExpectSame(GetDistances(*RunOn(oper, first)), across);
  }
}

TEST(Assembly, LongSlantedPartsSideBySideAreToldApart) {
  // A square bundle of rods, 1 thick and 1 apart.
  constexpr int Side = 12;
  // Turned about a slanted axis, the long rods have large, widely overlapping boxes along the
  // world's axes, so such boxes alone couldn't tell them apart.
  const QORMathTransformation slant(0.7, QORMathLine({}, QORMathVector(0, 1, -1)));
  for (const double sag : {0.1, 0.6}) {
    const BodyPtr rod = MakeBodyWithSag(Box({}, {100, 1, 1}), sag);
    QORPolyBodyBVHTreeSet scene;
    for (int i = 0; i < Side * Side; ++i) {
      const QORMathTransformation place =
          slant * QORMathTransformation(QORMathVector(0, 2 * (i % Side), 2 * (i / Side)));
      scene.AddPolyBody(i + 1, *rod, &place);
    }
    QORPolyInterfClashContactOper oper;
    const int nbFound = RunOn(oper, scene)->Size();
    // Rods touch those beside them where both sags bridge the gap; the diagonal one is too far for that.
    const int nbNeighbours = 2 * Side * (Side - 1);
    // The gap is 1: two sags of 0.1 leave it open, two of 0.6 add up to 1.2 and bridge it, but not
    // the diagonal gap of 1.41. That makes 2 * 12 * 11 = 264 neighbouring pairs.
    EXPECT_EQ(nbFound, sag < 0.5 ? 0 : nbNeighbours);
    // The count must stay below 1440, while 144 rods form 144 * 143 / 2 = 10296 pairs, so testing
    // each pair by itself would fail here.
    EXPECT_LT(oper.GetNbInputBVIntersections(), 10 * Side * Side)
        << "of " << Side * Side * (Side * Side - 1) / 2;
  }
}

TEST(Assembly, KeptCachesFollowMovesAndOrderIsFixed) {
  constexpr int Count = 60;
  Heap heap(Count);
  QORBVHTreeSet set;
  heap.Fill(set, 0, Count, Heap::InScene);
  QORPolyInterfClashContactClearanceOper oper;
  oper.SetClearanceTolerance(Heap::Clearance);
  oper.SetFullResultMode(true);
  oper.SetMemoryConsumptionHint(Oper::HIGH);
  const std::unique_ptr<Oper> copy(oper.Clone());  // from now on the caches are kept
  copy->SetMaximalNumberOfThreads(1);
  for (int round = 0; round < 3; ++round) {
    // Both operators run on the same set, and the records must also agree index by index, so their
    // order can't hang on the number of threads.
    const auto many = RunOn(oper, set), one = RunOn(*copy, set);
    ExpectSame(GetDistances(*many), heap.Measure());
    ASSERT_EQ(many->Size(), one->Size());
    for (int i = 1; i <= one->Size(); ++i)
      EXPECT_EQ((*many)[i]->GetSecondInterferingObjectId(), (*one)[i]->GetSecondInterferingObjectId());
    // Moves 20 of the 60 objects, others in each round, and stores the new position in the heap as
    // well, so that Measure follows the set. A cache that kept old positions would show in the
    // next round.
    for (int i = round; i < Count; i += 3) set.ModifyTreePosition(i, heap.positions[i] = heap.Draw(Count));
  }
  // A kept recorder has to give up its threads.
  oper.StopAtFirstClash(true);
  RunOn(oper, set);
  EXPECT_EQ(oper.GetClashes()->Size(), 1);
  oper.StopAtFirstInterference(true);
  oper.SetGranularityLevel(Record::OnePerRegion);
  EXPECT_EQ(RunOn(oper, set)->Size(), 1);
}

TEST(Assembly, FailuresAreReported) {
  const BodyPtr box = MakeBody(Box({}, {1, 1, 1}));
  Scene scene({box, box, box});
  QORPolyInterfClashClearanceOper oper;
  EXPECT_FALSE(oper.GetResult());
  EXPECT_EQ(oper.Run(), E_FAIL);
  EXPECT_EQ(oper.GetResult()->Size(), 0);
  EXPECT_EQ(oper.SetClearanceTolerance(-0.001), E_INVALIDARG);

  oper.SetFirstOperand(&scene);
  oper.SetGranularityLevel(static_cast<Oper::GranularityLevel>(2));
  EXPECT_EQ(oper.Run(), E_FAIL);
  oper.SetGranularityLevel(Record::OnePerObjects);

  struct Refusing final : QORProgressCallback {
    int allowed = 0;
    // Agrees to the given number of calls and refuses from then on. With 0 the very first call
    // stops the run, while 10 must be enough for this small scene to finish.
    bool SetProgress(double, double) override { return allowed-- > 0; }
  };
  const auto progress = zul::MakeShared<Refusing>();
  oper.SetProgressCallback(progress.get());
  for (const int allowed : {0, 1, 10}) {
    progress->allowed = allowed;
    EXPECT_EQ(oper.Run(), allowed < 10 ? E_ABORT : S_OK);
  }
  oper.SetProgressCallback(nullptr);

  // Whichever thread meets a tree that is not that of a body, the run fails.
  const QORBVHItem item{QORPolyBoxf(QORMathBox({}, {1, 1, 1})), 1};
  scene.AddTree(4, zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New({item}, 1)).get());
  EXPECT_EQ(oper.Run(), E_FAIL);
}

TEST(Assembly, ObserversHearAll) {
  struct Log final : QORPolyInterferenceOperObserver {
    std::string text;
    void OnSetFirstOperand(const char* name, QORBVHTreeSet*) override { text += std::string(name) + " "; }
    void OnSetSecondOperand(const char*, QORBVHTreeSet*) override { text += "second "; }
    void OnRunBegin(int first, int second) override {
      text += std::to_string(first) + std::to_string(second) + " ";
    }
    void OnRunEnd() override { text += "end "; }
    void OnGetResult(QORPolyInterferenceList*) override { text += "result "; }
    void OnGetWarnings(QORPolyInterfWarningList*) override { text += "warnings "; }
    void OnAddInputCoupleFilter(QORIPolyInterfInputCoupleFilter*) override { text += "add "; }
    void OnRemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter*) override { text += "remove "; }
    void OnAddRepCoupleFilter(QORIPolyInterfInputCoupleFilter*) override { text += "addrep "; }
    void OnRemoveRepCoupleFilter(QORIPolyInterfInputCoupleFilter*) override { text += "removerep "; }
    void OnSetObserver(QORPolyInterferenceOper*) override { text += "set "; }
  };
  struct Counter final : QORPolyClashInterfObserver {
    std::atomic<int> clashes = 0, pairs = 0;
    void ProcessClashInterference(QORPolyClashInterf*) override { ++clashes; }
    void ProcessTrianglePair(QORPolyInterfDecoratedTriangle&, QORPolyInterfDecoratedTriangle&,
                             const QORMathPoint* const) override {
      ++pairs;
    }
  } counter;
  struct Visitor final : QORPolyInterfDecoratedObjectsVisitor {
    int nbTriangles = 0;
    void Visit(QORPolyInterfDecoratedTriangle&) override { ++nbTriangles; }
  } visitor;
  // True drops the pair, so object 4, a copy of object 1, yields no record although the two
  // coincide.
  struct WithoutFourth final : QORIPolyInterfInputCoupleFilter {
    bool Filter(int, int second) override { return second == 4; }
  } filter;

  const Soup a = Box({}, {2, 2, 2}), b = Moved(a, QORMathTransformation(QORMathVector(1, 0.7, 0.4)));
  // The third box ends at x = -0.25, so it is 0.25 from the first and 1.25 from the second, which
  // starts at x = 1. With a clearance of 0.5 only the nearer one counts.
  Scene scene({MakeBody(a), MakeBody(b), MakeBody(Box({-1, 0, 0}, {-0.25, 1, 1})), MakeBody(a)});
  const auto log = zul::MakeShared<Log>();
  struct Heard final : QORPolyClearanceInterfObserver {
    std::atomic<int> clearances = 0;
    void ProcessClearanceInterference(QORPolyClearanceInterf*) override { ++clearances; }
    void ProcessTrianglePair(QORPolyInterfDecoratedTriangle&, QORPolyInterfDecoratedTriangle&,
                             const QORMathPoint* const) override {}
  } heard;
  QORPolyInterfClashClearanceOper oper;
  oper.SetObserver(log.get());
  oper.AttachObserver(&counter);
  oper.AttachObserver(&heard);
  oper.AddRepCoupleFilter(&filter);
  oper.SetClearanceTolerance(0.5);
  oper.SetFullResultMode(true);
  oper.SetCacheVisitor(&visitor);
  oper.SetMemoryConsumptionHint(Oper::HIGH);
  oper.SetMaximalNumberOfThreads(1);
  const auto list = RunOn(oper, scene);
  oper.RemoveRepCoupleFilter(&filter);
  // Adding or removing a rep filter is heard twice, as rep filter and as input filter. The text
  // 0-1 is the two numbers of OnRunBegin run together, 0 and -1, for a run without a second
  // operand.
  EXPECT_EQ(log->text, "set addrep add QORPolyInterfClashClearanceOper 0-1 end result removerep remove ");
  ExpectSame(GetDistances(*list), {{{1, 2}, 0}, {{1, 3}, 0.25}});
  EXPECT_EQ(counter.clashes, 1);
  EXPECT_EQ(heard.clearances, 1);
  EXPECT_EQ(visitor.nbTriangles, 36);

  const auto meeting = MeetingPairs(a, b);
  EXPECT_EQ(counter.pairs, static_cast<int>(meeting.size()));
  // Record 1 is the clash of objects 1 and 2. Its mesh keeps the body's triangle numbers, which
  // count from 1, and has to hold just the triangles that meet the other box, while MeetingPairs
  // counts from 0.
  const QORIPolyMesh* const taking =
      QORMapOfBodyFaceToMesh::Iterator(*(*list)[1]->GetSecondInterferingTriangles()).GetMesh();
  for (int t = 0; t < 12; ++t)
    EXPECT_EQ(taking->IsTriangle(t + 1), std::ranges::count(meeting, t, &std::pair<int, int>::second) > 0);
}

TEST(Assembly, CapturedVerticesDoNotClash) {
  const BodyPtr a = MakeBody(Tetrahedron({}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}));
  const BodyPtr b = MakeBody(Tetrahedron({}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}));
  const auto findOrigin = [](const BodyPtr& body) {
    QORRawCollint found;
    QORMathPoint point;
    for (int v = 1; v <= 4; ++v)
      if (SUCCEEDED(body->GetFace(1)->GetMesh()->GetVertexPosition(v, point)) && point == QORMathPoint())
        found.Append(v);
    return found;
  };
  Scene both({a, b}), first({a}), second({});
  second.AddPolyBody(2, *b);
  QORPolyInterfCaptureFilter filter;
  QORPolyInterfClashOper oper;
  oper.AddInputCoupleFilter(&filter);
  EXPECT_EQ(RunOn(oper, both)->Size(), 1);
  filter.AppendCapture(2, *b, *b->GetFace(1)->GetSurface(), findOrigin(b), 1, *a,
                       *a->GetFace(1)->GetSurface(), findOrigin(a));
  EXPECT_EQ(RunOn(oper, both)->Size(), 0);
  std::ostringstream text;
  QORZULOutput out("/dev/null");
  // Sends the stream's output into the string. The cast reaches the rdbuf of std::ios that takes a
  // buffer, which a derived stream's own rdbuf() may hide.
  static_cast<std::ios&>(out).rdbuf(text.rdbuf());
  filter.Dump(out);
  const int inB = findOrigin(b)[1], inA = findOrigin(a)[1];
  EXPECT_EQ(text.str(), "CaptureFilter = 2 1\nCaptureFilter1 = " + std::to_string(inB) +
                            " \nCaptureFilter2 = " + std::to_string(inA) + " \n");
  // Between two scenes the order counts.
  oper.SetSecondOperand(&second);
  // The capture names object 2 before object 1. Within one scene it still applied to the pair, but
  // here object 1 comes from the first scene and object 2 from the second, so the clash is
  // reported again.
  EXPECT_EQ(RunOn(oper, first)->Size(), 1);
}

/// One object that consists of several bodies of one face each.
zul::SharedPtr<QORBVHTree> MakeTreeOfBodies(const std::vector<BodyPtr>& bodies) {
  struct Leaf final : QORPolyBVHAttribute {
    QORPolyBVHAttribute* body;
    std::span<const QORBVHItem> items;

    Leaf(QORPolyBVHAttribute* parent, std::span<const QORBVHItem> own) : body(parent), items(own) {}
    QORPolyBVHAttribute* GetParentPolyBodyAttribute() const override { return body; }
    QORPolyCell* GetOwnerCell() const override { return body->GetPolyBody()->GetFace(1); }
    QORIPolySurface* GetSurface(bool) const override { return body->GetPolyBody()->GetFace(1)->GetSurface(); }
    std::span<const QORBVHItem> GetItems() const override { return items; }
  };
  struct Body final : QORPolyBVHAttribute {
    BodyPtr body;
    // NewLeaf is const, but a leaf wants a pointer to a mutable parent, so the object keeps one to
    // itself. It therefore has to stay at its address and must not be copied or moved.
    QORPolyBVHAttribute* self = this;

    explicit Body(BodyPtr named) : body(std::move(named)) {}
    QORPolyBody* GetPolyBody() const override { return body.get(); }
    std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem> items) const override {
      return std::make_unique<Leaf>(self, items);
    }
  };
  std::vector<QORBVHItem> items;
  std::vector<QORBVHGroup> groups;
  for (const BodyPtr& body : bodies) {
    const Soup soup = ToSoup(*body->GetFace(1)->GetMesh());
    // A group is a body's attribute with the start and number of its items, so it must be made
    // before those items are appended. Two boxes of 12 triangles give the groups 0, 12 and 12, 12,
    // while item numbers start at 1 in each body.
    groups.push_back({std::make_unique<Body>(body), static_cast<int>(items.size()),
                      static_cast<int>(soup.triangles.size())});
    for (int t = 0; t < std::ssize(soup.triangles); ++t) {
      const auto [a, b, c] = GetTriangle(soup, t);
      items.push_back({QORPolyBoxf(QORMathBox(a, b, c)), t + 1});
    }
  }
  return zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::make_unique<Body>(nullptr), items, std::move(groups), 16));
}

TEST(Assembly, AnObjectMayHaveSeveralBodies) {
  using Clash = QORPolyClashInterf;
  const BodyPtr left = MakeBody(Box({}, {2, 2, 2}));
  const BodyPtr right = MakeBody(Box({9, 0, 0}, {13, 4, 4}));
  const BodyPtr corner = MakeBody(Box({1, 1, 1}, {3, 3, 3}));
  const BodyPtr far = MakeBody(Box({1, 1, 8}, {2, 2, 9}));
  const BodyPtr inLeft = MakeBody(Box({0.5, 0.5, 0.5}, {1.5, 1.5, 1.5}));
  const BodyPtr inRight = MakeBody(Box({10, 1, 1}, {12, 3, 3}));
  // The box inRight lies wholly in right and shares 2 * 2 * 2 = 8 in each case. The corner box
  // shares 1 with left but sticks out of it, which only complete inclusion notices; inLeft adds 1
  // and lies inside; far meets nothing, so it adds no volume and leaves a complete inclusion
  // partial.
  const struct {
    BodyPtr other;  ///< of the second object, beside the one that lies in the first object
    bool isComplete;
    Clash::InclusionStatus status;
    double volume;
  } cases[] = {{corner, false, Clash::SecondInFirst, 8 + 1},
               {corner, true, Clash::NoInclusion, 8 + 1},
               {inLeft, true, Clash::SecondInFirst, 8 + 1},
               {far, false, Clash::SecondInFirst, 8},
               {far, true, Clash::PartialInclusion, 8}};
  for (const auto& [other, isComplete, status, volume] : cases)
    for (const auto& first : {std::vector{left, right}, std::vector{right, left}})
      for (const auto& second : {std::vector{other, inRight}, std::vector{inRight, other}}) {
        QORPolyBodyBVHTreeSet scene;
        scene.AddTree(1, MakeTreeOfBodies(first).get());
        scene.AddTree(2, MakeTreeOfBodies(second).get());
        QORPolyInterfClashOper oper;
        oper.ComputeIntersectionVolumes(true);
        oper.DetectInclusion(true);
        oper.ComputeCompleteInclusion(isComplete);
        const auto& clash = RunForOne<Clash>(oper, scene);
        EXPECT_EQ(clash.IsInclusion(), status);
        EXPECT_NEAR(clash.GetIntersectionVolume(), volume, 1e-9);
      }
}

TEST(Assembly, SelfIntersectionsAreAdded) {
  Scene scene({MakeBody(Together({Box({}, {2, 2, 2}), Box({1, 0.7, 0.4}, {3, 3, 3})})),
               MakeBody(Box({5, 0, 0}, {6, 1, 1}))});
  QORPolyInterfClashOper oper;
  oper.ComputeSelfIntersections(true);
  ExpectSame(GetDistances(*RunOn(oper, scene)), {{{1, 1}, 0}});
  // They are found even if the run fails, here at a tree that is not that of a body.
  const QORBVHItem item{QORPolyBoxf(QORMathBox({}, {9, 9, 9})), 1};
  // The box from 0 to 9 covers both objects, so the run is bound to meet it.
  scene.AddTree(3, zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New({item}, 1)).get());
  EXPECT_EQ(oper.Run(), E_FAIL);
  ExpectSame(GetDistances(*oper.GetResult()), {{{1, 1}, 0}});
}

TEST(Assembly, EveryStepShowsItsProgressAndCanBeStopped) {
  struct Watch final : QORProgressCallback {
    int allowed = INT_MAX, nbCalls = 0;
    double last = 0;
    bool SetProgress(double done, double total) override {
      EXPECT_GE(done / total, last);
      last = done / total;
      // Refuses the call after the allowed ones. The share done may stay the same from call to
      // call but must not fall, not even between two steps.
      return ++nbCalls <= allowed;
    }
  };
  Scene scene({MakeBody(Together({Box({}, {2, 2, 2}), Box({1, 0.7, 0.4}, {3, 3, 3})})),
               MakeBody(Box({0, 0, 0}, {1, 1, 1})), MakeBody(Box({0.5, 0, 0}, {1, 1, 1}))});
  QORPolyInterfClashContactOper oper;
  oper.SetFirstOperand(&scene);
  oper.ComputeSelfIntersections(true);
  oper.CheckInterferenceStability(true);
  const auto run = [&](int allowed) {
    const auto watch = zul::MakeShared<Watch>();
    watch->allowed = allowed;
    oper.SetProgressCallback(watch.get());
    EXPECT_EQ(oper.Run(), allowed == INT_MAX ? S_OK : E_ABORT) << allowed;
    if (allowed == INT_MAX)
      EXPECT_NEAR(watch->last, 1, 1e-9);
    else
      EXPECT_EQ(watch->nbCalls, allowed + 1);
    return watch->nbCalls;
  };
  // The full run counts the calls, say 5, and the loop then refuses the fifth, the fourth and so
  // on down to the first. Each time the run must abort without another call.
  for (int allowed = run(INT_MAX) - 1; allowed >= 0; --allowed) run(allowed);
}

TEST(DecoratedBody, FollowsItsTreeAlsoThroughAMirror) {
  const Soup ball = Sphere({}, 1, 3);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(MakeBody(ball).get(), &Turn);
  QORPolyInterfDecoratedTree decorated(*tree, 1, nullptr, QORGetDefaultTolerance());
  QORPolyInterfDecoratedPolyBody& body = *decorated.GetCorrespondingPolyBody(*tree->GetRoot());
  const QORBVHNodeConst* leaf = tree->GetRoot();
  while (!leaf->IsLeaf()) leaf = leaf->GetChild(1);
  QORPolyInterferenceDecoratedMesh& mesh = *body.GetCorrespondingSurface(*leaf, true)->CastAsDecoMesh();
  for (const QORMathTransformation& position :
       {Turn, QORMathTransformation::Scaling(-1), QORMathTransformation()}) {
    // A new position replaces the last one and acts on top of the tree's own Turn, so the mirror
    // must leave no trace in the identity that follows it.
    decorated.SetNewPosition(position);
    const QORMathPoint center = position * Turn * QORMathPoint();
    const auto corners = mesh.GetCorners(mesh.GetCorrespondingTriangle(0));
    EXPECT_NEAR(corners[0].DistanceTo(center), 1, 1e-12);
    // Positive when the corners turn counter-clockwise seen from outside. Scaling by -1 reverses
    // that sense, so the decorated mesh has to make up for it in the order of its corners.
    EXPECT_GT(((corners[1] - corners[0]) ^ (corners[2] - corners[0])) * (corners[0] - center), 0);
  }
  int nbTriangles = 0;
  for (const auto face = body.GetFaceIterator(); !face->End(); ++*face)
    nbTriangles += (**face)->GetNbFacets();
  EXPECT_EQ(nbTriangles, static_cast<int>(ball.triangles.size()));
  EXPECT_TRUE(body.IsClosed());
}

}  // namespace
