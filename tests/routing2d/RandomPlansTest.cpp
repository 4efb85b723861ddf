#include <gtest/gtest.h>

#include "QORPoly2DRoutingConnectorIntersections.h"
#include "RoutingPlan.h"

using namespace test;

namespace {

bool RunsThrough(QORMathPoint2D a, QORMathPoint2D b, const QORMathBox2D& box) {
  constexpr double Touching = 1e-7;
  const QORMathBox2D segment(a, b);
  return segment.xmin < box.xmax - Touching && segment.xmax > box.xmin + Touching &&
         segment.ymin < box.ymax - Touching && segment.ymax > box.ymin + Touching;
}

bool IsHorizontal(const Points& line, std::size_t segment) { return line[segment].y == line[segment - 1].y; }

/// The plane cut along all box edges, with one more ring of cells, for searches of the most simple kind.
class Lattice {
 public:
  Lattice(const Plan& plan, const std::vector<bool>& active) : _plan(plan) {
    std::set<double> lines[2];
    for (const QORMathBox2D& box : plan.boxes)
      lines[0].insert({box.xmin, box.xmax}), lines[1].insert({box.ymin, box.ymax});
    for (int axis : {0, 1}) {
      lines[axis].insert({*lines[axis].begin() - 1, *lines[axis].rbegin() + 1});
      _at[axis].assign(lines[axis].begin(), lines[axis].end());
    }
    const QORMathBox2D& root = plan.boxes[0];
    for (std::size_t i = 1; i < _at[0].size(); ++i)
      for (std::size_t j = 1; j < _at[1].size(); ++j) {
        const QORMathPoint2D middle((_at[0][i - 1] + _at[0][i]) / 2, (_at[1][j - 1] + _at[1][j]) / 2);
        int count = !RunsThrough(middle, middle, root);
        for (std::size_t k = 1; k < plan.boxes.size(); ++k)
          count += active[k] && RunsThrough(middle, middle, plan.boxes[k]);
        _nbBoxes.push_back(count);
      }
  }

  /// Whether free cells lead from in front of one fixed port to in front of the other.
  bool CanReach(int startPort, int endPort, bool throughBoxes) const {
    int front[2];
    for (int end = 0; end < 2; ++end) {
      const Plan::Port& port = _plan.ports[(end ? endPort : startPort) - 1];
      const QORMathPoint2D point = _plan.PointOf(port.box, port.side, port.point);
      constexpr QORMathVector2D Out[] = {{-1e-6, 0}, {1e-6, 0}, {0, 1e-6}, {0, -1e-6}};
      front[end] = CellAt(point + Out[port.side]);
      const bool isOpen = (throughBoxes && end) || _nbBoxes[front[end]] == 0;
      if (!isOpen || _nbBoxes[CellAt(point + Out[port.side] * -1)] > 1) return false;
    }
    const int count = static_cast<int>(_nbBoxes.size()), rows = Rows();
    std::vector<bool> isSeen(count);
    std::vector<int> open{front[0]};
    while (!open.empty()) {
      const int cell = open.back(), row = cell % rows;
      open.pop_back();
      if (cell == front[1]) return true;
      for (const int next : {cell + rows, cell - rows, row + 1 < rows ? cell + 1 : -1, row ? cell - 1 : -1})
        if (next >= 0 && next < count && !isSeen[next] && (throughBoxes || _nbBoxes[next] == 0))
          isSeen[next] = true, open.push_back(next);
    }
    return false;
  }

 private:
  int Rows() const { return static_cast<int>(_at[1].size()) - 1; }
  int CellAt(QORMathPoint2D point) const {
    const auto find = [&](int axis) {
      return static_cast<int>(std::ranges::upper_bound(_at[axis], point[axis]) - _at[axis].begin()) - 1;
    };
    return find(0) * Rows() + find(1);
  }

