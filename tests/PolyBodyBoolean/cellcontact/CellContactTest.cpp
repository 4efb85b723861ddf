/*
 * Computes the contacts between cells of simple boxes and prisms, placed so that the expected
 * pairs, ratios, areas and curves can be worked out by hand. A scene holds the bodies and the
 * options; its results are either reduced to sorted summaries or written out as text when two runs
 * must agree in detail. Several tests reuse an operator or a result list, so a new run has to
 * replace what was there before. The last tests cover refused input, the copying of options and
 * filters, and the order in which a recorder is called.
 */
#include <gtest/gtest.h>

#include <string>

#include "ContactScenes.h"
#include "LatticeBoxes.h"
#include "PolyThreadLimit.h"
#include "QORIPolyCellContactJsonReplay.h"

using namespace test;

namespace {

using CellContact = QORPolyBodyCellContact::CellContact;
using Options = QORPolyBodyCellContactOptions;

/// Dimensions of the two cells and the parts of them that are in contact, to a thousandth, sorted.
std::vector<std::array<int, 4>> Summarise(const CellContacts& contacts) {
  // Sorting frees the tests from the order of the contacts. It puts pairs of edges first, then
  // mixed pairs, then pairs of faces; a ratio of 0.5 becomes 500.
  std::vector<std::array<int, 4>> lines;
  for (const CellContact& contact : contacts)
    lines.push_back({contact.Cells[0].Cell->GetDimension(), contact.Cells[1].Cell->GetDimension(),
                     static_cast<int>(std::lround(1000 * contact.Infos[0].Ratio)),
                     static_cast<int>(std::lround(1000 * contact.Infos[1].Ratio))});
  std::sort(lines.begin(), lines.end());
  return lines;
}
using Summary = std::vector<std::array<int, 4>>;

/// All that a caller can read of the contacts.
std::string Describe(const CellContacts& contacts) {
  std::string text;
  // Numbers are written with six decimals, so smaller differences may vanish, but a change in the
  // order of contacts, points or triangles shows up.
  const auto add = [&](double value) { text += std::to_string(value) + ' '; };
  const auto addCurves = [&](const std::vector<QORPolyBodyCellContact::CurveGeo>& curves) {
    for (const auto& curve : curves) {
      add(curve.Closed);
      for (const int index : curve.Indices) add(index);
    }
  };
  for (const CellContact& contact : contacts)
    for (const int side : {0, 1}) {
      add(contact.Cells[side].Tag);
      add(contact.Cells[side].Cell->GetTag());
      add(contact.Infos[side].Ratio);
      for (const QORPolyCellPoint& point : contact.Geos[side].Points)
        for (const double coordinate : {GetPosition(point).x, GetPosition(point).y, GetPosition(point).z})
          add(coordinate);
      for (const auto& overlap : contact.Geos[side].Overlaps) {
        const Soup soup = ToSoup(*overlap.Mesh);
        for (const auto& triangle : soup.triangles)
          for (const int corner : triangle) add(soup.points[corner].x + 10 * soup.points[corner].y);
        addCurves(overlap.Borders);
      }
      addCurves(contact.Geos[side].Curves);
    }
  return text;
}

/// Two boxes; the upper one stands on the lower one, moved by (x, y), with its edges cut in four.
ContactScene MakeStack(double x, double y) {
  Soup upper = LatticeBox({0, 0, 0}, {4, 4, 4});
  // The lattice of 4 steps shrinks to a box of side 1 with a point every 0.25. Its underside lies
  // at z = 1, exactly on top of the lower box.
  for (QORMathPoint& p : upper.points) p = {x + p.x / 4, y + p.y / 4, 1 + p.z / 4};
  ContactScene scene;
  scene.Add(Box({0, 0, 0}, {1, 1, 1}));
  scene.Add(upper);
  return scene;
}

}  // namespace

TEST(CellContact, OptionsSayWhichCellsAndContactsAreReported) {
  // Two edges of each box lie on one another by half, and one lies wholly on a face of the other box.
  const Summary faces = {{2, 2, 500, 500}};
  // With a shift of 0.5 the upper box covers x from 0.5 to 1 of the lower one, half of either
  // face. The edges at y = 0 and y = 1 share that same half. A line takes up no area, hence the
  // ratio 0 for the face in the mixed pairs.
  const Summary edges = {
      {1, 1, 500, 500}, {1, 1, 500, 500}, {1, 2, 1000, 0}, {2, 1, 0, 1000}, {2, 2, 500, 500}};
  ContactScene scene = MakeStack(0.5, 0);
  CellContacts contacts;
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  EXPECT_EQ(Summarise(contacts), faces);
  scene.options.SetCellType(Options::Edges | Options::Faces);
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  EXPECT_EQ(Summarise(contacts), edges);
  // Setting the cell type replaces the earlier choice, so the faces drop out again and just the
  // first two lines of the sorted summary remain.
  scene.options.SetCellType(Options::Edges);
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  EXPECT_EQ(Summarise(contacts), Summary(edges.begin(), edges.begin() + 2));
}

