#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <optional>
#include <sstream>

#include "QORZULProgressBar.h"
#include "RoutingPlan.h"

using namespace test;

namespace {

using Router = QORPoly2DOrthogonalRouting;

void ExpectLine(Router& router, unsigned id, const Points& expected) {
  const Points line = Polylines(router, id)[id - 1];
  ASSERT_EQ(line.size(), expected.size());
  for (std::size_t k = 0; k < line.size(); ++k) {
    EXPECT_NEAR(line[k].x, expected[k].x, 1e-9) << "point " << k;
    EXPECT_NEAR(line[k].y, expected[k].y, 1e-9) << "point " << k;
  }
}

/// Two boxes of 20 x 20 that face each other over a channel 10 wide, in a larger area.
struct Facing : testing::Test {
  Facing() {
    router.AddBox(1, QORMathBox2D({10, 20}, {30, 40}), {});
    router.AddBox(2, QORMathBox2D({40, 20}, {60, 40}), {});
  }
  /// Joins the right side of the first box at height a to the left side of the second at height b.
  void Join(unsigned id, double a, double b, Routing::PortBehavior behavior = Routing::Fixed,
            double width = 0, double height = 0) {
    router.AddPort(2 * id, 1, Routing::Right, behavior, width, height, (a - 20) / 20);
    router.AddPort(2 * id + 1, 2, Routing::Left, behavior, width, height, (40 - b) / 20);
    ASSERT_EQ(router.AddConnector(id, 2 * id, 2 * id + 1), S_OK);
  }
  Router router{QORMathBox2D({0, 0}, {70, 60}), 1};
};

}  // namespace

