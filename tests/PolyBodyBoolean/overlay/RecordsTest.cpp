// The records of an overlay against a plain model, and the rules for lists and weights.

#include <algorithm>
#include <set>

#include "Overlays.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayPrinters.h"
#include "PolyOverlaySegmentChains.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayWatchedKeySet.h"
#include "QORPolyGeodesicIntersector.h"

using namespace PolyOverlay;
using namespace test;

namespace {

using Element = QORPolyOverlayElement;

// Two overlapping boxes with sides of length 4 and 12 triangles each, with all elements recorded.
// The first has one face per side, while the second is built without a division into faces. There
// are no contacts yet.
OverlayPtr TwoBoxes() {
  const Soup a = Box({0, 0, 0}, {4, 4, 4}), b = Box({1, 2, 3}, {5, 6, 7});
  OverlayPtr overlay = MakeOverlay({MakeBody(a, SidesOfBox(a), true), MakeBody(b)});
  for (const QORPolyOverlayOperand* operand : overlay->GetOperands()) AddAllElements(*operand);
  return overlay;
}

// Uses the same weights on both sides: for a bar, `along` is the share of its second end, and for
// a triangle the third corner gets nothing. If the overlay already has a point on these supports,
// the caller gets that one.
QORPolyOverlayPoint* AddPoint(QORPolyBodyOverlay& overlay, Element* a, Element* b, double along = 0.5) {
  const double weights[3] = {1 - along, along, 0};
  QORPolyOverlayPoint prototype, *point = nullptr;
  prototype.side[0].SetSupportAndCoordinates(a, weights, true);
  prototype.side[1].SetSupportAndCoordinates(b, weights, true);
  overlay.AddPoint(prototype, point);
  return point;
}

// Makes a name independent of which support is side 0 and which is side 1.
template <class T>
std::pair<T, T> Unordered(T a, T b) {
  return {std::min(a, b), std::max(a, b)};
}

/// What the overlay should hold, with every contact named by what it says.
struct Model {
  using Supports = std::pair<Element*, Element*>;
  using Point = Supports;
  using Segment = std::pair<Supports, std::pair<Point, Point>>;
  using Patch = std::pair<Supports, std::set<Segment>>;

  std::set<Point> points;
  std::map<Segment, int> segments;  ///< the multiplicity from the smaller point to the larger
  std::set<Patch> patches;

  bool operator==(const Model&) const = default;

  static Supports SupportsOf(const QORPolyOverlayContact* contact) {
    return Unordered(contact->GetSupport(0), contact->GetSupport(1));
  }
  // The direction is not part of the name. It shows in the sign of the multiplicity instead.
  static Segment NameOf(const QORPolyOverlaySegment* segment) {
    return {SupportsOf(segment), Unordered(SupportsOf(segment->begin), SupportsOf(segment->end))};
  }
  // The border is a set, so neither the order of the segments nor a repeated one matters.
  static Patch NameOf(const QORPolyOverlayPatch* patch) {
    Patch name = {SupportsOf(patch), {}};
    for (const QORPolyOverlaySegment* segment : patch->border) name.second.insert(NameOf(segment));
    return name;
  }

  void AddSegment(Supports supports, Point from, Point to, int multiplicity) {
    // A segment from a point to itself leaves no trace. Opposite directions cancel: with p < q,
    // adding 2 from p to q and 2 from q to p leaves an entry with 0, which still counts as a
    // segment.
    if (from != to) segments[{supports, Unordered(from, to)}] += from < to ? multiplicity : -multiplicity;
  }

  /// Renames all contacts; the name `{}` removes one. What stood on a removed contact goes too.
  template <class NewPoint, class NewSupports, class NewPatchSupports>
  void Rewrite(NewPoint newPoint, NewSupports newSupports, NewPatchSupports newPatchSupports) {
    // The model is emptied and filled again in the order points, segments, patches, since each
    // kind is named by the one before.
    const Model old = std::exchange(*this, {});
    std::map<Segment, Segment> renamed;
    for (const Point& point : old.points)
      if (newPoint(point) != Point{}) points.insert(newPoint(point));
    for (const auto& [name, multiplicity] : old.segments) {
      const Point from = newPoint(name.second.first), to = newPoint(name.second.second);
      // A segment goes when it loses an end or its supports, and also when both ends become the
      // same point.
      if (from == Point{} || to == Point{} || from == to || newSupports(name) == Supports{}) continue;
      // Segments that end up with the same name are joined by adding their multiplicities with the
      // sign of their direction.
      AddSegment(newSupports(name), from, to, multiplicity);
      renamed[name] = {newSupports(name), Unordered(from, to)};
    }
    for (const Patch& patch : old.patches) {
      Patch name = {newPatchSupports(patch), {}};
      // A removed segment has no entry in `renamed`, so the lookup yields an empty Segment. The
      // next line drops any patch with such a name in its border.
      for (const Segment& segment : patch.second) name.second.insert(renamed[segment]);
      if (name.first != Supports{} && !name.second.count(Segment{})) patches.insert(name);
    }
  }