TEST(CellContact, AnEdgeThatIsCoveredInPiecesIsCoveredWholly) {
  for (const bool isInPieces : {true, false}) {
    ContactScene scene = MakeStack(0, 0);
    // Swaps the finely cut upper box for a plain one in the same place, so that both cases must
    // give the same four contacts and ratios.
    if (!isInPieces) scene.bodies[1] = MakeSolid(Box({0, 0, 1}, {1, 1, 2}));
    scene.options.SetCellType(Options::Edges);
    CellContacts contacts;
    ASSERT_EQ(scene.Compute(contacts), S_OK);
    ASSERT_EQ(Summarise(contacts), Summary(4, {1, 1, 1000, 1000}));
    for (const CellContact& contact : contacts)
      for (const int side : {0, 1}) {
        ASSERT_EQ(contact.Geos[side].Curves.size(), 1u);
        // An edge in four pieces has the points 0, 0.25, 0.5, 0.75 and 1. Both sides get all five,
        // also the lower box, whose own edge is uncut.
        EXPECT_EQ(contact.Geos[side].Curves[0].Indices.size(), isInPieces ? 5u : 2u);
        EXPECT_FALSE(contact.Infos[side].BelowTolerance);
      }
  }
}

TEST(CellContact, CurvesAreWhereCellsTouchAlongALine) {
  // Two edges cross the upper face of the lower box, and two the lower face of the upper one.
  ContactScene scene = MakeStack(0.5, 0.5);
  scene.options.SetContactType(Options::Curves | Options::Overlaps);
  CellContacts contacts;
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  int nbCurves = 0;
  for (const CellContact& contact : contacts) {
    // The one contact with an overlap is the pair of horizontal faces, which share the square from
    // 0.5 to 1 in x and y. The others pair a horizontal face with a side face of the other box.
    if (!contact.Geos[0].Overlaps.empty()) continue;
    ++nbCurves;
    // On one of the two faces the curve is inside, on the other one it runs along the border.
    EXPECT_NE(contact.Infos[0].Flag, contact.Infos[1].Flag);
    for (const int side : {0, 1}) {
      ASSERT_EQ(contact.Geos[side].Curves.size(), 1u);
      const auto& curve = contact.Geos[side].Curves[0];
      EXPECT_FALSE(curve.Closed);
      // The indices of a curve refer to the points of the same side, so the two sides must not be
      // mixed.
      const auto getEnd = [&](int index) { return GetPosition(contact.Geos[side].Points[index]); };
      EXPECT_NEAR(getEnd(curve.Indices.front()).DistanceTo(getEnd(curve.Indices.back())), 0.5, 1e-9);
    }
  }
  EXPECT_EQ(nbCurves, 4);
  // Side faces that meet in a mere point, such as (0.5, 1, 1), are not reported.
  EXPECT_EQ(contacts.size(), 5u);

  // Without curves along borders only the overlap is left.
  QORPolyBodyCellContactFilter filter;
  // Each of the four curves runs along the border on one side and inside on the other; the border
  // on one side is enough for the filter to drop the contact.
  filter.SetKeepBorder(1, 2, false);
  scene.options.SetFilter(filter);
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  EXPECT_EQ(contacts.size(), 1u);
}