  const Plan& _plan;
  std::vector<double> _at[2];
  std::vector<int> _nbBoxes;  ///< that cover each cell; the outside of the drawing counts as one
};

/// What an orthogonal line costs: its length, and a little for each bend, which decides between equal
/// lengths.
constexpr double Bend = 1e-5;

/// The least cost of a line between two fixed ports that may touch boxes, found by a plain flood along box
/// edges and through the ports. Directions are 0 east, 1 north, 2 west, 3 south.
double LeastCost(const Plan& plan, const Plan::Port& start, const Plan::Port& end) {
  const QORMathPoint2D from = plan.PointOf(start.box, start.side, start.point),
                       to = plan.PointOf(end.box, end.side, end.point);
  std::set<double> at[2] = {{from.x, to.x}, {from.y, to.y}};
  for (const QORMathBox2D& box : plan.boxes)
    at[0].insert({box.xmin, box.xmax}), at[1].insert({box.ymin, box.ymax});
  constexpr int Out[] = {2, 0, 1, 3};  // of a box's left, right, top and bottom side
  using Place = std::tuple<double, double, int>;
  std::map<Place, double> known;
  std::set<std::pair<double, Place>> open{{0, {from.x, from.y, Out[start.side]}}};
  while (!open.empty()) {
    const auto [cost, place] = *open.begin();
    open.erase(open.begin());
    if (!known.try_emplace(place, cost).second) continue;
    const auto [x, y, direction] = place;
    const QORMathPoint2D point(x, y);
    if (point == to && direction == (Out[end.side] ^ 2)) return cost;
    for (const int turned : {direction ^ 1, direction ^ 3}) open.insert({cost + Bend, {x, y, turned}});
    const std::set<double>& lines = at[direction % 2];
    const auto here = lines.find(point[direction % 2]);
    if (direction < 2 ? std::next(here) == lines.end() : here == lines.begin()) continue;
    QORMathPoint2D next = point;
    next[direction % 2] = direction < 2 ? *std::next(here) : *std::prev(here);
    if (std::none_of(plan.boxes.begin() + 1, plan.boxes.end(),
                     [&](const QORMathBox2D& box) { return RunsThrough(point, next, box); }))
      open.insert({cost + point.DistanceTo(next), {next.x, next.y, direction}});
  }
  return std::numeric_limits<double>::infinity();
}

std::vector<Points> Draw(const Plan& plan, int mode, double distance = 0.1) {
  QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
  plan.Fill(router);
  router.SetMinimalDistanceBetweenConnectors(distance);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(distance);
  router.Compute(static_cast<Routing::ConnectorComputeMode>(mode));
  return Polylines(router, plan.connectors.size());
}

/// How far it is from a segment to the next box or parallel segment below and above it. Those count that
/// reach to within `margin` of its ends.
std::array<double, 2> Clearances(const Plan& plan, const std::vector<Points>& lines, const Points& line,
                                 std::size_t segment, double margin) {
  const int along = IsHorizontal(line, segment) ? 0 : 1, across = 1 - along;
  const auto [from, to] = std::minmax({line[segment - 1][along], line[segment][along]});
  const double at = line[segment][across];
  std::array<double, 2> clearances{at, 100 - at};
  const auto see = [&, from = from, to = to](const QORMathBox2D& box) {
    const QORMathPoint2D low(box.xmin, box.ymin), high(box.xmax, box.ymax);
    if (low[along] >= to + margin || high[along] <= from - margin) return;
    if (high[across] <= at)
      clearances[0] = std::min(clearances[0], at - high[across]);
    else
      clearances[1] = std::min(clearances[1], low[across] - at);
  };
  std::for_each(plan.boxes.begin() + 1, plan.boxes.end(), see);
  for (const Points& other : lines)
    for (std::size_t k = 1; k < other.size(); ++k)
      if (&other[k] != &line[segment] && IsHorizontal(other, k) == (along == 0))
        see(QORMathBox2D(other[k - 1], other[k]));
  return clearances;
}

/// Every crossing of two connectors as (segment, other connector, x, y), by connector.
std::vector<std::multiset<std::array<double, 4>>> AllCrossings(const std::vector<Points>& lines) {
  std::vector<std::multiset<std::array<double, 4>>> crossings(lines.size());
  for (std::size_t a = 0; a < lines.size(); ++a)
    for (std::size_t b = 0; b < lines.size(); ++b)
      for (std::size_t i = 1; i < lines[a].size(); ++i)
        for (std::size_t j = 1; j < lines[b].size(); ++j) {
          if (a == b || IsHorizontal(lines[a], i) == IsHorizontal(lines[b], j)) continue;
          const QORMathBox2D p(lines[a][i - 1], lines[a][i]), q(lines[b][j - 1], lines[b][j]);
          if (p.xmin > q.xmax || q.xmin > p.xmax || p.ymin > q.ymax || q.ymin > p.ymax) continue;
          crossings[a].insert({i - 1., b + 1., std::max(p.xmin, q.xmin), std::max(p.ymin, q.ymin)});
        }
  return crossings;
}

/// Expects no crossing among the connectors that tell of their order, and answers how many these are.
int CountOrdered(const Plan& plan) {
  QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
  plan.Fill(router);
  router.Compute(Routing::GroupedConnectors);
  std::vector<Points> lines = Polylines(router, plan.connectors.size());
  int ordered = 0;
  for (std::size_t k = 0; k < lines.size(); ++k) {
    QORPoly2DRoutingConnector* connector = nullptr;
    router.GetConnector(static_cast<unsigned>(k + 1), connector);
    if (connector->GetComputeMode() == Routing::GroupedConnectors)
      ++ordered;
    else
      lines[k].clear();
    connector->Release();
  }
  for (const auto& crossings : AllCrossings(lines)) EXPECT_TRUE(crossings.empty());
  return ordered;
}

/// The seeds of plans that show something rare, and those from 1 to `count`.
std::vector<int> Seeds(std::vector<int> rare, int count) {
  for (int seed = 1; seed <= count; ++seed) rare.push_back(seed);
  return rare;
}

}  // namespace