  // Gives one contact new supports, or removes it if they are empty. Rewrite carries the change on
  // to the segments and patches whose names contain the contact.
  template <class Name>
  void Change(const Name& name, Supports supports) {
    const auto rule = [&](const auto& other, Supports itsSupports) {
      // Names of another kind cannot be compared with this one, so the comparison is compiled for
      // the matching kind alone.
      if constexpr (std::is_same_v<Name, std::decay_t<decltype(other)>>)
        if (other == name) return supports;
      return itsSupports;
    };
    Rewrite([&](const Point& p) { return rule(p, p); }, [&](const Segment& s) { return rule(s, s.first); },
            [&](const Patch& p) { return rule(p, p.first); });
  }

  // Removes each contact with the element on either side, and through Rewrite also what stood on
  // those contacts.
  void RemoveElement(Element* element) {
    const auto rule = [&](Supports s) { return s.first == element || s.second == element ? Supports{} : s; };
    Rewrite(
        rule, [&](const Segment& s) { return rule(s.first); }, [&](const Patch& p) { return rule(p.first); });
  }

  static Model Read(const QORPolyBodyOverlay& overlay) {
    Model model;
    for (const QORPolyOverlayPoint* point : overlay.Points())
      EXPECT_TRUE(model.points.insert(SupportsOf(point)).second);
    for (const QORPolyOverlaySegment* s : overlay.Segments())
      model.AddSegment(SupportsOf(s), SupportsOf(s->begin), SupportsOf(s->end), s->multiplicity);
    for (const QORPolyOverlayPatch* patch : overlay.Patches())
      EXPECT_TRUE(model.patches.insert(NameOf(patch)).second);
    // Two segments with one name would have been added up in the map, and one with equal ends left
    // out. Either makes the sizes differ.
    EXPECT_EQ(model.segments.size(), overlay.GetNbSegments());
    return model;
  }
};

/// Follows the contacts by their events alone. Nothing may stand on a contact when its removal is announced.
struct EventBooks : ScopedObserver {
  using ScopedObserver::ScopedObserver;
  // A contact may be announced only once while it lives.
  void Enter(const QORPolyOverlayContact* contact) { EXPECT_TRUE(contacts.insert(contact).second); }
  // The contact must be known, and `isFree` must say that nothing depends on it any more: no
  // segment on a point, no patch on a segment.
  void Leave(const QORPolyOverlayContact* contact, bool isFree) {
    EXPECT_TRUE(contacts.erase(contact) && isFree);
  }
  void AddPoint(QORPolyOverlayPoint* point) override { Enter(point); }
  void AddSegment(QORPolyOverlaySegment* segment) override { Enter(segment); }
  void AddPatch(QORPolyOverlayPatch* patch) override { Enter(patch); }
  void RemovePoint(QORPolyOverlayPoint* point) override { Leave(point, !point->ring); }
  void RemoveSegment(QORPolyOverlaySegment* segment) override { Leave(segment, !segment->firstPatch); }
  void RemovePatch(QORPolyOverlayPatch* patch) override { Leave(patch, true); }

  // The size must equal the overlay's own count of contacts after every step.
  std::set<const QORPolyOverlayContact*> contacts;
};

/// Edits an overlay and its model alike, on few elements, so that equal contacts are frequent.
class RandomEditor {
 public:
  // The overlay is initialized before this body runs, which MakeElement relies on.
  RandomEditor(unsigned seed, unsigned listOrder) : _random(seed), _listOrder(listOrder) {
    for (int i = 0; i < NbElements; ++i) _elements.push_back(MakeElement(i));
  }

  // Does one random edit. The thresholds are percentages: 25 add a point, 30 a segment, 17 a
  // patch, 8 make a contact permanent, 5 remove one, 14 move one and 1 removes an element. If the
  // overlay lacks what an edit builds on, an earlier kind takes its place, so from the fourth line
  // on points, segments and patches all exist.
  void Step() {
    const int choice = UniformInt(_random, 0, 99);
    if (choice < 25 || !overlay->GetNbPoints()) return AddAPoint();
    if (choice < 55 || !overlay->GetNbSegments()) return AddASegment();
    if (choice < 72 || !overlay->GetNbPatches()) return AddAPatch();
    if (choice < 80) return PickContact()->SetPermanent();
    if (choice < 99) return MoveOrRemove(/*remove=*/choice < 85);
    const int i = UniformInt(_random, 0, NbElements - 1);
    // The model drops all names with this pointer first, because the element made below may get
    // the same address.
    model.RemoveElement(_elements[i]);
    overlay->RemoveElement(_elements[i]);
    _elements[i] = MakeElement(i);
  }