TEST(CellContact, TheFilterDropsWhatIsNarrowerThanTheTolerance) {
  QORPolyBodyCellContactFilter filter;
  filter.SetKeepBorder(2, 1, false);
  // A box of depth 0.4 stands on its edge in the middle of a table. The strip beside the edge that counts as
  // in contact is the wider the flatter the box stands.
  for (const double degrees : {10.0, 30.0}) {
    ContactScene scene;
    scene.Add(Box({0, 0, 0}, {1, 1, 1}));
    // The negative angle about the y axis lifts the underside of the box from the table, starting
    // at the edge x = 0.5, which stays in place.
    const QORMathTransformation tilt(-degrees * QORPI / 180,
                                     QORMathLine(QORMathPoint(0.5, 0.5, 1), QORMathVector(0, 1, 0)));
    scene.Add(MakeSolid(Box({0.5, 0.3, 1}, {1.5, 0.7, 2})), tilt);
    scene.options.SetContactTolerance(0.1);
    CellContacts contacts;
    ASSERT_EQ(scene.Compute(contacts), S_OK);
    ASSERT_EQ(contacts.size(), 1u);
    // The strip is as long as the box is deep, 0.7 - 0.3 = 0.4, so its area divided by 0.4 gives
    // the width.
    const double width = GetArea(contacts[0].Geos[1]) / 0.4;
    const bool isNarrow = width < scene.options.GetContactTolerance();
    EXPECT_EQ(isNarrow, degrees == 30);
    // Without the filter a narrow strip is still reported and merely marked as below tolerance;
    // the second run, with the filter set, leaves it out.
    EXPECT_EQ(contacts[0].Infos[1].BelowTolerance, isNarrow) << width;
    scene.options.SetFilter(filter);
    ASSERT_EQ(scene.Compute(contacts), S_OK);
    EXPECT_EQ(contacts.empty(), isNarrow) << width;
  }
  // The third side of a covered corner runs across the face, though both of its ends lie on the border.
  for (const double angle : {0.0, QORPI / 2}) {
    ContactScene scene;
    // A quarter turn about the middle maps the box onto itself but turns the triangles of its
    // faces, so the long side of the covered corner meets them in another direction.
    const QORMathTransformation turn(angle, QORMathLine(QORMathPoint(0.5, 0.5, 0), QORMathVector(0, 0, 1)));
    scene.Add(Moved(Box({0, 0, 0}, {1, 1, 1}), turn));
    scene.Add(Prism({{-1, -1}, {1.9, -1}, {-1, 1.9}}, 1, 2));
    scene.options.SetFilter(filter);
    CellContacts contacts;
    ASSERT_EQ(scene.Compute(contacts), S_OK);
    // The slanted side follows x + y = 0.9 and cuts a triangle with legs of 0.9 from the square:
    // 0.9 * 0.9 / 2 = 0.405. Taking this part for a mere border strip would lose it.
    EXPECT_NEAR(GetAreas(contacts)[std::pair(1, 2)], 0.405, 1e-9);
  }
}

TEST(CellContact, TheSideOfTheMaterialCanBeChosen) {
  for (const int sign : {1, -1})
    for (const double gap : {0.05, 0.0, -0.05}) {
      ContactScene scene;
      scene.Add(Box({0, 0, 0}, {1, 1, 1}));
      scene.Add(Box({0, 0, 1 + gap}, {1, 1, 2}));
      scene.options.SetContactTolerance(0.1);
      scene.options.SetOffsetVolumeSign(sign);
      CellContacts contacts;
      ASSERT_EQ(scene.Compute(contacts), S_OK);
      EXPECT_EQ(contacts.size(), sign * gap < 0 ? 0u : 1u) << sign << ", " << gap;
    }
}

TEST(CellContact, CellsOfOneBodyTouch) {
  // A clamp whose jaws are half a thousandth apart.
  constexpr double Gap = 0.5e-3;
  const Soup clamp =
      Prism({{0, 0}, {3, 0}, {3, 1}, {1, 1}, {1, 1 + Gap}, {3, 1 + Gap}, {3, 2}, {0, 2}}, 0, 1.5);
  const zul::SharedPtr<QORPolyBody> body = MakeSolid(clamp);
  QORPolyBodyCellContactOperator finder(Options(QORGetDefaultTolerance(), nullptr));
  ASSERT_EQ(finder.ComputeContacts(*body, nullptr, 7), S_OK);
  const CellContacts contacts = ContactScene::GetContacts(finder);
  ASSERT_EQ(contacts.size(), 1u);
  for (const int side : {0, 1}) {
    EXPECT_EQ(contacts[0].Cells[side].Tag, 7);
    EXPECT_EQ(contacts[0].Cells[side].Cell->GetBody(), body.get());
    // The jaws face each other for x from 1 to 3 over a height of 1.5, which makes an area of 3.
    EXPECT_NEAR(GetArea(contacts[0].Geos[side]), 3, 0.01);
  }
  const zul::SharedPtr<QORPolyBody> box = MakeSolid(Box({0, 0, 0}, {1, 1, 1}));
  // Neighbouring faces of a body share an edge, but that is no contact. The empty result also
  // shows that the clamp's contact is gone from the operator.
  ASSERT_EQ(finder.ComputeContacts(*box, nullptr, 0), S_OK);
  EXPECT_TRUE(ContactScene::GetContacts(finder).empty());
}