// Any ports in all modes: the shape of the lines, where they end, and what they run through and cross.
TEST(RandomPlans, LinesRunFromPortToPortAroundBoxes) {
  for (int seed = 1; seed <= Cases(600); ++seed)
    for (int mode = 0; mode < 4; ++mode) {
      SCOPED_TRACE("plan " + std::to_string(seed) + ", mode " + std::to_string(mode));
      Random random(seed);
      Plan plan = RandomPlan(random, 2 + seed % 25, 1 + seed % 17, seed % 2 ? 3 : 0.5, false);
      plan.portWidth = seed % 3, plan.portHeight = seed % 5;  // more than many channels can hold
      QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
      plan.Fill(router);
      ASSERT_EQ(router.Compute(static_cast<Routing::ConnectorComputeMode>(mode)), S_OK);
      const std::vector<Points> lines = Polylines(router, plan.connectors.size());
      const auto crossings = AllCrossings(lines);

      for (std::size_t k = 0; k < lines.size(); ++k) {
        const Points& line = lines[k];
        ASSERT_GE(line.size(), 2u);
        for (std::size_t i = 1; i < line.size(); ++i) {
          ASSERT_NE(line[i].x == line[i - 1].x, line[i].y == line[i - 1].y);
          ASSERT_TRUE(i == 1 || IsHorizontal(line, i) != IsHorizontal(line, i - 1));
          for (std::size_t box = 1; mode > 0 && box < plan.boxes.size(); ++box)
            ASSERT_FALSE(RunsThrough(line[i - 1], line[i], plan.boxes[box])) << "connector " << k + 1;
        }
        for (int end = 0; end < 2; ++end) {
          const int id = end ? plan.connectors[k].second : plan.connectors[k].first;
          const Plan::Port& port = plan.ports[id - 1];
          double point;
          Routing::BoxSide side;
          router.GetPortLocation(id, point, side);
          if (port.side != Routing::AnySide) {
            ASSERT_EQ(side, port.side);
            ASSERT_TRUE(port.behavior != Routing::Fixed || point == port.point);
          }
          ASSERT_LT(plan.PointOf(port.box, side, point).DistanceTo(end ? line.back() : line.front()), 1e-9);
        }

        std::multiset<std::array<double, 4>> told;
        QORPoly2DRoutingConnector* connector = nullptr;
        ASSERT_EQ(router.GetConnector(static_cast<unsigned>(k + 1), connector), S_OK);
        for (int i = 0; i < connector->GetNbSegments(); ++i) {
          QORPoly2DRoutingConnectorIntersections* found = connector->GetIntersections(i);
          if (!found) continue;
          EXPECT_TRUE(found->End());  // The walk has not begun.
          EXPECT_GE(found->GetOtherConnectorId(), 0);
          EXPECT_FALSE(found->End());  // The question has begun it.
          double before = -1;
          for (found->Begin(); !found->End(); found->Next()) {
            const double distance = found->GetPoint().DistanceTo(line[i]);
            EXPECT_GE(distance, before);
            before = distance;
            told.insert(
                {double(i), double(found->GetOtherConnectorId()), found->GetPoint().x, found->GetPoint().y});
          }
          found->Release();
        }
        connector->Release();
        ASSERT_EQ(told, crossings[k]);
      }
    }
}