  OverlayPtr overlay = TwoBoxes();
  Model model;

 private:
  static constexpr int NbElements = 6;

  // The parity of i selects the operand and i / 2 the kind: 0 is a tip, 1 a bar, 2 a triangle. So
  // i = 3 is a bar of the second operand. All come from triangle 1 of the operand's first face and
  // hence touch each other.
  Element* MakeElement(int i) {
    Element* element = overlay->GetOperand(i % 2)->faces[0]->GetOrAddTriangle(1);
    if (i / 2 < 2) element = i / 2 == 0 ? GetTip(element, 0) : static_cast<Element*>(GetBar(element, 0));
    // Replaces whatever order the record had by the one under test. A newly made record needs this
    // as well.
    element->flags =
        (element->flags & ~(Element::InsertionOrder | Element::PermanentGroupOrder)) | _listOrder;
    return element;
  }
  template <class T>
  T Pick(const std::vector<T>& items) {
    return items[UniformInt(_random, 0, static_cast<int>(items.size()) - 1)];
  }
  // Draws the kind first, so that a few patches are chosen as often as many points. All three
  // lists must be filled, which Step ensures.
  QORPolyOverlayContact* PickContact() {
    const int kind = UniformInt(_random, 0, 2);
    if (kind == 0) return Pick(overlay->Points().ToVector());
    if (kind == 1) return Pick(overlay->Segments().ToVector());
    return Pick(overlay->Patches().ToVector());
  }
  /// Segments and patches lie on the last three elements only.
  void PickSupports(QORPolyOverlayContact& prototype) {
    // Elements 3 to 5 are a bar of the second operand and one triangle of each. Both sides may get
    // the same element.
    for (int i = 0; i < 2; ++i)
      prototype.GetSide(i)->SetSupport(_elements[UniformInt(_random, 3, NbElements - 1)]);
  }

  void AddAPoint() {
    Element* const a = Pick(_elements);
    Element* const b = Pick(_elements);
    // The set ignores a pair that it already has, just as the overlay is expected to hand back the
    // point that it has.
    model.points.insert(Unordered(a, b));
    EXPECT_EQ(Model::SupportsOf(AddPoint(*overlay, a, b, UniformInt(_random, 1, 7) / 8.0)), Unordered(a, b));
  }
  void AddASegment() {
    QORPolyOverlaySegment prototype, *segment = nullptr;
    PickSupports(prototype);
    prototype.begin = Pick(overlay->Points().ToVector());
    prototype.end = Pick(overlay->Points().ToVector());
    prototype.SetMultiplicity(UniformInt(_random, -2, 2));
    // Has to be determined before the model takes the segment. S_FALSE is expected for equal ends
    // and for a known name, where only the multiplicity changes.
    const bool isNew = prototype.begin != prototype.end && !model.segments.count(Model::NameOf(&prototype));
    model.AddSegment(Model::SupportsOf(&prototype), Model::SupportsOf(prototype.begin),
                     Model::SupportsOf(prototype.end), prototype.multiplicity);
    EXPECT_EQ(overlay->AddSegment(prototype, segment), isNew ? S_OK : S_FALSE);
  }
  void AddAPatch() {
    QORPolyOverlayPatch prototype, *patch = nullptr;
    PickSupports(prototype);
    // Short borders are more likely, which makes equal patches frequent. The same segment may be
    // drawn more than once.
    for (int i = Pick<int>({1, 1, 2, 3, 9}); i > 0; --i)
      prototype.InsertSegment(Pick(overlay->Segments().ToVector()));
    const bool isNew = model.patches.insert(Model::NameOf(&prototype)).second;
    EXPECT_EQ(overlay->AddPatch(prototype, patch), isNew ? S_OK : S_FALSE);
  }
  // Changes the model before the overlay, since the names are read from a contact that may be gone
  // afterwards.
  void MoveOrRemove(bool remove) {
    QORPolyOverlayContact* const contact = PickContact();
    QORPolyOverlayCoelement* const side = contact->GetSide(UniformInt(_random, 0, 1));
    Element* const target = Pick(_elements);
    // A move replaces the support of one side and leaves that of its mate.
    const Model::Supports supports = remove ? Model::Supports{} : Unordered(target, side->GetMate()->support);
    if (contact->IsPoint()) model.Change(Model::SupportsOf(contact), supports);
    if (contact->IsSegment()) model.Change(Model::NameOf(contact->AsSegment()), supports);
    if (contact->IsPatch()) model.Change(Model::NameOf(contact->AsPatch()), supports);
    if (remove)
      EXPECT_EQ(overlay->RemoveContact(contact), S_OK);
    else
      EXPECT_EQ(Model::SupportsOf(overlay->MoveSide(side, target)), supports);
  }