TEST(CellContact, MeshesStandInTheFrameOfTheCaller) {
  const QORMathTransformation motion(QORMathVector(10, 20, 30));
  ContactScene scene;
  // The first box is modelled at the origin and moved, the second is modelled where it stands;
  // they meet at z = 31. Whole numbers allow the exact comparison below.
  scene.Add(MakeSolid(Box({0, 0, 0}, {1, 1, 1})), motion);
  scene.Add(MakeSolid(Box({10, 20, 31}, {11, 21, 32})), {});
  CellContacts contacts;
  ASSERT_EQ(scene.Compute(contacts), S_OK);
  ASSERT_EQ(contacts.size(), 1u);
  for (const int side : {0, 1}) {
    for (const QORMathPoint& p : ToSoup(*contacts[0].Geos[side].Overlaps[0].Mesh).points) EXPECT_EQ(p.z, 31);
    for (const QORPolyCellPoint& point : contacts[0].Geos[side].Points)
      EXPECT_EQ(GetPosition(point).z, side == 0 ? 1 : 31) << "points stand in the frame of their body";
  }
}

TEST(CellContact, OneThreadFindsTheSameAsMany) {
  Random random(3);
  ContactScene scene;
  for (int i = 0; i < 30; ++i) {
    // Whole coordinates in five layers make many faces and edges coincide, which gives the threads
    // plenty to find.
    const QORMathPoint low(UniformInt(random, 0, 3), UniformInt(random, 0, 3), i % 5);
    scene.Add(Box(low, low + QORMathVector(1, UniformInt(random, 1, 2), 1)));
  }
  scene.options.SetCellType(Options::Edges | Options::Faces);
  scene.options.SetContactType(Options::Curves | Options::Overlaps);
  QORPolyBodyCellContactOperator finder(scene.options);
  ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
  const std::string many = Describe(ContactScene::GetContacts(finder));
  // Guards against the comparisons below passing on two texts with next to nothing in them.
  EXPECT_GT(many.size(), 1000u);
  {
    const Poly::ThreadLimit one(1);
    CellContacts contacts;
    ASSERT_GE(scene.Compute(contacts), 0);
    EXPECT_EQ(Describe(contacts), many);
  }
  // An operator forgets what it has found before.
  const std::vector<QORPolyBodyOperandInfo> operands = scene.GetOperands();
  // A single operand is valid input with nothing to touch, unlike an empty list, which is refused.
  ASSERT_GE(finder.ComputeContacts(std::span(operands).first(1)), 0);
  EXPECT_TRUE(ContactScene::GetContacts(finder).empty());
  ASSERT_GE(finder.ComputeContacts(operands), 0);
  EXPECT_EQ(Describe(ContactScene::GetContacts(finder)), many);
}

TEST(CellContact, BadInputIsRefused) {
  ContactScene scene = MakeStack(0, 0);
  QORPolyBodyCellContactOperator finder(scene.options);
  std::vector<QORPolyBodyOperandInfo> operands = scene.GetOperands();
  // This run must succeed first, so that the operator holds contacts which the failing run below
  // has to clear.
  ASSERT_EQ(finder.ComputeContacts(operands), S_OK);
  // Tags must differ between operands, since they tell a caller which body a cell belongs to.
  operands[1].tag = operands[0].tag;
  EXPECT_EQ(finder.ComputeContacts(operands), E_FAIL);
  EXPECT_TRUE(ContactScene::GetContacts(finder).empty());
  operands[1] = {nullptr, nullptr, 5};
  EXPECT_LT(finder.ComputeContacts(operands), 0);
  EXPECT_EQ(finder.ComputeContacts({}), E_FAIL);
  // The setter takes these values without complaint; the error comes from the computation. NaN
  // needs care because every ordered comparison with it is false, so a test for negative values
  // lets it through.
  for (const double tolerance : {-1.0, HUGE_VAL, std::nan("")}) {
    scene.options.SetContactTolerance(tolerance);
    EXPECT_EQ(QORPolyBodyCellContactOperator(scene.options).ComputeContacts(scene.GetOperands()),
              E_INVALIDARG);
  }
  const QORPolyBodyCellContactOperator moved = std::move(finder);
  // An operator whose content was moved away must still answer a call, with an error.
  EXPECT_EQ(finder.ComputeContacts(scene.GetOperands()), E_FAIL);
}