// Boxes that overlap, touch the border or are switched off: there is a way exactly when free cells lead to
// the end.
TEST(RandomPlans, WayIsFoundWheneverThereIsOne) {
  int found = 0, missing = 0;
  for (int seed = 1; seed <= Cases(500); ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    Plan plan;
    plan.boxes.push_back(QORMathBox2D({0, 0}, {60, 60}));
    std::vector<bool> active{true};
    for (int k = 0; k < 22; ++k) {
      const double x = Uniform(random, 0, 50), y = Uniform(random, 0, 50);
      plan.boxes.push_back(QORMathBox2D({x, y}, {x + Uniform(random, 2, 20), y + Uniform(random, 2, 20)}));
      if (plan.boxes.back().xmax > 60) plan.boxes.back().xmax = 60;
      if (plan.boxes.back().ymax > 60) plan.boxes.back().ymax = 60;
      active.push_back(UniformInt(random, 0, 3) > 0);
    }
    for (int k = 1; k <= 20; ++k)
      plan.ports.push_back({static_cast<unsigned>(k), static_cast<Routing::BoxSide>(UniformInt(random, 0, 3)),
                            Routing::Fixed, Uniform(random, 0.01, 0.99)});
    for (int k = 1; k <= 10; ++k) plan.connectors.push_back({k, k + 10});

    const Lattice lattice(plan, active);
    for (int mode = 0; mode < 4; ++mode) {
      QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
      plan.Fill(router);
      for (unsigned k = 1; k < active.size(); ++k) router.ActivateBox(k, active[k]);
      ASSERT_EQ(router.Compute(static_cast<Routing::ConnectorComputeMode>(mode)), S_OK);
      const std::vector<Points> lines = Polylines(router, plan.connectors.size());
      for (std::size_t k = 0; k < lines.size(); ++k) {
        const bool expected =
            lattice.CanReach(plan.connectors[k].first, plan.connectors[k].second, mode == 0);
        ASSERT_EQ(!lines[k].empty(), expected) << "connector " << k + 1 << ", mode " << mode;
        (expected ? found : missing)++;
        for (std::size_t i = 1; mode > 0 && i < lines[k].size(); ++i)
          for (std::size_t box = 1; box < plan.boxes.size(); ++box)
            ASSERT_FALSE(active[box] && RunsThrough(lines[k][i - 1], lines[k][i], plan.boxes[box]))
                << "mode " << mode;
      }
    }
  }
  EXPECT_GT(std::min(found, missing), (found + missing) / 10);
}

// Lines that nearly touch the boxes are no longer than they must be, and have no bend too many.
TEST(RandomPlans, WaysAreShortest) {
  for (int seed = 1; seed <= Cases(100); ++seed) {
    Random random(seed);
    const Plan plan = RandomPlan(random, 5 + seed % 30, 6, 0.5, true);
    const std::vector<Points> lines = Draw(plan, Routing::AroundBoxes, 1e-9);
    for (std::size_t k = 0; k < lines.size(); ++k) {
      const auto [start, end] = plan.connectors[k];
      ASSERT_NEAR(Length(lines[k]) + static_cast<double>(lines[k].size() - 2) * Bend,
                  LeastCost(plan, plan.ports[start - 1], plan.ports[end - 1]), Bend / 2)
          << "plan " << seed << ", connector " << k + 1;
    }
  }
}

// A box far to the side cuts the cells in front of ports in other places. That changes neither the lengths of
// lines nor their bends.
TEST(RandomPlans, AFarBoxMakesNoLineLonger) {
  for (int seed = 1; seed <= Cases(1000); ++seed) {
    Random random(seed);
    Plan plan = RandomPlan(random, 2 + seed % 5, 1, 6, true);
    plan.boxes[0] = QORMathBox2D({-300, -300}, {500, 500});
    Plan other = plan;
    const double side = Uniform(random, 0, 90);
    other.boxes.push_back(seed % 2 ? QORMathBox2D({300, side}, {340, side + 20})
                                   : QORMathBox2D({side, 300}, {side + 20, 340}));
    for (int mode = 1; mode < 4; ++mode) {
      const Points line = Draw(plan, mode, 3)[0], beside = Draw(other, mode, 3)[0];
      ASSERT_EQ(line.size(), beside.size()) << "plan " << seed << ", mode " << mode;
      ASSERT_NEAR(Length(line), Length(beside), 1e-6) << "plan " << seed << ", mode " << mode;
    }
  }
}