  Random _random;
  unsigned _listOrder;
  std::vector<Element*> _elements;
};

/// No permanent contact stands before the mark, and no other one behind it.
bool HasPermanentGroup(const Element* element) {
  bool inGroup = !element->mark;
  for (const QORPolyOverlayCoelement* side = GetContactList(element); side; side = side->next) {
    if (side->IsPermanent() != inGroup) return false;
    if (side == element->mark) inGroup = true;
  }
  return inGroup;
}

}  // namespace

// Runs the same kind of edits for each order of the contact lists; the order also serves as the
// seed.
TEST(OverlayRecords, FollowAPlainModel) {
  for (const unsigned order :
       {0u, unsigned{Element::InsertionOrder}, unsigned{Element::PermanentGroupOrder}}) {
    RandomEditor editor(order, order);
    const QORPolyBodyOverlay& overlay = *editor.overlay;
    // Starts to listen while there are no contacts, as it would not know older ones when they
    // leave.
    EventBooks events(*editor.overlay);
    for (int step = 0; step < Cases(4000); ++step) {
      editor.Step();
      ASSERT_TRUE(IsConsistent(overlay)) << step;
      ASSERT_TRUE(Model::Read(overlay) == editor.model) << step;
      // Points on a bar are checked along the bar, whichever list order the elements were given.
      ASSERT_TRUE(CheckOrderOfBarCopoints(overlay, nullptr, std::cout)) << step;
      ASSERT_TRUE(CheckCocontactElementConsistency(overlay, nullptr)) << step;
      ASSERT_EQ(events.contacts.size(),
                overlay.GetNbPoints() + overlay.GetNbSegments() + overlay.GetNbPatches());
      // Only this order promises that permanent contacts stand together. Bars are left out, as
      // their points follow the place on the bar.
      if (order != Element::PermanentGroupOrder) continue;
      for (const Element* tip : overlay.Tips()) ASSERT_TRUE(HasPermanentGroup(tip)) << step;
      for (const Element* triangle : overlay.Triangles()) ASSERT_TRUE(HasPermanentGroup(triangle)) << step;
    }
  }
}

TEST(OverlayRecords, PermanentContactsStandBehindTheMark) {
  const OverlayPtr overlay = TwoBoxes();
  const std::vector<QORPolyOverlayTip*> tips = overlay->Tips().ToVector();
  // Set while the tip has no contacts, so that each of them is entered by this order.
  tips[0]->flags = (tips[0]->flags & ~Element::InsertionOrder) | Element::PermanentGroupOrder;
  for (int i = 0; i < 6; ++i) {
    QORPolyOverlayPoint* const point = AddPoint(*overlay, tips[0], tips[i]);
    if (i >= 3) point->SetPermanent();
  }
  std::vector<Element*> mates;
  for (const QORPolyCopoint* side : tips[0]->Points()) mates.push_back(side->GetMate()->support);
  // In each group the first contact stays in front and a later one comes right behind it: 0, 1, 2
  // end up as 0, 2, 1, and the permanent 3, 4, 5 as 3, 5, 4.
  EXPECT_EQ(mates, (std::vector<Element*>{tips[0], tips[2], tips[1], tips[3], tips[5], tips[4]}));
  EXPECT_EQ(GetPermanentContacts(tips[0])->GetMate()->support, tips[3]);
  EXPECT_EQ(GetReferenceCopoint(tips[0]), tips[0]->points);
}

TEST(OverlayRecords, AnImplicitTipTakesItsBarsAlongAndItsRecordComesBackClean) {
  const OverlayPtr overlay = TwoBoxes();
  QORPolyOverlayTriangle* const triangle = *overlay->Triangles();
  KeySet<Element*> tracked;
  const TipBarTracker tracker(*overlay, tracked, /*collectTips=*/true);

  QORPolyOverlayTip *tip = nullptr, *second = nullptr;
  // This tip is given by a position instead of a vertex number.
  ASSERT_EQ(overlay->AddTip({triangle->cell, QORMathPoint(1, 1, 0)}, tip), S_OK);
  EXPECT_EQ(overlay->MakeTipExplicit(tip, 5), E_FAIL);
  // The flag marks this contact as the one that says where the implicit tip lies, which
  // GetExplicitTip follows to the triangle.
  AddPoint(*overlay, tip, triangle)->flags |= QORPolyOverlayContact::ExplicitLink;
  EXPECT_EQ(GetExplicitTip(tip), triangle);
  QORPolyOverlayBar *bar = nullptr, *again = nullptr;
  ASSERT_EQ(overlay->AddBar({triangle->cell, tip, GetTip(triangle, 0)}, bar), S_OK);
  // Naming the tips the other way round finds the same bar.
  EXPECT_EQ(overlay->AddBar({triangle->cell, GetTip(triangle, 0), tip}, again), S_FALSE);
  EXPECT_EQ(again, bar);
  // The tracker has collected the new tip and the new bar.
  EXPECT_EQ(tracked.Size(), 2u);

  Marks marks;
  marks.Set(tip);
  const unsigned id = tip->id;
  EXPECT_EQ(overlay->RemoveTip(tip), S_OK);
  // A second removal does no harm and is reported by S_FALSE.
  EXPECT_EQ(overlay->RemoveTip(tip), S_FALSE);
  // The tip took its bar and its point along: the tracker is empty, and the triangle has no
  // contact left.
  EXPECT_TRUE(tracked.IsEmpty() && !bar->IsLive() && !triangle->HasContacts() && IsConsistent(*overlay));
  overlay->AddTip({triangle->cell, QORMathPoint()}, second);
  // The next tip takes over the id of the removed one. The mark that was set under that id must
  // not carry over to it.
  EXPECT_TRUE(second->id == id && id % 2 == 0 && !marks.Has(second));
}