TEST(CellContact, FilterSwitches) {
  QORPolyBodyCellContactFilter filter;
  EXPECT_TRUE(filter.DoKeepBorder(1, 1) && filter.DoKeepBorder(1, 2) && filter.DoKeepBorder(2, 7) &&
              filter.DoKeepFull(1) && filter.DoKeepFull(2));
  // Dimension 3 has no switch, so setting it has no effect and asking for it, in either position,
  // gives false.
  filter.SetKeepBorder(3, 1, true);
  EXPECT_FALSE(filter.DoKeepBorder(3, 1) || filter.DoKeepBorder(1, 3) || filter.DoKeepFull(3));
  // For a first argument of 2 the second one does not matter: set with 7, the switch is also off
  // when asked with 1. The switches for 1 keep their values.
  filter.SetKeepBorder(2, 7, false);
  EXPECT_FALSE(filter.DoKeepBorder(2, 1));
  EXPECT_TRUE(filter.DoKeepBorder(1, 1) && filter.DoKeepBorder(1, 2) && filter.DoKeepFull(1));

  // An assignment leaves the filter alone, a copy takes it along.
  Options first(QORGetDefaultTolerance(), nullptr), second = first;
  first.SetFilter(filter);
  first.SetContactTolerance(0.5);
  second = first;
  // The tolerance reads back with the resolution added, here 0.5 plus that of the default
  // tolerance, and assignment does carry it over.
  EXPECT_EQ(second.GetContactTolerance(), 0.5 + QORGetDefaultTolerance().GetResolution());
  EXPECT_TRUE(second.GetFilter().DoKeepBorder(2, 1));
  EXPECT_FALSE(Options(first).GetFilter().DoKeepBorder(2, 1));
}

namespace {

/// Keeps what it hears where the test can see it.
class Recorder final : public QORIPolyCellContactJsonReplay {
 public:
  HRESULT Replay() override { return E_NOTIMPL; }
  HRESULT RecordInputs(std::span<const QORPolyBodyOperandInfo> operands, const Options&) override {
    heard += "inputs " + std::to_string(operands.size()) + ' ';
    return S_OK;
  }
  HRESULT RecordContacts(std::span<const CellContact> contacts) override {
    heard += "contacts " + std::to_string(contacts.size()) + ' ';
    return S_OK;
  }
  HRESULT RecordImprint(const QORPolyBody* body) override {
    heard += "imprint " + std::to_string(body->GetVolumes().size()) + ' ';
    return S_OK;
  }

  // Static because the recorders are made through the factory function below, so the test has no
  // instance to ask. The text grows across recorders.
  static inline std::string heard;
};

}  // namespace

// The function is looked up by its name as a string, so it needs C linkage, which keeps the name
// unchanged, and must be exported from the program.
extern "C" QOR_EXPORT QORIPolyCellContactJsonReplay* NewCellContactRecorder() { return new Recorder; }

TEST(CellContact, ARecorderHearsOfItsRuns) {
  // The destructor switches recording off even when a failed ASSERT leaves the test early, so
  // later tests run without it.
  struct Recording {
    Recording() { PolyJSON::Replay::SetRecordLevel(1); }
    ~Recording() { PolyJSON::Replay::SetRecordLevel(0); }
  } recording;
  EXPECT_STREQ(QORIPolyCellContactJsonReplay::GetName(), "QORPolyBodyCellContact");
  // An empty library stands for this program.
  PolyJSON::Replay::SetDllMethodInfo(QORIPolyCellContactJsonReplay::GetName(),
                                     {"", "NewCellContactRecorder"});
  CellContacts contacts;
  ASSERT_EQ(MakeStack(5, 0).Compute(contacts), S_OK);
  const ContactScene scene = MakeStack(0, 0);
  QORPolyBodyCellContactOperator finder(scene.options);
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
  ASSERT_GE(finder.ComputeImprint(body, nullptr), 0);
  ContactScene::GetContacts(finder);
  // The first scene, with its boxes far apart, gives "inputs 2 contacts 0". For the second, the
  // contact is heard after the imprint because contacts are recorded when they are fetched, not
  // when they are computed. The imprint has a volume for each of the two boxes.
  EXPECT_EQ(Recorder::heard, "inputs 2 contacts 0 inputs 2 imprint 2 contacts 1 ");
}
