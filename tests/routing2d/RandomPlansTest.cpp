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
struct Lattice {
  explicit Lattice(const Plan& plan) : plan(plan) {
    std::set<double> xs, ys;
    for (const QORMathBox2D& box : plan.boxes)
      xs.insert({box.xmin, box.xmax}), ys.insert({box.ymin, box.ymax});
    xs.insert({*xs.begin() - 1, *xs.rbegin() + 1}), ys.insert({*ys.begin() - 1, *ys.rbegin() + 1});
    x.assign(xs.begin(), xs.end()), y.assign(ys.begin(), ys.end());
  }
  static int Find(const std::vector<double>& lines, double value) {
    return static_cast<int>(std::upper_bound(lines.begin(), lines.end(), value) - lines.begin()) - 1;
  }
  int CellAt(QORMathPoint2D point) const { return Find(x, point.x) * Rows() + Find(y, point.y); }
  int Rows() const { return static_cast<int>(y.size()); }
  int Offset(int direction) const { return std::array{Rows(), 1, -Rows(), -1}[direction]; }
  int DirectionTo(int from, int to) const {
    int direction = 0;
    while (from + Offset(direction) != to) ++direction;
    return direction;
  }

  int CountBoxes(int cell, const std::vector<bool>& active) const {
    const int i = cell / Rows(), j = cell % Rows();
    const QORMathPoint2D middle((x[i] + x[i + 1]) / 2, (y[j] + y[j + 1]) / 2);
    const QORMathBox2D& root = plan.boxes[0];
    int count = middle.x < root.xmin || middle.x > root.xmax || middle.y < root.ymin || middle.y > root.ymax;
    for (std::size_t k = 1; k < plan.boxes.size(); ++k)
      count += active[k] && RunsThrough(middle, middle, plan.boxes[k]);
    return count;
  }
  /// Tells for each cell whether no box covers it.
  std::vector<bool> FindFreeCells() const {
    const std::vector<bool> active(plan.boxes.size(), true);
    std::vector<bool> isFree(x.size() * y.size());
    for (int i = 0; i + 1 < static_cast<int>(x.size()); ++i)
      for (int j = 0; j + 1 < Rows(); ++j) isFree[i * Rows() + j] = CountBoxes(i * Rows() + j, active) == 0;
    return isFree;
  }

  const Plan& plan;
  std::vector<double> x, y;
};

/// Whether free cells lead from in front of one fixed port to in front of the other.
bool CanReach(const Plan& plan, const std::vector<bool>& active, int startPort, int endPort,
              bool throughBoxes) {
  const Lattice lattice(plan);
  int front[2];
  for (int end = 0; end < 2; ++end) {
    const Plan::Port& port = plan.ports[(end ? endPort : startPort) - 1];
    const QORMathPoint2D point = plan.PointOf(port.box, port.side, port.point);
    constexpr QORMathVector2D Out[] = {{-1e-6, 0}, {1e-6, 0}, {0, 1e-6}, {0, -1e-6}};
    front[end] = lattice.CellAt(point + Out[port.side]);
    const bool isOpen = (throughBoxes && end) || lattice.CountBoxes(front[end], active) == 0;
    if (!isOpen || lattice.CountBoxes(lattice.CellAt(point + Out[port.side] * -1), active) > 1) return false;
  }
  std::set<int> seen{front[0]};
  std::vector<int> open{front[0]};
  while (!open.empty()) {
    const int cell = open.back();
    open.pop_back();
    if (cell == front[1]) return true;
    const int i = cell / lattice.Rows(), j = cell % lattice.Rows();
    for (auto [k, l] : {std::pair{i + 1, j}, {i - 1, j}, {i, j + 1}, {i, j - 1}}) {
      const int next = k * lattice.Rows() + l;
      if (k < 0 || l < 0 || k + 1 >= static_cast<int>(lattice.x.size()) || l + 1 >= lattice.Rows()) continue;
      if ((throughBoxes || lattice.CountBoxes(next, active) == 0) && seen.insert(next).second)
        open.push_back(next);
    }
  }
  return false;
}

/// The cells that a connector crosses, numbered as in the lattice.
std::vector<int> CellsOf(QORPoly2DOrthogonalRouting& router, unsigned id, int rows) {
  std::vector<int> cells;
  QORPoly2DRoutingConnector* connector = nullptr;
  router.GetConnector(id, connector);
  QORPoly2DRouteIterator* cell = connector->GetRouteIterator();
  for (cell->Begin(); !cell->End(); cell->Next())
    cells.push_back(cell->GetCellColumn() * rows + cell->GetCellRow());
  connector->Release();
  return cells;
}

/// A way through the cells of a lattice, as far as it has come. Directions are 0 east, 1 north, 2 west, 3
/// south.
struct CellWalk {
  int cell, direction;
  int before = -1;  ///< direction of the line before the last bend
  double length = 0;
  static constexpr double Bend = 1e-5;  ///< decides between equal lengths