TEST(OverlayRecords, TheReportFindsFaultsAndCountsChains) {
  const OverlayPtr overlay = TwoBoxes();
  const std::vector<QORPolyOverlayBar*> bars = overlay->Bars().ToVector();
  std::vector<QORPolyOverlayPoint*> points;
  // Seven points at 1/8 to 7/8 of the same bar, each with a bar of its own on the other side.
  for (int i = 0; i < 7; ++i) points.push_back(AddPoint(*overlay, bars[0], bars[20 + i], (i + 1) / 8.0));
  QORPolyOverlaySegment* segment = nullptr;
  // The segments are given out of order. Points 0, 1, 2 form a closed curve, and 3, 4, 5, 6 an
  // open one, in which 4 to 3 runs against the others.
  for (const auto& [from, to] : {std::pair(1, 2), {0, 1}, {2, 0}, {4, 5}, {4, 3}, {5, 6}})
    overlay->AddSegmentWithMultiplicity(bars[0], bars[1], points[from], points[to], 1, segment);

  std::ostringstream text;
  bool conformal = true;
  ReportContactCurves(text, *overlay);
  EXPECT_EQ(
      text.str(),
      "Number of contact curves built from overlay: 2 (total of 6 curve-segments and 1 closed curve(s))\n");
  EXPECT_EQ(CheckOverlay(*overlay, nullptr, conformal, text), S_FALSE);
  EXPECT_FALSE(conformal);
  // Around the loop and at point 5 what arrives also leaves. At 3 and 6 one segment only arrives,
  // and at 4 two leave, which makes three points with a sum other than 0.
  EXPECT_NE(text.str().find("multiplicities is not null: 3 **"), std::string::npos) << text.str();

  // The point stood at 0.5 between neighbors at 0.375 and 0.625. Writing the weight directly
  // leaves its place in the list unchanged, so the order is now wrong.
  points[3]->side[0].weight[1] = 0.01;
  EXPECT_EQ(CheckOverlay(*overlay, nullptr, conformal, text), E_FAIL);
  EXPECT_NE(text.str().find("Bad order of copoints on bar:\n" + GetLabel(bars[0])), std::string::npos);
  points[3]->side[0].ProjectOnSupport(bars[0]->end[1]);
  EXPECT_EQ(CheckOverlay(*overlay, nullptr, conformal, text), S_FALSE);
  // The side now names bars[2] but still stands in the list of its old bar. Only the operand of
  // that old bar reports the mismatch.
  points[0]->side[1].support = bars[2];
  EXPECT_FALSE(IsConsistent(*overlay));
  for (const QORPolyOverlayOperand* operand : overlay->GetOperands())
    EXPECT_EQ(CheckCocontactElementConsistency(*overlay, operand), operand != bars[20]->GetOperand());
  Print(text, points[0]);
  EXPECT_NE(text.str().find("** BAD **"), std::string::npos);
}

// Faces share the vertices and bars on their edges. The names taken from all triangles are
// therefore gathered in sets and compared with what the iterators list.
TEST(OverlayRecords, ListsNameEveryVertexAndBarOnce) {
  const Soup sphere = Sphere({0, 0, 0}, 1, 4);
  const OverlayPtr overlay = MakeOverlay({MakeBody(sphere, FacesByDirection(sphere), true)});
  std::set<Tip> corners;
  std::set<Bar> onEdges;
  for (const PolyOverlay::Triangle& triangle : OverlayFaceIterator(*overlay)) {
    Bar bars[3];
    Tip tips[3];
    ASSERT_EQ(GetTriangleTipAndBarHandles(*overlay, triangle, bars, tips), S_OK);
    corners.insert(tips, tips + 3);
    for (const Bar& bar : bars)
      if (!overlay->GetFace(bar.cellId)) onEdges.insert(bar);
  }
  // Sorting keeps duplicates, so a name that an iterator gives twice makes its vector longer than
  // the one from the set.
  const auto sorted = [](auto keys) {
    std::sort(keys.begin(), keys.end());
    return keys;
  };
  EXPECT_EQ(corners.size(), sphere.points.size());
  EXPECT_EQ(sorted(OverlayTipIterator(*overlay)), std::vector(corners.begin(), corners.end()));
  EXPECT_EQ(sorted(OperandTipIterator(overlay->GetOperand(0))), std::vector(corners.begin(), corners.end()));
  EXPECT_EQ(sorted(OverlayEdgeBarIterator(*overlay)), std::vector(onEdges.begin(), onEdges.end()));
}