// A title above the drawing that nothing is connected to crosses its middle by a hair.
TEST(RandomPlans, ABoxWithoutConnectorsLeavesTheLinesAlone) {
  for (int seed = 1; seed <= Cases(500); ++seed) {
    Random random(seed);
    Plan plan = RandomPlan(random, 2 + seed % 30, 1 + seed % 13, 0.5, seed % 3 == 0);
    plan.boxes[0].ymax = 120;
    plan.boxes.insert(plan.boxes.begin() + 1, QORMathBox2D({39.9999, 110}, {59.9999, 115}));
    for (Plan::Port& port : plan.ports) ++port.box;
    Plan moved = plan;
    moved.boxes[1] = QORMathBox2D({40.0001, 110}, {60.0001, 115});
    for (int mode = 0; mode < 4; ++mode) {
      const std::vector<Points> lines = Draw(plan, mode), others = Draw(moved, mode);
      for (std::size_t k = 0; k < lines.size(); ++k) {
        ASSERT_EQ(lines[k].size(), others[k].size()) << "plan " << seed << ", mode " << mode;
        for (std::size_t i = 0; i < lines[k].size(); ++i)
          ASSERT_LT(lines[k][i].DistanceTo(others[k][i]), 0.01) << "plan " << seed << ", mode " << mode;
      }
    }
  }
}

// A title in line with the boxes below it leaves their line by a hair, once to each side.
TEST(RandomPlans, SlitsChangeNeitherWaysNorTheirOrder) {
  constexpr double Hair = 1e-4;
  for (int seed = 1; seed <= Cases(200); ++seed) {
    Random random(seed);
    Plan plan;
    plan.boxes = {QORMathBox2D({0, 0}, {100, 110}), QORMathBox2D({35 - Hair, 100}, {60 - Hair, 105})};
    for (double x = 10; x < 90; x += 25)
      for (double y = 10; y < 90; y += 25) plan.boxes.push_back(QORMathBox2D({x, y}, {x + 10, y + 8}));
    for (int k = 0; k < 30; ++k) {
      const unsigned box = UniformInt(random, 2, 17);
      const int side = seed % 2 ? UniformInt(random, 0, 3) : k % 2 ? Routing::Left : Routing::Right;
      plan.ports.push_back(
          {box, static_cast<Routing::BoxSide>(side), Routing::Fixed, UniformInt(random, 1, 9) / 10.0});
      if (k % 2) plan.connectors.push_back({k, k + 1});
    }
    Plan moved = plan;
    moved.boxes[1] = QORMathBox2D({35 + Hair, 100}, {60 + Hair, 105});
    const std::vector<Points> lines = Draw(plan, Routing::SpacedConnectors, 1);
    const std::vector<Points> others = Draw(moved, Routing::SpacedConnectors, 1);
    for (std::size_t k = 0; k < lines.size(); ++k) {
      ASSERT_EQ(lines[k].size(), others[k].size()) << "plan " << seed;
      for (std::size_t i = 0; i < lines[k].size(); ++i)
        ASSERT_LT(lines[k][i].DistanceTo(others[k][i]), 0.01) << "plan " << seed;
    }
  }
}

// Many connectors are searched by several threads, a single one by the caller's.
TEST(RandomPlans, ThreadsChangeNothing) {
  Random random(1);
  const Plan plan = RandomPlan(random, 30, 300, 2, false);
  const std::vector<Points> together = Draw(plan, Routing::AroundBoxes);
  Plan alone = plan;
  for (std::size_t k = 0; k < together.size(); ++k) {
    alone.connectors = {plan.connectors[k]};
    ASSERT_TRUE(Draw(alone, Routing::AroundBoxes)[0] == together[k]) << k;
  }
}