  /// A step is as long as the cell that it leaves. It costs nothing where the way turns back to the side from
  /// which it came before its last bend.
  CellWalk Step(const Lattice& lattice, int next) const {
    const int i = cell / lattice.Rows(), j = cell % lattice.Rows();
    const double size = next % 2 ? lattice.y[j + 1] - lattice.y[j] : lattice.x[i + 1] - lattice.x[i];
    CellWalk walk{cell + lattice.Offset(next), next, before, length};
    if (next != direction) walk.before = direction, walk.length += Bend;
    if (next == direction || before < 0 || next != (before ^ 2)) walk.length += size;
    return walk;
  }
};

/// The shortest way around all boxes that begins like this one and ends with the step from the one cell to
/// the other, found by a plain flood.
CellWalk ShortestWalk(const Lattice& lattice, const std::vector<bool>& isFree, const CellWalk& begin,
                      int front, int lastCell) {
  const auto longer = [](const CellWalk& a, const CellWalk& b) { return a.length > b.length; };
  std::priority_queue<CellWalk, std::vector<CellWalk>, decltype(longer)> open(longer);
  std::vector<double> known(isFree.size() * 4 * 5, std::numeric_limits<double>::infinity());
  const auto shortest = [&](const CellWalk& walk) -> double& {
    return known[(walk.cell * 4 + walk.direction) * 5 + walk.before + 1];
  };
  for (open.push(begin); !open.empty();) {
    const CellWalk walk = open.top();
    open.pop();
    if (walk.cell == lastCell) return walk;
    if (walk.length > shortest(walk)) continue;
    for (int next = 0; next < 4; ++next)
      if (const CellWalk step = walk.Step(lattice, next);
          (isFree[step.cell] || (walk.cell == front && step.cell == lastCell)) &&
          step.length < shortest(step)) {
        shortest(step) = step.length;
        open.push(step);
      }
  }
  return begin;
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
  for (int seed = 1; seed <= Cases(1000); ++seed)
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

    for (int mode = 0; mode < 4; ++mode) {
      QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
      plan.Fill(router);
      for (unsigned k = 1; k < active.size(); ++k) router.ActivateBox(k, active[k]);
      ASSERT_EQ(router.Compute(static_cast<Routing::ConnectorComputeMode>(mode)), S_OK);
      const std::vector<Points> lines = Polylines(router, plan.connectors.size());
      for (std::size_t k = 0; k < lines.size(); ++k) {
        const bool expected =
            CanReach(plan, active, plan.connectors[k].first, plan.connectors[k].second, mode == 0);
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

// From the cell in front of its start to its end no connector is longer, or has more bends, than it must.
TEST(RandomPlans, WaysAreShortestFromCellToCell) {
  for (int seed = 1; seed <= Cases(300); ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    const Plan plan = RandomPlan(random, 5 + seed % 30, 6, 0.5, true);
    const Lattice lattice(plan);
    const std::vector<bool> isFree = lattice.FindFreeCells();
    QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
    plan.Fill(router);
    router.Compute(Routing::AroundBoxes);
    for (unsigned id = 1; id <= plan.connectors.size(); ++id) {
      const std::vector<int> cells = CellsOf(router, id, lattice.Rows());
      if (cells.size() < 4) continue;  // between its boxes there is only one
      const auto direction = [&](std::size_t k) { return lattice.DirectionTo(cells[k], cells[k + 1]); };
      CellWalk walk{cells[1], direction(0)};
      const double shortest =
          ShortestWalk(lattice, isFree, walk, cells[cells.size() - 2], cells.back()).length;
      for (std::size_t k = 1; k + 1 < cells.size(); ++k) walk = walk.Step(lattice, direction(k));
      // One bend more on the way can save one in front of the port.
      ASSERT_NEAR(walk.length, shortest, 1.5 * CellWalk::Bend) << "connector " << id;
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
    Plan plan = RandomPlan(random, 3 + seed % 25, 3 + seed % 15, seed % 2 ? 3 : 0.5, false);
    for (Plan::Port& port : plan.ports) port.behavior = Routing::Free;
    ordered += CountOrdered(plan);
  }
  EXPECT_GT(ordered, 5 * Cases(2000) / 2);
}

// Other ports hold their lines, and through these the lines beside them. The rare plans have such chains,
// ways that loop, and connectors that return to the side from which they came.
TEST(RandomPlans, OrderedConnectorsHeedHeldLines) {
  int ordered = 0;
  for (int seed : Seeds({2911, 3701, 3735, 8600, 15181, 16148}, Cases(1500)))
    for (bool onlyFixed : {false, true}) {
      SCOPED_TRACE(seed);
      Random random(seed);
      ordered += CountOrdered(RandomPlan(random, 3 + seed % 20, 1 + seed % 14, 4, onlyFixed));
    }
  EXPECT_GT(ordered, 10 * Cases(1500));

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
  for (int seed : Seeds({9799, 10455, 16472, 18255, 18856, 19632}, Cases(1500)))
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