TEST(OverlayKeySet, KeepsTheOrderOfAVectorWhileItGrowsAndShrinks) {
  struct Counter : KeySetListener<Tip> {
    void OnFound(const Tip&) override {}
    // Counts insertions that really added a key. The total at the end shows that a repeated Insert
    // does not trigger the event.
    void OnInserted(const Tip&) override { ++nbInserted; }
    void OnRemoved(const Tip&) override {}
    int nbInserted = 0;
  } counter;
  Random random(1);
  WatchedKeySet<Tip> set(&counter);
  std::vector<Tip> model;
  int nbInserted = 0;
  for (int step = 0; step < 20000; ++step) {
    // There are only 40 different keys, so hits and misses are both frequent.
    const Tip key(1 + step % 2, UniformInt(random, 1, 20));
    const auto found = std::find(model.begin(), model.end(), key);
    const bool isThere = found != model.end();
    ASSERT_EQ(set.Contains(key), isThere);
    // In the first 200 of each 500 steps three of four steps insert on average. The remaining 300
    // only remove, so the set grows and shrinks in turn.
    if (step % 500 < 200 && UniformInt(random, 0, 3) != 0) {
      ASSERT_EQ(set.Insert(key), isThere ? S_FALSE : S_OK);
      if (!isThere) model.push_back(key);
      nbInserted += !isThere;
    } else {
      ASSERT_EQ(set.Remove(key), isThere ? S_OK : S_FALSE);
      // Removal moves the last key into the gap: [a, b, c, d] without b becomes [a, d, c]. The
      // comparison below is exact about this order.
      if (isThere) *found = model.back();
      if (isThere) model.pop_back();
    }
    ASSERT_EQ(std::vector(set.GetKeys().begin(), set.GetKeys().end()), model);
  }
  EXPECT_EQ(counter.nbInserted, nbInserted);
}

TEST(OverlayWeights, AreClampedToTheInside) {
  // Taking 1e-300 or 1e-17 from 1 gives 1 again in doubles. Such weights must be raised, or the
  // other weight could not stay below 1.
  const double values[] = {-1, 0, 1e-300, 1e-17, 0.1, 0.3, 0.5, 0.6, LargestWeight, 1, 2};
  for (const double u : values) {
    for (const double v : values) {
      double a = u, b = v;
      ClampBarParameters(a, b);
      // Both differences must be exact, so that either weight can be recovered from the other
      // without loss.
      EXPECT_TRUE(a > 0 && b > 0 && a < 1 && b < 1 && 1 - a == b && 1 - b == a) << u << ' ' << v;
      for (const double w : values) {
        double p = u, q = v, r = w;
        ClampTriangleParameters(p, q, r);
        // Each pair must stay below 1 after rounding, which leaves room for the third weight.
        EXPECT_TRUE(p > 0 && q > 0 && r > 0 && p + q < 1 && q + r < 1 && r + p < 1)
            << u << ' ' << v << ' ' << w;
      }
    }
  }
}

TEST(OverlayWeights, APointFindsItsPlaceFromItsSupports) {
  const OverlayPtr overlay = TwoBoxes();
  QORPolyOverlayBar* edge = nullptr;
  for (QORPolyOverlayBar* bar : overlay->Bars())
    if (bar->end[0] + bar->end[1] == QORMathPoint(6, 4, 6)) edge = bar;
  int nbPierced = 0;
  for (QORPolyOverlayTriangle* triangle : overlay->Triangles()) {
    if (triangle->GetOperand()->index != 0) continue;
    QORPolyOverlayPoint* const point = AddPoint(*overlay, triangle, edge);
    ASSERT_EQ(point->UpdatePosition(), S_OK);
    // A distance between the two sides means that the edge does not meet this triangle.
    if (GetCopointDistance(point) > 1e-12) continue;
    ++nbPierced;
    EXPECT_EQ(GetMainTriangleDirection(triangle), 1);
    // From here on the position is taken from the supports. The edge passes through the side x = 4
    // at (4, 2, 3).
    point->flags |= QORPolyOverlayPoint::FollowsSupports;
    ASSERT_EQ(point->UpdatePosition(), S_OK);
    EXPECT_EQ(point->GetPosition(), QORMathPoint(4, 2, 3));
    for (const QORPolyCopoint& side : point->side) {
      QORMathPoint position;
      ASSERT_EQ(side.ComputePosition(position), S_OK);
      EXPECT_LT(position.DistanceTo({4, 2, 3}), 1e-14);
    }
  }
  // The place (4, 2, 3) lies on neither diagonal of its side, so it is inside just one of the two
  // triangles there.
  EXPECT_EQ(nbPierced, 1);
}