// Ports that can move leave room for an order without crossings.
TEST(RandomPlans, OrderedConnectorsDoNotCross) {
  int ordered = 0;
  for (int seed = 1; seed <= Cases(2000); ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    Plan plan = RandomPlan(random, 3 + seed % 20, 3 + seed % 11, seed % 2 ? 3 : 0.5, false);
    for (Plan::Port& port : plan.ports) port.behavior = Routing::Free;
    ordered += CountOrdered(plan);
  }
  EXPECT_GT(ordered, 5 * Cases(2000) / 2);
}

// Other ports hold their lines, and through these the lines beside them. The rare plans have such chains,
// ways that loop, and connectors that return to the side from which they came.
TEST(RandomPlans, OrderedConnectorsHeedHeldLines) {
  int ordered = 0;
  for (int seed : Seeds({2911, 3701, 3735, 8600, 15181, 16148}, Cases(750)))
    for (bool onlyFixed : {false, true}) {
      SCOPED_TRACE(seed);
      Random random(seed);
      ordered += CountOrdered(RandomPlan(random, 3 + seed % 20, 1 + seed % 14, 4, onlyFixed));
    }
  EXPECT_GT(ordered, 10 * Cases(750));

  // The last port is in line with the bottom of the last box, which leaves no room on that side of its line.
  const Plan plan{
      {QORMathBox2D({0, 0}, {100, 100}), QORMathBox2D({10, 60}, {30, 80}), QORMathBox2D({50, 50}, {70, 60}),
       QORMathBox2D({60, 30}, {80, 40}), QORMathBox2D({20, 30}, {40, 50}), QORMathBox2D({40, 70}, {50, 90})},
      {{2, Routing::Right, Routing::Fixed, 0.75},
       {1, Routing::Top, Routing::Fixed, 0.25},
       {3, Routing::Top, Routing::Fixed, 0.625},
       {1, Routing::Right, Routing::Fixed, 0.5}},
      {{1, 2}, {3, 4}}};
  EXPECT_EQ(CountOrdered(plan), 2);
}

// Wide channels between equal boxes: lines that are not bound by a port keep their distance to all others and
// to boxes.
TEST(RandomPlans, DistancesAreKeptWhereThereIsRoom) {
  constexpr double Distance = 0.25, Exact = 1e-9;
  for (int seed = 1; seed <= Cases(800); ++seed)
    for (int mode = 2; mode < 4; ++mode) {
      Random random(seed);
      Plan plan;
      plan.boxes.push_back(QORMathBox2D({0, 0}, {80, 80}));
      for (double x = 6; x < 80; x += 20)
        for (double y = 6; y < 80; y += 20) plan.boxes.push_back(QORMathBox2D({x, y}, {x + 8, y + 8}));
      std::vector<int> places(16 * 4 * 5);
      for (std::size_t k = 0; k < places.size(); ++k) places[k] = static_cast<int>(k);
      std::shuffle(places.begin(), places.end(), random);
      for (int k = 0; k < 2 * (4 + seed % 12); ++k) {
        plan.ports.push_back(
            {static_cast<unsigned>(1 + places[k] / 20), static_cast<Routing::BoxSide>(places[k] / 5 % 4),
             static_cast<Routing::PortBehavior>(UniformInt(random, 0, 2)), 0.1 + places[k] % 5 * 0.2});
        if (k % 2) plan.connectors.push_back({k, k + 1});
      }
      QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
      plan.Fill(router);
      const double boxDistance = seed % 3 ? Distance : 4 * Distance;
      router.SetMinimalDistanceBetweenConnectors(Distance);
      router.SetMinimalDistanceBetweenConnectorsAndBoxes(boxDistance);
      router.GroupTogetherParallelConnections(seed % 2);
      router.Compute(static_cast<Routing::ConnectorComputeMode>(mode));
      const std::vector<Points> lines = Polylines(router, plan.connectors.size());

      for (std::size_t a = 0; a < lines.size(); ++a)
        for (std::size_t i = 2; i + 1 < lines[a].size(); ++i) {
          const bool isHorizontal = IsHorizontal(lines[a], i);
          const auto roomFor = [&](double distance) {
            QORMathBox2D room(lines[a][i - 1], lines[a][i]);
            (isHorizontal ? room.ymin : room.xmin) -= distance - Exact;
            (isHorizontal ? room.ymax : room.xmax) += distance - Exact;
            return room;
          };
          const QORMathBox2D boxRoom = roomFor(boxDistance), room = roomFor(Distance);
          for (std::size_t box = 1; box < plan.boxes.size(); ++box)
            ASSERT_FALSE(
                RunsThrough({boxRoom.xmin, boxRoom.ymin}, {boxRoom.xmax, boxRoom.ymax}, plan.boxes[box]))
                << "plan " << seed << ", mode " << mode << ", connector " << a + 1;
          for (std::size_t b = 0; b < lines.size(); ++b)
            for (std::size_t j = 1; j < lines[b].size(); ++j)
              ASSERT_FALSE(a != b && IsHorizontal(lines[b], j) == isHorizontal &&
                           RunsThrough(lines[b][j - 1], lines[b][j], room))
                  << "plan " << seed << ", mode " << mode << ", connectors " << a + 1 << " and " << b + 1;
        }
    }
}

