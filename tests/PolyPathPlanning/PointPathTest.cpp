#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "Bodies.h"
#include "QORPolyPathPlanning.h"
#include "RandomCases.h"

namespace {

struct Scene {
  std::vector<QORMathBox> boxes;
  QORPolyPathPlanning planner;

  explicit Scene(std::vector<QORMathBox> all) : boxes(std::move(all)) {
    std::vector<zul::SharedPtr<QORPolyBody>> bodies;
    std::vector<QORMathTransformation> placements;
    for (const QORMathBox& box : boxes) {  // each made at the origin and moved to its place
      bodies.push_back(test::MakeBody(test::Box({0, 0, 0}, QORMathPoint() + box.GetDiagonal())));
      placements.emplace_back(box.GetLow().ToVector());
    }
    QORRawCollPV list;
    for (size_t i = 0; i < boxes.size(); ++i) list.Append(bodies[i].get()), list.Append(&placements[i]);
    planner.SetGeometry(list);
  }

  double Distance(const QORMathPoint& p) const {
    double distance = 1e9;
    for (const QORMathBox& box : boxes) {
      const QORMathVector away = {std::max({box.GetLow().x - p.x, p.x - box.GetHigh().x, 0.0}),
                                  std::max({box.GetLow().y - p.y, p.y - box.GetHigh().y, 0.0}),
                                  std::max({box.GetLow().z - p.z, p.z - box.GetHigh().z, 0.0})};
      distance = std::min(distance, away.Norm());
    }
    return distance;
  }