TEST(OverlayWeights, APointOnAnEdgeGetsItsLengthOrMovesToTheEnd) {
  const OverlayPtr overlay = TwoBoxes();
  QORPolyOverlayEdge* const edge = overlay->GetOperand(0)->edges[0];
  QORPolyOverlayBar* const bar = edge->GetBar(1);
  QORPolyOverlayFace* const other = overlay->GetOperand(1)->faces[0];
  // The twin lies at the same place on the bar but on another tip, and the point at the end has
  // all its weight on the second end.
  QORPolyOverlayPoint* const inside = AddPoint(*overlay, bar, other->GetTip(1), 0.25);
  QORPolyOverlayPoint* const twin = AddPoint(*overlay, bar, other->GetTip(2), 0.25);
  QORPolyOverlayPoint* const atEnd = AddPoint(*overlay, bar, other->GetTip(3), 1);
  // The comparison looks at the place on the bar and not at the mate, so the twins are equal.
  EXPECT_TRUE(CopointComparator::Equal(inside->side, twin->side) &&
              !CopointComparator::Equal(inside->side, atEnd->side));
  EXPECT_EQ(SetCopointCurveParameter(edge, inside->side), S_OK);
  EXPECT_EQ(SetCopointCurveParameter(edge, atEnd->side), S_OK);
  // For a side on an edge, weight[2] takes the length along the curve. The edge is 4 long, so 0.25
  // gives 1 and the end gives 4.
  EXPECT_EQ(inside->side[0].weight[2], 1);
  EXPECT_EQ(atEnd->side[0].weight[2], 4);
  // The point is no longer on the bar but on the tip at its end, and it is still the same record.
  EXPECT_EQ(overlay->FindPoint(bar->GetTip(1), other->GetTip(3)), atEnd);
  EXPECT_TRUE(IsConsistent(*overlay));
}

TEST(OverlayRecords, TrianglesShareBarsAcrossFaces) {
  const OverlayPtr overlay = TwoBoxes();
  int nbNeighbors = 0;
  for (const QORPolyOverlayTriangle* a : overlay->Triangles()) {
    for (const QORPolyOverlayTriangle* b : overlay->Triangles()) {
      const QORPolyOverlayBar* const bar = a == b ? nullptr : FindCommonBar(a, b);
      if (!bar) continue;
      ++nbNeighbors;
      EXPECT_TRUE(IsVertexOfElement(bar, a) && IsVertexOfElement(b, bar) &&
                  IsVertexOfElement(bar->GetTip(0), b));
    }
    for (int edge = 0; edge < 3; ++edge) {
      int orientation = 0;
      const QORPolyOverlayBar* const bar = FindTriangleBarAndOrientation(a, edge, orientation);
      // A negative orientation means that the triangle runs along the bar from end 1 to end 0.
      EXPECT_EQ(bar->end[orientation < 0], a->corner[edge]);
      // Edge 0 runs between the corners 0 and 1, so the corner at (edge + 2) % 3 is the one that
      // is not on the bar.
      EXPECT_FALSE(IsVertexOfElement(bar, GetTip(a, (edge + 2) % 3)));
    }
    // Each triangle is half of a 4 by 4 square. Its sharpest angle has 45 degrees, and the square
    // of that cosine is 0.5.
    EXPECT_EQ(GetTriangleArea(a), 8);
    EXPECT_EQ(GetTriangleMaxSquaredCosine(a->corner[0], a->corner[1], a->corner[2], 0), 0.5);
  }
  // Every triangle of a closed box has three neighbors, and the loops meet each pair from both
  // sides.
  EXPECT_EQ(nbNeighbors, 3 * 24);
}