// Boxes in line, and ports in the middles of their sides: connectors that do not share a port never share a
// piece, either.
TEST(RandomPlans, ConnectorsBetweenPortsInLineDoNotLieOnEachOther) {
  for (int seed = 1; seed <= Cases(1000); ++seed)
    for (int mode = 2; mode < 4; ++mode) {
      Random random(seed);
      Plan plan;
      plan.boxes.push_back(QORMathBox2D({0, 0}, {100, 100}));
      for (double x = 10; x < 90; x += 25)
        for (double y = 10; y < 90; y += 25) {
          plan.boxes.push_back(QORMathBox2D({x, y}, {x + 10, y + 8}));
          for (const auto side : {Routing::Left, Routing::Right, Routing::Top, Routing::Bottom})
            plan.ports.push_back({static_cast<unsigned>(plan.boxes.size() - 1), side, Routing::Fixed, 0.5});
        }
      for (int k = 0; k < 2 + seed % 15; ++k) {
        const int start = UniformInt(random, 1, 64);
        plan.connectors.push_back({start, (start + UniformInt(random, 4, 59)) % 64 + 1});
      }
      const std::vector<Points> lines = Draw(plan, mode, 0.5);
      for (std::size_t a = 0; a < lines.size(); ++a)
        for (std::size_t b = 0; b < a; ++b) {
          const auto [p, q] = plan.connectors[a];
          const auto [r, s] = plan.connectors[b];
          if (p == r || p == s || q == r || q == s) continue;
          for (std::size_t i = 1; i < lines[a].size(); ++i)
            for (std::size_t j = 1; j < lines[b].size(); ++j) {
              const QORMathBox2D first(lines[a][i - 1], lines[a][i]), second(lines[b][j - 1], lines[b][j]);
              const double width = std::min(first.xmax, second.xmax) - std::max(first.xmin, second.xmin);
              const double height = std::min(first.ymax, second.ymax) - std::max(first.ymin, second.ymin);
              ASSERT_FALSE(std::min(width, height) > -1e-6 && std::max(width, height) > 1e-6)
                  << "plan " << seed << ", mode " << mode << ", connectors " << a + 1 << " and " << b + 1;
            }
        }
    }
}

// Scattered boxes leave slits. A line that is too near to something has no room to spare on its other side,
// and never lies on it.
TEST(RandomPlans, OnlyLinesWithoutRoomAreTooNear) {
  constexpr double Distance = 0.5, Exact = 1e-6;
  // In the rare plans a line that moves draws its neighbour past a box, or rows lie beside ever tighter ones.
  for (int seed : Seeds({9799, 10455, 16472, 18255, 18856, 19632}, Cases(750)))
    for (int mode = 2; mode < 4; ++mode) {
      Random random(seed);
      Plan plan = RandomPlan(random, 3 + seed % 20, 1 + seed % 14, 4, seed % 2 == 0);
      plan.portHeight = seed % 3;
      const std::vector<Points> lines = Draw(plan, mode, Distance);
      for (const Points& line : lines)
        for (std::size_t k = 2; k + 1 < line.size(); ++k) {
          const auto beside = Clearances(plan, lines, line, k, 0),
                     around = Clearances(plan, lines, line, k, Distance);
          ASSERT_GT(std::min(beside[0], beside[1]), 0) << "plan " << seed << ", mode " << mode;
          for (int side : {0, 1})
            ASSERT_TRUE(beside[side] > Distance - Exact ||
                        beside[side] + around[1 - side] < 2 * Distance + Exact)
                << "plan " << seed << ", mode " << mode;
        }
    }
}