  void ExpectSoundPath(const QORMathPoint& start, const QORMathPoint& target, double tolerance) const {
    QORPolyPathPlanningPath& path = *planner.GetPath();
    path.Begin();
    ASSERT_EQ(path.GetPoint(), start);
    QORMathPoint before = start;
    for (int i = 1; !path.End(); before = path.GetPoint(), ++path, ++i) {
      ASSERT_TRUE(path.GetBox().IsContaining(path.GetPoint()));
      ASSERT_EQ(path.GetBox().Volume() == 0, i % 2 == 0 && path.Size() > 2);  // cells and portals in turn
      for (int k = 0; k <= 100; ++k) {
        const double t = k / 100.0;
        ASSERT_GE(Distance(before * (1 - t) + path.GetPoint() * t), tolerance * (1 - 1e-9));
      }
    }
    ASSERT_EQ(before, target);
  }
};

/// Expects that the last way leads from the start to the target, and keeps away from the walls all along.
template <class Distance>
void ExpectWay(const QORPolyPathPlanning& planner, const QORMathPoint& start, const QORMathPoint& target,
               const Distance& getDistance, double tolerance) {
  QORMathPoint before = start;
  for (const auto& element : *planner.GetPath()) {
    for (double t = 0; t <= 1; t += 0.01)
      ASSERT_GE(getDistance(before * (1 - t) + element.point * t), tolerance * (1 - 1e-9));
    before = element.point;
  }
  ASSERT_EQ(before, target);
}

TEST(PointPath, KeepsItsDistanceAmongRandomBoxes) {
  test::Random random(1);
  const auto point = [&](double size) {
    return QORMathPoint{test::Uniform(random, 0, size), test::Uniform(random, 0, size),
                        test::Uniform(random, 0, size)};
  };
  int found = 0;
  for (int i = 0; i < test::Cases(30); ++i) {
    std::vector<QORMathBox> boxes;
    for (int k = 0; k < 20; ++k) {
      const QORMathPoint low = point(80);
      boxes.push_back({low, low + point(30).ToVector()});
    }
    Scene scene(boxes);
    for (int k = 0; k < 3; ++k) {  // the second and third use what the first explored
      const QORMathPoint start = point(100), target = point(100);
      const HRESULT result = scene.planner.Run(start, target, 1.0);
      const double nearest = std::min(scene.Distance(start), scene.Distance(target));
      if (nearest > 3) {
        ASSERT_EQ(result, S_OK);
      }
      if (result == S_OK && nearest > 0) scene.ExpectSoundPath(start, target, 1.0), ++found;
      if (result != S_OK) {
        ASSERT_EQ(scene.planner.GetPath(), nullptr);
      }
    }
  }
  EXPECT_GT(found, 0);
}

TEST(PointPath, GoesStraightOrTautAroundAPillar) {
  Scene scene({{{40, 40, -500}, {60, 60, 500}}});
  ASSERT_EQ(scene.planner.Run({0, 0, 0}, {100, 0, 0}, 0.5), S_OK);
  EXPECT_NEAR(scene.planner.GetPath()->GetLength(), 100, 1e-6);
  // Over the corner (40 - t, 60 + t) or its mirror image.
  const QORMathPoint start(20, 50, 0), target(80, 50, 100);
  ASSERT_EQ(scene.planner.Run(start, target, 0.5), S_OK);
  scene.ExpectSoundPath(start, target, 0.5);
  const double flat = 2 * std::hypot(19.5, 10.5) + 21;
  EXPECT_NEAR(scene.planner.GetPath()->GetLength(), std::hypot(flat, 100), 1e-3);
}

TEST(PointPath, TellsWhyThereIsNone) {
  // A body's skin is what is in the way; its inside is as free as the outside, but no way leads across.
  Scene scene({{{0, 0, 0}, {10, 10, 10}}});
  const QORMathPoint inside(5, 5, 5), outside(20, 5, 5), near(10.1, 5, 5);
  EXPECT_EQ(scene.planner.Run(outside, inside, 0.5), S_FALSE);
  EXPECT_EQ(scene.planner.Run(inside, {3, 3, 3}, 0.5), S_OK);
  EXPECT_EQ(scene.planner.GetPath()->Size(), 2);
  EXPECT_EQ(scene.planner.GetPath()->Minimize(), E_FAIL);
  EXPECT_EQ(scene.planner.Run(outside, near, 0.5), E_FAIL);
  EXPECT_EQ(scene.planner.Run(outside, near, 0.01), S_OK);
  EXPECT_EQ(scene.planner.Run(outside, {std::nan(""), 0, 0}, 0.5), E_FAIL);
  EXPECT_EQ(scene.planner.GetPath(), nullptr);
  EXPECT_EQ(scene.planner.Run(outside, {0, 25, 0}, -1), S_OK);
  // So small a distance makes no difference to the numbers.
  EXPECT_EQ(scene.planner.Run(outside, {-20, 5, 5}, 1e-20), E_OUTOFMEMORY);
  EXPECT_EQ(scene.planner.Run(outside, {-20, 5, 5}, 0.1), S_OK);
  QORPolyPathPlanning empty;
  EXPECT_EQ(empty.Run({0, 0, 0}, {1, 2, 3}, 1), S_OK);
  const auto body = test::MakeBody(test::Box({5, 5, 5}, {6, 6, 6}));
  QORMathTransformation nowhere({std::nan(""), 0, 0});
  QORRawCollPV list;
  list.Append(body.get()), list.Append(&nowhere);
  empty.SetGeometry(list);
  EXPECT_EQ(empty.Run({0, 0, 0}, {1, 2, 3}, 1), E_FAIL);
  list[2] = nullptr;  // the body stays where it is
  empty.SetGeometry(list);
  EXPECT_EQ(empty.Run({0, 0, 0}, {1, 2, 3}, 0.1), S_OK);
  EXPECT_EQ(empty.Run({0, 0, 0}, {5.5, 5.5, 5}, 0.1), E_FAIL);
}

/// A closed room, and a wall across it, each turned in its own way. The wall has two square openings, and the
/// first is on the straight way.
TEST(PointPath, LeadsThroughAnOpeningAFifthWiderThanWhatPasses) {
  constexpr double Room = 9, Thick = 0.3, Second = 4, Tolerance = 1;
  const auto room = test::MakeBody(test::Reversed(test::Box({-Room, -Room, -Room}, {Room, Room, Room})));
  const QORMath3x3Matrix upright, level(0.7, {0, 0, 1}), skew(0.7, {1, 2, 3});
  for (const auto& [ofRoom, ofWall] : {std::pair(upright, level), {skew, skew}, {skew, skew * level}})
    for (const auto& [first, second] : {std::pair(1.2, 0.5), {1.05, 1.2}, {0.95, 0.5}}) {
      // The wall is longer than the room, so that it closes it however the two stand.
      std::vector<QORMathBox> pieces{{{-2 * Room, 0, -Room}, {-first, Thick, Room}},
                                     {{first, 0, -Room}, {Second - second, Thick, Room}},
                                     {{Second + second, 0, -Room}, {2 * Room, Thick, Room}}};
      for (const auto& [at, half] : {std::pair(0.0, first), {Second, second}}) {
        pieces.push_back({{at - half, 0, -Room}, {at + half, Thick, -half}});
        pieces.push_back({{at - half, 0, half}, {at + half, Thick, Room}});
      }
      std::vector<test::Soup> soups;
      for (const QORMathBox& piece : pieces) soups.push_back(test::Box(piece.GetLow(), piece.GetHigh()));
      const auto wall = test::MakeBody(test::Together(soups));
      QORMathTransformation roomTurned(ofRoom, {}), wallTurned(ofWall, {}), back;
      QORRawCollPV list;
      list.Append(room.get()), list.Append(&roomTurned), list.Append(wall.get()), list.Append(&wallTurned);
      QORPolyPathPlanning planner;
      planner.SetGeometry(list);
      const QORMathPoint start = wallTurned * QORMathPoint(0.5, -5, 1),
                         target = wallTurned * QORMathPoint(-0.5, 5, -1);
      const bool isOpen = std::max(first, second) > Tolerance;
      ASSERT_EQ(planner.Run(start, target, Tolerance), isOpen ? S_OK : S_FALSE) << first;
      if (!isOpen) continue;
      const Scene scene(pieces);  // measures in the wall's own directions
      ASSERT_EQ(wallTurned.ComputeInverse(back), S_OK);
      ExpectWay(
          planner, start, target, [&](const QORMathPoint& p) { return scene.Distance(back * p); }, Tolerance);
    }
}

/// Rooms in a row, each with a square opening to the next one, on the left and on the right in turn. The last
/// opening leads outside.
TEST(PointPath, LeadsOutOfALargeBuildingAndFarAway) {
  constexpr double Wide = 30, High = 6, Thick = 0.2, Tolerance = 1;
  struct {
    int nbRooms;
    double opening;
    QORMath3x3Matrix turn;
    double away;
  } const cases[] = {{20, 1.05, {}, 10}, {1, 1.2, {0.7, {1, 2, 3}}, 1e6}, {20, 1.2, {0.7, {1, 2, 3}}, 10}};
  for (const auto& [nbRooms, half, turn, away] : cases) {
    const double top = nbRooms * High;
    std::vector<QORMathBox> pieces{{{-Wide, -Wide, -Thick}, {Wide, Wide, 0}}};
    for (const double side : {-Wide, Wide}) {
      pieces.push_back({{side, -Wide, -Thick}, {side + Thick, Wide, top + Thick}});
      pieces.push_back({{-Wide, side, -Thick}, {Wide, side + Thick, top + Thick}});
    }
    for (int room = 1; room <= nbRooms; ++room) {
      const double z = room * High, x = room % 2 ? 20 : -20;
      pieces.push_back({{-Wide, -Wide, z}, {x - half, Wide, z + Thick}});
      pieces.push_back({{x + half, -Wide, z}, {Wide, Wide, z + Thick}});
      pieces.push_back({{x - half, -Wide, z}, {x + half, -half, z + Thick}});
      pieces.push_back({{x - half, half, z}, {x + half, Wide, z + Thick}});
    }
    std::vector<test::Soup> soups;
    for (const QORMathBox& piece : pieces) soups.push_back(test::Box(piece.GetLow(), piece.GetHigh()));
    const auto building = test::MakeBody(test::Together(soups));
    QORMathTransformation turned(turn, {}), back;
    ASSERT_EQ(turned.ComputeInverse(back), S_OK);
    QORRawCollPV list;
    list.Append(building.get()), list.Append(&turned);
    QORPolyPathPlanning planner;
    planner.SetGeometry(list);
    const QORMathPoint start = turned * QORMathPoint(0, 1, High / 2),
                       target = turned * QORMathPoint(0, 0, top + away);
    ASSERT_EQ(planner.Run(start, target, Tolerance), S_OK) << nbRooms;
    const Scene scene(pieces);  // measures in the building's own directions
    ExpectWay(
        planner, start, target, [&](const QORMathPoint& p) { return scene.Distance(back * p); }, Tolerance);
  }
}

/// A plate in a closed room, with a bore of very many sides, each of which makes long thin triangles.
TEST(PointPath, LeadsThroughARoundBoreAFifthWiderThanWhatPasses) {
  constexpr int Sides = 100;
  constexpr double Room = 16, Pi = std::numbers::pi, Tolerance = 1;
  const auto room = test::MakeBody(test::Reversed(test::Box({-Room, -Room, -Room}, {Room, Room, Room})));
  for (const auto& [radius, thick] : {std::pair(1.2, 0.3), {1.2, 8.0}, {0.95, 8.0}}) {
    test::Soup plate;
    for (int side = 0; side < Sides; ++side) {
      // The bore at the bottom and at the top, and the same for the outer rim, which lies beyond the room.
      std::vector<QORMathPoint> from, to;
      for (auto* const end : {&from, &to})
        for (const double r : {radius / std::cos(Pi / Sides), 3 * Room})
          for (const double z : {0.0, thick}) {
            const double angle = 2 * Pi * (side + (end == &to)) / Sides;
            end->push_back({r * std::cos(angle), r * std::sin(angle), z});
          }
      for (const auto& [a, b] : {std::pair(0, 1), {1, 3}, {3, 2}, {2, 0}}) {
        const int first = static_cast<int>(plate.points.size());
        plate.points.insert(plate.points.end(), {from[a], from[b], to[b], to[a]});
        plate.triangles.push_back({first, first + 1, first + 2});
        plate.triangles.push_back({first, first + 2, first + 3});
      }
    }
    const auto wall = test::MakeBody(plate);
    QORMathTransformation turned(QORMath3x3Matrix(0.7, {1, 2, 3}), {}), back;
    ASSERT_EQ(turned.ComputeInverse(back), S_OK);
    QORRawCollPV list;
    list.Append(room.get()), list.Append(nullptr), list.Append(wall.get()), list.Append(&turned);
    QORPolyPathPlanning planner;
    planner.SetGeometry(list);
    const QORMathPoint start = turned * QORMathPoint(1, 0.5, -3),
                       target = turned * QORMathPoint(-1, 0, thick + 3);
    const bool isOpen = radius > Tolerance;
    ASSERT_EQ(planner.Run(start, target, Tolerance), isOpen ? S_OK : S_FALSE) << radius << " " << thick;
    if (!isOpen) continue;
    const auto getDistance = [&, radius = radius, thick = thick](const QORMathPoint& point) {
      const QORMathPoint p = back * point;
      // The round bore through the corners of the sides is at most as far away as these.
      const double beside = std::max(0.0, radius / std::cos(Pi / Sides) - std::hypot(p.x, p.y));
      return std::hypot(beside, std::max({0.0, -p.z, p.z - thick}));
    };
    ExpectWay(planner, start, target, getDistance, Tolerance);
  }
}

/// A room: its inside, its walls and the outside. Turned, no piece of it lies along the axes; upright, its
/// inside is a single free cell.
TEST(PointPath, NeverLeadsThroughAClosedSurface) {
  const auto room = test::MakeBody(test::Together(
      {test::Box({-6, -6, -6}, {6, 6, 6}), test::Reversed(test::Box({-5, -5, -5}, {5, 5, 5}))}));
  for (const double angle : {0.0, 0.7}) {
    QORMathTransformation turned(QORMath3x3Matrix(angle, {1, 2, 3}), {});
    QORRawCollPV list;
    list.Append(room.get()), list.Append(&turned);
    QORPolyPathPlanning planner;
    planner.SetGeometry(list);
    const QORMathPoint inside(1, 0, 0), wall = turned * QORMathPoint(5.5, 0, 0), outside(0, 0, 15);
    for (const double tolerance : {0.1, 0.01, 1e-6}) {
      SCOPED_TRACE(testing::Message() << "angle " << angle << ", tolerance " << tolerance);
      EXPECT_EQ(planner.Run(inside, outside, tolerance), S_FALSE);
      EXPECT_EQ(planner.Run(inside, wall, tolerance), S_FALSE);
      EXPECT_EQ(planner.Run(wall, outside, tolerance), S_FALSE);
      EXPECT_EQ(planner.Run(inside, {-1, 2, 1}, tolerance), S_OK);
    }
  }
}

/// Far too small for exploring the scene in pieces of that size, but a way that keeps more distance will do.
TEST(PointPath, IsFoundAtAnyTolerance) {
  Scene scene({{{0, 0, 0}, {10, 10, 10}}});
  const double taut = std::hypot(10, 5) + 10 + std::hypot(20, 5);
  for (const double tolerance : {1e-3, 1e-6, 1e-9}) {
    ASSERT_EQ(scene.planner.Run({20, 5, 5}, {-20, 5, 5}, tolerance), S_OK) << tolerance;
    scene.ExpectSoundPath({20, 5, 5}, {-20, 5, 5}, tolerance);
    EXPECT_NEAR(scene.planner.GetPath()->GetLength(), taut, 0.01 * taut) << tolerance;
  }

#ifndef QOR_SANITIZED  // takes a quarter of a gigabyte even without
  const double radius = 50, distance = 70;
  const auto ball = test::MakeBody(test::Sphere({0, 0, 0}, radius, 32));
  QORRawCollPV list;
  list.Append(ball.get()), list.Append(nullptr);
  QORPolyPathPlanning planner;
  planner.SetGeometry(list);
  ASSERT_EQ(planner.Run({-distance, 0, 0}, {distance, 0, 0}, 0.05), S_OK);
  const double around =
      2 * std::sqrt(distance * distance - radius * radius) + 2 * radius * std::asin(radius / distance);
  EXPECT_NEAR(planner.GetPath()->GetLength(), around, 0.03 * around);
#endif
}

}  // namespace