TEST(OverlayRecords, TrackersFollowTheEditsOfAMesh) {
  const OverlayPtr overlay = TwoBoxes();
  QORPolyOverlayFace* const face = overlay->GetOperand(1)->faces[0];
  KeySet<Bar> bars;
  KeySet<PolyOverlay::Triangle> triangles;
  for (const PolyOverlay::Triangle& triangle : BodyCellCursor(face)) triangles.Insert(triangle);
  // The 12 triangles of a box have 18 bars: 12 along its edges and 6 diagonals.
  CollectTrianglesReferenceBars(*overlay, triangles, bars, {});
  const FreeBarPruner pruner(*overlay, bars);
  const TriangleKeyTracker tracker(*overlay, triangles, /*trackNew=*/true);

  // A bar goes with the second of its two triangles.
  QORPolyMeshImpl* const mesh = face->RebuildEditableMesh();
  int corners[3], neighbors[3], added = 0;
  mesh->GetTriangle(1, corners);
  // Has to be read before the removal, as triangle 1 is gone afterwards.
  mesh->GetTriangleNeighborsOfTriangle(1, neighbors);
  mesh->RemoveTriangle(1);
  // Each bar of the first triangle still has its other triangle, so none is dropped yet.
  EXPECT_EQ(bars.Size(), 18u);
  mesh->RemoveTriangle(neighbors[0]);
  EXPECT_EQ(bars.Size(), 17u);
  mesh->AddTriangle(corners[0], corners[1], corners[2], added);
  // Two of 12 triangles went and one came back, possibly under another number, which the tracker
  // has picked up.
  EXPECT_TRUE(triangles.Size() == 11 && triangles.Contains(PolyOverlay::Triangle(face, added)));

  // Both follow a triangle that is given another number.
  overlay->NotifyCellObservers(&CellEditObserver::ReactToUpdateTriangle, face, added, 99, corners[0],
                               corners[0]);
  // The event is sent by hand and the mesh keeps its triangle. An unchanged size shows that the
  // key was replaced and not added.
  EXPECT_TRUE(triangles.Size() == 11 && triangles.Contains(PolyOverlay::Triangle(face, 99)));
}

TEST(OverlayRecords, ATriangleCanBeMadeOfTipsAndCopied) {
  const OverlayPtr overlay = TwoBoxes();
  const QORPolyOverlayTriangle* const triangle = *overlay->Triangles().begin();
  QORPolyOverlayFace* const face = triangle->GetFace();
  QORPolyOverlayTip* tips[3];
  for (int i = 0; i < 3; ++i) tips[i] = face->GetTip(triangle->vertex[i]);
  // Built from tips instead of a triangle of the mesh. The copy must keep the same tips and
  // corners.
  const QORPolyOverlayTriangle implicit(face, tips[0], tips[1], tips[2]), copy(implicit);
  EXPECT_TRUE(implicit.IsImplicit() && copy.IsImplicit() && !triangle->IsImplicit());
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(copy.tip[i], tips[i]);
    EXPECT_EQ(copy.corner[i], triangle->corner[i]);
  }
  // Naming a bar by its cell and index gives the same key as naming it by its record.
  for (const QORPolyOverlayBar* const bar : overlay->Bars()) EXPECT_EQ(Bar(bar->cell, bar->index), Bar(bar));
}

TEST(GeodesicIntersector, TellsHowTwoArcsMeet) {
  using Arcs = QORPolyGeodesicIntersector;
  // Stands for a touch inside an arc, where neither of its ends takes part.
  constexpr int none = Arcs::Touch::NoEnd;
  struct Case {
    QORMathPoint a, b;
    Arcs::Result result;
    // 0 is the first end of an arc and 1 the second. The defaults are not compared unless the arcs
    // touch.
    int endOfFirst = 0, endOfSecond = 0;
  };
  // Against the quarter of the equator from x to y.
  const Case cases[] = {
      {{1, 1, 1}, {1, 1, -1}, Arcs::Crossing},      {{-1, -1, 1}, {-1, -1, -1}, Arcs::Apart},
      {{1, 1, 1}, {1, 2, 1}, Arcs::Apart},          {{0, 0, 1}, {3, 3, 0}, Arcs::Touching, none, 1},
      {{0, 0, 1}, {-3, -3, 0}, Arcs::Apart},        {{0, 1, 1}, {0, 1, -1}, Arcs::Touching, 1, none},
      {{2, 0, 0}, {0, 0, 1}, Arcs::Touching, 0, 0}, {{-1, 1, 0}, {0, 5, 0}, Arcs::Touching, 1, 1},
      {{1, 1, 0}, {-1, 1, 0}, Arcs::Crossing},      {{0, 2, 0}, {2, 0, 0}, Arcs::Crossing},
      {{-1, 0, 0}, {0, -1, 0}, Arcs::Apart},        {{0, 0, 1}, {0, 0, -2}, Arcs::SecondArcDegenerate}};
  // Only directions from this center matter, so (3, 3, 0) and (0, 5, 0) need not have unit length.
  // The one object serves all cases, so nothing from an earlier pair may influence the next.
  Arcs arcs((QORMathPoint()));
  for (const Case& one : cases) {
    SCOPED_TRACE(testing::Message() << one.a << one.b);
    // Arcs on the same great circle count as crossing if they share a stretch, and as touching if
    // they share just an end, like (-1, 1, 0) to (0, 5, 0). Opposite directions such as (0, 0, 1)
    // and (0, 0, -2) fix no arc.
    ASSERT_EQ(arcs.Intersect({1, 0, 0}, {0, 1, 0}, one.a, one.b), one.result);
    if (one.result != Arcs::Touching) continue;
    EXPECT_EQ(arcs.GetTouch().endOfFirst, one.endOfFirst);
    EXPECT_EQ(arcs.GetTouch().endOfSecond, one.endOfSecond);
  }
}