TEST(Router, RefusesWhatItCannotKeep) {
  Router router(QORMathBox2D({0, 0}, {100, 50}), 1);
  const QORMathBox2D box({10, 10}, {20, 20});
  const double nan = std::nan("");

  EXPECT_EQ(router.RemoveBox(0), E_INVALIDARG);
  EXPECT_EQ(router.ActivateBox(0, 0), E_INVALIDARG);
  EXPECT_EQ(router.AddBox(7, box, {}), S_OK);
  EXPECT_EQ(router.AddBox(7, QORMathBox2D({0, 0}, {1, 1}), {}), E_INVALIDARG);
  EXPECT_EQ(router.AddBox(8, QORMathBox2D(), {}), E_INVALIDARG);
  QORMathBox2D broken = box;
  broken.xmax = nan;
  EXPECT_EQ(router.MoveBox(7, broken), E_INVALIDARG);
  QORMathBox2D kept;
  EXPECT_EQ(router.GetBox(7u, kept), S_OK);
  EXPECT_EQ(kept.xmax, 20);
  router.ActivateAllBoxes(0);
  EXPECT_TRUE(router.IsBoxActivated(0));
  EXPECT_FALSE(router.IsBoxActivated(7));

  EXPECT_EQ(router.AddPort(0, 7, Routing::AnySide, Routing::Fixed, 0, 0, 0.5), E_INVALIDARG);
  EXPECT_EQ(router.AddPort(1, 9, Routing::Left, Routing::Fixed, 0, 0, 0.5), E_INVALIDARG);
  for (const double point : {nan, -0.1, 1.1})
    EXPECT_EQ(router.AddPort(1, 7, Routing::Left, Routing::Fixed, 0, 0, point), E_INVALIDARG);
  EXPECT_EQ(router.AddPort(1, 7, Routing::AnySide, Routing::Fixed, 0, 0, 0.5), S_OK);
  QORPoly2DOrthogonalRoutingPort* port = nullptr;
  ASSERT_EQ(router.GetPort(1, port), S_OK);
  EXPECT_EQ(port->GetBehavior(), Routing::Free);

  router.AddPort(2, 7, Routing::Right, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(3, 7, Routing::Top, Routing::Preferred, 0, 0, 0.5);
  router.AddPort(4, 7, Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
  EXPECT_EQ(router.AddConnector(1, 2, 2), E_INVALIDARG);
  EXPECT_EQ(router.AddConnector(1, 2, 5), E_INVALIDARG);
  EXPECT_EQ(router.AddConnector(1, 2, 3), S_OK);
  EXPECT_EQ(router.AddConnector(1, 2, 4), E_INVALIDARG);  // the id is taken
  EXPECT_EQ(router.AddConnector(2, 4, 3), E_INVALIDARG);  // a preferred port takes one connector only
  EXPECT_EQ(router.AddConnector(2, 2, 4), S_OK);
  EXPECT_EQ(router.ModifyPortBehavior(2, Routing::Preferred), E_INVALIDARG);
  EXPECT_EQ(router.ModifyPortBoxSide(2, Routing::AnySide), E_INVALIDARG);
  EXPECT_EQ(router.ModifyPortBehavior(2, Routing::Fixed), S_OK);

  // A port that goes and comes back is still the one that the connector names.
  EXPECT_EQ(router.RemovePort(3), S_OK);
  EXPECT_EQ(router.AddPort(3, 7, Routing::Top, Routing::Preferred, 0, 0, 0.5), S_OK);
  EXPECT_EQ(router.AddConnector(3, 4, 3), E_INVALIDARG);
  EXPECT_EQ(router.RemoveConnector(1), S_OK);
  EXPECT_EQ(router.AddConnector(3, 4, 3), S_OK);
}

// The side is 10 long, and the tolerance 1e-5.
TEST(Router, PointsBelongToTheSideUnlessTheyMeanNothing) {
  constexpr double Rounded = 5e-7, Outside = 5e-6;
  struct Situation {
    Routing::BoxSide side;
    Routing::PortBehavior behavior;
    double point;
    std::optional<double> kept;
  };
  const Situation situations[] = {
      {Routing::Right, Routing::Fixed, 1 + Rounded, 1},  {Routing::Right, Routing::Preferred, -Rounded, 0},
      {Routing::Right, Routing::Fixed, 1 + Outside, {}}, {Routing::Right, Routing::Preferred, -Outside, {}},
      {Routing::Right, Routing::Free, -1, -1},           {Routing::AnySide, Routing::Fixed, 7, 7},
      {Routing::Right, Routing::Free, std::nan(""), {}}, {Routing::AnySide, Routing::Fixed, INFINITY, {}}};
  for (const auto& [side, behavior, point, kept] : situations) {
    SCOPED_TRACE(testing::Message() << side << ' ' << behavior << ' ' << point);
    Router router(QORMathBox2D({0, 0}, {100, 50}), 1);
    router.AddBox(1, QORMathBox2D({10, 10}, {20, 20}), {});
    EXPECT_EQ(router.AddPort(1, 1, side, behavior, 0, 0, point), kept ? S_OK : E_INVALIDARG);
    router.AddPort(2, 1, side, behavior, 0, 0, 0.5);
    EXPECT_EQ(router.ModifyPortPoint(2, point), kept ? S_OK : E_INVALIDARG);
    QORPoly2DOrthogonalRoutingPort* port = nullptr;
    ASSERT_EQ(router.GetPort(2, port), S_OK);
    EXPECT_EQ(port->GetPoint(), kept.value_or(0.5));
  }

  // A port that becomes fixed needs a point first.
  Router router(QORMathBox2D({0, 0}, {100, 50}), 1);
  router.AddBox(1, QORMathBox2D({10, 10}, {20, 20}), {});
  router.AddPort(1, 1, Routing::Right, Routing::Free, 0, 0, -1);
  router.AddPort(2, 1, Routing::AnySide, Routing::Fixed, 0, 0, -1);
  for (const HRESULT expected : {E_INVALIDARG, S_OK}) {
    EXPECT_EQ(router.ModifyPortBehavior(1, Routing::Fixed), expected);
    EXPECT_EQ(router.ModifyPortBoxSide(2, Routing::Right), expected);
    for (const unsigned port : {1, 2}) router.ModifyPortPoint(port, 0.5);
  }
}

TEST_F(Facing, ComputesOnlyWhatChanged) {
  Join(1, 30, 30);
  QORPoly2DRoutingConnector* connector = nullptr;
  EXPECT_EQ(router.GetConnector(1, connector), E_NOTIMPL);
  EXPECT_EQ(router.GetNodeValue(0, 0, 0), -1);
  EXPECT_EQ(router.Compute(Routing::GroupedConnectors), S_OK);
  EXPECT_EQ(router.Compute(Routing::GroupedConnectors), S_FALSE);
  EXPECT_EQ(router.Compute(Routing::SpacedConnectors), S_OK);
  ASSERT_EQ(router.GetConnector(1, connector), S_OK);
  EXPECT_EQ(connector->GetComputeMode(), Routing::SpacedConnectors);
  EXPECT_NEAR(router.GetNodeValue(3, 2, 0), 10, 1e-4);  // in front of the start, from the middle of its box
  EXPECT_NEAR(router.GetNodeValue(4, 2, 0), 20, 1e-4);
  EXPECT_EQ(router.GetNodeValue(3, 2, 1), -1);

  // What the caller holds outlives its router's changes.
  router.RemoveConnector(1);
  EXPECT_EQ(connector->GetNbPoints(), 2);
  EXPECT_EQ(connector->GetIntersections(0), nullptr);
  connector->Release();
}

TEST_F(Facing, EveryChangeIsDrawnOnce) {
  router.AddBox(3, QORMathBox2D({33, 25}, {37, 35}), {});
  Join(1, 30, 30);
  router.Compute(Routing::SpacedConnectors);
  EXPECT_EQ(Polylines(router, 1)[0].size(), 6u);
  router.ActivateBox(3, 0);
  EXPECT_EQ(Polylines(router, 1)[0].size(), 6u);  // as drawn before
  router.Compute(Routing::SpacedConnectors);
  ExpectLine(router, 1, {{30, 30}, {40, 30}});

  const std::function<void()> changes[] = {
      [&] { router.ActivateAllBoxes(1); },
      [&] { router.ActivateBox(3, 0); },
      [&] { router.SetTolerance(1e-4); },
      [&] { router.SetMinimalDistanceBetweenConnectors(3); },
      [&] { router.SetMinimalDistanceBetweenConnectorsAndBoxes(2); },
      [&] { router.GroupTogetherParallelConnections(1); },
      [&] {
        router.AddBox(4, QORMathBox2D({62, 1}, {64, 3}), {});
      },
      [&] {
        router.MoveBox(4, QORMathBox2D({62, 1}, {64, 4}));
      },
      [&] {
        router.ChangeBoxCorners(4, {1, 1, 1, 1, 1, 1, 1, 1});
      },
      [&] { router.AddPort(9, 4, Routing::Left, Routing::Fixed, 0, 0, 0.5); },
      [&] { router.ModifyPortPoint(9, 0.25); },
      [&] { router.ModifyPortBehavior(9, Routing::Preferred); },
      [&] { router.ModifyPortBoxSide(9, Routing::Top); },
      [&] { router.RemovePort(9); },
      [&] { router.RemoveBox(4); },
      [&] { router.RemoveConnector(1); }};
  for (const auto& change : changes) {
    change();
    EXPECT_EQ(router.Compute(Routing::SpacedConnectors), S_OK) << "change " << &change - changes;
    EXPECT_EQ(router.Compute(Routing::SpacedConnectors), S_FALSE) << "change " << &change - changes;
  }
}

TEST(Router, CutsThePlaneAlongBoxEdges) {
  Router router(QORMathBox2D({0, 0}, {10, 10}), 1);
  router.AddBox(1, QORMathBox2D({4, 5}, {20, 8}), {});
  router.AddBox(2, QORMathBox2D({4.000005, 1}, {6, 2}), {});  // nearly in line with the first
  Router::GridXIterator column(router);
  EXPECT_TRUE(column.End());
  router.Compute(Routing::AroundBoxes);
  std::vector<double> x, y;
  for (column.Begin(); !column.End(); ++column) x.push_back(column.Get());
  for (Router::GridYIterator line(router); !line.End(); ++line) y.push_back(line.Get());
  EXPECT_EQ(x, (std::vector<double>{-1, 0, 4, 6, 10, 11}));
  EXPECT_EQ(y, (std::vector<double>{-1, 0, 1, 2, 5, 8, 10, 11}));
}

TEST_F(Facing, PortsDecideTheShape) {
  Join(1, 35, 35);
  Join(2, 30, 25);
  for (auto mode :
       {Routing::CrossBoxes, Routing::AroundBoxes, Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    ExpectLine(router, 1, {{30, 35}, {40, 35}});
    ExpectLine(router, 2, {{30, 30}, {35, 30}, {35, 25}, {40, 25}});
  }
}

// Some of their heights differ in the last digit.
TEST_F(Facing, LevelPortsAreJoinedStraight) {
  for (unsigned k = 1; k < 6; ++k) {
    router.AddPort(2 * k, 1, Routing::Right, Routing::Fixed, 0, 0, k / 6.0);
    router.AddPort(2 * k + 1, 2, Routing::Left, Routing::Fixed, 0, 0, 1 - k / 6.0);
    router.AddConnector(k, 2 * k, 2 * k + 1);
  }
  for (auto mode :
       {Routing::CrossBoxes, Routing::AroundBoxes, Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    for (const Points& line : Polylines(router, 5)) EXPECT_EQ(line.size(), 2u);
  }
}

// The third box cuts the free channel into three columns. Of the equal ways the last one counts, and what it
// costs is told for each cell on it.
TEST(Router, EqualWaysBendLate) {
  Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
  router.AddBox(1, QORMathBox2D({10, 10}, {20, 30}), {});
  router.AddBox(2, QORMathBox2D({80, 60}, {90, 70}), {});
  router.AddBox(3, QORMathBox2D({40, 85}, {50, 95}), {});
  router.AddPort(1, 1, Routing::Right, Routing::Fixed, 0, 0, 0.9);
  router.AddPort(2, 2, Routing::Left, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  for (auto mode : {Routing::CrossBoxes, Routing::AroundBoxes, Routing::GroupedConnectors}) {
    router.Compute(mode);
    QORPoly2DRoutingConnector* connector = nullptr;
    ASSERT_EQ(router.GetConnector(1, connector), S_OK);
    using Step = std::array<double, 3>;  // column, row and cost
    std::vector<Step> steps;
    QORPoly2DRouteIterator* cell = connector->GetRouteIterator();
    for (cell->Begin(); !cell->End(); cell->Next()) {
      const int column = cell->GetCellColumn(), row = cell->GetCellRow();
      steps.push_back(
          {double(column), double(row), std::round(1000 * router.GetNodeValue(column, row, 0)) / 1000});
    }
    connector->Release();
    EXPECT_EQ(steps,
              (std::vector<Step>{
                  {2, 2, -1}, {3, 2, 5}, {4, 2, 25}, {5, 2, 35}, {5, 3, 55}, {5, 4, 85}, {6, 4, 115}}));
  }
}

TEST(Router, TheBendOfAUClearsBothPorts) {
  for (const unsigned start : {1, 2}) {
    Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
    router.AddBox(1, QORMathBox2D({10, 40}, {20, 70}), {});
    router.AddBox(2, QORMathBox2D({80, 40}, {90, 60}), {});
    for (const unsigned box : {1, 2}) router.AddPort(box, box, Routing::Top, Routing::Fixed, 0, 3, 0.5);
    router.AddConnector(1, start, 3 - start);
    router.Compute(Routing::SpacedConnectors);
    EXPECT_NEAR(Polylines(router, 1)[0][1].y, 76, 1e-9);
  }
}

// The connector's horizontal line moves up beside the third box, so its vertical one has to pass between two.
// Spaced, it turns below that box, in the middle of the room that its distance from there leaves.
TEST(Router, ALineFitsBetweenTheBoxesBesideItsNeighbours) {
  Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
  router.AddBox(1, QORMathBox2D({60, 10}, {70, 20}), {});
  router.AddBox(2, QORMathBox2D({40, 80}, {45, 90}), {});
  router.AddBox(3, QORMathBox2D({72, 40}, {80, 60}), {});
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(5);
  router.AddPort(1, 2, Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(2, 1, Routing::Right, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  router.Compute(Routing::AroundBoxes);
  ExpectLine(router, 1, {{42.5, 80}, {42.5, 50}, {71, 50}, {71, 15}, {70, 15}});
  router.Compute(Routing::SpacedConnectors);
  ExpectLine(router, 1, {{42.5, 80}, {42.5, 27.5}, {75, 27.5}, {75, 15}, {70, 15}});
}

// Parallel lines are spread over their channel, or packed in its middle; where there is no room they move
// together.
TEST_F(Facing, LinesShareTheirChannel) {
  for (int k = 0; k < 4; ++k) Join(k + 1, 38 - k, 24 - k);
  const auto middles = [&] {
    std::vector<double> x;
    for (const Points& line : Polylines(router, 4)) x.push_back(std::round(line[1].x * 1e6) / 1e6);
    return x;
  };
  router.Compute(Routing::GroupedConnectors);
  EXPECT_EQ(middles(), (std::vector<double>{38, 36, 34, 32}));
  router.GroupTogetherParallelConnections(1);
  router.SetMinimalDistanceBetweenConnectors(1);
  router.Compute(Routing::SpacedConnectors);
  EXPECT_EQ(middles(), (std::vector<double>{36.5, 35.5, 34.5, 33.5}));
  router.SetMinimalDistanceBetweenConnectors(5);
  router.Compute(Routing::GroupedConnectors);
  EXPECT_EQ(middles(), (std::vector<double>{38, 36, 34, 32}));
}

// Straight lines between free ports share the height of the sides when they cannot have their distances.
TEST_F(Facing, StraightLinesShareANarrowChannel) {
  for (const unsigned id : {1, 2, 3}) Join(id, 30, 30, Routing::Free);
  router.SetMinimalDistanceBetweenConnectors(9);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    std::set<double> heights;
    for (const Points& line : Polylines(router, 3)) {
      ASSERT_EQ(line.size(), 2u);
      heights.insert(std::round(line[0].y * 1e6) / 1e6);
    }
    EXPECT_EQ(heights, (std::set<double>{25, 30, 35}));
  }
}

// Four lines that overlap one after the other, but never more than two at one height: these two have room.
TEST(Router, LinesLeaveACrowd) {
  Router router(QORMathBox2D({0, 0}, {430, 300}), 1);
  router.AddBox(1, QORMathBox2D({50, 20}, {150, 280}), {});
  router.AddBox(2, QORMathBox2D({180, 20}, {280, 280}), {});
  constexpr double Heights[][2] = {{60, 190}, {110, 80}, {210, 230}, {140, 260}};
  for (unsigned k = 0; k < 4; ++k) {
    router.AddPort(2 * k + 1, 1, Routing::Right, Routing::Fixed, 0, 0, (Heights[k][0] - 20) / 260);
    router.AddPort(2 * k + 2, 2, Routing::Left, Routing::Fixed, 0, 0, (280 - Heights[k][1]) / 260);
    router.AddConnector(k + 1, 2 * k + 1, 2 * k + 2);
  }
  router.SetMinimalDistanceBetweenConnectors(10);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(10);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    const std::vector<Points> lines = Polylines(router, 4);
    for (const Points& line : lines) {
      ASSERT_EQ(line.size(), 4u);
      EXPECT_NEAR(std::abs(line[1].x - 165), 5, 1e-9);
    }
    // Those that overlap lie on different sides.
    EXPECT_GT(std::abs(lines[0][1].x - lines[1][1].x), 9);
    EXPECT_GT(std::abs(lines[0][1].x - lines[3][1].x), 9);
    EXPECT_GT(std::abs(lines[2][1].x - lines[3][1].x), 9);
  }
}

// One connector leaves where another one arrives on the opposite side; the first has to clear a box.
TEST_F(Facing, LinesOfFacingPortsDoNotLieOnEachOther) {
  router.AddBox(3, QORMathBox2D({20, 5}, {34, 15}), {});
  Join(1, 38, 30);
  router.AddPort(4, 1, Routing::Right, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(5, 3, Routing::Right, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(2, 4, 5);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    const std::vector<Points> lines = Polylines(router, 2);
    EXPECT_LT(lines[1][1].x, lines[0][1].x);
  }
}

// A connector runs straight to the point where another one leaves; only it can end beside that.
TEST_F(Facing, AStraightLineEndsBesideAnother) {
  for (const auto behavior : {Routing::Preferred, Routing::Free})
    for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
      Router router(QORMathBox2D({0, 0}, {70, 60}), 1);
      router.SetMinimalDistanceBetweenConnectors(2);
      router.AddBox(1, QORMathBox2D({10, 20}, {30, 40}), {});
      router.AddBox(2, QORMathBox2D({40, 20}, {60, 40}), {});
      router.AddPort(1, 1, Routing::Right, Routing::Fixed, 0, 0, 0.5);
      router.AddPort(2, 2, Routing::Left, behavior, 0, 0, 0.5);
      router.AddPort(3, 2, Routing::Left, Routing::Fixed, 0, 0, 0.5);
      router.AddPort(4, 1, Routing::Top, Routing::Fixed, 0, 0, 0.5);
      router.AddConnector(1, 1, 2);
      router.AddConnector(2, 3, 4);
      router.Compute(mode);
      const Points line = Polylines(router, 2)[0];
      ASSERT_EQ(line.size(), 4u);
      EXPECT_GE(std::abs(line[3].y - 30), 1);
      double point = 0;
      Routing::BoxSide side;
      router.GetPortLocation(2, point, side);
      EXPECT_NEAR(40 - 20 * point, line[3].y, 1e-9);
    }
}

// The second connector goes around the start of the first one, and then between two boxes. It would keep its
// distance from one of them further down, but only beyond the first connector.
TEST(Router, ALineNearABoxStaysOnItsSideOfAnother) {
  Router router(QORMathBox2D({0, 0}, {200, 200}), 1);
  router.AddBox(1, QORMathBox2D({35, 30}, {70, 60}), {});
  router.AddBox(2, QORMathBox2D({125, 120}, {160, 155}), {});
  router.AddBox(3, QORMathBox2D({50, 130}, {80, 170}), {});
  router.AddPort(1, 2, Routing::Left, Routing::Free, 0, 0, 0.3);
  router.AddPort(2, 1, Routing::Bottom, Routing::Fixed, 0, 0, 0.3);
  router.AddPort(3, 2, Routing::Right, Routing::Preferred, 0, 0, 0.6);
  router.AddPort(4, 1, Routing::Right, Routing::Free, 0, 0, 0.3);
  router.AddConnector(1, 1, 2);
  router.AddConnector(2, 3, 4);
  router.SetMinimalDistanceBetweenConnectors(8);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(10);
  router.Compute(Routing::GroupedConnectors);
  const std::vector<Points> lines = Polylines(router, 2);
  ASSERT_EQ(lines[1].size(), 8u);
  EXPECT_GT(lines[1][4].y, lines[0][0].y);
}

// All want to leave and to arrive at the same points. Whichever of the two boxes stands higher, they run side
// by side.
TEST(Router, ConnectorsBetweenTwoBoxesDoNotCross) {
  constexpr double Distance = 4, Exact = 1e-4;
  for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors})
    for (const double rise : {-60, 0, 60}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", rise " << rise);
      Router router(QORMathBox2D({0, -100}, {100, 100}), 1);
      router.SetMinimalDistanceBetweenConnectors(Distance);
      router.AddBox(1, QORMathBox2D({10, 0}, {30, 20}), {});
      router.AddBox(2, QORMathBox2D({60, rise}, {80, rise + 20}), {});
      for (const unsigned id : {1, 2, 3}) {
        router.AddPort(id, 1, Routing::Right, Routing::Preferred, 0, 0, 0.5);
        router.AddPort(id + 3, 2, Routing::Left, Routing::Preferred, 0, 0, 0.5);
        router.AddConnector(id, id, id + 3);
      }
      router.Compute(mode);
      const std::vector<Points> lines = Polylines(router, 3);
      for (const int k : {1, 2}) {
        // One order at both ends, and the way between them as long: lines that crossed would lose that.
        const double start = lines[k].front().y - lines[k - 1].front().y;
        const double end = lines[k].back().y - lines[k - 1].back().y;
        EXPECT_GT(start * end, 0);
        EXPECT_GT(std::min(std::abs(start), std::abs(end)), Distance - Exact);
        if (rise != 0) {
          EXPECT_LT((lines[k][1].x - lines[k - 1][1].x) * start * rise, 0);
        }
      }
    }
}

// Preferred ports nearer to each other than lines want to be: these leave in the order of the ports.
TEST_F(Facing, CrowdedPortsKeepTheirOrder) {
  router.SetMinimalDistanceBetweenConnectors(4);
  for (unsigned k = 0; k < 9; ++k) {
    router.AddPort(2 * k, 1, Routing::Left, Routing::Preferred, 0, 0, 1 - 0.1 * (k + 1));
    router.AddPort(2 * k + 1, 2, Routing::Right, Routing::Preferred, 0, 0, 0.1 * (k + 1));
    router.AddConnector(k + 1, 2 * k, 2 * k + 1);
  }
  for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    const std::vector<Points> lines = Polylines(router, 9);
    for (unsigned k = 1; k < 9; ++k) EXPECT_GT(lines[k][0].y - lines[k - 1][0].y, 0.5) << "connector " << k;
  }
}

// Nor do they lose their room to boxes far away whose sides are nearly in line with their point, or to a
// rounding error of the latter.
TEST_F(Facing, PreferredPortsAtOnePointAreMetApart) {
  router.SetMinimalDistanceBetweenConnectors(4);
  router.AddBox(3, QORMathBox2D({64, 30.01}, {68, 35}), {});
  router.AddBox(4, QORMathBox2D({64, 25}, {68, 29.99}), {});
  for (const unsigned id : {1, 2}) {
    router.AddPort(id, 1, Routing::Left, Routing::Preferred, 0, 0, id == 1 ? 0.5 : 0.7 - 0.2);
    router.AddPort(id + 2, 2, id == 1 ? Routing::Top : Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
    router.AddConnector(id, id, id + 2);
  }
  for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    const std::vector<Points> lines = Polylines(router, 2);
    EXPECT_GE(lines[0][0].y - lines[1][0].y, 4 - 1e-9);
  }
}

// A way around a box runs beside it: at the distance that is asked for boxes, and after the straight stretch
// of its port.
TEST_F(Facing, LinesStayOffBoxes) {
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(2);
  router.AddPort(1, 1, Routing::Top, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(2, 2, Routing::Top, Routing::Fixed, 0, 3, 0.5);
  router.AddConnector(1, 1, 2);
  router.Compute(Routing::AroundBoxes);
  ExpectLine(router, 1, {{20, 40}, {20, 42}, {50, 42}, {50, 40}});
  router.Compute(Routing::GroupedConnectors);
  ExpectLine(router, 1, {{20, 40}, {20, 46}, {50, 46}, {50, 40}});
}

// Two connectors side by side through one cell: their places in its order, and points drawn apart.
TEST_F(Facing, SharedCellsKeepAnOrder) {
  Join(1, 25, 25);
  Join(2, 35, 35);
  router.Compute(Routing::GroupedConnectors);
  const double apart = 0.0005 * (72 + 62);
  for (int k = 0; k < 2; ++k) {
    QORPoly2DRoutingConnector* connector = nullptr;
    ASSERT_EQ(router.GetConnector(k + 1, connector), S_OK);
    QORPoly2DRouteIterator* cell = connector->GetRouteIterator();
    EXPECT_EQ(cell->GetFirstTrack(), -1);  // in the box
    cell->Next();
    EXPECT_EQ(cell->GetCellColumn(), 3);
    EXPECT_EQ(cell->GetCellRow(), 2);
    EXPECT_EQ(cell->GetFirstTrack(), k);
    EXPECT_EQ(cell->GetSecondTrack(), k + 1);
    EXPECT_NEAR(cell->GetCellCenter().y, 30 - apart * (1 - k), 1e-12);
    // Both connectors run to the right, nearly level.
    EXPECT_NEAR(cell->GetLeftPoint().y - cell->GetCellCenter().y, 0.002, 1e-6);
    EXPECT_NEAR(cell->GetRightPoint().y - cell->GetCellCenter().y, -0.002, 1e-6);
    cell->Next();
    cell->Next();
    EXPECT_TRUE(cell->End());
    EXPECT_EQ(cell->GetCellColumn(), -1);
    connector->Release();
  }
}

// A connector that ends in a cell leaves those that pass through it without numbers there.
TEST_F(Facing, CellsWithEndsKeepNoOrder) {
  router.AddBox(3, QORMathBox2D({33, 20}, {37, 40}), {});
  router.ActivateBox(3, 0);
  Join(1, 35, 35);
  router.AddPort(4, 1, Routing::Right, Routing::Fixed, 0, 0, 0.25);
  router.AddPort(5, 3, Routing::Left, Routing::Fixed, 0, 0, 0.75);
  router.AddConnector(2, 4, 5);
  router.Compute(Routing::GroupedConnectors);
  QORPoly2DRoutingConnector* connector = nullptr;
  ASSERT_EQ(router.GetConnector(1, connector), S_OK);
  std::vector<int> tracks;
  QORPoly2DRouteIterator* cell = connector->GetRouteIterator();
  for (cell->Begin(); !cell->End(); cell->Next()) tracks.push_back(cell->GetSecondTrack());
  EXPECT_EQ(tracks, (std::vector<int>{-1, 2, -1, 1, -1}));
  connector->Release();
}

// A box from the bottom to the top of the drawing area leaves a way only once that has been widened around
// it.
TEST(Router, AWiderAreaLetsConnectorsPassAround) {
  struct WideRouter : Router {
    using Router::Router;
    using Router::UpdateRootBox;
  };
  for (const bool isWide : {false, true}) {
    WideRouter router(QORMathBox2D({0, 0}, {100, 40}), 1);
    const QORMathBox2D wall({45, 0}, {55, 40});
    router.AddBox(1, QORMathBox2D({5, 15}, {15, 25}), {});
    router.AddBox(2, QORMathBox2D({85, 15}, {95, 25}), {});
    router.AddBox(3, wall, {});
    if (isWide) router.UpdateRootBox(wall);
    router.AddPort(1, 1, Routing::Right, Routing::Fixed, 0, 0, 0.5);
    router.AddPort(2, 2, Routing::Left, Routing::Fixed, 0, 0, 0.5);
    router.AddConnector(1, 1, 2);
    router.Compute(Routing::AroundBoxes);
    QORPoly2DRoutingConnector* connector = nullptr;
    EXPECT_EQ(router.GetConnector(1, connector), isWide ? S_OK : E_NOTIMPL);
    if (connector) connector->Release();
  }
}

// The numbers are those of the caller's plan, to whichever side it leans.
TEST(Router, TracksCountFromTheEast) {
  for (double shift : {-5, 5})
    for (double rise : {-5, 5}) {
      Router router(QORMathBox2D({shift - 5, rise}, {shift + 45, rise + 60}), 1);
      router.AddBox(1, QORMathBox2D({10, 20}, {30, 25}), {});
      router.AddBox(2, QORMathBox2D({10, 35}, {30, 40}), {});
      for (int k = 0; k < 2; ++k) {
        router.AddPort(2 * k, 1, Routing::Top, Routing::Fixed, 0, 0, 0.25 + 0.5 * k);
        router.AddPort(2 * k + 1, 2, Routing::Bottom, Routing::Fixed, 0, 0, 0.75 - 0.5 * k);
        router.AddConnector(k, 2 * k, 2 * k + 1);
      }
      router.Compute(Routing::GroupedConnectors);
      for (int k = 0; k < 2; ++k) {
        QORPoly2DRoutingConnector* connector = nullptr;
        ASSERT_EQ(router.GetConnector(k, connector), S_OK);
        QORPoly2DRouteIterator* cell = connector->GetRouteIterator();
        cell->Next();
        EXPECT_EQ(std::pair(cell->GetCellColumn(), cell->GetCellRow()), std::pair(2, 3));
        EXPECT_EQ(std::pair(cell->GetFirstTrack(), cell->GetSecondTrack()), std::pair(k, k + 1));
        connector->Release();
      }
    }
}

TEST_F(Facing, PortsThatMayMove) {
  router.SetMinimalDistanceBetweenConnectors(2);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(0.25);
  router.ChangeBoxCorners(2, {0, 0, 0, 0, 4, 4, 0, 0});
  router.AddPort(1, 1, Routing::Top, Routing::Preferred, 0, 0, 0.25);
  router.AddPort(2, 2, Routing::Top, Routing::Free, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  router.AddPort(3, 0, Routing::AnySide, Routing::Free, 0, 0, 0.5);  // on the border of the drawing area
  router.AddPort(4, 2, Routing::Right, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(2, 3, 4);
  router.AddPort(5, 2, Routing::AnySide, Routing::Free, 0, 0, 0.1);  // without connector
  router.Compute(Routing::AroundBoxes);
  ExpectLine(router, 1, {{25, 40}, {25, 40.25}, {44.25, 40.25}, {44.25, 40}});
  ExpectLine(router, 2, {{70, 30}, {60, 30}});
  using Location = std::pair<double, Routing::BoxSide>;
  const auto locate = [&](unsigned port) {
    Location location;
    router.GetPortLocation(port, location.first, location.second);
    return location;
  };
  EXPECT_EQ(locate(3), Location(0.5, Routing::Right));
  EXPECT_EQ(locate(5), Location(0.5, Routing::Left));
  router.ModifyPortPoint(3, 0.75);
  EXPECT_EQ(locate(3), Location(0.75, Routing::Right));
}

// Around the other side of the lower box the way would be half as long again.
TEST(Router, TheShortestWayDecidesOnTheSide) {
  Router router(QORMathBox2D({0, 0}, {24, 24}), 1);
  router.AddBox(1, QORMathBox2D({8, 6}, {14, 11}), {});
  router.AddBox(2, QORMathBox2D({6, 3}, {10, 5}), {});
  router.AddPort(1, 1, Routing::Top, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(2, 2, Routing::AnySide, Routing::Free, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(0);
  router.Compute(Routing::AroundBoxes);
  ExpectLine(router, 1, {{11, 11}, {8, 11}, {8, 5}});
}

// To the left and up is as short, but leads between two boxes that are nearly in line.
TEST(Router, AWayLeadsWhereItKeepsItsDistance) {
  Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
  router.AddBox(1, QORMathBox2D({10, 10}, {30, 20}), {});
  router.AddBox(2, QORMathBox2D({50, 10}, {70, 20}), {});
  router.AddBox(3, QORMathBox2D({11, 40}, {31, 50}), {});
  for (const unsigned port : {2, 3}) router.AddPort(port, port, Routing::AnySide, Routing::Free, 0, 0, 0.5);
  router.AddConnector(1, 2, 3);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(3);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    ExpectLine(router, 1, {{53, 20}, {53, 43}, {31, 43}});
  }
}

// To the right and up is as short. But a line keeps off the lower end of the right side as well, so it would
// turn up in the narrow gap beside the second box.
TEST(Router, AWayHeedsThatLinesKeepOffTheEndsOfAPort) {
  Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
  const Routing::CornerLimits corners{1, 1, 1, 1, 1, 1, 1, 1};
  router.AddBox(1, QORMathBox2D({10, 10}, {30, 20}), corners);
  router.AddBox(2, QORMathBox2D({40, 9}, {60, 19}), corners);
  router.AddBox(3, QORMathBox2D({39, 60}, {59, 70}), corners);
  for (const unsigned port : {1, 3}) router.AddPort(port, port, Routing::AnySide, Routing::Free, 0, 0, 0.5);
  router.AddConnector(1, 1, 3);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(3);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    ExpectLine(router, 1, {{26, 20}, {26, 64}, {39, 64}});
  }
}

// The way passes the third box on its left and the fourth one on its right. Both are in line but for a slit,
// so it steps aside between them.
TEST(Router, ALineStepsAsideBeforeASlit) {
  Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
  router.AddBox(1, QORMathBox2D({60, 0}, {80, 10}), {});
  router.AddBox(2, QORMathBox2D({45, 85}, {65, 95}), {});
  router.AddBox(3, QORMathBox2D({51, 25}, {90, 30}), {});
  router.AddBox(4, QORMathBox2D({10, 40}, {50, 50}), {});
  router.AddPort(1, 1, Routing::Top, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(2, 2, Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(3);
  for (auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    const Points line = Polylines(router, 1)[0];
    ASSERT_EQ(line.size(), 6u);
    EXPECT_LE(line[2].x, 48);
    EXPECT_GE(line[3].y, 33);
    EXPECT_LE(line[3].y, 37);
    EXPECT_EQ(line[4].x, 55);
  }
}

/// The line from the right side of a box of 100 by 60 to the left side of the last one, with another box
/// between them. `startAt` and `endAt` tell where its ports lie.
Points LinePastABox(Routing::ConnectorComputeMode mode, bool isTurned, const QORMathBox2D& middle,
                    double startAt, const QORMathBox2D& last, double endAt) {
  Router router(QORMathBox2D({-500, -500}, {1000, 1000}), 1);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(10);
  router.AddBox(1, QORMathBox2D({0, 0}, {100, 60}), {});
  router.AddBox(2, middle, {});
  router.AddBox(3, last, {});
  router.AddPort(1, 1, Routing::Right, Routing::Fixed, 0, 0, startAt);
  router.AddPort(2, 3, Routing::Left, Routing::Fixed, 0, 0, endAt);
  router.AddConnector(1, isTurned ? 2 : 1, isTurned ? 1 : 2);
  router.Compute(mode);
  return Polylines(router, 1)[0];
}

TEST(Router, ALineKeepsOffABoxInLineWithItsPort) {
  for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors})
    for (const bool isTurned : {false, true}) {
      // The middle box leaves the port of the last one no room for a line that runs straight into it. The
      // line keeps its distance from the middle box and steps aside at the port.
      const Points aside = LinePastABox(mode, isTurned, QORMathBox2D({200, 0}, {320, 60}), 0.5,
                                        QORMathBox2D({420, 40}, {520, 100}), 0.6);
      ASSERT_EQ(aside.size(), 6u);
      EXPECT_GE(aside[2].y, 70);
      const double step = aside[isTurned ? 1 : 4].x;
      EXPECT_GE(step, 330);
      EXPECT_LE(step, 410);

      // Straight on from its port the line would come too near to the middle box. It turns off before that.
      const Points off = LinePastABox(mode, isTurned, QORMathBox2D({260, -20}, {320, 20}), 0.4,
                                      QORMathBox2D({800, 100}, {900, 160}), 0.5);
      ASSERT_EQ(off.size(), 4u);
      EXPECT_LE(off[1].x, 250);
    }
}

// The line can turn down only behind the lower box, and until there it would lie on the side of the upper
// one.
TEST(Router, ALineLeavesTheSideOfABoxInLineWithItsPort) {
  Router router(QORMathBox2D({-500, -500}, {1000, 1000}), 1);
  router.SetMinimalDistanceBetweenConnectors(5);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(5);
  router.AddBox(1, QORMathBox2D({0, 150}, {30, 240}), {});
  router.AddBox(2, QORMathBox2D({180, 160}, {210, 180}), {});
  router.AddBox(3, QORMathBox2D({150, 0}, {180, 20}), {});
  router.AddBox(4, QORMathBox2D({320, 0}, {360, 20}), {});
  router.AddPort(1, 1, Routing::Right, Routing::Fixed, 0, 0, 1.0 / 9);
  router.AddPort(2, 4, Routing::Left, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(1, 1, 2);
  for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
    router.Compute(mode);
    ExpectLine(router, 1, {{30, 160}, {175, 160}, {175, 155}, {185, 155}, {185, 10}, {320, 10}});
  }
}

// Between boxes that leave it less than its distance, a line might turn in a circle only to come to the other
// side of its row, and cross itself there or go on beside where it came from.
TEST(Router, NoLineTurnsInACircle) {
  struct Situation {
    std::vector<QORMathBox2D> boxes;
    double boxDistance;
    std::array<Plan::Port, 4> ports;
    Points expected;  // of the second connector
  };
  constexpr auto Fixed = Routing::Fixed;
  const Situation situations[] = {{{{{30, 210}, {70, 230}},
                                    {{80, 140}, {140, 200}},
                                    {{90, 220}, {180, 280}},
                                    {{250, 230}, {260, 250}},
                                    {{40, 250}, {50, 270}}},
                                   11,
                                   {{{5, Routing::Right, Fixed, 0.3},
                                     {4, Routing::Top, Fixed, 0.5},
                                     {1, Routing::Bottom, Fixed, 0.5},
                                     {4, Routing::Right, Fixed, 0.4}}},
                                   {{50, 210}, {50, 205}, {271, 205}, {271, 238}, {260, 238}}},
                                  {{{{160, 160}, {230, 250}},
                                    {{50, 160}, {90, 250}},
                                    {{50, 270}, {70, 290}},
                                    {{240, 200}, {270, 230}},
                                    {{110, 250}, {200, 260}},
                                    {{100, 30}, {180, 60}},
                                    {{50, 130}, {90, 140}}},
                                   8,
                                   {{{2, Routing::Bottom, Fixed, 0.6},
                                     {6, Routing::Top, Fixed, 0.9},
                                     {3, Routing::Bottom, Fixed, 0.6},
                                     {4, Routing::Right, Fixed, 0.1}}},
                                   {{62, 270}, {62, 265}, {278, 265}, {278, 203}, {270, 203}}}};
  for (const Situation& situation : situations) {
    Plan plan;
    plan.boxes = situation.boxes;
    plan.boxes.insert(plan.boxes.begin(), QORMathBox2D({-50, -50}, {440, 440}));
    plan.ports.assign(situation.ports.begin(), situation.ports.end());
    plan.connectors = {{1, 2}, {3, 4}};
    Router router(plan.boxes[0], 1);
    plan.Fill(router);
    router.SetMinimalDistanceBetweenConnectors(7);
    router.SetMinimalDistanceBetweenConnectorsAndBoxes(situation.boxDistance);
    router.Compute(Routing::GroupedConnectors);
    ExpectLine(router, 2, situation.expected);
  }
}

// The line with a single bend comes a little nearer to a box than it should, wherever a third one lies. That
// is worth neither a step nor a way once round the box.
TEST(Router, ALineTakesALittleLessRoom) {
  struct Situation {
    QORMathBox2D from, to, other;
    Routing::BoxSide toSide;
    Points expected;
  };
  const QORMathBox2D from({95, 300}, {155, 320}), to({60, 60}, {120, 80});
  const Points down{{95, 310}, {90, 310}, {90, 80}};
  const Situation situations[] = {{from, to, QORMathBox2D({0, 0}, {1, 1}), Routing::Top, down},
                                  {from, to, QORMathBox2D({300, 180}, {360, 200}), Routing::Top, down},
                                  {QORMathBox2D({200, 65}, {220, 115}),
                                   QORMathBox2D({100, 99}, {116, 109}),
                                   QORMathBox2D({0, 0}, {1, 1}),
                                   Routing::Bottom,
                                   {{200, 90}, {108, 90}, {108, 99}}}};
  for (const Situation& situation : situations)
    for (const auto mode : {Routing::SpacedConnectors, Routing::GroupedConnectors}) {
      Router router(QORMathBox2D({0, 0}, {500, 400}), 1);
      router.AddBox(1, situation.from, {});
      router.AddBox(2, situation.to, {});
      router.AddBox(3, situation.other, {});
      router.AddPort(1, 1, Routing::Left, Routing::Fixed, 0, 0, 0.5);
      router.AddPort(2, 2, situation.toSide, Routing::Fixed, 0, 0, 0.5);
      router.AddConnector(1, 1, 2);
      router.SetMinimalDistanceBetweenConnectorsAndBoxes(10);
      router.Compute(mode);
      ExpectLine(router, 1, situation.expected);
    }
}

// Nor is it worth a step that the port may move.
TEST(Router, ALineToAPortThatMayMoveTakesLessRoomToo) {
  for (const auto behavior : {Routing::Fixed, Routing::Preferred, Routing::Free})
    for (const bool isTurned : {false, true}) {
      Router router(QORMathBox2D({0, 0}, {100, 100}), 1);
      router.AddBox(1, QORMathBox2D({50, 50}, {65, 60}), {});
      router.AddBox(2, QORMathBox2D({55, 70}, {70, 80}), {});
      router.AddPort(1, 1, Routing::Top, Routing::Fixed, 0, 0, 11.0 / 15);
      router.AddPort(2, 2, Routing::Left, behavior, 0, 0, 0.1);
      router.AddConnector(1, isTurned ? 2 : 1, isTurned ? 1 : 2);
      router.SetMinimalDistanceBetweenConnectorsAndBoxes(5);
      router.Compute(Routing::SpacedConnectors);
      EXPECT_EQ(Polylines(router, 1)[0].size(), 3u) << behavior << isTurned;
    }
}

// Two connectors and a port without one share a point, so far from the origin that coordinates are rounded to
// a part of the distance between lines.
TEST(Router, LinesFarFromTheOriginFindTheirPlaces) {
  Router router(QORMathBox2D({0, 0}, {15200000, 11800000}), 1);
  router.AddBox(1, QORMathBox2D({13400000, 7200000}, {14400000, 7750000}), {});
  router.AddBox(2, QORMathBox2D({11600000, 4600000}, {12600000, 5150000}), {});
  router.AddBox(3, QORMathBox2D({6200000, 9800000}, {7200000, 10350000}), {});
  router.SetMinimalDistanceBetweenConnectors(1e-6);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(200);
  router.AddPort(1, 1, Routing::Bottom, Routing::Fixed, 0, 0, 0.85);
  for (const unsigned id : {1, 2}) {
    router.AddPort(2 * id, 1, Routing::Bottom, Routing::Preferred, 0, 0, 0.85);
    router.AddPort(2 * id + 1, id + 1, id == 1 ? Routing::Left : Routing::AnySide, Routing::Free, 0, 0, 0.65);
    router.AddConnector(id, 2 * id, 2 * id + 1);
  }
  EXPECT_EQ(router.Compute(Routing::GroupedConnectors), S_OK);
  for (const Points& line : Polylines(router, 2)) EXPECT_GE(line.size(), 2u);
}

// The first connector cuts the area in two. The second has to cross it, and the third keeps no order either.
TEST_F(Facing, OrderEndsWithTheFirstCrossing) {
  struct Progress : QORZULProgressBar {
    int SetProgress(double value, double, int, const char*) override { return told.push_back(value), 0; }
    std::vector<double> told;
  } progress;
  router.SetProgressBar(&progress);
  router.AddPort(10, 0, Routing::Top, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(11, 0, Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(1, 10, 11);
  Join(2, 25, 25);
  router.AddPort(12, 1, Routing::Left, Routing::Fixed, 0, 0, 0.5);
  router.AddPort(13, 1, Routing::Top, Routing::Fixed, 0, 0, 0.5);
  router.AddConnector(3, 12, 13);
  router.Compute(Routing::GroupedConnectors);
  for (unsigned id : {1, 2, 3}) {
    QORPoly2DRoutingConnector* connector = nullptr;
    ASSERT_EQ(router.GetConnector(id, connector), S_OK);
    EXPECT_EQ(connector->GetComputeMode(), id == 1 ? Routing::GroupedConnectors : Routing::SpacedConnectors);
    connector->Release();
  }
  EXPECT_EQ(progress.told, (std::vector<double>{25, 50, 75, 100}));
}

// The first connector closes the channel between the two boxes. The second one goes around it, unless that is
// more than five times as far as across.
TEST(Router, OrderedConnectorsDoNotWindThroughTheDrawing) {
  for (const double top : {48, 52}) {
    Router router(QORMathBox2D({0, -300}, {70, 320}), 1);
    router.AddBox(1, QORMathBox2D({10, 20}, {30, 40}), {});
    router.AddBox(2, QORMathBox2D({40, 20}, {60, 40}), {});
    router.AddBox(3, QORMathBox2D({33, 45}, {37, top}), {});
    router.AddBox(4, QORMathBox2D({33, -290}, {37, 10}), {});
    router.AddPort(1, 3, Routing::Bottom, Routing::Fixed, 0, 0, 0.5);
    router.AddPort(2, 4, Routing::Top, Routing::Fixed, 0, 0, 0.5);
    router.AddPort(3, 1, Routing::Right, Routing::Fixed, 0, 0, 0.5);
    router.AddPort(4, 2, Routing::Left, Routing::Fixed, 0, 0, 0.5);
    router.AddConnector(1, 1, 2);
    router.AddConnector(2, 3, 4);
    router.Compute(Routing::GroupedConnectors);
    QORPoly2DRoutingConnector* connector = nullptr;
    ASSERT_EQ(router.GetConnector(2, connector), S_OK);
    EXPECT_EQ(connector->GetComputeMode(), top < 50 ? Routing::GroupedConnectors : Routing::SpacedConnectors);
    EXPECT_EQ(connector->GetNbPoints() > 2, top < 50);
    connector->Release();
  }
}

TEST_F(Facing, RecorderGetsTheSameProblem) {
  Router recorder(QORMathBox2D({0, 0}, {70, 60}), 1);
  router.RemoveBox(1), router.RemoveBox(2);
  router.SetRecorder(&recorder);
  router.AddBox(1, QORMathBox2D({10, 20}, {30, 40}), {});
  router.AddBox(2, QORMathBox2D({50, 20}, {60, 40}), {});
  router.MoveBox(2, QORMathBox2D({40, 20}, {60, 40}));
  Join(1, 30, 30);
  router.ModifyPortPoint(3, 0.75);
  router.Compute(Routing::AroundBoxes);
  ExpectLine(recorder, 1, {{30, 30}, {35, 30}, {35, 25}, {40, 25}});
}

TEST(Router, DumpsTheProblem) {
  Router router(QORMathBox2D({0, 0}, {100, 50}), 1);
  router.SetTolerance(0.5);
  router.SetMinimalDistanceBetweenConnectors(2);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(3);
  router.GroupTogetherParallelConnections(7);
  router.AddBox(4, QORMathBox2D({10, 20}, {30, 40}), {1, 2, 3, 4, 5, 6, 7, 8});
  router.AddPort(5, 4, Routing::AnySide, Routing::Fixed, 1, 2, 0.25);
  router.AddPort(6, 4, Routing::Bottom, Routing::Preferred, 0, 0, 0.5);
  router.AddConnector(9, 6, 5);
  router.ActivateBox(4, 0);
  const std::string file = testing::TempDir() + "routing_dump.txt";
  router.Dump(file.c_str(), Routing::SpacedConnectors);
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  std::remove(file.c_str());
  EXPECT_EQ(text.str(),
            "// Tolerances:\n\nTolerance = 0.5\nDistanceBetweenConnectors = 2\n"
            "DistanceBetweenConnectorsAndBoxes = 3\nGroupTogetherParallelConnections = 1\n\n"
            "// Boxes:\n\n"
            "Activated = 1\nId = 0\nBoxCorners = 0\nBox = 0 100 0 50\n\n"
            "Activated = 0\nId = 4\nBoxCorners = 1 2 3 4 5 6 7 8\nBox = 10 30 20 40\n\n"
            "\n// Ports:\n\n"
            "BoxSide = 4\nPortBehavior = 2\nWidth = 1\nHeight = 2\nPoint = 0.25\nId = 5\nBoxId = 4\n\n"
            "BoxSide = 3\nPortBehavior = 1\nWidth = 0\nHeight = 0\nPoint = 0.5\nId = 6\nBoxId = 4\n\n"
            "\n// Connectors:\n\n"
            "Id = 9\nPortId1 = 6\nPortId2 = 5\n\n"
            "\n\n// Computation mode:\n\nMode = 2\n");
}
